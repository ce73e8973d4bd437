import { registerSalesServices } from "../sales/services";
import type { Receipt } from "../sales/types";
import { holdDatabaseWhile } from "../storage/database-replaced";
import { isSumUpLiteVariant } from "../storage/settings/sumup";
import type { CardCheckoutOptions } from "./attempt";
import { type SumUpRefreshResult, sumUpEngine } from "./engine";
import { findFreshPayment, startSettlingLeftPayments, stopSettlingLeftPayments } from "./left-payments";
import { checkoutReceiptLite } from "./lite/checkout";
import type { CardPaymentResult } from "./payment-result";
import { forgetEvidence } from "./payment-verdict";
import { recheckPendingReceipt } from "./pending-payment";
import { startListOfOwnReaders } from "./reader-ownership";
import { endAllStopping } from "./reader-stop";
import { endReceiptTurns } from "./receipt-turns";
import { checkoutReceiptSolo } from "./solo-checkout";
import type { SumUpStatus } from "./status";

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
