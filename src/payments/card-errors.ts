import { toText } from "../base/values";
import { t } from "../i18n";

/** A failure that the cashier is told. Code branches on the key: the text is in the user's language. */
export class CardPaymentError extends Error {
  override name = "CardPaymentError";
  constructor(
    readonly key: string,
    english: string,
    params?: Record<string, string>,
  ) {
    super(t(key, english, params));
  }
}

/** What both the till and the card service may find out. */
export const readerOffline = () =>
  new CardPaymentError("checkout.readerOffline", "Reader is offline. Is it switched on and connected?");
export const readerWaitingForCard = () =>
  new CardPaymentError(
    "checkout.readerWaitingForCard",
    "Reader is waiting for a card — finish or cancel that payment before starting another checkout.",
  );

export const stillPending = () =>
  new CardPaymentError("checkout.paymentStillPending", "Payment still pending on SumUp");
/** Something had spoken for a payment, but none can be found: only a person can make sure. */
export const lookIntoSumUp = (receiptId: string) =>
  new CardPaymentError(
    "checkout.lookIntoSumUp",
    "SumUp reported a card payment for receipt {{receiptId}}, but can't find it. Look into SumUp before charging the customer again.",
    { receiptId },
  );

/** No answer came: nobody knows what became of the request. */
export const serviceUnreachable = (message: string) =>
  new CardPaymentError("checkout.serviceUnreachable", "SumUp cannot be reached ({{message}})", { message });

export function hasMessageKey(error: unknown, ...keys: string[]): boolean {
  return error instanceof CardPaymentError && keys.includes(error.key);
}

/** The till no longer waits for the payment: its total changed, or the receipt left the screen. */
export class CheckoutSupersededError extends Error {
  override name = "CheckoutSupersededError";
  readonly code = "CHECKOUT_SUPERSEDED";
  constructor(message = "Checkout superseded by updated total") {
    super(message);
  }
}

export const isSuperseded = (error: unknown): boolean => error instanceof CheckoutSupersededError;

export function throwIfSuperseded(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new CheckoutSupersededError();
}

const PAYMENT_ERRORS: Record<string, [key: string, english: string]> = {
  FAILED: [
    "checkout.paymentDeclined",
    "The card was declined or the payment cancelled. Nothing was charged. The customer can pay with another card or in cash.",
  ],
  CANCELLED: ["checkout.paymentCancelled", "Payment cancelled"],
  CANCELED: ["checkout.paymentCancelled", "Payment cancelled"],
  REFUNDED: ["checkout.paymentRefunded", "The payment was refunded"],
};

export function paymentError(status: unknown): CardPaymentError {
  const known = PAYMENT_ERRORS[toText(status).toUpperCase()];
  if (known) return new CardPaymentError(...known);
  const params = { status: toText(status).toLowerCase() || "failed" };
  return new CardPaymentError("checkout.paymentStatus", "Payment status: {{status}}", params);
}
