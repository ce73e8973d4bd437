/*
 * Puts the details of a card payment into readable form.
 */
import { trimmedText } from "../base/values";

/** What receipts tell of a card payment. */
export interface CardPaymentDetails {
  transactionCode: string;
  cardType: string;
  cardLast4: string;
  entryMode: string;
}

export function formatCardLabel(cardType: unknown, last4: unknown): string {
  const digits = trimmedText(last4);
  // Without digits the second part is empty and filtered out, so no bullets stand alone; "VISA"
  // and "1234" give "VISA •••• 1234".
  return [trimmedText(cardType), digits && `•••• ${digits}`].filter(Boolean).join(" ");
}

/** "CUSTOMER_ENTRY" reads "Customer Entry". */
export function formatEntryMode(mode: unknown): string {
  const words = trimmedText(mode).split(/[_\-\s]+/);
  // An empty mode splits into one empty word, which is dropped here.
  return words
    .filter(Boolean)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase())
    .join(" ");
}
