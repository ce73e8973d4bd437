import type { ReceiptRenderRequest } from "../printing/receipt-render";
import type { Receipt } from "../sales/types";

/** What the customer sees while paying. */
export type CustomerDisplayCheckoutState = { receiptId: string; currency: string; total: number } & (
  | {
      mode: "cash";
      amountGiven: number;
      /** Null while the amount does not cover the total. */
      change: number | null;
    }
  | {
      mode: "card";
      /** The customer may smooth the total. */
      canModifyTotal: true;
      processing: true;
    }
);

export interface CustomerDisplayPaidReceiptState {
  receiptId: string;
  paymentMethod: string;
  renderRequest: ReceiptRenderRequest;
}

export interface MainDisplayState {
  receipt: Receipt | null;
  checkout: CustomerDisplayCheckoutState | null;
  paidReceipt: CustomerDisplayPaidReceiptState | null;
}

/** What the customer pressed. It comes from another device, so nothing in it is certain. */
export interface CustomerDisplayPosAction {
  action?: string | null;
  receiptId?: string | null;
  /** In euros. */
  amount?: number;
}

/** False: the customer display is not set up. */
export function startCustomerDisplayService(): boolean {
  return false;
}

export function publishMainDisplayState(_state: MainDisplayState): void {}

export function onCustomerDisplayPosAction(_listener: (action: CustomerDisplayPosAction) => void): () => void {
  return () => {};
}
