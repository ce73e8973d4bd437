import type { PrinterState } from "../../storage/app-state";
import type { PrintTuning } from "../escpos/tuning";

export interface PrintOptions extends PrintTuning {
  /** Feeds and cuts after the image, unless it is false. */
  cut?: boolean;
  /** How the browser's print script turns the image into dots. */
  mode?: string;
  /** Both are for the showroom's printer only. */
  pulseDrawer?: boolean;
  jobId?: string;
}

/** They count only where the browser's print script has no values of its own. */
export interface CommandOptions {
  cut?: string;
  drawer?: string;
  time?: string;
}

export type PrinterCommand = "cut" | "pulse" | "cutAndPulse";

/** Tells the engine; what a link says that is no longer the engine's own is dropped. */
export type ReportStatus = (changes: Partial<PrinterState>) => void;

/** One connection to one printer, from the attempt to its end. */
export interface PrinterLink {
  /** Settles when the attempt has ended either way; the outcome is reported. */
  open(): Promise<void>;
  refresh(): Promise<void>;
  print(dataUrl: string, options: PrintOptions): Promise<unknown>;
  command(command: PrinterCommand, options: CommandOptions): Promise<unknown>;
  close(): void;
}

export const LOST = { connected: false, online: false, phase: "disconnected" } satisfies Partial<PrinterState>;
