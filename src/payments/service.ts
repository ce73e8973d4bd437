import { t } from "../i18n";
import { registerSalesServices } from "../sales/services";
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

export function getSumUpStatus(): SumUpStatus {
  return { phase: "not-configured", readerId: getSumUpReaderId() };
}

/** The listener is called at once, too. */
export function onSumUpStatusChange(listener: (status: SumUpStatus) => void): () => void {
  listener(getSumUpStatus());
  return () => {};
}

export const getReaderStatus = (_readerId: string): Promise<SumUpReaderStatus> => refuse();

async function refuse(): Promise<never> {
  throw new Error(t("checkout.notConfigured", "SumUp is not configured"));
}

registerSalesServices({ runCardCheckout: refuse, recheckCardPayment: refuse });
