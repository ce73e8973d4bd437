import type { PaymentMethod, ReceiptStatus } from "./types";

/** Older receipts have it in German. */
const PAYMENT_METHODS = new Map<string, PaymentMethod>([
  ["cash", "cash"],
  ["card", "card"],
  ["invoice", "invoice"],
  ["rechnung", "invoice"],
]);

/** Null for a missing or unknown one: what to make of it, each caller decides. */
export function readPaymentMethod(method: string | null | undefined): PaymentMethod | null {
  return PAYMENT_METHODS.get((method ?? "").toLowerCase()) ?? null;
}

/** Receipts from elsewhere may write it in capitals. */
export function hasStatus(
  receipt: { status?: string | null } | null | undefined,
  ...statuses: (ReceiptStatus | "canceled")[]
): boolean {
  return statuses.includes((receipt?.status ?? "").toLowerCase() as ReceiptStatus);
}
