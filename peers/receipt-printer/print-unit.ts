import { encode } from "fast-png";
import { createListenerSet } from "../../src/base/listeners";
import type { Command } from "./commands";

const PAPER_BYTES = 72;
const MAX_BAND_ROWS = 2303;
const LINE_ROWS = 30;
const TEXTS: Record<number, string> = { 65: "30.21 ESC/POS", 66: "EPSON", 67: "TM-m30III", 68: "X7KB001234" };

export interface PrinterCondition {
  isCoverOpen: boolean;
  paper: "ok" | "near-end" | "end";
  isDrawerOpen: boolean;
  /** Takes connections and data, and never says anything. */
  isSilent: boolean;
  /** How long each receipt takes. */
  printMs: number;
  /** How long it takes to tell its maker or model; null: it never does. */
  namingMs: number | null;
  /** After which somebody pushes the drawer shut. */
  drawerOpenMs: number;
}

/** One piece of paper, from cut to cut. */
export interface Printout {
  /** One bit for each of the 576 dots, the leftmost highest; 1 is black. */
  rows: Buffer[];
  density: number;
  speed: number;
}

export function drawPaper({ rows }: Printout): Uint8Array {
  const height = Math.max(1, rows.length);
  const data = new Uint8Array(PAPER_BYTES * height).fill(0xff);
  rows.forEach((row, index) => {
    for (let byte = 0; byte < PAPER_BYTES; byte++) data[index * PAPER_BYTES + byte] = ~row[byte]! & 0xff;
  });
  return encode({ width: PAPER_BYTES * 8, height, data, depth: 1, channels: 1 });
}

/** What prints, cuts and opens the drawer, however the orders come in. */
export class PrintUnit {
  readonly printouts: Printout[] = [];
  /** The drawer connector's pin of every pulse. */
  readonly pulses: (2 | 5)[] = [];
  readonly onStatusChange = createListenerSet<void>();
  condition: PrinterCondition = {
    isCoverOpen: false,
    paper: "ok",
    isDrawerOpen: false,
    isSilent: false,
    printMs: 0,
    namingMs: 0,
    drawerOpenMs: 5_000,
  };
  /** Whether every change of the status is told unasked. */
  isTellingStatus = true;
  private sheet = this.newSheet();
  private isCentred = false;
  private hasRealtimePulse = true;
  private stored: { bytesPerRow: number; data: Buffer } | undefined;
  private drawerTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(readonly name = TEXTS[67]!) {}

  change(changes: Partial<PrinterCondition>): void {
    this.condition = { ...this.condition, ...changes };
    this.onStatusChange.notify();
  }

  isOffline(): boolean {
    return this.condition.isCoverOpen || this.condition.paper === "end";
  }

  /** The four bytes of the automatic status. */
  describeStatus(): Buffer {
    const { isCoverOpen, paper, isDrawerOpen } = this.condition;
    const first = 0x10 | (isDrawerOpen ? 0 : 0x04) | (this.isOffline() ? 0x08 : 0) | (isCoverOpen ? 0x20 : 0);
    return Buffer.from([first, 0, { ok: 0, "near-end": 0x03, end: 0x0f }[paper], 0]);
  }

  /** Carries out what can't wait; answers the byte to send back, if any. */
  executeAtOnce(bytes: Buffer): Buffer | undefined {
    const { isCoverOpen, paper, isDrawerOpen } = this.condition;
    if (bytes[1] === 0x14 && bytes[2] === 1 && this.hasRealtimePulse) this.pulse(bytes[3]!);
    if (bytes[1] !== 0x04) return undefined;
    const bits = [
      (isDrawerOpen ? 0 : 0x04) | (this.isOffline() ? 0x08 : 0),
      (isCoverOpen ? 0x04 : 0) | (paper === "end" ? 0x20 : 0),
      0,
      { ok: 0, "near-end": 0x0c, end: 0x6c }[paper],
    ][bytes[2]! - 1];
    return bits === undefined ? undefined : Buffer.from([0x12 | bits]);
  }

