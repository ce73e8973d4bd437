import { t } from "../i18n";
import { registerSalesServices } from "../sales/services";
import type { Receipt } from "../sales/types";
import { getSumUpReaderId } from "../storage/settings/sumup";

export {
  isCheckoutReaderPollSuspended,
  onCheckoutReaderPollSuspended,
  resumeCheckoutReaderPoll,
  suspendCheckoutReaderPoll,
} from "./reader-poll";

export interface SumUpStatus {
  phase: "not-configured" | "no-reader" | "polling" | "online" | "offline" | "error";
  readerId: string;
}

export interface SumUpReaderStatus {
  state?: string;
}

/** False: card payments are not set up. */
export function startSumUpService(): boolean {
  return false;
}

export function stopSumUpService(): void {}

export function getSumUpStatus(): SumUpStatus {
  return { phase: "not-configured", readerId: getSumUpReaderId() };
}

/** The listener is called at once, too. */
export function onSumUpStatusChange(listener: (status: SumUpStatus) => void): () => void {
  listener(getSumUpStatus());
  return () => {};
}

export const getReaderStatus = (_readerId: string): Promise<SumUpReaderStatus> => refuse();

/** What became of a card payment whose total is to change. */
export interface CardPaymentInterruption {
  /** The reader was faster. */
  alreadyPaid: boolean;
  /** Open again. */
  receipt?: Receipt | null;
}

/** Gives the receipt back to the till; the reader learns of it afterwards. */
export function prepareReceiptForSmoothUpdate(_receiptId: string): CardPaymentInterruption {
  throw notConfigured();
}

/** Ends the payment on the reader, too. */
export const cancelSoloCheckoutForUpdate = (_receiptId: string): Promise<CardPaymentInterruption> => refuse();

const notConfigured = () => new Error(t("checkout.notConfigured", "SumUp is not configured"));

async function refuse(): Promise<never> {
  throw notConfigured();
}

registerSalesServices({ checkoutReceipt: refuse, recheckPendingReceipt: refuse });
