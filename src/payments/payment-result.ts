import { toText } from "../base/values";
import { formatMoney } from "../i18n/format";
import { fromCents, toCents } from "../sales/money";
import {
  finalizeReceipt,
  parkReceiptFromCheckout,
  reopenReceiptFromCheckout,
  resumeReceiptCheckout,
} from "../sales/receipt-lifecycle";
import { getReceipt } from "../sales/receipt-queries";
import { isReceiptInCheckout } from "../sales/running-checkouts";
import { getSalesServices, type PaidByCard } from "../sales/services";
import { runInTransaction } from "../storage/database";
import { storeSurely } from "../storage/reserve";
import { CardPaymentError, CheckoutSupersededError } from "./card-errors";
import { type SumUpTimer, sumupLog } from "./log";
import { publishSurplusCharges } from "./surplus-charges";
import {
  extractSumUpPaymentDetails,
  getSumUpTransaction,
  getSumUpTransactionByClientTransactionId,
  getSumUpTransactionByForeignTransactionId,
  listSumUpTransactionsForReceipt,
  mayPay,
  type SumUpTransaction,
  updateSumUpTransaction,
} from "./transaction-store";
import { mapTerminalSumUpStatus, readTransaction, type SumUpTransactionData } from "./transactions";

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
    getSumUpTransactionByClientTransactionId(toText(data.client_transaction_id)) ??
    getSumUpTransactionByForeignTransactionId(toText(data.foreign_transaction_id)) ??
    attempt;
  return { receiptId: txn.receiptId, txn };
}

/**
 * Each answer sets or clears what the till itself keeps in mind of the attempt. The database may have been exchanged
 * meanwhile, and its receipts bear the same numbers.
 */
function record(
  attempt: SumUpTransaction,
  data: SumUpTransactionData,
  { isWatched = false, surplus = "" }: { isWatched?: boolean; surplus?: SumUpTransaction["surplus"] } = {},
): SumUpTransaction {
  const recorded = updateSumUpTransaction(attempt.id, {
    ...extractSumUpPaymentDetails(data),
    sumupTransactionId: toText(data.id),
    status: mapTerminalSumUpStatus(data.status ?? "CANCELLED"),
    raw: data.status ? data : attempt.raw,
    watchedSince: isWatched ? new Date().toISOString() : "",
    surplus,
  });
  if (!recorded) throw new CheckoutSupersededError("The payment is not in this database");
  return recorded;
}

/**
 * Records that nothing was charged, and gives the receipt back unless another attempt may pay it. What only silence
 * says (no status) is looked up again for a day.
 */
export function recordUnpaid(attempt: SumUpTransaction, data: SumUpTransactionData, isInBackground = false): void {
  runInTransaction(() => {
    const { receiptId } = record(attempt, data, { isWatched: !data.status });
    giveBack(receiptId, isInBackground);
  });
  if (attempt.stage === "surplus") publishSurplusCharges();
}

/** In the background it goes to the parked ones: open, it would get the next customer's goods. */
function giveBack(receiptId: string, isInBackground: boolean): void {
  if (listSumUpTransactionsForReceipt(receiptId).some(mayPay) || getReceipt(receiptId)?.status !== "pending") return;
  if (isInBackground) parkReceiptFromCheckout(receiptId);
  else reopenReceiptFromCheckout(receiptId);
}

/**
 * The one place where a card payment pays a receipt. That the customer has paid is stored first: whatever fails
 * afterwards, the receipt stays pending until a recheck completes it.
 */
export async function applyPaid(
  given: SumUpTransaction,
  data: SumUpTransactionData,
  { timer = null, isInBackground = false }: { timer?: SumUpTimer | null; isInBackground?: boolean } = {},
): Promise<CardPaymentResult> {
  const { receiptId, txn } = resolveReceiptForTransaction(given, data);
  (timer?.log ?? sumupLog)("[SumUp] Payment successful", data);
  storeSurely(() => bookCharge(txn, data, isInBackground));
  const services = getSalesServices();
  try {
    await services.finishTseTransaction(receiptId, "card");
    timer?.log("[SumUp] TSE finish done");
  } catch (error) {
    console.error("[TSE] Finish failed during card checkout:", error);
    timer?.log("[SumUp] TSE finish failed — receipt will still be paid");
  }
  const transaction = getSumUpTransaction(txn.id);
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

/** That it was charged is stored already; earlier versions stored the service's answer as it came. */
export function applyCharged(attempt: SumUpTransaction, isInBackground = false): Promise<CardPaymentResult> {
  return applyPaid(attempt, readTransaction({ status: "SUCCESSFUL", ...attempt.raw }), { isInBackground });
}

/** The service may tell only later how much a charge without a receipt was. */
export function correctSurplus(attempt: SumUpTransaction, { amount }: SumUpTransactionData): SumUpTransaction {
  const amountMinor = toCents(amount);
  if (amount === undefined || amountMinor === attempt.amountMinor) return attempt;
  const corrected = updateSumUpTransaction(attempt.id, { amountMinor, raw: { ...attempt.raw, amount } });
  publishSurplusCharges();
  return corrected ?? attempt;
}

/**
 * A charge pays its receipt only with exactly that total, and only once. One that had been taken for unpaid was given
 * back to the cashier: it is pending again from here on, as if nothing had happened. Money that no receipt takes is
 * somebody's to give back.
 */
function bookCharge(attempt: SumUpTransaction, data: SumUpTransactionData, isInBackground: boolean): void {
  const { id, receiptId, amountMinor, currency, stage } = attempt;
  if (isInBackground && isReceiptInCheckout(receiptId)) throw new CheckoutSupersededError("The receipt is being paid");
  const chargedCents = data.amount === undefined ? amountMinor : toCents(data.amount);
  const left = runInTransaction(() => {
    const receipt = getReceipt(receiptId);
    const isItsPayer = stage === "charged" && receipt?.status === "paid";
    const isFree = receipt?.status === "open" || receipt?.status === "parked";
    const isPayable = (isFree || receipt?.status === "pending") && toCents(receipt?.total) === chargedCents;
    if (isItsPayer || isPayable) {
      if (stage !== "charged") record(attempt, data);
      if (isFree) resumeReceiptCheckout(receiptId);
      return null;
    }
    record(attempt, data, { isWatched: true, surplus: "open" });
    updateSumUpTransaction(id, { amountMinor: chargedCents });
    giveBack(receiptId, isInBackground);
    return { totalCents: toCents(receipt?.total), isOver: !isFree && receipt?.status !== "pending" };
  });
  if (!left) return;
  publishSurplusCharges();
  const amount = formatMoney(fromCents(chargedCents), { currency });
  if (isInBackground || left.isOver) {
    throw new CardPaymentError(
      "paymentTerminal.surplus",
      "Receipt {{receiptId}}: {{amount}} too much were charged to a card. Refund them in SumUp.",
      { receiptId, amount },
    );
  }
  throw new CardPaymentError(
    "checkout.amountDiffers",
    "{{paid}} have already been paid by card, but the receipt is for {{total}}. Change the receipt, or refund the payment in SumUp.",
    { paid: amount, total: formatMoney(fromCents(left.totalCents), { currency }) },
  );
}
