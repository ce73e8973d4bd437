import type { Receipt } from "../sales/types";
import type { CustomerDisplayCheckoutState, CustomerDisplayPaidReceiptState } from "../storage/app-state";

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

export function stopCustomerDisplayService(): void {}

export function publishMainDisplayState(_state: MainDisplayState): void {}

export function onCustomerDisplayPosAction(_listener: (action: CustomerDisplayPosAction) => void): () => void {
  return () => {};
}
