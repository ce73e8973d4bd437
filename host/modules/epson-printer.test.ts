/*
 * Drives the printer module against a simulated receipt printer and compares the dots and drawer
 * pulses that reach it with what was sent. The tests change the peer's state, such as cover, paper
 * or silence, between or during jobs and check the error codes and status messages that follow.
 * Each test starts with its own peer and its own module, so no kept printer or unfinished job
 * passes from one to the next. The last group uses ports that send without end, for the label
 * printer too.
 */
import { once } from "node:events";
import { connect } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openEndlessPort } from "../../peers/endless-sender";
import { type ReceiptPrinterPeer, startReceiptPrinter } from "../../peers/receipt-printer";
import { setDeployment } from "../../src/platform/deployment";
import { holdPauses } from "../../src/testing/held-pauses";
import { makePicture, makeRightEdge } from "../../src/testing/pictures";
import { createEpsonPrinterModule } from "./epson-printer";
import { zplPrinter } from "./zpl-printer";

/**
 * The part in brackets is cut off by the module, and the port comes from the deployment, not from
 * here.
 */
const TARGET = "TCP:127.0.0.1[local_printer]";

let peer: ReceiptPrinterPeer;
let printer: ReturnType<typeof createEpsonPrinterModule>;

beforeEach(async () => {
  peer = await startReceiptPrinter();
  // The module reads the port when it looks up a printer, so this has to come before the first
  // connect.
  setDeployment({ printerRawPort: peer.rawPort });
  printer = createEpsonPrinterModule();
});
afterEach(async () => {
  await printer.disconnect();
  await peer.close();
});

/**
 * One buffer for each printout, with its rows joined, to compare with the dots of a picture.
 */
const printedDots = () => peer.unit.printouts.map(({ rows }) => Buffer.concat(rows));

test("Every dot of a long picture reaches the paper, whatever its bytes might mean", async () => {
  expect(await printer.connect(TARGET, "", 5000)).toMatchObject({
    target: "TCP:127.0.0.1",
    connected: true,
    online: true,
    paper: "ok",
    drawerOpen: false,
    productName: "TM-m30III",
  });
  const long = makePicture(3000);
  await printer.printPngBase64WithOptions(long.dataUrl, true, "fast", "low");
  await printer.printPngBase64WithOptions(makePicture(10).dataUrl, true, "default", "normal");
  expect(printedDots()[0]!.equals(long.dots)).toBe(true);
  expect(peer.unit.printouts).toMatchObject([
    { speed: 13, density: 0xfc },
    { speed: 0, density: 0 },
  ]);
  // Printing and cutting must leave the drawer shut; only the explicit command below may open it.
  expect(peer.unit.pulses).toEqual([]);
  await printer.cutAndPulse();
  expect(peer.unit.pulses).toEqual([2]);
  expect(peer.errors).toEqual([]);
});

test("A printer that is stopped says why; what it has begun it prints later, and the next job comes whole", async () => {
  await printer.connect(TARGET, "", 5000);
  const first = makePicture(2000);
  const second = makePicture(300);
  // The refused job must leave nothing behind: at the end there are two printouts, and the first
  // comes from the attempt after this one.
  peer.unit.change({ isCoverOpen: true });
  await expect(printer.printPngBase64WithOptions(first.dataUrl, true, "", "")).rejects.toThrow("cover is open");
  peer.unit.change({ isCoverOpen: false });

  const { printouts } = peer.unit;
  vi.spyOn(printouts, "push").mockImplementationOnce((sheet) => {
    printouts[0] = sheet;
    peer.unit.change({ paper: "end" });
    return 1;
  });
  const printing = printer.printPngBase64WithOptions(first.dataUrl, true, "", "");
  await expect(printing).rejects.toMatchObject({ code: "LATE_EPTR_REC_EMPTY" });
  await expect(printer.printPngBase64WithOptions(second.dataUrl, true, "", "")).rejects.toThrow("out of paper");
  peer.unit.change({ paper: "ok" });
  // The module learns of the new paper only from the printer, so the status is asked for until it
  // says online.
  await vi.waitUntil(async () => (await printer.getStatus()).online);
  await printer.printPngBase64WithOptions(second.dataUrl, true, "", "");
  expect(printedDots()).toEqual([first.dots, second.dots]);
});