  execute({ name, bytes }: Command): Buffer | undefined {
    const handlers: Record<string, () => Buffer | undefined> = {
      "0a": () => this.feed(LINE_ROWS),
      "1b40": () => this.reset(),
      "1b61": () => {
        this.isCentred = bytes[2] === 1;
        return undefined;
      },
      "1b64": () => this.feed(LINE_ROWS * bytes[2]!),
      "1b70": () => void this.pulse(bytes[2]!),
      "1d61": () => {
        this.isTellingStatus = bytes[2] !== 0;
        return this.isTellingStatus ? this.describeStatus() : undefined;
      },
      "1d72": () => Buffer.from([{ ok: 0, "near-end": 0x03, end: 0x0f }[this.condition.paper]]),
      "1d49": () => Buffer.from(`_${bytes[2] === 67 ? this.name : (TEXTS[bytes[2]!] ?? "")}\0`),
      "1d56": () => void this.cut(bytes),
      "1d7630": () => this.print(bytes.readUInt16LE(4), bytes.readUInt16LE(6), bytes.subarray(8)),
      "1d284b": () => this.tune(bytes[5]!, bytes[6]!),
      "1d2844": () => {
        this.hasRealtimePulse = bytes[7] !== 0;
        return undefined;
      },
      "1d2848": () => Buffer.concat([Buffer.from([0x37, 0x22]), bytes.subarray(7), Buffer.of(0)]),
      "1d284c": () => this.storeOrPrint(bytes),
    };
    // What was asked at once is over; it only has to be taken out of the queue.
    return handlers[name]?.();
  }

  private newSheet(): Printout {
    return { rows: [], density: 0, speed: 0 };
  }

  private reset(): undefined {
    this.isCentred = false;
    this.hasRealtimePulse = true;
    this.isTellingStatus = false;
    this.sheet.density = 0;
    this.sheet.speed = 0;
  }

  private feed(rowCount: number): undefined {
    for (let row = 0; row < rowCount; row++) this.sheet.rows.push(Buffer.alloc(PAPER_BYTES));
  }

  private tune(kind: number, value: number): undefined {
    if (kind === 0x31) this.sheet.density = value;
    else if (kind === 0x32) this.sheet.speed = value;
    else throw new Error(`Unknown tuning ${kind}`);
  }

  private print(bytesPerRow: number, rowCount: number, data: Buffer): undefined {
    if (rowCount > MAX_BAND_ROWS) throw new Error(`A band of ${rowCount} rows`);
    const indent = this.isCentred ? Math.max(0, (PAPER_BYTES - bytesPerRow) >> 1) : 0;
    for (let row = 0; row < rowCount; row++) {
      const dots = Buffer.alloc(PAPER_BYTES);
      data.copy(dots, indent, row * bytesPerRow, (row + 1) * bytesPerRow);
      this.sheet.rows.push(dots);
    }
  }

  private storeOrPrint(bytes: Buffer): undefined {
    if (bytes[6] === 0x70) {
      this.stored = { bytesPerRow: Math.ceil(bytes.readUInt16LE(11) / 8), data: bytes.subarray(15) };
    } else if (bytes[6] === 0x32 && this.stored) {
      const { bytesPerRow, data } = this.stored;
      this.print(bytesPerRow, data.length / bytesPerRow, data);
    } else throw new Error("Unknown graphics function");
  }

  private cut(bytes: Buffer): void {
    // Without feeding, the blade would go through the last lines.
    if (bytes[2]! < 0x41) throw new Error("The paper is cut above the print");
    this.printouts.push(this.sheet);
    const { density, speed } = this.sheet;
    this.sheet = { ...this.newSheet(), density, speed };
  }

  private pulse(connector: number): void {
    this.pulses.push(connector === 0 ? 2 : 5);
    this.change({ isDrawerOpen: true });
    clearTimeout(this.drawerTimer);
    this.drawerTimer = setTimeout(() => this.change({ isDrawerOpen: false }), this.condition.drawerOpenMs).unref();
  }
}
