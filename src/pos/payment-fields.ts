import type { CashCheckoutDisplayState } from "../receipt/cash-checkout-dialog";
import type { Payment } from "../sales/checkout-state";

/** The cash dialog's figures while it is open. */
export type CashCheckoutFigures = Omit<Extract<CashCheckoutDisplayState, { visible: true }>, "visible">;

interface CheckoutMark {
  receiptId: string;
}

/** Which payment the screen waits for. */
export interface PaymentFields {
  /** It is being prepared or finished. */
  checkoutBusy: CheckoutMark | null;
  /** The card reader has it. */
  checkoutInFlight: CheckoutMark | null;
  cardCheckoutDisplayActive: boolean;
  cashCheckoutDisplay: CashCheckoutFigures | null;
}

/** All fields of a payment at once; null: none runs, and no cash is being counted. */
export function paymentFields(payment: Payment | { counting: CashCheckoutFigures } | null): PaymentFields {
  const fields = {
    checkoutBusy: null,
    checkoutInFlight: null,
    cardCheckoutDisplayActive: false,
    cashCheckoutDisplay: null,
  };
  if (!payment) return fields;
  if ("counting" in payment) return { ...fields, cashCheckoutDisplay: payment.counting };
  const { by, receiptId, isOnReader } = payment;
  return {
    ...fields,
    [isOnReader ? "checkoutInFlight" : "checkoutBusy"]: { receiptId },
    cardCheckoutDisplayActive: by === "card",
  };
}

/** The receipt of the payment that runs. */
export function findPayingReceiptId({ checkoutBusy, checkoutInFlight }: PaymentFields): string | undefined {
  return (checkoutInFlight ?? checkoutBusy)?.receiptId;
}
