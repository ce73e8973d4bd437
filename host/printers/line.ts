import { constants } from "node:fs";
import { open } from "node:fs/promises";
import { connect } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";

export type PrinterAddress = { host: string; port: number } | { usbPath: string };

/** A way to a printer's raw input, over the network or USB. */
export interface PrinterLine {
  /** Takes everything at once; the printer draws it as it gets on. */
  write(bytes: Uint8Array): void;
  /** Ends when all is delivered, at the latest after the limit. */
  close(limitMs: number): Promise<void>;
  /** Settles when the line is down, by whomever, with the reason for those who still wait for an answer. */
  closed: Promise<PrinterError>;
}

/** `code` lets the page say it in the user's language. */
export class PrinterError extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** Answers have some hundred bytes. A printer that says more to one word of the till is broken, or is none. */
const MAX_ANSWER_BYTES = 16_000;
const USB_PAUSE_MS = 20;
const USB_READ_BYTES = 4096;

export function openLine(
  address: PrinterAddress,
  timeoutMs: number,
  onData: (bytes: Buffer) => void,
): Promise<PrinterLine> {
  return "usbPath" in address ? openUsbLine(address.usbPath, onData) : openTcpLine(address, timeoutMs, onData);
}

function unreachable(reason: string): PrinterError {
  return new PrinterError("PRINTER_UNREACHABLE", `The printer can't be reached (${reason})`);
}

/** Tells whether the line may go on, and afterwards why it came down. */
function createListener(onData: (bytes: Buffer) => void) {
  let answeredBytes = 0;
  return {
    onWrite() {
      answeredBytes = 0;
    },
    take(bytes: Buffer): boolean {
      answeredBytes += bytes.length;
      const isSane = answeredBytes <= MAX_ANSWER_BYTES;
      if (isSane) onData(bytes);
      return isSane;
    },
    explainEnd: () =>
      answeredBytes > MAX_ANSWER_BYTES
        ? new PrinterError("PRINTER_ENDLESS", "The printer sends without end")
        : new PrinterError("PRINTER_LOST", "The printer closed the connection"),
  };
}

function openTcpLine(
  address: { host: string; port: number },
  timeoutMs: number,
  onData: (bytes: Buffer) => void,
): Promise<PrinterLine> {
  return new Promise((resolve, reject) => {
    const socket = connect({ ...address, noDelay: true });
    const timer = setTimeout(() => socket.destroy(unreachable("timeout")), timeoutMs);
    const listener = createListener(onData);
    const closed = new Promise<PrinterError>((settle) => socket.once("close", () => settle(listener.explainEnd())));
    socket.on("data", (bytes) => listener.take(bytes) || socket.destroy());
    socket.on("error", (error: NodeJS.ErrnoException) => {
      clearTimeout(timer);
      reject(error instanceof PrinterError ? error : unreachable(error.code ?? error.message));
    });
    socket.once("connect", () => {
      clearTimeout(timer);
      resolve({
        write(bytes) {
          listener.onWrite();
          socket.write(bytes);
        },
        async close(limitMs) {
          // Destroyed at once, the socket would take the end of the receipt with it.
          socket.end();
          const limit = setTimeout(() => socket.destroy(), limitMs);
          await closed;
          clearTimeout(limit);
        },
        closed,
      });
    });
  });
}

/** The system's printer driver never waits: it says that there is nothing to read, or no room to write, for now. */
async function openUsbLine(path: string, onData: (bytes: Buffer) => void): Promise<PrinterLine> {
  const file = await open(path, constants.O_RDWR | constants.O_NONBLOCK).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "EACCES") throw new PrinterError("USB_NO_ACCESS", `No access to ${path}`);
    throw unreachable(error.code ?? error.message);
  });
  const queue: Uint8Array[] = [];
  const listener = createListener(onData);
  let isOpen = true;
  let isDraining = false;

  async function attempt(step: () => Promise<number>): Promise<number> {
    try {
      return await step();
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EAGAIN") isOpen = false;
      return 0;
    }
  }

  async function receive(): Promise<void> {
    const buffer = Buffer.alloc(USB_READ_BYTES);
    while (isOpen) {
      const length = await attempt(async () => (await file.read(buffer, 0, buffer.length, null)).bytesRead);
      if (length === 0) await sleep(USB_PAUSE_MS);
      else if (!listener.take(Buffer.from(buffer.subarray(0, length)))) isOpen = false;
    }
  }

  async function deliver(): Promise<void> {
    if (isDraining) return;
    isDraining = true;
    while (isOpen && queue[0]) {
      const bytes = queue[0];
      const length = await attempt(async () => (await file.write(bytes)).bytesWritten);
      if (length < bytes.length) queue[0] = bytes.subarray(length);
      else queue.shift();
      if (length === 0) await sleep(USB_PAUSE_MS);
    }
    isDraining = false;
  }

  const closed = receive()
    .then(() => file.close())
    .then(listener.explainEnd);
  return {
    write(bytes) {
      listener.onWrite();
      if (bytes.length > 0) queue.push(bytes);
      void deliver();
    },
    async close(limitMs) {
      const deadline = Date.now() + limitMs;
      while (isOpen && queue.length > 0 && Date.now() < deadline) await sleep(USB_PAUSE_MS);
      isOpen = false;
      await closed;
    },
    closed,
  };
}
