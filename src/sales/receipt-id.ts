import { initDatabase } from "../storage/database";
import { DEFAULT_RECEIPT_NUMBER_LENGTH, getBaseInfoSettings } from "../storage/settings/base-info";
import { BASE_INFO_KEYS, getSetting, setSetting } from "../storage/settings-store";

const FIRST_PROBE = 10;
const MAX_PROBE = 1000;
/** A padding of millions of digits, as a mistyped or imported length asks for, ends the page. */
const MAX_NUMBER_LENGTH = 99;

export function formatReceiptId(prefix: unknown, number: unknown, length: unknown): string {
  const digits = limitLength(Math.trunc(Number(length)));
  return `${prefix ?? ""}${String(Math.max(0, Math.trunc(Number(number)) || 0)).padStart(digits, "0")}`;
}

/** How many digits a typed or stored length stands for. */
export function parseReceiptNumberLength(text: string): number {
  return limitLength(Number.parseInt(text, 10));
}

function limitLength(length: number): number {
  return Math.min(MAX_NUMBER_LENGTH, Math.max(1, length || DEFAULT_RECEIPT_NUMBER_LENGTH));
}

interface ReceiptIdForm {
  receiptPrefix: string;
  receiptNumberLength: number;
}

function getReceiptIdSettings(): ReceiptIdForm {
  const { receiptPrefix, receiptNumberLength } = getBaseInfoSettings();
  return { receiptPrefix, receiptNumberLength: parseReceiptNumberLength(receiptNumberLength) };
}

/** The id that the next receipt gets, by settings that may not be stored yet; nothing is written. */
export function peekNextReceiptId(form: ReceiptIdForm = getReceiptIdSettings()): string {
  return findNextReceiptId(form).id;
}

/** The number counts as used from here on, also when its receipt is never stored. */
export function takeNextReceiptId(): string {
  const { id, number } = findNextReceiptId(getReceiptIdSettings());
  setSetting(BASE_INFO_KEYS.receiptNextNumber, String(number));
  return id;
}

/** For a number whose receipt never came to be; once another one was taken, it stays a gap. */
export function returnReceiptId(id: string): void {
  const { receiptPrefix, receiptNumberLength } = getReceiptIdSettings();
  const taken = getSetting(BASE_INFO_KEYS.receiptNextNumber);
  if (formatReceiptId(receiptPrefix, taken, receiptNumberLength) !== id) return;
  setSetting(BASE_INFO_KEYS.receiptNextNumber, String(Number(taken) - 1));
}

/** A counter that was set back, or a prefix that was used before, meets existing receipts: those numbers are skipped. */
function findNextReceiptId({ receiptPrefix, receiptNumberLength }: ReceiptIdForm): { id: string; number: number } {
  const last = Number.parseInt(getSetting(BASE_INFO_KEYS.receiptNextNumber), 10);
  // Beyond, adding 1 may change nothing.
  let number = Number.isSafeInteger(last) ? Math.max(0, last) + 1 : 1;
  for (let probe = FIRST_PROBE; ; probe = MAX_PROBE) {
    const ids = Array.from({ length: probe }, (_, offset) =>
      formatReceiptId(receiptPrefix, number + offset, receiptNumberLength),
    );
    const { rows } = initDatabase().execute("SELECT id FROM receipts WHERE id IN (SELECT value FROM json_each(?))", [
      JSON.stringify(ids),
    ]);
    const used = new Set(rows._array.map((row) => row.id));
    const free = ids.findIndex((id) => !used.has(id));
    if (free >= 0) return { id: ids[free]!, number: number + free };
    number += probe;
  }
}
