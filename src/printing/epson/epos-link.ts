/*
 * Drives a network printer through the page's ePOS script and turns its callbacks into promises
 * and status reports. Opening goes from connecting the device to creating its printer object and
 * attaching the status handlers; the model is asked for alongside. Jobs then borrow the printer's
 * answer handlers until an answer, an error or a time-out ends them. The device, the printer and
 * the closed flag are shared by all these steps, and closing clears them for good: a new attempt
 * needs a new link.
 */
import { errorMessage } from "../../base/values";
import type { PrinterState } from "../../storage/app-state";
import type { PrinterSettings } from "../../storage/settings/printer";
import { explainFailureCode } from "../device-failure";
import { fitPicture, getDotsPerLine } from "../escpos/fit-dots";
import { buildEpsonPrintConfigCommandString } from "../escpos/tuning";
import { dataUrlToCanvas } from "../render/png-canvas";
import { ASB_STATUS, readStatusWord } from "./asb-status";
import { fetchDeviceInfo } from "./device-info";
import type { EposDevice, EposPrinter, EposResult } from "./epos-sdk";
import { createEposDevice } from "./epos-service-device";
import { type CommandOptions, LOST, type PrinterCommand, type PrinterLink, type ReportStatus } from "./printer-link";

export const PRINTER_POLL_MS = 3000;
export const EPOS_PORT = "8008";
const DEVICE_ID = "local_printer";
const PLAIN = { crypto: false, buffer: false };
const REQUEST_TIMEOUT_MS = 10_000;
const CONNECT_TIMEOUT_MS = 12_000;
const PRINT_TIMEOUT_MS = 30_000;
const COMMAND_TIMEOUT_MS = 10_000;

interface JobTexts {
  timeout: string;
  missingCode: string;
}

/**
 * The label begins the time-out message, as in "Cut command timed out".
 */
const COMMANDS: Record<PrinterCommand, { label: string; needsPulse: boolean; needsCut: boolean }> = {
  cut: { label: "Cut command", needsPulse: false, needsCut: true },
  pulse: { label: "Pulse drawer command", needsPulse: true, needsCut: false },
  cutAndPulse: { label: "Cut/pulse command", needsPulse: true, needsCut: true },
};

