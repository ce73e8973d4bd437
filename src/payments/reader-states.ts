/*
 * Turns what the card service reports about readers and checkouts into yes-or-no answers, a choice
 * of reader and the text that the cashier reads. The functions keep no state and send no requests.
 * Reported words are brought to one letter case before they are compared, so their spelling may
 * vary.
 */
import { toText, trimmedText } from "../base/values";
import { t } from "../i18n";
import type { SumUpReader, SumUpReaderStatus } from "./readers";

const SERVING_STATES = ["WAITING_FOR_CARD", "WAITING_FOR_PIN", "WAITING_FOR_SIGNATURE", "SELECTING_TIP"];

const stateOf = (status: SumUpReaderStatus | null | undefined) => toText(status?.state).toUpperCase();

export function isReaderOffline(status: SumUpReaderStatus | null | undefined): boolean {
  return toText(status?.status).toUpperCase() === "OFFLINE";
}

/** The reader asks somebody for a card. One that is offline reports its last state, whatever it does now. */
export function isReaderCheckoutActive(status: SumUpReaderStatus | null | undefined): boolean {
  return !isReaderOffline(status) && SERVING_STATES.includes(stateOf(status));
}

/**
 * Not the opposite of isReaderCheckoutActive: for an offline reader, a missing status or an
 * unlisted state both answer false. The watch after a terminate therefore doesn't take a failed
 * question for rest.
 */
export function isReaderIdle(status: SumUpReaderStatus | null | undefined): boolean {
  return !isReaderOffline(status) && stateOf(status) === "IDLE";
}

export function isReaderUsableForCheckout(reader: SumUpReader | null | undefined): boolean {
  return toText(reader?.status).toLowerCase() === "paired";
}

/** The preferred one, else the only one. */
export function pickActiveReader(readers: readonly SumUpReader[] | unknown, preferredId = ""): SumUpReader | null {
  const list: SumUpReader[] = Array.isArray(readers) ? readers : [];
  // With readers A and B, a preferred "C" gives null rather than a guess; with A alone it gives A.
  return list.find(({ id }) => id === preferredId.trim()) ?? (list.length === 1 ? list[0]! : null);
}

const WAITING = () => t("checkout.waitingForPayment", "Waiting for payment…");

const PROGRESS_TEXTS: Record<string, (() => string) | undefined> = {
  pending: WAITING,
  unknown: WAITING,
  idle: WAITING,
  selecting_tip: WAITING,
  successful: () => t("checkout.paymentApproved", "Payment approved"),
  paid: () => t("checkout.paymentApproved", "Payment approved"),
  failed: () => t("checkout.paymentFailed", "Payment failed"),
  cancelled: () => t("checkout.paymentCancelled", "Payment cancelled"),
  canceled: () => t("checkout.paymentCancelled", "Payment cancelled"),
};

/** What the cashier reads after each question to the card service; a failed one begins with "error:". */
export function formatCheckoutProgress(status: string): string {
  const name = status.toLowerCase();
  const known = PROGRESS_TEXTS[name];
  if (known) return known();
  if (name.startsWith("waiting_")) return WAITING();
  if (!name.startsWith("error:")) return t("checkout.paymentStatus", "Payment status: {{status}}", { status });
  const message = trimmedText(status.slice("error:".length));
  // A payment that the service can't find yet counts as waiting: "error: Not Found" and
  // "error:not_found" both give the waiting text.
  if (/not[ _]found/i.test(message)) return WAITING();
  return t("checkout.paymentError", "Payment error: {{message}}", { message });
}
