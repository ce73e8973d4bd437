import { formatMoney } from "../i18n/format";
import { toText } from "../platform/values";
import { fromCents, toCents } from "../sales/money";
import { finalizeReceipt, parkReceiptFromCheckout, reopenReceiptFromCheckout } from "../sales/receipt-lifecycle";
import { getReceipt } from "../sales/receipt-queries";
import { getSalesServices, type PaidByCard } from "../sales/services";
import { runInTransaction } from "../storage/database";
import { CardPaymentError, CheckoutSupersededError } from "./card-errors";
import { type SumUpTimer, sumupLog } from "./log";
import {
  extractSumUpPaymentDetails,
  getSumUpTransaction,
  getSumUpTransactionByClientTransactionId,
  getSumUpTransactionByForeignTransactionId,
  listSumUpTransactionsForReceipt,
  type SumUpTransaction,
  updateSumUpTransaction,
} from "./transaction-store";
import { mapTerminalSumUpStatus, type SumUpTransactionData } from "./transactions";

export interface CardPaymentResult extends PaidByCard {
  transactionId: string;
  /** As the card service names it. */
  status: string;
  receipt: { id: string; status: "paid" };
  transaction: SumUpTransaction;
}

/** Receipt and attempt to which the payment belongs by its own ids. */
export function resolveReceiptForTransaction(
  attempt: SumUpTransaction,
  data: SumUpTransactionData,
): { receiptId: string; txn: SumUpTransaction } {
  const txn =
    getSumUpTransactionByClientTransactionId(toText(data.client_transaction_id ?? data.clientTransactionId)) ??
    getSumUpTransactionByForeignTransactionId(toText(data.foreign_transaction_id ?? data.foreignTransactionId)) ??
    attempt;
  return { receiptId: txn.receiptId, txn };
}

/** The database may have been exchanged meanwhile, and its receipts bear the same numbers. */
function record(attempt: SumUpTransaction, data: SumUpTransactionData): SumUpTransaction {
  const recorded = updateSumUpTransaction(attempt.id, {
    ...extractSumUpPaymentDetails(data),
    sumupTransactionId: toText(data.id),
    status: mapTerminalSumUpStatus(data.status ?? "CANCELLED"),
    raw: data.status ? data : attempt.raw,
  });
  if (!recorded) throw new CheckoutSupersededError("The payment is not in this database");
  return recorded;
}

/**
 * Records that nothing was charged, and gives the receipt back unless another attempt may have paid it. In the
 * background it goes to the parked ones: open, it would get the next customer's goods.
 */
export function recordUnpaid(attempt: SumUpTransaction, data: SumUpTransactionData, isInBackground = false): void {
  runInTransaction(() => {
    const { receiptId } = record(attempt, data);
    const isUnpaid = listSumUpTransactionsForReceipt(receiptId).every(
      ({ stage }) => stage === "refused" || stage === "silent",
    );
    if (!isUnpaid || getReceipt(receiptId)?.status !== "pending") return;
    if (isInBackground) parkReceiptFromCheckout(receiptId);
    else reopenReceiptFromCheckout(receiptId);
  });
}

/**
 * The one place where a card payment pays a receipt. That the customer has paid is stored first: whatever fails
 * afterwards, the receipt stays pending until a recheck completes it.
 */
export async function applyPaid(
  given: SumUpTransaction,
  data: SumUpTransactionData,
  timer: SumUpTimer | null = null,
): Promise<CardPaymentResult> {
  const { receiptId, txn } = resolveReceiptForTransaction(given, data);
  const attempt = txn.stage === "charged" ? txn : record(txn, data);
  (timer?.log ?? sumupLog)("[SumUp] Payment successful", data);
  refuseOtherAmount(attempt, data);
  const services = getSalesServices();
  try {
    await services.finishTseTransaction(receiptId, "card");
    timer?.log("[SumUp] TSE finish done");
  } catch (error) {
    console.error("[TSE] Finish failed during card checkout:", error);
    timer?.log("[SumUp] TSE finish failed — receipt will still be paid");
  }
  const transaction = getSumUpTransaction(attempt.id);
  if (!transaction) throw new CheckoutSupersededError("The payment is not in this database");
  finalizeReceipt({ id: receiptId });
  timer?.log("[SumUp] Receipt finalized");
  void services.requestOrderSync().catch(() => {});
  return {
    receiptId,
    transactionId: transaction.id,
    status: toText(data.status),
    receipt: { id: receiptId, status: "paid" },
    transaction,
  };
}

/** Neither paid nor charged again: the cashier changes the receipt back, or refunds the payment. */
function refuseOtherAmount({ receiptId, amountMinor }: SumUpTransaction, { amount }: SumUpTransactionData): void {
  const chargedCents = amount === undefined ? amountMinor : toCents(amount);
  const totalCents = toCents(getReceipt(receiptId)?.total);
  if (chargedCents === totalCents) return;
  throw new CardPaymentError(
    "checkout.amountDiffers",
    "{{paid}} have already been paid by card, but the receipt is for {{total}}. Change the receipt, or refund the payment in SumUp.",
    { paid: formatMoney(fromCents(chargedCents)), total: formatMoney(fromCents(totalCents)) },
  );
}
