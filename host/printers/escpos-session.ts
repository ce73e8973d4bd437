import { ASB_STATUS } from "../../src/printing/epson/asb-status";
import { createAnswerReader, type EscPosAnswer } from "./escpos-answers";
import { openLine, type PrinterAddress, PrinterError, type PrinterLine } from "./line";

type Kind = EscPosAnswer["kind"];
type AnswerOf<Name extends Kind> = Extract<EscPosAnswer, { kind: Name }>;

const QUESTION_BEHIND = [0x1d, 0x72, 1];
const ASK_STATUS = Uint8Array.of(0x10, 0x04, 1);
const NUDGE_INTERVAL_MS = 3_000;
/** Other tills may have sent a long receipt and left. */
const SETTLING_LIMIT_MS = 15_000;
const MAKER = 66;
const MODEL = 67;
const CLOSING_LIMIT_MS = 2_000;
/** So long may the rest of an interrupted job take once the printer goes on. */
const REST_LIMIT_MS = 30_000;

const STOP_REASONS: [bits: number, code: string, message: string][] = [
  // With the cover open, the paper sensors may say anything.
  [ASB_STATUS.COVER_OPEN, "EPTR_COVER_OPEN", "The printer's cover is open"],
  [ASB_STATUS.RECEIPT_END, "EPTR_REC_EMPTY", "The printer is out of paper"],
  [ASB_STATUS.AUTOCUTTER_ERR, "EPTR_CUTTER", "The printer's cutter is stuck"],
  [ASB_STATUS.UNRECOVER_ERR, "EPTR_UNRECOVERABLE", "The printer has a fault"],
  [ASB_STATUS.AUTORECOVER_ERR, "EPTR_AUTOMATICAL", "The printer pauses by itself"],
  [ASB_STATUS.OFF_LINE, "PRINTER_OFFLINE", "The printer is offline"],
];

/** What the questions 1 to 4 of the real-time status tell, as bits of the status word. */
const REALTIME_BITS: [mask: number, bit: number][][] = [
  [
    [0x04, ASB_STATUS.DRAWER_KICK],
    [0x08, ASB_STATUS.OFF_LINE],
  ],
  [[0x04, ASB_STATUS.COVER_OPEN]],
  [
    [0x08, ASB_STATUS.AUTOCUTTER_ERR],
    [0x20, ASB_STATUS.UNRECOVER_ERR],
    [0x40, ASB_STATUS.AUTORECOVER_ERR],
  ],
  [
    [0x0c, ASB_STATUS.RECEIPT_NEAR_END],
    [0x60, ASB_STATUS.RECEIPT_END],
  ],
];

function findStopReason(word: number): PrinterError | undefined {
  const reason = (word & ASB_STATUS.OFF_LINE) !== 0 && STOP_REASONS.find(([bits]) => (word & bits) !== 0);
  return reason ? new PrinterError(reason[1], reason[2]) : undefined;
}

/** Throws why the printer can't print now. */
export function assertReady(word: number): void {
  const reason = findStopReason(word);
  if (reason) throw reason;
}

interface Waiting {
  accepts(answer: EscPosAnswer): boolean;
  /** Whether it is in vain as soon as the printer stops. */
  endsWithStop: boolean;
  settle(answer: EscPosAnswer | PrinterError): void;
}

/**
 * One connection, for one job or one look at the status: printers serve one client at a time, so another till waits
 * while it is open.
 */
export class EscPosSession {
  private line!: PrinterLine;
  private waiting: Waiting | undefined;
  /** Why the line is down. */
  private end: PrinterError | undefined;
  private word = 0;
  private isJobDone: ((answer: EscPosAnswer) => boolean) | undefined;

  private constructor(
    private readonly deadline: number,
    private readonly onStatus: (word: number) => void,
  ) {}

  static async open(address: PrinterAddress, deadline: number, onStatus: (word: number) => void) {
    const session = new EscPosSession(deadline, onStatus);
    const readAnswers = createAnswerReader((answer) => session.receive(answer));
    session.line = await openLine(address, deadline - Date.now(), readAnswers);
    void session.line.closed.then((reason) => {
      session.end = reason;
      session.waiting?.settle(reason);
    });
    return session;
  }

  /** Works while the printer is stopped, too. */
  async readStatus(): Promise<number> {
    let word = 0;
    for (const [index, bits] of REALTIME_BITS.entries()) {
      const answer = await this.ask([0x10, 0x04, index + 1], "realtime", this.deadline);
      for (const [mask, bit] of bits) if ((answer.bits & mask) !== 0) word |= bit;
    }
    return word;
  }

