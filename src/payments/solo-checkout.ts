import { errorMessage, trimmedText } from "../base/values";
import { t } from "../i18n";
import { getReceipt } from "../sales/receipt-queries";
import type { Receipt } from "../sales/types";
import { storeSurely } from "../storage/reserve";
import { getSumUpReaderId, getSumUpSettings } from "../storage/settings/sumup";
import {
  beginAttempt,
  type CardCheckoutOptions,
  requireMinimumTotal,
  requirePayable,
  withdrawAttempt,
} from "./attempt";
import {
  CardPaymentError,
  CheckoutSupersededError,
  readerOffline,
  readerWaitingForCard,
  throwIfSuperseded,
} from "./card-errors";
import { SumUpHttpError } from "./card-service";
import { findReaderForCheckout } from "./checkout-reader";
import { sumupLog, sumupWarn } from "./log";
import { pause } from "./pause";
import type { CardPaymentResult } from "./payment-result";
import { followPending, statusTeller } from "./pending-payment";
import { endStopping } from "./reader-stop";
import { createCheckout } from "./readers";
import { inReceiptTurn } from "./receipt-turns";
import { findResultOfPaid, settleAttempt, settleBeforeCharge } from "./settlement";
import { cardTiming } from "./timing";
import { type SumUpTransaction, updateSumUpTransaction } from "./transaction-store";
import type { SumUpTransactionData } from "./transactions";

/** Only these tell that no payment was started; after any other failure the reader may be asking for the card. */
function isRefusal(error: unknown): error is SumUpHttpError {
  return error instanceof SumUpHttpError && error.status >= 400 && error.status < 500 && error.status !== 408;
}

const REFUSALS: Record<string, (() => Error) | undefined> = {
  READER_BUSY: readerWaitingForCard,
  READER_OFFLINE: readerOffline,
};

export async function checkoutReceiptSolo(receipt: Receipt, options: CardCheckoutOptions): Promise<CardPaymentResult> {
  requirePayable(receipt);
  requireMinimumTotal(receipt);
  if (!getSumUpReaderId().trim()) throw new CardPaymentError("checkout.noPrimaryReader", "No reader selected");
  if (!getSumUpSettings().affiliateKey.trim()) {
    // By it alone, a payment whose answer was lost is found again.
    throw new CardPaymentError(
      "checkout.affiliateRequired",
      "Card payments are not possible: this till has no affiliate key for SumUp. Whoever set up the till can add it.",
    );
  }
  return inReceiptTurn(receipt.id, options.signal, async (signal) => {
    const paid = findResultOfPaid(receipt.id);
    if (paid) return paid;
    // A payment left running, by a restart of the till for instance, is brought to its end instead of a second one.
    if (getReceipt(receipt.id)?.status === "pending") return followPending(receipt.id, { ...options, signal });
    const readerId = await findReaderForCheckout(receipt.id, options.replaceReaderCheckout ?? false, signal);
    const attempt = await sendCheckout(readerId, receipt, { ...options, signal });
    if (!("foreignTransactionId" in attempt)) return attempt;
    options.onProgress?.(t("checkout.savingReceipt", "Saving receipt…"));
    options.onPollingStart?.(receipt.id);
    // Not before: the next step takes a message off the screen.
    if (!attempt.clientTransactionId) options.onUncertain?.();
    options.onProgress?.(t("checkout.waitingForPayment", "Waiting for payment…"));
    const settled = await settleAttempt(attempt, { signal, onStatus: statusTeller(options) });
    if (!(settled instanceof Error)) return settled;
    // An earlier payment, of which there has been word meanwhile, may be what pays it.
    if (getReceipt(receipt.id)?.status === "pending") return followPending(receipt.id, { ...options, signal });
    throw settled;
  });
}

/** Answers the attempt that the reader has, or may have; or the payment that an earlier one turns out to be. */
async function sendCheckout(
  readerId: string,
  receipt: Receipt,
  { signal, onProgress }: CardCheckoutOptions,
): Promise<SumUpTransaction | CardPaymentResult> {
  const retryUntil = Date.now() + cardTiming.appearanceMs;
  for (;;) {
    const earlier = await settleBeforeCharge(receipt.id, signal);
    if (earlier) return earlier;
    await endStopping(readerId);
    throwIfSuperseded(signal);

    onProgress?.(t("checkout.sendingToReader", "Sending to reader…"));
    const attempt = beginAttempt(receipt, { id: `sumup-${crypto.randomUUID()}`, readerId });
    let answer: SumUpTransactionData | undefined;
    try {
      // Without the signal: a request that was given up may still reach the reader.
      answer = await createCheckout(readerId, {
        value: attempt.amountMinor,
        currency: attempt.currency,
        description: receipt.id,
        foreignTransactionId: attempt.id,
      });
      sumupLog("[SumUp] Reader checkout started", answer);
    } catch (error) {
      if (isRefusal(error)) {
        withdrawAttempt(attempt);
        // For a minute after one payment, the reader may refuse the next, though it asks for nothing.
        const isPassing = error.type === "READER_BUSY" || error.status === 429;
        if (!isPassing || Date.now() >= retryUntil) throw REFUSALS[error.type]?.() ?? error;
        await pause(cardTiming.retryMs, signal);
        continue;
      }
      sumupWarn("[SumUp] Nobody knows whether the reader got the payment:", errorMessage(error));
    }
    const changes = {
      clientTransactionId: trimmedText(answer?.client_transaction_id),
      raw: answer ?? null,
    };
    // The reader asks for the card by now.
    const sent = storeSurely(() => updateSumUpTransaction(attempt.id, changes));
    if (!sent) throw new CheckoutSupersededError("The payment is not in this database");
    return sent;
  }
}
