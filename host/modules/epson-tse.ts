/*
 * Carries TSE requests to Epson printers, one at a time for each printer. `operate`, `probe` and
 * `closeSession` find the printer's record by host and port. Whatever needs the connection goes
 * through `enqueue`, which sorts it in by priority, and `work` runs the queue until it is empty.
 * The connection is opened by the first step that needs it, used again by later ones and closed
 * after an idle time, itself as a queued step.
 */
import type { EpsonTseModule } from "../../src/platform/epson-tse";
import { type DeviceServiceError, type DeviceSession, openDeviceSession } from "./epson-device-session";
import { MAX_REQUEST_BYTES, MAX_TIMEOUT_MS, MIN_TIMEOUT_MS } from "./epson-device-wire";
import { TseSessions } from "./epson-tse-sessions";

/** A connection locks the printer's TSE for other tills. The till's polls come more often than this. */
const IDLE_LIMIT_MS = 30_000;

/** Customers wait for these; an export waits for everything else. Every other function stands between. */
const SALE_PRIORITY: Record<string, number> = {
  FinishTransaction: 0,
  StartTransaction: 1,
  GetChallenge: 1,
  AuthenticateUserForTimeAdmin: 1,
  UpdateTime: 1,
  ArchiveExport: 3,
  GetExportData: 3,
};
const DEFAULT_PRIORITY = 2;

/**
 * `run` settles the caller's promise and passes no rejection on, so a failed step doesn't stop the
 * queue behind it.
 */
interface Job {
  priority: number;
  run(): Promise<void>;
}

/** One connection for each printer; its requests wait in a queue. */
interface Printer {
  /**
   * Sorted by priority, the lowest number first. A timeout puts a new array here, so read it
   * afresh each time.
   */
  jobs: Job[];
  isWorking: boolean;
  /**
   * May still hold a session whose connection has ended, which is why its readers ask `isOpen()`.
   */
  session?: DeviceSession;
  idleTimer?: ReturnType<typeof setTimeout>;
}

function fail(message: string, code: string): Error {
  return Object.assign(new Error(message), { code });
}

function isUsb(host: string): boolean {
  return /^usb:/i.test(host.trim());
}

/** The page asks for packed answers; how a printer packs them is documented nowhere, and plain ones are always allowed. */
function prepareRequest(requestJson: string): { functionName: string; text: string } {
  const request = JSON.parse(requestJson) as { function?: string };
  const text = JSON.stringify({ ...request, compress: { required: false, type: "" } });
  if (Buffer.byteLength(text) > MAX_REQUEST_BYTES) throw fail("The TSE request is too long", "REQUEST_TOO_LONG");
  return { functionName: String(request.function), text };
}

