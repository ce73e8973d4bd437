import { clampRebatePct, normalizeLineQty, normalizeTaxRatePct, toNumber } from "../sales/money";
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
  return { name: "", price: null, qty: 1, rebatePct: 0, taxRate: 19 };
}

export function receiptLineDraftFromLine(line: ReceiptLine | null | undefined): ReceiptLineDraft {
  return {
    name: line?.name ?? "",
    price: line?.price == null ? null : toNumber(line.price),
    qty: normalizeLineQty(line?.qty),
    rebatePct: clampRebatePct(line?.rebatePct),
    taxRate: normalizeTaxRatePct(line?.taxRate),
  };
}
