/*
 * The way of a card payment through these files, from the cashier's press to the last doubt:
 *
 * - `solo-checkout.ts` gives it to the reader, once no earlier payment of the receipt can still succeed.
 * - `settlement.ts` waits for its end: the one question before a receipt is charged again, or given back.
 * - `transaction-poll.ts` asks for it, again and again.
 * - `payment-verdict.ts` judges what the card service and the reader say, or fail to say.
 * - `payment-result.ts` books the end: the receipt is paid, or open again, or money has to be given back.
 * - `late-charges.ts` asks once more for what silence alone had ended.
 * - `left-payments.ts` does all that for payments that nobody waits for.
 *
 * Most rules there keep somebody from paying twice, in a sequence of events that hardly ever happens: such
 * sequences stand in `double-charges.test.ts`. Whoever changes a rule also lets
 * `CARD_SALES=600 npm test -- e2e/card-sales` run.
 */

import { registerSalesServices } from "../sales/services";
import type { Receipt } from "../sales/types";
import { holdDatabaseWhile } from "../storage/database-replaced";
import { isSumUpLiteVariant } from "../storage/settings/sumup";
import type { CardCheckoutOptions } from "./attempt";
import { sumUpEngine } from "./engine";
import { findFreshPayment, startSettlingLeftPayments, stopSettlingLeftPayments } from "./left-payments";
import { checkoutReceiptLite } from "./lite/checkout";
import type { CardPaymentResult } from "./payment-result";
import { forgetEvidence } from "./payment-verdict";
import { recheckPendingReceipt } from "./pending-payment";
import { startListOfOwnReaders } from "./reader-ownership";
import { endAllStopping } from "./reader-stop";
import { endReceiptTurns } from "./receipt-turns";
import { checkoutReceiptSolo } from "./solo-checkout";
import type { SumUpRefreshResult, SumUpStatus } from "./status";

export type { CardCheckoutOptions } from "./attempt";
export { type LeftPaymentSettled, onLeftPaymentSettled } from "./left-payments";
export type { CardPaymentResult } from "./payment-result";
export { cancelSoloCheckoutForUpdate, recheckPendingReceipt } from "./pending-payment";
export { isCheckoutReaderPollSuspended, onCheckoutReaderPollSuspended, resumeCheckoutReaderPoll } from "./reader-poll";
export { getReaderStatus } from "./readers";
export type { SumUpStatus } from "./status";
export { dismissSurplusCharge } from "./surplus-charges";
export { getSumUpTransactionForReceipt, type SumUpTransaction } from "./transaction-store";

/** Takes the receipt's total by card, to the end. */
export function checkoutReceipt(receipt: Receipt, options: CardCheckoutOptions = {}): Promise<CardPaymentResult> {
  return isSumUpLiteVariant() ? checkoutReceiptLite(receipt, options) : checkoutReceiptSolo(receipt, options);
}

export const getSumUpStatus = (): SumUpStatus => sumUpEngine.getStatus();
/** The listener hears the present status at once, too. */
export const onSumUpStatusChange = (listener: (status: SumUpStatus) => void) => sumUpEngine.onStatusChange(listener);
export const refreshSumUpStatus = (): Promise<SumUpRefreshResult> => sumUpEngine.refresh();
/** False: card payments are not set up. */
export function startSumUpService(): boolean {
  startListOfOwnReaders();
  startSettlingLeftPayments();
  return sumUpEngine.start();
}
/** After changed settings. Payments that run go on. */
export const restartSumUpService = (): boolean => sumUpEngine.restart();

/** A payment under way stays pending, and a recheck finds out what became of it. */
export async function stopSumUpService(): Promise<void> {
  stopSettlingLeftPayments();
  await Promise.all([sumUpEngine.stop(), endReceiptTurns()]);
  endAllStopping();
  forgetEvidence();
}

registerSalesServices({ checkoutReceipt, recheckPendingReceipt });
// The customer may be typing his PIN after the receipt has left the screen: his charge would be in no database.
holdDatabaseWhile(() => findFreshPayment() !== undefined);
