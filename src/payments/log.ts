/*
 * Writes the payment log to the console, each line with its time in UTC, and shortens keys before
 * they get there.
 */
import { trimmedText } from "../base/values";

export interface SumUpTimer {
  startedAt: number;
  log(...values: unknown[]): void;
  warn(...values: unknown[]): void;
}

const stamp = () => new Date().toISOString();

export function sumupLog(...values: unknown[]): void {
  console.log(`[${stamp()}]`, ...values);
}

export function sumupWarn(...values: unknown[]): void {
  console.warn(`[${stamp()}]`, ...values);
}

/** Follows one payment from its webhook to the finished receipt. */
export function createSumupTimer(label = ""): SumUpTimer {
  const startedAt = Date.now();
  // Built anew for each line, so the milliseconds count from the timer's creation up to that line.
  const prefix = () => `[${stamp()} +${Date.now() - startedAt}ms] ${label && `${label} `}`;
  return {
    startedAt,
    log: (...values) => console.log(prefix(), ...values),
    warn: (...values) => console.warn(prefix(), ...values),
  };
}

/** What a log line may tell of a key. */
export function redactSecret(value: unknown): string {
  const text = trimmedText(value);
  if (!text) return "(empty)";
  // A key of 10 characters shows its first four and len=10; one of 32 shows the first eight and
  // last four.
  if (text.length <= 12) return `${text.slice(0, 4)}…(len=${text.length})`;
  return `${text.slice(0, 8)}…${text.slice(-4)} (len=${text.length})`;
}