test("While another till prints, a job waits and the printer isn't lost; its changes are told", async () => {
  await printer.connect(TARGET, "", 5000);
  const told: object[] = [];
  const watch = new AbortController();
  // Not awaited, because this promise is settled only by the abort at the end.
  void printer.watchStatus((status) => told.push(status), watch.signal);
  const other = connect(peer.rawPort, "127.0.0.1");
  await new Promise((resolve) => other.once("connect", resolve));
  // The other connection stays open for half a second, and cutPaper has to outlast it without
  // telling the listener of a lost printer.
  setTimeout(() => other.end(), 500);
  await printer.cutPaper();
  expect(peer.unit.printouts).toHaveLength(1);
  expect(told).toEqual([]);

  peer.unit.change({ paper: "near-end" });
  await vi.waitUntil(() => told.length > 0);
  expect(told).toMatchObject([{ connected: true, online: true, paper: "near_end" }]);
  await peer.close();
  await vi.waitUntil(() => told.length > 1);
  expect(told[1]).toEqual({ connected: false, online: false, phase: "disconnected" });
  watch.abort();
});

// The edge is the last 64 dots of the first row. With the name known, 9 rows become 8 and the 16
// black dots become 14, followed by 32 white ones, half of the extra width. Without a name, the
// picture stays as it is and ends at the paper's edge.
test.each<[string, string, number | null, [rowCount: number, edge: string]]>([
  // Centred on the simulated paper, which is 64 dots wider.
  ["one with coarser dots gets the whole width", "TM-T88V", 0, [8, "00003fff00000000"]],
  ["one that is slow to tell its names, too", "TM-T88V", 1_200, [8, "00003fff00000000"]],
  ["one that keeps its names to itself prints all the same", "TM-T88V", null, [9, "000000000000ffff"]],
])("The printer at an address is exchanged: %s", async (_case, name, namingMs, paper) => {
  await printer.connect(TARGET, "", 5000);
  await peer.close();
  // The new peer takes over the old port, and the test doesn't connect again: the print job itself
  // has to find the other model.
  peer = await startReceiptPrinter({ name, rawPort: peer.rawPort });
  peer.unit.change({ namingMs });
  await printer.printPngBase64WithOptions(makeRightEdge(9), true, "", "");
  const { rows } = peer.unit.printouts[0]!;
  expect([rows.length, rows[0]!.toString("hex").slice(-16)]).toEqual(paper);
});

test("A printer that waits for the rest of a broken picture has to be switched off and on", async () => {
  const broken = connect(peer.rawPort, "127.0.0.1");
  broken.end(Buffer.from("1d763000480000080000", "hex"));
  // The broken picture must have been sent and its connection ended before the module connects.
  await once(broken, "close");
  await printer.connect(TARGET, "", 5000);
  // Limits are reckoned from the time of day: while that stands still, they are as long as planned.
  vi.useFakeTimers({ toFake: ["Date"] });
  const limits = holdPauses([15_000]);
  const printing = printer.printPngBase64WithOptions(makePicture(10).dataUrl, true, "", "");
  // The promise may reject while the limits run out, before the expectation below is attached;
  // without this handler, that would count as an unhandled rejection.
  printing.catch(() => {});
  await limits.end();
  await expect(printing).rejects.toMatchObject({ code: "PRINTER_STUCK" });
  vi.useRealTimers();
  vi.restoreAllMocks();
});

// The first two fail while the printer is looked up. Only the third gets as far as the silent peer
// and waits for the 200 ms.
test.each([
  ["BLE:AA:BB:CC:DD:EE:FF", "NO_BLUETOOTH"],
  ["USB:no such device", "USB_NOT_FOUND"],
  ["TCP:127.0.0.1[local_printer]", "PRINTER_SILENT"],
])("%s fails with a reason", async (target, code) => {
  peer.unit.change({ isSilent: true });
  await expect(printer.connect(target, "", 200)).rejects.toMatchObject({ code });
});

/**
 * Takes no port, unlike labelStatus: connect reads it from the deployment, which the test sets
 * before it asks.
 */
const receiptStatus = () => printer.connect(TARGET, "", 5000);
const labelStatus = (port: number) =>
  zplPrinter.transactTcp("127.0.0.1", port, Buffer.from("~HS\r\n").toString("base64"), true, 3000);

test.each<[what: string, text: string | Buffer, ask: (port: number) => Promise<unknown>]>([
  ["receipt printer sends a name", "_EPSON ", receiptStatus],
  ["receipt printer sends nothing of meaning", Buffer.from([0x80]), receiptStatus],
  ["receipt printer sends answers that nobody asked for", Buffer.from([0x12, 0, 0x10, 0, 0, 0]), receiptStatus],
  ["label printer sends text", "030,0,0,1245,", labelStatus],
])("What a %s without end is refused at once and holds nobody up", async (_what, text, ask) => {
  const port = await openEndlessPort(text);
  setDeployment({ printerRawPort: port.port });
  // Given this earlier reading, the second call to cpuUsage answers only the work done in between.
  const before = process.cpuUsage();
  await expect(ask(port.port)).rejects.toMatchObject({ code: "PRINTER_ENDLESS" });
  // Microseconds of work: a busy machine adds none.
  const { user, system } = process.cpuUsage(before);
  expect(user + system).toBeLessThan(1_000_000);
  await port.close();
});