/** Reaches a network printer from a page that no device host stands behind. */
export function createEposLink(settings: PrinterSettings, report: ReportStatus): PrinterLink {
  const ip = settings.printerip.trim();
  let device: EposDevice | undefined;
  let printer: EposPrinter | undefined;
  let isClosed = false;
  // Empty until the printer has told its name; the width of pictures is chosen by it.
  let model = "";

  /** Also ends what the page's script still tries by itself, so that no late answer reaches a later job. */
  function close(): void {
    // Set before anything else, because answers to connect and createDevice check it and stop
    // there.
    isClosed = true;
    const { device: oldDevice, printer: oldPrinter } = { device, printer };
    device = undefined;
    printer = undefined;
    // The order matters: the printer's handlers go before its monitor is stopped, and the device's
    // before it is disconnected, so that closing isn't reported as a loss. Each step is tried by
    // itself, and one that throws doesn't keep the later ones from running.
    for (const step of [
      () => oldPrinter && Object.assign(oldPrinter, { onreceive: null, ...NO_STATUS_EVENTS }),
      () => oldPrinter?.stopMonitor(),
      () => oldPrinter && oldDevice?.deleteDevice(oldPrinter, () => {}),
      () => oldDevice && Object.assign(oldDevice, { onreconnecting: null, onreconnect: null, ondisconnect: null }),
      () => oldDevice?.disconnect(),
    ]) {
      try {
        step();
      } catch {
        // A half-opened connection misses some of its parts.
      }
    }
  }

  async function identify(): Promise<void> {
    const identity = await fetchDeviceInfo(ip);
    if (!identity) return;
    model = identity.productName ?? "";
    report(identity);
  }

  // Settles the opening instead of rejecting it. The engine learns of the failure from the report,
  // which also makes it plan the next attempt.
  function fail(lastError: string, settle: () => void): void {
    console.warn(`[PrinterEngine] ${ip}: ${lastError}`);
    report({ ...LOST, lastError });
    settle();
  }

  function openPrinter(connection: EposDevice, settle: () => void): void {
    connection.createDevice(DEVICE_ID, connection.DEVICE_TYPE_PRINTER, PLAIN, (opened, code) => {
      if (isClosed) return;
      if (!opened || code !== "OK") {
        fail(`Device open error: ${code}`, settle);
        return;
      }
      // Known before the report below, since whoever hears of the connection may send a job, and
      // run needs the printer.
      printer = opened;
      opened.timeout = REQUEST_TIMEOUT_MS;
      opened.interval = PRINTER_POLL_MS;
      Object.assign(opened, createStatusHandlers(report));
      report({ connected: true, online: true, phase: "connected", lastOkAt: Date.now(), lastError: null });
      // Without the monitor the status isn't polled, but the printer can still print, so the
      // connection is kept.
      try {
        opened.startMonitor();
      } catch (error) {
        console.warn("[PrinterEngine] startMonitor error:", error);
      }
      settle();
    });
  }

  function connect(connection: EposDevice, settle: () => void): void {
    // The script reconnects by itself as well. That is only reported here and keeps the same
    // device; a final disconnect counts as a loss, after which the engine builds a new link.
    connection.onreconnecting = () => report({ phase: "connecting" });
    connection.onreconnect = () =>
      report({ connected: true, phase: "connected", lastOkAt: Date.now(), lastError: null });
    connection.ondisconnect = () => report(LOST);
    // An answer that comes after this still connects, as long as no other attempt has begun.
    const watchdog = setTimeout(() => fail("Connection attempt timed out", settle), CONNECT_TIMEOUT_MS);
    const answer = (code: string) => {
      clearTimeout(watchdog);
      if (isClosed) return;
      // Both codes mean success, the second one over an encrypted connection. For others a text in
      // the user's language is looked for first, and the bare code is the fallback.
      if (code !== "OK" && code !== "SSL_CONNECT_OK") {
        fail(explainFailureCode(code) ?? `Connect error: ${code}`, settle);
        return;
      }
      report({ admin: connection.getAdmin?.() ?? "", location: connection.getLocation?.() ?? "" });
      openPrinter(connection, settle);
      // Not awaited: the list may take seconds to come or never be given, and the printer is
      // usable without it.
      void identify();
    };
    connection.connect(ip, EPOS_PORT, answer, PLAIN);
  }

  /** Sends one document. The engine runs one job at a time, so the printer's next answer is this one's. */
  function run(send: (target: EposPrinter) => void, timeoutMs: number, texts: JobTexts): Promise<EposResult> {
    return new Promise((resolve, reject) => {
      const target = printer;
      if (!target) {
        reject(new Error("Printer is not available"));
        return;
      }
      // The status handler for errors is replaced during the job and put back by end, whichever
      // way the job ends.
      const handleError = target.onerror;
      const end = () => {
        clearTimeout(timer);
        target.onreceive = null;
        target.onerror = handleError;
      };
      const timer = setTimeout(() => {
        end();
        // Its answer may still come: the next job gets a connection that never heard of this one.
        report({ ...LOST, lastError: texts.timeout });
        close();
        reject(new Error(texts.timeout));
      }, timeoutMs);
      target.onreceive = (result) => {
        end();
        // A failure with an empty code gets the job's own: a print then ends with "Printer error:
        // PRINT_ERROR", unless a text is known for that code.
        const code = result.code || texts.missingCode;
        // Success may come as a boolean or as text, and the text "false" would pass a plain truth
        // test.
        if (result.success === true || result.success === "true") resolve(result);
        else reject(new Error(explainFailureCode(code) ?? `Printer error: ${code}`));
      };
      target.onerror = (error) => {
        end();
        // The status must hear of the error too, not just the job that was waiting.
        handleError?.(error);
        reject(new Error(error.responseText || "Printer error"));
      };
      try {
        // Empties the printer's buffer, so that commands left by a job that failed halfway aren't
        // sent with this one.
        target.message = "";
        // A send that throws gets no answer, so the job ends here at once instead of after its
        // time-out.
        send(target);
      } catch (error) {
        end();
        reject(error);
      }
    });
  }

  return {
    open: () =>
      new Promise((resolve) => {
        try {
          device = createEposDevice();
          connect(device, resolve);
        } catch (error) {
          fail(errorMessage(error, "Failed to initialize ePOSDevice"), resolve);
        }
      }),
    async refresh() {
      // Throwing makes the engine restart the connection. An identity that can't be read doesn't,
      // as identify simply leaves it out.
      if (!device?.isConnected()) throw new Error("Printer is not available");
      await identify();
    },
    async print(dataUrl, { cut = true, mode = "mono", printSpeed, printDensity }) {
      // The picture is ready before run starts the clock, so decoding and fitting don't use up the
      // 30 seconds.
      const canvas = fitPicture(await dataUrlToCanvas(dataUrl), getDotsPerLine(model));
      const tuning = buildEpsonPrintConfigCommandString({ printSpeed, printDensity });
      const send = (target: EposPrinter) => {
        // Has to precede the picture, as speed and density apply to what follows.
        target.addCommand?.(tuning);
        target.print(canvas, cut, mode);
      };
      return run(send, PRINT_TIMEOUT_MS, { timeout: "Print job timed out", missingCode: "PRINT_ERROR" });
    },
    command(command, options: CommandOptions) {
      const { label, needsPulse, needsCut } = COMMANDS[command];
      const send = (target: EposPrinter) => {
        if (needsPulse) {
          const time = target.PULSE_100 ?? options.time ?? "pulse_100";
          target.addPulse?.(target.DRAWER_1 ?? options.drawer ?? "drawer_1", time);
        }
        if (needsCut) target.addCut?.(target.CUT_FEED ?? options.cut ?? "feed");
        // The calls above only gather commands; this sends them as one document.
        target.send();
      };
      return run(send, COMMAND_TIMEOUT_MS, { timeout: `${label} timed out`, missingCode: "COMMAND_ERROR" });
    },
    close,
  };
}

