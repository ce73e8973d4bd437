import { fromCents, isCheckoutTotalAllowed, receiptTotal, toCents } from "../sales/money";
import { reopenReceiptFromCheckout, resolveReceiptCurrency, startReceiptCheckout } from "../sales/receipt-lifecycle";
import { ReceiptNotMutableError } from "../sales/receipt-rows";
import type { Receipt } from "../sales/types";
import { runInTransaction } from "../storage/database";
import { requireReserve } from "../storage/reserve";
import { isSumUpConfigured } from "../storage/settings/sumup";
import { CardPaymentError } from "./card-errors";
import { deleteSumUpTransaction, insertSumUpTransaction, type SumUpTransaction } from "./transaction-store";

export interface CardCheckoutOptions {
  /** What happens just now, in the user's language. */
  onProgress?: (text: string) => void;
  /** The reader has the payment; the receipt is pending. */
  onPollingStart?: (receiptId: string) => void;
  /** The card service fails to answer: for as long as it does, nobody knows whether the customer has paid. */
  onUncertain?: () => void;
  /** Fires when nobody waits for the payment any more: the reader is stopped, and the receipt stays pending. */
  signal?: AbortSignal;
  /** A payment that the reader already asks for is ended instead of refusing the new one. */
  replaceReaderCheckout?: boolean;
  /** Recheck only: the reader works on that receipt instead. */
  onReceiptSwitch?: (receipt: Receipt) => void;
}

export function requirePayable(receipt: Receipt): void {
  if (!receipt.lines?.length) throw new CardPaymentError("checkout.receiptEmpty", "Receipt is empty");
  if (!isSumUpConfigured()) throw new CardPaymentError("checkout.notConfigured", "SumUp is not configured");
}

export function requireMinimumTotal(receipt: Receipt): void {
  if (isCheckoutTotalAllowed(receiptTotal(receipt))) return;
  throw new CardPaymentError("checkout.totalTooLow", "Receipt total must be at least €1.00");
}

/**
 * Stored before the reader is asked: whatever happens from then on, the till knows of the payment. The receipt is
 * pending and takes no changes, so that it stays what the customer pays.
 */
export function beginAttempt(
  receipt: Receipt,
  attempt: { id: string; readerId: string; clientTransactionId?: string },
): SumUpTransaction {
  requireReserve();
  const amountMinor = toCents(receiptTotal(receipt));
  const currency = resolveReceiptCurrency();
  const { id, lines } = receipt;
  return runInTransaction(() => {
    const started = startReceiptCheckout({ id, currency, total: fromCents(amountMinor), lines });
    // A receipt that was paid meanwhile comes back as it is.
    if (started.status !== "pending") throw new ReceiptNotMutableError();
    return insertSumUpTransaction({
      ...attempt,
      receiptId: id,
      foreignTransactionId: attempt.id,
      status: "processing",
      amountMinor,
      currency,
    });
  });
}

/** The service refused it: nobody is asked for a card, and the receipt is as before. */
export function withdrawAttempt({ id, receiptId }: SumUpTransaction): void {
  runInTransaction(() => {
    if (deleteSumUpTransaction(id)) reopenReceiptFromCheckout(receiptId);
  });
}
