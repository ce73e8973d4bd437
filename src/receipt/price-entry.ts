import { decimalSeparator, formatNumber } from "../i18n";

/** An amount as it is being typed. */
export interface PriceEntry {
  /** Digits with at most one separator and two decimals; never empty. */
  readonly text: string;
  /** The next digit starts a new amount. */
  readonly isFresh: boolean;
}

const MAX_DECIMALS = 2;
/** Whoever types more has hit the wrong field. */
const MAX_DIGITS = 7;

export function startPriceEntry(value: number): PriceEntry {
  const formatted = formatNumber(Math.max(value, 0));
  const digits = formatted.replace(/\D/g, "");
  const separator = /[.,]/.exec(formatted.slice(-1 - MAX_DECIMALS))?.[0] ?? decimalSeparator();
  return { text: `${digits.slice(0, -MAX_DECIMALS)}${separator}${digits.slice(-MAX_DECIMALS)}`, isFresh: true };
}

export function getEntryValue({ text }: PriceEntry): number {
  const value = Number(text.replace(",", "."));
  return Number.isFinite(value) && value > 0 ? value : 0;
}

export function enterCharacters(entry: PriceEntry, characters: string): PriceEntry {
  // A pasted "1.000,50" is no single euro, and "0,125" no hundreds of them.
  const ungrouped = characters.replace(/(?<=(?<!\d)[1-9]\d{0,2}(?:[.,]\d{3})*)[.,](?=\d{3}(?!\d))/g, "");
  return [...ungrouped].reduce(enterCharacter, entry);
}

function enterCharacter(entry: PriceEntry, character: string): PriceEntry {
  const { text, isFresh } = entry;
  const separatorAt = text.search(/[.,]/);
  if (character === "." || character === ",") {
    if (isFresh) return { text: `0${decimalSeparator()}`, isFresh: false };
    return separatorAt < 0 ? { text: text + decimalSeparator(), isFresh } : entry;
  }
  if (!/^[0-9]$/.test(character)) return entry;
  if (isFresh || text === "0") return { text: character, isFresh: false };
  const hasRoom = separatorAt < 0 ? text.length < MAX_DIGITS : text.length - separatorAt - 1 < MAX_DECIMALS;
  return hasRoom ? { text: text + character, isFresh } : entry;
}

export function removeLastCharacter({ text }: PriceEntry): PriceEntry {
  const rest = text.slice(0, -1) || "0";
  return { text: rest, isFresh: rest === "0" };
}

export const EMPTY_ENTRY: PriceEntry = { text: "0", isFresh: true };
