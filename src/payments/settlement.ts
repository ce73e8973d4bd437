import { toText } from "../base/values";
import { getReceipt, getReceiptStatus } from "../sales/receipt-queries";
import { CardPaymentError, isSuperseded, lookIntoSumUp, paymentError, stillPending } from "./card-errors";
import { lookAgain } from "./late-charges";
import { applyCharged, applyPaid, type CardPaymentResult, recordUnpaid } from "./payment-result";
import { stopReader } from "./reader-stop";
import { cardTiming } from "./timing";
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
  const { isInBackground } = options;
  // The customer has paid, but the receipt wasn't completed then.
  if (attempt.stage === "charged") return applyCharged(attempt, isInBackground);
  try {
    const { verdict, timer } = await pollTransaction(attempt, options);
    if (verdict.outcome === "paid") return await applyPaid(attempt, verdict.data, { timer, isInBackground });
    if (verdict.outcome === "open") throw stillPending();
    recordUnpaid(attempt, verdict.data, isInBackground);
    if (verdict.data.status) return paymentError(verdict.data.status);
    // Back in the network, it might go on asking.
    if (verdict.isReaderAway) await stopReader(attempt);
    if (verdict.isDoubtful) return lookIntoSumUp(attempt.receiptId);
    if (!attempt.clientTransactionId) {
      // The service never answered to it, and nobody has cancelled anything.
      return new CardPaymentError("checkout.cardNotCharged", "The card was not charged. The receipt is open again.");
    }
    return verdict.isReaderAway
      ? new CardPaymentError("checkout.readerWentOffline", "Reader went offline — payment cancelled")
      : new CardPaymentError("checkout.paymentCancelled", "Payment cancelled");
  } catch (error) {
    if (isSuperseded(error) && !isInBackground) await stopReader(attempt);
    throw error;
  }
}

/**
 * Brings to an end what the receipt's attempts left open: the payment that one of them brought in, or why the newest
 * brought none. Null: nothing was open, and nobody was asked. The newest comes first, since an older one that turns out
 * to be paid after all has to wait until nothing else is on its way for the receipt.
 */
export async function settleAttempts(
  receiptId: string,
  options: PollOptions,
): Promise<CardPaymentResult | CardPaymentError | null> {
  const isUnfinished = ({ stage, readerId }: SumUpTransaction) =>
    stage === "charged"
      ? getReceiptStatus(receiptId) !== "paid"
      : // The outcome of one on the device's own module was on its screen: nobody can be asked.
        stage === "open" && readerId !== LITE_READER_ID;
  let newest: CardPaymentError | null = null;
  for (const attempt of listSumUpTransactionsForReceipt(receiptId)) {
    if (!isUnfinished(attempt)) continue;
    const settled = await settleAttempt(attempt, options);
    if (!(settled instanceof Error)) return settled;
    newest ??= settled;
  }
  return newest;
}

/** The guard before every charge: the payment that an earlier attempt turns out to be. Null: the card may be charged. */
export async function settleBeforeCharge(receiptId: string, signal?: AbortSignal): Promise<CardPaymentResult | null> {
  const settled = await settleAttempts(receiptId, { signal, patienceMs: cardTiming.recheckMs });
  if (settled && !(settled instanceof Error)) return settled;
  for (const attempt of listSumUpTransactionsForReceipt(receiptId)) {
    const late = await lookAgain(attempt, { signal });
    if (late) return late;
  }
  return null;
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
