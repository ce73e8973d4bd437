import type { Receipt } from "./types";

/** A payment that the sales screen waits for. */
export interface Payment {
  by: "card" | "cash" | "invoice";
  receiptId: string;
  /** The card reader has it; until then it is being prepared. */
  isOnReader?: boolean;
}

/** What a checkout tells the sales screen. The screen decides what that opens, closes and locks. */
export interface CheckoutScreen {
  showMessage(text: string): void;
  /** For what the cashier must not miss while looking at the customer: it is heard, and stays until something is done. */
  showFailure(text: string): void;
  /** Null: it came to nothing, and the cashier gets the receipt back as it is stored. */
  showPayment(payment: Payment | null): void;
  /** The end of a payment that succeeded. Null: paid, but it can't be read. */
  showPaid(receiptId: string, receipt: Receipt | null): void;
  /** The reader works on another receipt than the one asked for. */
  showReceiptOnReader(receipt: Receipt): void;
}
