import { isRecord, type JsonRecord, toNumberOrNull } from "../base/values";

/** What comes from the card service is converted here, where it comes in: any field may hold anything. */

/** Undefined: missing, or no text. */
export function readText(value: unknown): string | undefined {
  return ["string", "number"].includes(typeof value) ? String(value) : undefined;
}

/** A state that can't be read is an unknown one: a missing one means something else. */
export function readState(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  return typeof value === "string" ? value : "UNKNOWN";
}

export const readNumber = (value: unknown): number | undefined => toNumberOrNull(readText(value)) ?? undefined;

/** Newer answers wrap what they say in `data`. */
export function unwrap(answer: unknown, what: string): JsonRecord {
  if (!isRecord(answer)) throw new Error(`SumUp sent no ${what}`);
  return isRecord(answer.data) ? answer.data : answer;
}
