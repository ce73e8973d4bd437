/*
 * Supplies the form's starting values, from a receipt line or from nothing. Numbers pass through
 * the helpers of sales/money, so a missing or incomplete line still gives a complete draft.
 */
import { clampRebatePct, normalizeLineQty, normalizeTaxRatePct, toNumber } from "../sales/money";
import { DEFAULT_TAX_RATE_PCT } from "../sales/tax-rates";
import type { ReceiptLine } from "../sales/types";

/** What the cashier edits of a receipt line. */
export interface ReceiptLineDraft {
  name: string;
  /** Null until it gets one. */
  price: number | null;
  qty: number;
  rebatePct: number;
  taxRate: number;
}

/** One field. */
export type ReceiptLinePatch = Partial<ReceiptLineDraft>;

export function emptyReceiptLineDraft(): ReceiptLineDraft {
  return { name: "", price: null, qty: 1, rebatePct: 0, taxRate: DEFAULT_TAX_RATE_PCT };
}

/**
 * Only null and undefined mean "no price yet": a price of 0 stays 0 and isn't turned into null.
 */
export function receiptLineDraftFromLine(line: ReceiptLine | null | undefined): ReceiptLineDraft {
  return {
    name: line?.name ?? "",
    price: line?.price == null ? null : toNumber(line.price),
    qty: normalizeLineQty(line?.qty),
    rebatePct: clampRebatePct(line?.rebatePct),
    taxRate: normalizeTaxRatePct(line?.taxRate),
  };
}
