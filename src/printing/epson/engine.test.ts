/*
 * Runs the printer engine through its public methods, first against a fake of the page's printer
 * script, then against a simulated printer with real ports. The fake lets a test choose the moment
 * and the text of each answer, with a clock that is moved by hand, which shows how late answers,
 * time-outs and losses are dealt with. The simulated printer is reached in two ways, through the
 * device host's module and through its web service, and both must pass the same test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createEpsonPrinterModule } from "../../../host/modules/epson-printer";
import { type ReceiptPrinterPeer, startReceiptPrinter } from "../../../peers/receipt-printer";
import { setDeployment } from "../../platform/deployment";
import { getPlatform, installPlatform } from "../../platform/platform";
import { savePrinterSettings } from "../../storage/settings/printer";
import { makePicture, makeRightEdge } from "../../testing/pictures";
import { PrinterEngine } from "./engine";
import type { EposDevice, EposPrinter } from "./epos-sdk";

let engine: PrinterEngine;

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "log").mockImplementation(() => {});
  engine = new PrinterEngine();
});
// The engine has to be stopped, or its reconnect timer could connect in a later test. Installing
// no modules sends the next test over the web path again.
afterEach(() => {
  engine.stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  installPlatform({ ...getPlatform(), modules: {} });
});

const useNetworkPrinter = (printerip: string) => savePrinterSettings({ printerip, printertransport: "network" });

describe("with a script that answers late", () => {
  let devices: FakeDevice[];

  // Answers nothing by itself: connect keeps the callback, and a test calls answer with the code
  // it wants. Creating the printer, in contrast, succeeds at once.
  class FakeDevice implements Partial<EposDevice> {
    ip = "";
    isOpen = true;
    answer = (_code: string): void => {};
    printer: Partial<EposPrinter> = { startMonitor() {}, stopMonitor() {}, addCommand() {}, print() {} };
    constructor() {
      devices.push(this);
    }
    connect(ip: string, _port: string, callback: (code: string) => void) {
      this.ip = ip;
      this.answer = callback;
    }
    createDevice(...[, , , callback]: Parameters<EposDevice["createDevice"]>) {
      callback(this.printer as EposPrinter, "OK");
    }
    isConnected = () => this.isOpen;
    deleteDevice() {}
    disconnect() {
      this.isOpen = false;
    }
  }

  beforeEach(() => {
    devices = [];
    vi.useFakeTimers();
    vi.stubGlobal("ePOSDevice", FakeDevice);
  });

  test("the printer chosen last is connected at once, and the former one is no longer heard", async () => {
    useNetworkPrinter("192.168.1.50");
    // Not awaited, since its promise settles only after an answer. The call runs as far as the
    // device's connect without a pause, so the fake is in the list right away.
    void engine.start();
    useNetworkPrinter("192.168.1.51");
    void engine.restart();
    const [former, chosen] = devices;
    expect([former!.isOpen, chosen!.ip]).toEqual([false, "192.168.1.51"]);
    // Neither a failure nor a success of the closed connection may reach the status: the first
    // would set lastError, the second would open a printer nobody wants.
    former!.answer("ERROR_TIMEOUT");
    chosen!.answer("OK");
    former!.answer("OK");
    await vi.advanceTimersByTimeAsync(60_000);
    expect(engine.getStatus()).toMatchObject({ ip: "192.168.1.51", phase: "connected", online: true, lastError: null });
    expect(devices).toHaveLength(2);
  });

  test("an answer after the time-out settles no later job, which gets a connection of its own", async () => {
    useNetworkPrinter("192.168.1.50");
    void engine.start();
    devices[0]!.answer("OK");
    const late = devices[0]!.printer;
    const first = engine.printBitmap(makePicture(8));
    // The job rejects while the clock is being moved, before the expectation below is attached.
    // Without this handler that would count as an unhandled rejection.
    first.catch(() => {});
    const second = engine.printBitmap(makePicture(8));
    second.catch(() => {});
    await vi.advanceTimersByTimeAsync(30_000);
    await expect(first).rejects.toThrow("Print job timed out");
    // Closing has set the former printer's handler to null, so this calls nothing, and the second
    // job is still waiting for its own connection.
    late.onreceive?.({ success: true, code: "", status: 2, battery: 0 });
    expect(devices).toHaveLength(2);
    devices[1]!.answer("SSL_CONNECT_OK");
    await vi.advanceTimersByTimeAsync(10);
    // The text "false" is truthy, so this also shows that success is compared and not just tested.
    devices[1]!.printer.onreceive?.({ success: "false", code: "ERROR_DEVICE_BUSY", status: 0, battery: 0 });
    await expect(second).rejects.toThrow("Printer error: ERROR_DEVICE_BUSY");
  });

  test("several losses lead to one new attempt after five seconds", async () => {
    useNetworkPrinter("192.168.1.50");
    void engine.start();
    devices[0]!.answer("OK");
    // Bit 0x1 says that the printer doesn't respond. With the power-off event after it, the engine
    // hears of two losses.
    devices[0]!.printer.onstatuschange?.(1);
    devices[0]!.printer.onpoweroff?.();
    expect(engine.getStatus()).toMatchObject({ connected: false, phase: "disconnected" });
    await vi.advanceTimersByTimeAsync(4_900);
    expect(devices).toHaveLength(1);
    // The clock is at 9.9 seconds now. The one attempt was made at 5, and its own limit of 12
    // seconds hasn't passed, so no further device may appear.
    await vi.advanceTimersByTimeAsync(5_000);
    expect(devices).toHaveLength(2);
  });
});

describe.each(["device host", "web service"])("a real printer behind the %s", (path) => {
  let peer: ReceiptPrinterPeer;

  beforeEach(async () => {
    peer = await startReceiptPrinter();
    setDeployment({ printerRawPort: peer.rawPort, printerHttpPort: peer.webPort, printerHttpsPort: peer.securePort });
    // With this module the engine takes its native link, without it the link over the web service.
    if (path === "device host") {
      installPlatform({ ...getPlatform(), modules: { EpsonBlePrinter: createEpsonPrinterModule() } });
    }
    useNetworkPrinter("127.0.0.1");
    await engine.start();
  });
  afterEach(() => peer.close());

  test("prints what it is given, and of two prints at once tells each its own end", async () => {
    expect(engine.getStatus()).toMatchObject({ connected: true, online: true });
    await vi.waitUntil(() => !engine.getStatus().drawerOpen);
    const [first, second] = [makePicture(400), makePicture(300)];
    peer.unit.change({ isCoverOpen: true });
    const failing = engine.printBitmap(first.dataUrl, { printSpeed: "SLOW" });
    // Closes the cover once the first job has failed, so that the second, which waits in the same
    // queue, can print.
    const printing = failing.catch(() => {}).then(() => peer.unit.change({ isCoverOpen: false }));
    const waiting = engine.printBitmap(second.dataUrl, { printSpeed: "SLOW" });
    await expect(failing).rejects.toThrow("Der Druckerdeckel ist offen.");
    await printing;
    await waiting;
    expect(peer.unit.printouts.map(({ rows, speed }) => [Buffer.concat(rows).equals(second.dots), speed])).toEqual([
      [true, 1],
    ]);
    // The till asks every three seconds.
    peer.unit.change({ drawerOpenMs: 60_000 });
    await engine.cutAndPulse();
    expect(peer.unit.pulses).toEqual([2]);
    await vi.waitUntil(() => engine.getStatus().drawerOpen);
    expect(peer.errors).toEqual([]);
  });
});

test("over the web service, too, a printer with coarser dots gets the whole width", async () => {
  const peer = await startReceiptPrinter({ name: "TM-T88VI" });
  setDeployment({ printerHttpPort: peer.webPort, printerHttpsPort: peer.securePort });
  useNetworkPrinter("127.0.0.1");
  await engine.start();
  // Opening doesn't wait for the model, but the width of the picture depends on it. A print sent
  // earlier would be fitted for an unknown printer.
  await vi.waitUntil(() => engine.getStatus().productName === "TM-T88VI");
  await engine.printBitmap(makeRightEdge(9));
  const { rows } = peer.unit.printouts[0]!;
  // A hex digit holds four dots, so the slice begins at dot 480. The set dots run from 498 to 511
  // and the 64 after them are empty: the picture's right edge lies at the end of 512 dots.
  expect([rows.length, rows[0]!.toString("hex").slice(120)]).toEqual([8, "00003fff0000000000000000"]);
  await peer.close();
});

test("Without an address there is nothing to connect to, and a print says so", async () => {
  savePrinterSettings({ printers: [] });
  await engine.start();
  expect(engine.getStatus()).toMatchObject({ configured: false, phase: "idle", port: "8008" });
  // The missing picture is noticed before the settings are read, so this error comes first even
  // without a printer. A cut gets as far as looking for the connection.
  await expect(engine.printBitmap({})).rejects.toThrow("No receipt image to print");
  await expect(engine.cutPaper()).rejects.toThrow("Printer is not configured");
});
