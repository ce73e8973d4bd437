import { t } from "../i18n";
import { reopenReceiptFromCheckout } from "../sales/receipt-lifecycle";
import { getReceipt } from "../sales/receipt-queries";
import type { Receipt } from "../sales/types";
import { isSumUpConfigured } from "../storage/settings/sumup";
import type { CardCheckoutOptions } from "./attempt";
import { CardPaymentError } from "./card-errors";
import { type CardPaymentResult, recordUnpaid } from "./payment-result";
import { formatCheckoutProgress, isReaderCheckoutActive } from "./reader-states";
import { stopReader } from "./reader-stop";
import { getReaderStatus } from "./readers";
import { inReceiptTurn } from "./receipt-turns";
import { findResultOfPaid, settleAttempts, settleBeforeCharge } from "./settlement";
import { cardTiming } from "./timing";
import {
  getSumUpTransactionForReceipt,
  hasNewerOnReader,
  LITE_READER_ID,
  listPendingSumUpTransactionsForReader,
  listSumUpTransactionsForReceipt,
  mayPay,
  type SumUpTransaction,
} from "./transaction-store";

/** One question without an answer is nothing to tell. */
const TOLD_FAILURES = 2;

export function statusTeller({ onProgress, onUncertain }: CardCheckoutOptions): (status: string) => void {
  let failures = 0;
  return (status) => {
    onProgress?.(formatCheckoutProgress(status));
    failures = status.startsWith("error:") ? failures + 1 : 0;
    if (failures === TOLD_FAILURES) onUncertain?.();
  };
}

/** In the receipt's turn: brings to an end what its attempts left open. While the reader asks for the card, it waits. */
export async function followPending(receiptId: string, options: CardCheckoutOptions): Promise<CardPaymentResult> {
  let hasStarted = false;
  const settled = await settleAttempts(receiptId, {
    signal: options.signal,
    patienceMs: cardTiming.recheckMs,
    onStatus: statusTeller(options),
    onReaderAsking() {
      if (!hasStarted) options.onPollingStart?.(receiptId);
      hasStarted = true;
    },
  });
  if (settled instanceof Error) throw settled;
  if (settled) return settled;
  const late = await settleBeforeCharge(receiptId, options.signal);
  if (late) return late;
  reopenReceiptFromCheckout(receiptId);
  throw new CardPaymentError("checkout.noPaymentFound", "No payment found on SumUp for this receipt");
}

/** A reader takes one payment at a time: what it asks for is the newest. */
async function findAttemptOnReader(attempt: SumUpTransaction, signal?: AbortSignal): Promise<SumUpTransaction> {
  const newest = listPendingSumUpTransactionsForReader(attempt.readerId).find(({ stage }) => stage === "open");
  if (!newest || newest.receiptId === attempt.receiptId || hasNewerOnReader(newest)) return attempt;
  const status = await getReaderStatus(attempt.readerId, signal).catch(() => null);
  return isReaderCheckoutActive(status) ? newest : attempt;
}

/** Finds out what became of a receipt's card payment. */
export async function recheckPendingReceipt(
  requestedId: string,
  options: CardCheckoutOptions = {},
): Promise<CardPaymentResult> {
  const requested = getReceipt(requestedId);
  if (!requested) throw new CardPaymentError("checkout.receiptNotFound", "Receipt not found");
  if (requested.status !== "pending")
    throw new CardPaymentError("checkout.receiptNotPending", "Receipt is not pending");
  if (!isSumUpConfigured()) throw new CardPaymentError("checkout.notConfigured", "SumUp is not configured");
  const latest = getSumUpTransactionForReceipt(requestedId);
  if (!latest) throw new CardPaymentError("checkout.noCheckoutFound", "No SumUp checkout found for this receipt");
  const { receiptId } = latest.readerId === LITE_READER_ID ? latest : await findAttemptOnReader(latest, options.signal);
  if (receiptId !== requestedId) options.onReceiptSwitch?.(getReceipt(receiptId) as Receipt);

  return inReceiptTurn(receiptId, options.signal, async (signal) => {
    const paid = findResultOfPaid(receiptId);
    if (paid) return paid;
    if (getReceipt(receiptId)?.status !== "pending") {
      throw new CardPaymentError("checkout.receiptNotPending", "Receipt is not pending");
    }
    options.onProgress?.(t("checkout.checkingPayment", "Checking payment…"));
    if (latest.readerId === LITE_READER_ID && latest.stage === "open") {
      // Its outcome was on the module's own screen, and nobody else knows it.
      recordUnpaid(latest, { status: "FAILED" });
      throw new CardPaymentError("checkout.litePaymentFailed", "Lite/Air payment failed");
    }
    return followPending(receiptId, { ...options, signal });
  });
}

/** What became of a card payment whose total is to change. */
export interface CardPaymentInterruption {
  alreadyPaid: boolean;
}

export interface PreparedUpdate extends CardPaymentInterruption {
  /** Open, with no payment of it left that could still succeed. */
  ready: boolean;
  receipt: Receipt | null;
}

/** At once, without asking anybody. */
export function prepareReceiptForSmoothUpdate(receiptId: string): PreparedUpdate {
  const receipt = getReceipt(receiptId);
  const attempts = listSumUpTransactionsForReceipt(receiptId);
  const alreadyPaid = receipt?.status === "paid";
  // A successful attempt means paid, though the TSE may still be signing it.
  const isFree = !attempts.some(mayPay);
  if (alreadyPaid || !isFree) return { ready: false, alreadyPaid, receipt };
  return {
    ready: true,
    alreadyPaid,
    receipt: receipt?.status === "pending" ? reopenReceiptFromCheckout(receiptId) : receipt,
  };
}

/** Stops the reader and waits until it is certain whether the customer was faster. */
export async function cancelSoloCheckoutForUpdate(
  receiptId: string,
  options: { signal?: AbortSignal } = {},
): Promise<CardPaymentInterruption & { cancelled: boolean }> {
  return inReceiptTurn(receiptId, options.signal, async (signal) => {
    for (const attempt of listSumUpTransactionsForReceipt(receiptId)) {
      if (attempt.stage !== "open" || attempt.readerId === LITE_READER_ID) continue;
      await stopReader(attempt);
    }
    await settleAttempts(receiptId, { signal, isUrgent: true });
    const { ready, alreadyPaid } = prepareReceiptForSmoothUpdate(receiptId);
    return { cancelled: ready, alreadyPaid };
  });
}
