import { isDeepStrictEqual } from "node:util";
import type { EpsonBlePrinterStatus } from "../../src/platform/epson-printer";
import { readStatusWord } from "../../src/printing/epson/asb-status";
import { PREPARATION } from "./escpos-job";
import { assertReady, EscPosSession } from "./escpos-session";
import { type PrinterAddress, PrinterError } from "./line";

const JOB_TIMEOUT_MS = 30_000;
const STATUS_INTERVAL_MS = 3_000;
/** Short, so that a job never waits long behind a question to a busy printer. */
const STATUS_TIMEOUT_MS = 2_000;
/** Another till's long receipt takes less. */
const BUSY_LIMIT_MS = 60_000;
const NAMES_LIMIT_MS = 3_000;
/** For a printer that didn't tell them at the last print: every receipt would wait. */
const NAMES_LIMIT_OF_MUTE_MS = 300;

/** A printer that answers ESC/POS. Its jobs and the looks at its status take turns. */
export class ReceiptPrinter {
  onStatus: ((status: EpsonBlePrinterStatus) => void) | undefined;
  model = "";
  private maker = "";
  private isMute = false;
  private word = 0;
  private turn: Promise<void> = Promise.resolve();
  private waitingCount = 0;
  /** An interrupted job still holds the printer. */
  private hasRest = false;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private lastAnswerAt = 0;

  constructor(private readonly address: PrinterAddress) {}

  async connect(timeoutMs: number): Promise<EpsonBlePrinterStatus> {
    this.maker = "";
    this.model = "";
    this.isMute = false;
    await this.ask(timeoutMs);
    // Another printer may have been chosen meanwhile.
    if (this.onStatus) this.watch();
    return this.describe();
  }

  async readStatus(): Promise<EpsonBlePrinterStatus> {
    await this.ask(JOB_TIMEOUT_MS);
    return this.describe();
  }

  /** Settles when all is on paper. The parts are made when the printer's model is known. */
  print(makeJob: () => Uint8Array[]): Promise<void> {
    return this.use(JOB_TIMEOUT_MS, async (session) => {
      assertReady(this.word);
      await session.settle(PREPARATION);
      // Each time: another printer may have got the address.
      await this.readNames(session, this.isMute ? NAMES_LIMIT_OF_MUTE_MS : NAMES_LIMIT_MS);
      this.isMute = !this.maker;
      assertReady(this.word);
      await session.print(makeJob(), this.maker === "EPSON");
    });
  }

  release(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.onStatus = undefined;
  }

  private describe(): EpsonBlePrinterStatus {
    return { connected: true, phase: "connected", ...readStatusWord(this.word), productName: this.model };
  }

  private learn(word: number): void {
    this.lastAnswerAt = Date.now();
    const known = this.word;
    this.word = word;
    // The two ways to ask differ in bits that mean nothing here.
    if (!isDeepStrictEqual(readStatusWord(word), readStatusWord(known))) this.onStatus?.(this.describe());
  }

  private async readNames(session: EscPosSession, limitMs: number): Promise<void> {
    const { maker, model } = await session.readNames(limitMs);
    this.maker = maker;
    this.model = model;
  }

  /** While the rest of a job holds the printer, it tells every change by itself. */
  private async ask(timeoutMs: number): Promise<void> {
    if (this.hasRest) return;
    await this.use(timeoutMs, async (session) => {
      if (readStatusWord(this.word).online && !this.maker && !this.isMute)
        await this.readNames(session, NAMES_LIMIT_MS);
    });
  }

  /** Opens a connection when the printer is free, and looks how it is before anything else. */
  private async use(timeoutMs: number, step: (session: EscPosSession) => Promise<void>): Promise<void> {
    if (this.hasRest) assertReady(this.word);
    const deadline = Date.now() + timeoutMs;
    const release = await this.takeTurn(deadline);
    let session: EscPosSession | undefined;
    try {
      session = await EscPosSession.open(this.address, deadline, (word) => this.learn(word));
      this.learn(await session.readStatus());
      await step(session);
    } catch (error) {
      this.hasRest = session?.hasRest() ?? false;
      throw error;
    } finally {
      const closing = session?.close() ?? Promise.resolve();
      void closing.finally(() => {
        this.hasRest = false;
        release();
      });
    }
  }

  private async takeTurn(deadline: number): Promise<() => void> {
    const previous = this.turn;
    let release = () => {};
    this.turn = new Promise((resolve) => {
      release = resolve;
    });
    this.waitingCount++;
    const isFree = await new Promise<boolean>((resolve) => {
      const timer = setTimeout(() => resolve(false), deadline - Date.now());
      void previous.then(() => {
        clearTimeout(timer);
        resolve(true);
      });
    });
    this.waitingCount--;
    if (isFree) return release;
    void previous.then(release);
    throw new PrinterError("PRINTER_BUSY", "The printer is busy; nothing was sent");
  }

  private watch(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(async () => {
      try {
        if (this.waitingCount === 0) await this.ask(STATUS_TIMEOUT_MS);
      } catch (error) {
        if (this.isLost(error as PrinterError)) {
          this.onStatus?.({ connected: false, online: false, phase: "disconnected" });
          return;
        }
      }
      if (this.timer) this.watch();
    }, STATUS_INTERVAL_MS).unref();
  }

  /** A printer that takes the connection but says nothing is working for another till. */
  private isLost({ code }: PrinterError): boolean {
    const isBusy = code === "PRINTER_SILENT" || code === "PRINTER_BUSY";
    return !isBusy || Date.now() - this.lastAnswerAt > BUSY_LIMIT_MS;
  }
}