export function createEpsonTseModule({
  idleLimitMs = IDLE_LIMIT_MS,
  sessions = new TseSessions(),
} = {}): EpsonTseModule {
  const printers = new Map<string, Printer>();

  // " Printer1" and "printer1" with port 1234 both give the key "printer1:1234". Two records for
  // one printer would mean two queues and two connections.
  function printerAt(host: string, port: number): Printer {
    const key = `${host.trim().toLowerCase()}:${port}`;
    const printer = printers.get(key) ?? { jobs: [], isWorking: false };
    printers.set(key, printer);
    return printer;
  }

  async function work(printer: Printer): Promise<void> {
    if (printer.isWorking) return;
    printer.isWorking = true;
    clearTimeout(printer.idleTimer);
    // Takes the first job anew each time, as others can be sorted in or time out during the
    // `await`. Nothing is awaited between the last, empty `shift` and clearing the flag, so no job
    // is left lying.
    for (let job = printer.jobs.shift(); job; job = printer.jobs.shift()) await job.run();
    printer.isWorking = false;
    if (printer.session?.isOpen())
      printer.idleTimer = setTimeout(() => release(printer).catch(() => {}), idleLimitMs).unref();
  }

  /** Takes its turn, so that no request under way loses its answer. */
  function release(printer: Printer): Promise<boolean> {
    // The default priority lets waiting sale steps go first; they may use the connection once more
    // before it closes.
    return enqueue(printer, DEFAULT_PRIORITY, Date.now() + MAX_TIMEOUT_MS, async () => {
      const isClosing = printer.session?.isOpen() ?? false;
      await printer.session?.close();
      printer.session = undefined;
      return isClosing;
    });
  }

  // The deadline limits only the wait in the queue. A step that has begun must keep to its own
  // time.
  function enqueue<Result>(
    printer: Printer,
    priority: number,
    deadline: number,
    step: () => Promise<Result>,
  ): Promise<Result> {
    return new Promise((resolve, reject) => {
      const job: Job = {
        priority,
        // The timer has to go first: once the step begins, "the request was not sent" would no
        // longer be true.
        run() {
          clearTimeout(timer);
          return step().then(resolve, reject);
        },
      };
      const timer = setTimeout(() => {
        printer.jobs = printer.jobs.filter((other) => other !== job);
        reject(fail("The printer's TSE is busy; the request was not sent", "TSE_BUSY"));
      }, deadline - Date.now());
      // A new job goes before the first one with a higher number, and behind its equals: a 1 put
      // into 0, 1, 1, 3 lands just before the 3.
      const place = printer.jobs.findIndex((other) => other.priority > priority);
      printer.jobs.splice(place < 0 ? printer.jobs.length : place, 0, job);
      void work(printer);
    });
  }

  // Call it only from a queued step, as both callers do; side by side, two calls could each open a
  // connection.
  async function connectedSession(printer: Printer, host: string, port: number, deadline: number) {
    if (!printer.session?.isOpen()) printer.session = await openDeviceSession(host.trim(), port, deadline, sessions);
    return printer.session;
  }

  return {
    async operate(host, port, requestJson, timeoutMs) {
      if (isUsb(host)) throw fail("Printers on USB can't be reached yet", "USB_NOT_REACHABLE");
      const { functionName, text } = prepareRequest(requestJson);
      // Counted from here, so waiting and connecting use up the same time. The request itself
      // still gets at least `MIN_TIMEOUT_MS`.
      const deadline = Date.now() + Math.min(Math.max(timeoutMs, MIN_TIMEOUT_MS), MAX_TIMEOUT_MS);
      const printer = printerAt(host, port);
      return enqueue(printer, SALE_PRIORITY[functionName] ?? DEFAULT_PRIORITY, deadline, async () => {
        const session = await connectedSession(printer, host, port, deadline);
        return session.operate(text, Math.max(MIN_TIMEOUT_MS, deadline - Date.now()));
      });
    },

    async probe(host, port, timeoutMs) {
      const missing = { printerReachable: false, printerDeviceOk: false, tseAvailable: false };
      if (isUsb(host)) return { ...missing, code: "USB_NOT_REACHABLE" };
      const available = { printerReachable: true, printerDeviceOk: true, tseAvailable: true, code: "OK" };
      const printer = printerAt(host, port);
      // A standing connection proves it; asking behind a long export would make the printer look lost.
      if (printer.session?.isOpen()) return available;
      const deadline = Date.now() + timeoutMs;
      try {
        await enqueue(printer, DEFAULT_PRIORITY, deadline, () => connectedSession(printer, host, port, deadline));
        return available;
      } catch (error) {
        // A probe that timed out in the queue has the code TSE_BUSY but no `isPrinterReachable`,
        // and so reports the printer as not reachable.
        const { code, isPrinterReachable = false } = error as Partial<DeviceServiceError>;
        return {
          ...missing,
          printerReachable: isPrinterReachable,
          printerDeviceOk: isPrinterReachable,
          code: code ?? "CONNECT_FAILED",
        };
      }
    },

    async closeSession(host, port) {
      const printer = printerAt(host, port);
      return printer.session?.isOpen() ? release(printer) : false;
    },
  };
}
