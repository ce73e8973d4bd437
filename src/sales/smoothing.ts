import { trimmedText } from "../base/values";
import { isCashMovementReceipt } from "./cash-movement-lines";
import { persistOpenReceipt } from "./line-operations";
import { nextLineTime } from "./line-time";
import {
  fromCents,
  normalizeTaxRatePct,
  receiptLineTotal,
  receiptTotal,
  roundToCents,
  toCents,
  toNumber,
} from "./money";
import { isReturnLine } from "./return-limits";
import type { Receipt, ReceiptLine } from "./types";

/** In every language: lines without the mark are recognised by this name. */
export const SMOOTH_TOTAL_LINE_NAME = "Summe glätten";
/** What a customer display offers. */
export const SMOOTH_COIN_AMOUNTS = [0.5, 1, 2] as const;

export function isSmoothTotalLine(line: ReceiptLine | null | undefined): boolean {
  // Rewriting a line that comes back would let it be returned once more.
  if (!line || isReturnLine(line)) return false;
  if (line.isSmoothTotal === true) return true;
  return !trimmedText(line.productId) && !trimmedText(line.sku) && trimmedText(line.name) === SMOOTH_TOTAL_LINE_NAME;
}

export function hasSmoothTotalLine(receipt: Pick<Receipt, "lines"> | null | undefined): boolean {
  return (receipt?.lines ?? []).some(isSmoothTotalLine);
}

export function getSmoothTotalAmount(receipt: Pick<Receipt, "lines"> | null | undefined): number {
  return roundToCents(receiptTotal({ lines: (receipt?.lines ?? []).filter(isSmoothTotalLine) }));
}

/** The rate for the smoothing line: the highest of the goods on the receipt. */
export function highestReceiptTaxRate(lines: readonly ReceiptLine[]): number {
  const goods = lines.filter((line) => !isSmoothTotalLine(line));
  const counted = goods.filter((line) => toNumber(line.qty) !== 0);
  return Math.max(0, ...(counted.length > 0 ? counted : goods).map((line) => normalizeTaxRatePct(line.taxRate)));
}

/** Cents up to the next whole unit; 0 when there is nothing to round up. */
export function smoothRoundUpDeltaCents(receipt: Pick<Receipt, "lines"> | null | undefined): number {
  const totalCents = isCashMovementReceipt(receipt) ? 0 : toCents(receiptTotal(receipt));
  return totalCents > 0 ? (100 - (totalCents % 100)) % 100 : 0;
}

function addSmoothCents(receipt: Receipt | null | undefined, deltaCents: number): Receipt | null {
  // Cash that is put into the drawer is counted, not rounded.
  if (!receipt?.lines?.length || !(deltaCents > 0) || isCashMovementReceipt(receipt)) return null;
  const index = receipt.lines.findIndex(isSmoothTotalLine);
  const present = receipt.lines[index];
  const line: ReceiptLine = {
    id: present?.id ?? `line-smooth-${nextLineTime()}`,
    productId: null,
    sku: "",
    name: SMOOTH_TOTAL_LINE_NAME,
    qty: 1,
    price: fromCents((present ? toCents(receiptLineTotal(present)) : 0) + deltaCents),
    taxRate: highestReceiptTaxRate(receipt.lines),
    rebatePct: 0,
    imghash: "",
    imageUri: null,
    isSmoothTotal: true,
  };
  return { ...receipt, lines: present ? receipt.lines.with(index, line) : [...receipt.lines, line] };
}

/** These three change nothing stored; null means that there is nothing to do. */
export function roundUpSmoothTotal(receipt: Receipt | null | undefined): Receipt | null {
  return addSmoothCents(receipt, smoothRoundUpDeltaCents(receipt));
}

export function addCoinSmoothTotal(receipt: Receipt | null | undefined, amount: unknown): Receipt | null {
  return addSmoothCents(receipt, toCents(amount));
}

export function resetSmoothTotal(receipt: Receipt | null | undefined): Receipt | null {
  if (!receipt || !hasSmoothTotalLine(receipt)) return null;
  return { ...receipt, lines: receipt.lines.filter((line) => !isSmoothTotalLine(line)) };
}

function persistChange(changed: Receipt | null): Receipt | null {
  return changed && persistOpenReceipt(changed);
}

export function roundUpSmoothTotalOnReceipt(receipt: Receipt | null | undefined): Receipt | null {
  return persistChange(roundUpSmoothTotal(receipt));
}

export function addCoinSmoothTotalOnReceipt(receipt: Receipt | null | undefined, amount: unknown): Receipt | null {
  return persistChange(addCoinSmoothTotal(receipt, amount));
}

export function resetSmoothTotalOnReceipt(receipt: Receipt | null | undefined): Receipt | null {
  return persistChange(resetSmoothTotal(receipt));
}
