/*
 * Sends bytes to a label printer over the network or USB and collects its answer. Both ways lead
 * through transact, which queues exchanges by printer address and counts the wait in the caller's
 * time limit. exchange then opens the line, writes, and waits until the answer is complete, the
 * printer falls silent, the line closes or the time is up. Bluetooth is not served: its methods
 * reject or report nothing.
 */
import { runExclusively } from "../../src/base/run-exclusively";
import type { ZplPrinterModule, ZplTransactResult } from "../../src/platform/zpl-printer";
import { openLine, type PrinterAddress, PrinterError } from "../printers/line";
import { listUsbPrinters } from "../printers/usb-devices";

const CLOSING_LIMIT_MS = 2_000;
/** Printers differ in how much they answer; after its last word, each is silent. */
const PAUSE_MS = 150;
const END_OF_TEXT = "\x03";

const noBluetooth = () => new PrinterError("NO_BLUETOOTH", "Bluetooth printers can't be reached here");

/** False for questions whose answers have no known end. */
function isAnswered(query: string, answer: string): boolean {
  // A ~HS answer has three frames and a ~HI answer one, each closed by END_OF_TEXT. split gives
  // one part more than there are closing bytes, so ~HS is complete at 4 parts, as 4 > 3. A
  // variable's answer has no such byte and is complete once a quoted text stands behind the last
  // frame.
  const frameCount = (query.includes("~HS") ? 3 : 0) + (query.includes("~HI") ? 1 : 0);
  const asksVariable = query.includes("getvar");
  const frames = answer.split(END_OF_TEXT);
  if (frameCount === 0 && !asksVariable) return false;
  return frames.length > frameCount && (!asksVariable || /"[^"]*"/.test(frames.at(-1) ?? ""));
}

async function exchange(
  address: PrinterAddress,
  payload: Buffer,
  expectResponse: boolean,
  deadline: number,
): Promise<ZplTransactResult> {
  const chunks: Buffer[] = [];
  const query = payload.toString("latin1");
  let settle = () => {};
  let pause: ReturnType<typeof setTimeout> | undefined;
  const answered = new Promise<void>((resolve) => {
    settle = resolve;
  });
  // Computed after the wait in the queue, so a caller whose time ran out there fails before a byte
  // is sent.
  const leftMs = deadline - Date.now();
  if (leftMs <= 0) throw new PrinterError("PRINTER_BUSY", "The printer is busy; nothing was sent");
  const line = await openLine(address, leftMs, (chunk) => {
    chunks.push(chunk);
    // Each chunk starts the pause anew: chunks at 0, 100 and 200 ms settle at 350 ms. An answer
    // known to be complete settles at once. Latin1 gives one character for each byte, so a chunk
    // that ends inside a UTF-8 character does no harm to the check.
    clearTimeout(pause);
    if (isAnswered(query, Buffer.concat(chunks).toString("latin1"))) settle();
    else pause = setTimeout(settle, PAUSE_MS);
  });
  line.write(payload);
  if (expectResponse) {
    // Needed for a printer that says nothing, since the pause timer starts only with a first
    // chunk.
    const limit = setTimeout(settle, deadline - Date.now());
    await Promise.race([answered, line.closed]);
    clearTimeout(limit);
    clearTimeout(pause);
  }
  // Others wait for the printer while the connection stands.
  await line.close(CLOSING_LIMIT_MS);
  const end = await line.closed;
  if (expectResponse && end.code === "PRINTER_ENDLESS") throw end;
  if (expectResponse && chunks.length === 0) {
    throw new PrinterError(
      "LABEL_PRINTER_SILENT",
      "Connected, but the printer does not answer: check labels, ribbon and print head",
    );
  }
  return { responseText: Buffer.concat(chunks).toString("utf8") };
}

function transact(address: PrinterAddress, payloadBase64: string, expectResponse: boolean, timeoutMs: number) {
  // The limit starts before the queue: of 5 000 ms, 3 000 spent waiting leave 2 000 for the
  // exchange.
  const deadline = Date.now() + timeoutMs;
  const payload = Buffer.from(payloadBase64, "base64");
  // The address as JSON makes equal addresses share one queue, though each call brings its own
  // object.
  return runExclusively(`label printer ${JSON.stringify(address)}`, () =>
    exchange(address, payload, expectResponse, deadline),
  );
}

export const zplPrinter = {
  transactTcp: (host, port, ...exchanged) => transact({ host, port }, ...exchanged),

  async transactUsb(deviceName, vendorId, productId, ...exchanged) {
    // A missing deviceName fits any path and productId 0 any product, but the vendor must match.
    // The first fit is taken.
    const found = (await listUsbPrinters()).find(
      (each) =>
        (!deviceName || each.path === deviceName) &&
        each.vendorId === vendorId &&
        (productId === 0 || each.productId === productId),
    );
    if (!found) throw new PrinterError("USB_NOT_FOUND", "No such printer is plugged in");
    return transact({ usbPath: found.path }, ...exchanged);
  },

  transactBle: () => Promise.reject(noBluetooth()),
  scanBlePrinters: async () => [],
  disconnectBlePrinter: async () => false,

  async listUsbPrinters() {
    return (await listUsbPrinters()).map((each) => ({
      deviceName: each.path,
      vendorId: each.vendorId,
      productId: each.productId,
      productName: each.product,
      manufacturerName: each.manufacturer,
      serialNumber: each.serial,
      hasPermission: each.isAccessible,
    }));
  },

  // Nobody is asked: the result tells whether the device is accessible now, and an unknown name
  // gives false.
  async requestUsbPermission(deviceName) {
    return (await listUsbPrinters()).some((each) => each.path === deviceName && each.isAccessible);
  },
} satisfies ZplPrinterModule;
