/** Values whose type is not certain: stored texts, answers of servers and devices, whatever was thrown. */

export type JsonRecord = Record<string, unknown>;

export function toRecord(value: unknown): JsonRecord {
  return isRecord(value) ? value : {};
}

/** Missing and null read as empty, everything else as its text. */
export function toText(value: unknown): string {
  return value === undefined || value === null ? "" : String(value);
}

/** For values whose absence means something else than 0; a blank text is one. */
export function toNumberOrNull(value: unknown): number | null {
  const text = toText(value).trim();
  const number = Number(text);
  return text !== "" && Number.isFinite(number) ? number : null;
}

/**
 * The one rounding of amounts: screen, drawer and signature must not differ by a cent. By the exact binary value,
 * halves away from zero: 1.305 lies just below and gives 1.30, where `amount * 100` and `Intl` would give 1.31.
 */
export function roundDecimals(number: number, digits: number): number {
  return Number(number.toFixed(digits)) + 0;
}

export function errorMessage(error: unknown, fallback = ""): string {
  const message = error instanceof Error ? error.message : toText(error);
  return message || fallback;
}

export function trimmedText(value: unknown): string {
  return toText(value).trim();
}

const MAX_MESSAGE_LENGTH = 500;

/** What a server says of a failure, as far as anybody reads it: some send a whole web page, and it gets shown and stored. */
export function toMessage(value: unknown): string {
  const text = trimmedText(value);
  return text.length > MAX_MESSAGE_LENGTH ? `${text.slice(0, MAX_MESSAGE_LENGTH)}…` : text;
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** Whatever else is in the list, or in place of it, is left out. */
export function listRecords(value: unknown): JsonRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

/** Undefined for text that is no JSON: stored settings may come from an import. */
export function parseJson(text: string): unknown {
  // Most settings are empty, and an error takes a hundred times longer than the answer.
  if (text === "") return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
