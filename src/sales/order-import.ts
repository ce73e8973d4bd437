/*
 * Converts a synced order into a new open receipt. The raw amounts are checked first, then the
 * items become lines, and one transaction creates the receipt, writes its content and sets the
 * customer. The TSE transaction starts once all of that is stored.
 */
import { toNumberOrNull, trimmedText } from "../base/values";
import { runInTransaction } from "../storage/database";
import { nextLineTime } from "./line-time";
import { isAmountOrMissing, normalizeTaxRatePct, receiptTotal } from "./money";
import { createOpenReceipt, setReceiptCustomer, updateOpenReceiptContent } from "./receipt-lifecycle";
import { startTseInBackground } from "./services";
import type { Receipt, ReceiptLine, SyncOrder, SyncOrderItem } from "./types";

/** Items that the customer sent back are left out. */
export function orderItemsToReceiptLines(order: SyncOrder): ReceiptLine[] {
  return (order.orderItems ?? []).filter((item) => trimmedText(item.isReturn) !== "1").map(toReceiptLine);
}

/** A new open receipt with the order's goods, number and customer, or nothing at all. */
export function createReceiptFromOrder(order: SyncOrder): Receipt {
  // Checked on the raw values, returned items included, because the conversion to lines has
  // fallbacks that would hide an unreadable price. Missing amounts pass.
  const amounts = (order.orderItems ?? []).flatMap(({ priceGross, priceNet, vat }) => [priceGross, priceNet, vat]);
  if (!amounts.every(isAmountOrMissing)) throw new Error("The order has a price or tax that is no number");
  const lines = orderItemsToReceiptLines(order);
  const customerNumber = trimmedText(order.customerNumber);
  const receipt = runInTransaction(() => {
    const created = createOpenReceipt();
    const filled = updateOpenReceiptContent({
      id: created.id,
      currency: order.currencyIso || created.currency,
      total: receiptTotal({ lines }),
      lines,
      externalOrderNumber: trimmedText(order.externalOrderNumber) || trimmedText(order.orderNumber),
    });
    return customerNumber ? setReceiptCustomer(filled.id, customerNumber) : filled;
  });
  // Outside the transaction, so that a receipt that was rolled back never gets a TSE transaction.
  startTseInBackground(receipt, "order receipt transaction");
  return receipt;
}

function toReceiptLine(item: SyncOrderItem): ReceiptLine {
  const qty = toNumberOrNull(item.quantity);
  const taxRate = normalizeTaxRatePct(item.vat);
  // Only a gross price that reads as null falls back to the net one; a gross of 0 stays 0.
  return {
    id: `line-order-${nextLineTime()}-${item.orderItemId ?? "x"}`,
    productId: item.productId ? String(item.productId) : null,
    sku: trimmedText(item.sku),
    name: trimmedText(item.name) || "Artikel",
    qty: qty !== null && qty > 0 ? qty : 1,
    price: Math.max(0, toNumberOrNull(item.priceGross) ?? withTax(toNumberOrNull(item.priceNet) ?? 0, taxRate)),
    taxRate,
    rebatePct: 0,
    imageUri: null,
  };
}

/** Finer than cents: an order's sums are made of its net prices, which rounding each unit would miss. */
function withTax(net: number, taxRatePct: number): number {
  // Net 0.084 at 7 % gives 0.0899, so 100 units cost 8.99; a unit price of 0.09 would make it
  // 9.00.
  return Number((net * (1 + taxRatePct / 100)).toFixed(4));
}
