/*
 * Small converters that bring values of unknown type to records, text or numbers without passing
 * null on as text.
 */
import { isRecord } from "../storage/settings/values";

export { isRecord };
export type JsonRecord = Record<string, unknown>;

export function toRecord(value: unknown): JsonRecord {
  return isRecord(value) ? value : {};
}

/** Missing and null read as empty, everything else as its text. */
export function toText(value: unknown): string {
  return value === undefined || value === null ? "" : String(value);
}

/**
 * Number("") would give 0, so empty text is caught first. "12" gives 12; "abc" and Infinity give
 * null.
 */
export function toNumberOrNull(value: unknown): number | null {
  if (value === undefined || value === null || value === "") return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

export function errorMessage(error: unknown, fallback = ""): string {
  const message = error instanceof Error ? error.message : toText(error);
  return message || fallback;
}
