import { roundDecimals } from "../base/values";
import { STANDARD_TAX_RATES_PCT } from "./tax-rates";
import type { ReceiptLine, TaxRow } from "./types";

/** The least total that a card checkout accepts. */
export const MIN_CHECKOUT_TOTAL = 1;

type Lines = readonly ReceiptLine[] | null | undefined;

/** Stored and synced amounts may be texts or missing: whatever is no number counts as 0. */
export function toNumber(value: unknown): number {
  const number = typeof value === "string" ? Number(value) : value;
  return typeof number === "number" && !Number.isNaN(number) ? number : 0;
}

export function toFiniteNumber(value: unknown): number {
  const number = toNumber(value);
  return Number.isFinite(number) ? number : 0;
}

/** False for what stands in an amount's place and is no number. Read as 0, it would be sold for nothing or untaxed. */
export const isAmountOrMissing = (value: unknown): boolean => Number.isFinite(Number(value ?? 0));

/** The one way from an amount to whole cents: whoever compares, stores, signs or pays out money goes through here. */
export function toCents(amount: unknown): number {
  return Math.round(roundDecimals(toFiniteNumber(amount), 2) * 100) + 0;
}

export function fromCents(cents: number): number {
  return cents / 100;
}

export function roundToCents(amount: unknown): number {
  return fromCents(toCents(amount));
}

export function clampRebatePct(value: unknown): number {
  return Math.min(100, Math.max(0, toFiniteNumber(value)));
}

/** Whole percent: 0.19 and 19 are the same rate. */
export function normalizeTaxRatePct(rate: unknown): number {
  const number = toFiniteNumber(rate);
  return Math.round(number > 0 && number < 1 ? number * 100 : number) + 0;
}

export function receiptLineGrossTotal(line: ReceiptLine): number {
  return toNumber(line.qty) * toNumber(line.price);
}

export function receiptLineUnitPrice(line: ReceiptLine): number {
  return toNumber(line.price) * (1 - clampRebatePct(line.rebatePct) / 100);
}

export function receiptLineTotal(line: ReceiptLine): number {
  return receiptLineGrossTotal(line) * (1 - clampRebatePct(line.rebatePct) / 100) + toNumber(line.settlement);
}

export function receiptLineRebateSaved(line: ReceiptLine): number {
  return (receiptLineGrossTotal(line) * clampRebatePct(line.rebatePct)) / 100;
}

function sumLines(lines: Lines, amountOf: (line: ReceiptLine) => number): number {
  return (lines ?? []).reduce((sum, line) => sum + amountOf(line), 0);
}

export function receiptTotal(receipt: { lines?: Lines } | null | undefined): number {
  return sumLines(receipt?.lines, receiptLineTotal);
}

/** Before rebates. */
export function receiptGrossTotal(lines: Lines): number {
  return sumLines(lines, receiptLineGrossTotal);
}

export function receiptRebateSaved(lines: Lines): number {
  return sumLines(lines, receiptLineRebateSaved);
}

/** With one decimal. */
export function receiptRebatePct(lines: Lines): number {
  const gross = receiptGrossTotal(lines);
  const saved = receiptRebateSaved(lines);
  return gross > 0 && saved > 0 ? Math.round((saved / gross) * 1000) / 10 : 0;
}

/**
 * The receipt's total in whole cents, divided over the tax rates of its lines (whole percent, ascending).
 * The parts always add up to the payment: cents that rounding each rate by itself would lose or invent go to the
 * rates that were rounded furthest. Lines with the opposite sign, as in a full return, give exactly the opposite parts.
 * Whatever names a receipt's gross by tax rate takes it from here: signature, screen, paper and closing.
 */
export function divideGrossByTaxRate(lines: Lines): Map<number, number> {
  const amounts = new Map<number, number>();
  for (const line of lines ?? []) {
    const amount = receiptLineTotal(line);
    const rate = normalizeTaxRatePct(line.taxRate);
    if (amount !== 0) amounts.set(rate, (amounts.get(rate) ?? 0) + amount);
  }
  const parts = [...amounts]
    .sort(([a], [b]) => a - b)
    .map(([rate, amount]) => ({ rate, cents: toCents(amount), lost: amount - roundToCents(amount) }));
  const missing = toCents(receiptTotal({ lines })) - parts.reduce((sum, { cents }) => sum + cents, 0);
  const sign = Math.sign(missing);
  const furthestFirst = parts.toSorted((a, b) => sign * (b.lost - a.lost));
  for (const part of furthestFirst.slice(0, Math.abs(missing))) part.cents += sign;
  return new Map(parts.map(({ rate, cents }) => [rate, cents]));
}

/** For a gross of one or many receipts: sum up their cents first, as taxes rounded for each of them don't add up. */
export function taxRowOf(ratePct: number, grossCents: number): TaxRow {
  const gross = fromCents(grossCents);
  const taxCents = ratePct > 0 ? toCents((gross * ratePct) / (100 + ratePct)) : 0;
  return { rate: ratePct, net: fromCents(grossCents - taxCents), tax: fromCents(taxCents), gross };
}

/** Of one receipt, by ascending rate. Paper shows them all; screens leave out rates that no line can be given here. */
export function receiptTaxRows(lines: Lines, isForScreen = false): TaxRow[] {
  const rows = [...divideGrossByTaxRate(lines)].map(([rate, cents]) => taxRowOf(rate, cents));
  return isForScreen ? rows.filter(({ rate }) => STANDARD_TAX_RATES_PCT.includes(rate)) : rows;
}

/** The tax included in the receipt's gross at that rate. */
export function receiptTaxAmountForRate(lines: Lines, ratePct: number): number {
  return receiptTaxRows(lines).find(({ rate }) => rate === ratePct)?.tax ?? 0;
}

export function receiptActiveTaxRates(lines: Lines): number[] {
  return receiptTaxRows(lines, true).map(({ rate }) => rate);
}

export function firstUnpricedLineName(receipt: { lines?: Lines } | null | undefined): string | null {
  return receipt?.lines?.find((line) => line.price == null)?.name ?? null;
}

export function isCheckoutTotalAllowed(total: unknown): boolean {
  return toCents(total) >= toCents(MIN_CHECKOUT_TOTAL);
}

/** Cash covers the total; a refund needs none. */
export function isCashEnough(total: unknown, given: unknown): boolean {
  return toCents(given) >= Math.max(0, toCents(total));
}

/** Never below 0; for a refund it is the whole amount due to the customer. */
export function cashChange(total: unknown, given: unknown): number {
  return fromCents(Math.max(0, toCents(given) - toCents(total)));
}

export function normalizeLineQty(qty: unknown): number {
  return toFiniteNumber(qty) || 1;
}

/** Quantities may be weights; sums of them carry binary dust that must not leave a line behind. */
export function roundQty(qty: number): number {
  return Math.round(qty * 1e6) / 1e6 + 0;
}

/** Steps across 0, never onto it. */
export function stepLineQty(qty: unknown, delta: unknown): number {
  const step = toNumber(delta);
  return normalizeLineQty(qty) + step || (step > 0 ? 1 : -1);
}