  /** Empty when the printer keeps them to itself. */
  async readNames(limitMs: number): Promise<{ maker: string; model: string }> {
    const deadline = Math.min(this.deadline, Date.now() + limitMs);
    const names = { maker: "", model: "" };
    try {
      names.maker = (await this.ask([0x1d, 0x49, MAKER], "text", deadline)).text;
      names.model = (await this.ask([0x1d, 0x49, MODEL], "text", deadline)).text;
    } catch {
      if (this.end) throw this.end;
      // Answers don't say what they answer: after a question without one, the next is not asked.
    }
    return names;
  }

  /** Settles when the printer has carried out everything sent before. */
  async settle(orders: Uint8Array): Promise<void> {
    this.line.write(orders);
    const deadline = Math.min(this.deadline, Date.now() + SETTLING_LIMIT_MS);
    await this.ask(QUESTION_BEHIND, "processed", deadline).catch(async (error: PrinterError) => {
      if (error.code !== "PRINTER_SILENT") throw error;
      assertReady(await this.readStatus());
      // It hears, but takes orders for the dots of a picture whose connection broke.
      throw new PrinterError("PRINTER_STUCK", "The printer waits for the rest of a broken print");
    });
  }

  /** Sends a job and waits until it is on paper. One that is interrupted goes on by itself later: never send it again. */
  async print(job: Uint8Array[], isEpson: boolean): Promise<void> {
    const id = String.fromCharCode(...Array.from({ length: 4 }, () => 0x21 + Math.floor(Math.random() * 90)));
    // Other makes might print the first question as text; the second only tells that the last lines are on their way.
    const question = isEpson ? [0x1d, 0x28, 0x48, 6, 0, 0x30, 0x30, ...Buffer.from(id)] : QUESTION_BEHIND;
    const isDone = (answer: EscPosAnswer) =>
      isEpson ? answer.kind === "fence" && answer.id === id : answer.kind === "processed";
    for (const part of [...job, Uint8Array.from(question)]) this.line.write(part);
    this.isJobDone = isDone;
    try {
      await this.wait(isDone, true, this.deadline);
      this.isJobDone = undefined;
    } catch (error) {
      const { code, message } = error as PrinterError;
      const isStopped = STOP_REASONS.some((reason) => reason[1] === code);
      if (isStopped) throw new PrinterError(`LATE_${code}`, `${message}; the print goes on by itself afterwards`);
      throw new PrinterError("PRINT_UNCONFIRMED", "The printer did not confirm the print");
    }
  }

  /** Whether a job was interrupted that the printer has not finished. */
  hasRest(): boolean {
    return !this.end && this.isJobDone !== undefined;
  }

  /** Half a picture in the printer would swallow the next job, so the rest of an interrupted one is delivered first. */
  async close(): Promise<void> {
    // A printer that was switched off and on refuses what is said to it; without a word, the old line would seem to stand.
    const nudge = setInterval(() => this.hasRest() && this.line.write(ASK_STATUS), NUDGE_INTERVAL_MS);
    while (this.isJobDone && !this.end) {
      const isDone = await this.wait(this.isJobDone, false, Date.now() + REST_LIMIT_MS).then(
        () => true,
        () => false,
      );
      if (isDone || !findStopReason(this.word)) break;
    }
    clearInterval(nudge);
    await this.line.close(CLOSING_LIMIT_MS);
  }

  private receive(answer: EscPosAnswer): void {
    if (answer.kind === "status") {
      this.word = answer.word;
      this.onStatus(answer.word);
      const reason = findStopReason(answer.word);
      if (reason && this.waiting?.endsWithStop) this.waiting.settle(reason);
    }
    // What nobody waits for can come from bytes of a picture that look like a question.
    if (this.waiting?.accepts(answer)) this.waiting.settle(answer);
  }

  private ask<Name extends Kind>(question: number[], kind: Name, deadline: number): Promise<AnswerOf<Name>> {
    const answered = this.wait((answer) => answer.kind === kind, kind === "text", deadline);
    this.line.write(Uint8Array.from(question));
    return answered as Promise<AnswerOf<Name>>;
  }

  private wait(accepts: Waiting["accepts"], endsWithStop: boolean, deadline: number): Promise<EscPosAnswer> {
    if (this.end) return Promise.reject(this.end);
    return new Promise((resolve, reject) => {
      const timer = setTimeout(
        () => this.waiting?.settle(new PrinterError("PRINTER_SILENT", "The printer does not answer")),
        Math.max(0, deadline - Date.now()),
      );
      this.waiting = {
        accepts,
        endsWithStop,
        settle: (answer) => {
          clearTimeout(timer);
          this.waiting = undefined;
          if (answer instanceof PrinterError) reject(answer);
          else resolve(answer);
        },
      };
    });
  }
}