type StatusHandlers = ReturnType<typeof createStatusHandlers>;

function createStatusHandlers(report: ReportStatus) {
  // Returns a handler, so that the time is taken when the event comes and not when the handlers
  // are made.
  const tell = (changes: Partial<PrinterState>) => () => report({ ...changes, lastOkAt: Date.now() });
  return {
    onstatuschange(status = 0) {
      const isLost = (status & ASB_STATUS.NO_RESPONSE) !== 0;
      // For example, 0x20024 is made of 0x20000, 0x20 and 0x4: online, cover open, paper near its
      // end, drawer shut.
      const { online, coverOpen, paper, drawerOpen } = readStatusWord(status);
      const known = { rawStatus: status, online, coverOpen, paper, drawerOpen };
      // The loss is spread last and overrides what the bits say; the time of the last good answer
      // stays as it was.
      report(isLost ? { ...known, ...LOST } : { ...known, lastOkAt: Date.now() });
    },
    onerror: () => report(LOST),
    onbatterystatuschange: (battery: number) => tell({ battery: Number(battery) || 0 })(),
    ononline: tell({ online: true, connected: true, phase: "connected", lastError: null }),
    // Offline isn't a loss: the connection stands, and no reconnect is planned.
    onoffline: () => report({ online: false }),
    onpoweroff: () => report(LOST),
    oncoveropen: tell({ coverOpen: true }),
    oncoverok: tell({ coverOpen: false }),
    onpaperend: tell({ paper: "end" }),
    onpapernearend: tell({ paper: "near_end" }),
    onpaperok: tell({ paper: "ok" }),
    ondraweropen: tell({ drawerOpen: true }),
    ondrawerclosed: tell({ drawerOpen: false }),
    onbatteryok: tell({ batteryLevel: "ok" }),
    onbatterylow: tell({ batteryLevel: "low" }),
  };
}

/**
 * Made from the handlers' own names, so a handler that is added later is also removed on closing.
 */
const NO_STATUS_EVENTS = Object.fromEntries(
  Object.keys(createStatusHandlers(() => {})).map((name) => [name, null]),
) as Record<keyof StatusHandlers, null>;
