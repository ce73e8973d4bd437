import { toCents } from "../../sales/money";

/** Characters across the paper, in the normal font and in the text form. */
export const MONOSPACE_WIDTH = 48;
export const TAX_RATE_COL_WIDTH = 6;
export const TAX_AMOUNT_COL_WIDTH = 12;

/** Counted as characters, those that nobody sees would shift the columns. */
export const dropInvisible = (text: string): string =>
  text.normalize().replace(/\p{Default_Ignorable_Code_Point}|(?![\t\r\n])\p{Cc}/gu, "");

export const rule = (): string => "-".repeat(MONOSPACE_WIDTH);
export const doubleRule = (): string => "=".repeat(MONOSPACE_WIDTH);

/** Nothing is cut: without room, one blank stands between the two. */
export function pairLine(left: string, right: string, width = MONOSPACE_WIDTH): string {
  return left + " ".repeat(Math.max(1, width - left.length - right.length)) + right;
}

/** A value that doesn't fit beside its label continues on further lines. */
export function wrapPairLine(label: string, value: string, width = MONOSPACE_WIDTH): string {
  const room = width - label.length - 1;
  if (value.length <= Math.max(0, room)) return pairLine(label, value, width);
  const beside = room < 1 ? "" : value.slice(0, room);
  const first = `${label} ${beside}`.trimEnd();
  return [first, ...chunkString(value.slice(beside.length), width)].join("<BR>");
}

/** The middle text is cut so that the right one fits. */
export function tripleColumnLine(first: string, firstWidth: number, middle: string, right: string): string {
  const start = first.slice(0, firstWidth).padEnd(firstWidth);
  const room = Math.max(0, MONOSPACE_WIDTH - firstWidth - right.length - 1);
  return pairLine(start + middle.slice(0, room), right);
}

export function chunkString(text: string, size: number): string[] {
  const pieces: string[] = [];
  for (let start = 0; start < text.length; start += size) pieces.push(text.slice(start, start + size));
  return pieces;
}

export function formatTaxTableLine(rate: string, ...amounts: [net: string, tax: string, gross: string]): string {
  const columns = amounts.map((amount) => amount.slice(-TAX_AMOUNT_COL_WIDTH).padStart(TAX_AMOUNT_COL_WIDTH));
  return rate.slice(0, TAX_RATE_COL_WIDTH).padEnd(TAX_RATE_COL_WIDTH) + columns.join("");
}

export function formatTextAmount(amount: unknown, locale: string): string {
  const cents = toCents(amount);
  const digits = String(Math.abs(cents)).padStart(3, "0");
  const separator = locale.toLowerCase().startsWith("en") ? "." : ",";
  return `${cents < 0 ? "-" : ""}${digits.slice(0, -2)}${separator}${digits.slice(-2)}`;
}

export function textCurrencySymbol(currency: string | null | undefined): string {
  const code = currency?.trim().toUpperCase() || "EUR";
  return code === "EUR" ? "€" : code;
}
