import { toText } from "../platform/values";
import { getReceipt } from "../sales/receipt-queries";
import { CardPaymentError, hasMessageKey, isSuperseded, paymentError } from "./card-errors";
import { applyPaid, type CardPaymentResult, recordUnpaid } from "./payment-result";
import { examineAttempt, hasReaderShown } from "./payment-verdict";
import { stopReader } from "./reader-stop";
import { type PollOptions, pollTransaction } from "./transaction-poll";
import { LITE_READER_ID, listSumUpTransactionsForReceipt, type SumUpTransaction } from "./transaction-store";

/**
 * Waits for the attempt's end. A payment pays its receipt; else the answer says why there is none, and the receipt is
 * open again. When nobody waits any more, the reader is stopped and everything stays as it is.
 */
export async function settleAttempt(
  attempt: SumUpTransaction,
  options: PollOptions = {},
): Promise<CardPaymentResult | CardPaymentError> {
  if (attempt.stage === "charged") return completePaid(attempt, options);
  try {
    const { verdict, timer } = await pollTransaction(attempt, options);
    if (verdict.outcome === "paid") return await applyPaid(attempt, verdict.data, timer);
    if (verdict.outcome === "open") {
      throw new CardPaymentError("checkout.paymentStillPending", "Payment still pending on SumUp");
    }
    recordUnpaid(attempt, verdict.data, options.isInBackground);
    if (verdict.data.status) return paymentError(verdict.data.status);
    if (!attempt.clientTransactionId) {
      // The service never answered to it, and nobody has cancelled anything.
      return new CardPaymentError("checkout.cardNotCharged", "The card was not charged. The receipt is open again.");
    }
    if (!verdict.isReaderAway) return new CardPaymentError("checkout.paymentCancelled", "Payment cancelled");
    // Back in the network, it might go on asking.
    await stopReader(attempt.readerId, false);
    return new CardPaymentError("checkout.readerWentOffline", "Reader went offline — payment cancelled");
  } catch (error) {
    if (isSuperseded(error) && !options.isInBackground) await stopReader(attempt.readerId, hasReaderShown(attempt));
    throw error;
  }
}

/** The customer has paid, but the receipt wasn't completed then. */
async function completePaid(attempt: SumUpTransaction, { signal, isInBackground }: PollOptions) {
  const { raw } = attempt;
  try {
    return await applyPaid(attempt, { status: "SUCCESSFUL", ...raw });
  } catch (error) {
    if (!hasMessageKey(error, "checkout.amountDiffers")) throw error;
    const verdict = await examineAttempt(attempt, signal).catch(() => null);
    if (verdict?.outcome !== "unpaid" || toText(verdict.data.status).toUpperCase() !== "REFUNDED") throw error;
    recordUnpaid(attempt, verdict.data, isInBackground);
    return paymentError(verdict.data.status);
  }
}

/**
 * The guard before every charge: the payment that one of the receipt's attempts brought in, or why the last of them
 * brought none. Null: nothing was open, and nobody was asked.
 */
export async function settleAttempts(
  receiptId: string,
  options: PollOptions,
): Promise<CardPaymentResult | CardPaymentError | null> {
  let settled: CardPaymentResult | CardPaymentError | null = null;
  for (const attempt of listSumUpTransactionsForReceipt(receiptId).reverse()) {
    // What the till concluded from the service's silence is asked again. The device's own module can't be asked.
    if (attempt.stage === "refused" || (attempt.stage === "open" && attempt.readerId === LITE_READER_ID)) continue;
    settled = await settleAttempt(attempt, options);
    if (!(settled instanceof Error)) return settled;
  }
  return settled;
}

/** For a receipt that was paid while somebody else had the same question. */
export function findResultOfPaid(receiptId: string): CardPaymentResult | null {
  const transaction = listSumUpTransactionsForReceipt(receiptId).find(({ stage }) => stage === "charged");
  if (!transaction || getReceipt(receiptId)?.status !== "paid") return null;
  return {
    receiptId,
    transactionId: transaction.id,
    status: toText(transaction.raw?.status),
    receipt: { id: receiptId, status: "paid" },
    transaction,
  };
}
