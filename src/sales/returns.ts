/*
 * Works out what of a paid receipt can still be returned and opens the return for it. Returned
 * quantities are summed by line id and taken off the sold ones; what is left becomes lines with
 * negative quantities. attachReturnMeta shows the same figures on a receipt, while
 * startReturnReceiptFrom settles the cents and stores the lines. Nothing is cached here: unless
 * the caller passes the returns, they are read anew.
 */
import { isCashMovementReceipt } from "./cash-movement-lines";
import { fillEmptyReceipt } from "./cash-movements";
import { nextLineTime } from "./line-time";
import { roundQty, toNumber } from "./money";
import { listReturnsOfReceipt } from "./receipt-queries";
import { hasStatus } from "./receipt-state";
import { isActiveReturn, sumReturnedQty } from "./return-limits";
import { settleLastReturn } from "./return-settlement";
import type { Receipt, ReceiptLine, ReceiptReturnMeta, ReturnedLine } from "./types";

const NOTHING_TO_RETURN = "NOTHING_TO_RETURN";

/** Without a list the stored returns count. */
export function getReturnedQtyByLineId(receiptId: string, returns?: readonly Receipt[]): Map<string, number> {
  return sumReturnedQty(returns ?? listReturnsOfReceipt(receiptId));
}

/** Older order receipts hold lines that share an id: what came back of it counts for the first of them first. */
function withReturnedQty(lines: readonly ReceiptLine[], returned: ReadonlyMap<string, number>): ReturnedLine[] {
  // A copy, because each line takes its share out of it.
  const left = new Map(returned);
  const last = new Map(lines.map((line, index) => [line.id, index]));
  return lines.map((line, index) => {
    const qty = toNumber(line.qty);
    const available = left.get(line.id) ?? 0;
    // The last line of an id takes all that remains, even above its own quantity, so that nothing
    // returned goes missing. With 3 back for lines of 1 and 2, the first takes 1 and the last 2.
    const returnedQty = last.get(line.id) === index ? available : Math.min(available, Math.max(0, qty));
    left.set(line.id, roundQty(available - returnedQty));
    return {
      ...line,
      returnedQty,
      fullyReturned: qty > 0 && returnedQty >= qty,
      partiallyReturned: qty > 0 && returnedQty > 0 && returnedQty < qty,
    };
  });
}

/** Return lines for everything that is left to return. Cash put in comes out as a withdrawal: returned, it would lower the turnover. */
export function buildRemainingReturnLines(
  receipt: Receipt | null | undefined,
  returns?: readonly Receipt[],
): ReceiptLine[] {
  // A return can't be returned itself, and an unpaid receipt has nothing to give back.
  if (!receipt || receipt.returnOf?.trim() || !hasStatus(receipt, "paid")) return [];
  if (isCashMovementReceipt(receipt)) return [];
  const now = nextLineTime();
  return withReturnedQty(receipt.lines, getReturnedQtyByLineId(receipt.id, returns)).flatMap((line) => {
    const left = roundQty(toNumber(line.qty) - line.returnedQty);
    // Lines sold with a negative quantity drop out here too, not only those that came back in
    // full.
    if (left <= 0) return [];
    return {
      id: `line-return-${now}-${line.id}`,
      productId: line.productId ?? null,
      sku: line.sku ?? "",
      name: line.name,
      qty: -left,
      price: toNumber(line.price),
      taxRate: line.taxRate ?? 0,
      rebatePct: line.rebatePct ?? 0,
      imageUri: line.imageUri ?? null,
      returnedFromLineId: String(line.id),
    };
  });
}

export function canStartReturn(receipt: Receipt | null | undefined, returns?: readonly Receipt[]): boolean {
  return buildRemainingReturnLines(receipt, returns).length > 0;
}

export function attachReturnMeta(receipt: Receipt, returns?: readonly Receipt[]): ReceiptReturnMeta;
export function attachReturnMeta(
  receipt: Receipt | null | undefined,
  returns?: readonly Receipt[],
): ReceiptReturnMeta | null;
export function attachReturnMeta(
  receipt: Receipt | null | undefined,
  returns?: readonly Receipt[],
): ReceiptReturnMeta | null {
  if (!receipt) return null;
  // Filtered once, so that the line figures, the list and canReturn rest on the same returns.
  const active = receipt.returnOf ? [] : (returns ?? listReturnsOfReceipt(receipt.id)).filter(isActiveReturn);
  return {
    ...receipt,
    lines: withReturnedQty(receipt.lines, sumReturnedQty(active)),
    hasReturns: active.length > 0,
    returnReceipts: active,
    canReturn: canStartReturn(receipt, active),
  };
}

export function startReturnReceiptFrom(paid: Receipt): Receipt {
  const lines = buildRemainingReturnLines(paid);
  // Thrown before anything is stored; callers can tell the case by its code.
  if (lines.length === 0) throw Object.assign(new Error(NOTHING_TO_RETURN), { code: NOTHING_TO_RETURN });
  // Rounded partial refunds can miss the price paid: if two cost 0.99 and the first return gave
  // 0.50, the last one has to give 0.49.
  const settled = settleLastReturn({ id: "", returnOf: paid.id, lines });
  return fillEmptyReceipt({ lines: settled, currency: paid.currency, returnOf: paid.id }, "return transaction");
}
