/*
 * Turns an open or pending receipt into the plain record that a display may draw, with texts
 * trimmed or defaulted and amounts rounded to cents. The totals come from the same calculations
 * that sales uses, so the display does not add up lines itself. A receipt in another state gives
 * null, which removes it from the display.
 */
import { toText, trimmedText } from "../base/values";
import {
  clampRebatePct,
  receiptLineGrossTotal,
  receiptLineTotal,
  receiptLineUnitPrice,
  receiptRebatePct,
  receiptRebateSaved,
  receiptTaxRows,
  receiptTotal,
  roundToCents,
  toNumber,
} from "../sales/money";
import type { Receipt, ReceiptLine } from "../sales/types";
import type { CustomerDisplayLineSnapshot, CustomerDisplayReceiptSnapshot } from "../storage/app-state";

const CUSTOMER_DISPLAY_SNAPSHOT_STATUSES: readonly string[] = ["open", "pending"];

/** What a customer may see of the receipt; null once it is parked, paid or cancelled. */
export function buildCustomerDisplayReceiptSnapshot(
  receipt: Receipt | null | undefined,
): CustomerDisplayReceiptSnapshot | null {
  // A receipt without a status counts as open.
  if (!receipt || !CUSTOMER_DISPLAY_SNAPSHOT_STATUSES.includes(receipt.status ?? "open")) return null;
  const { lines } = receipt;
  return {
    id: toText(receipt.id),
    currency: receipt.currency || "EUR",
    total: roundToCents(receiptTotal(receipt)),
    rebateSaved: roundToCents(receiptRebateSaved(lines)),
    rebatePct: receiptRebatePct(lines),
    customerNumber: trimmedText(receipt.customerNumber) || null,
    externalOrderNumber: trimmedText(receipt.externalOrderNumber) || null,
    taxes: receiptTaxRows(lines, true).map(({ rate, tax }) => ({ rate, amount: tax })),
    lines: lines.map(describeLine),
  };
}

function describeLine(line: ReceiptLine): CustomerDisplayLineSnapshot {
  // A line whose price is not yet known gets null for its four amounts. Rounding a missing price
  // to 0 would make the article look free; a price of 0 is kept as 0.
  const amountOf = (calculate: (line: ReceiptLine) => number) =>
    line.price == null ? null : roundToCents(calculate(line));
  return {
    id: toText(line.id),
    productId: toText(line.productId) || null,
    sku: trimmedText(line.sku) || null,
    imghash: trimmedText(line.imghash) || null,
    name: toText(line.name),
    qty: toNumber(line.qty),
    unitPrice: amountOf(receiptLineUnitPrice),
    basePrice: amountOf(({ price }) => toNumber(price)),
    rebatePct: clampRebatePct(line.rebatePct),
    taxRate: toNumber(line.taxRate),
    grossTotal: amountOf(receiptLineGrossTotal),
    total: amountOf(receiptLineTotal),
  };
}
