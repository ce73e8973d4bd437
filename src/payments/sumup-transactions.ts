/*
 * Reads the card details of a receipt's latest payment attempt straight from the database.
 */
import { toText } from "../platform/values";
import { initDatabase } from "../storage/database";
import type { CardPaymentDetails } from "./card-details";

/** The receipt's newest card payment attempt, whatever became of it. */
export function getSumUpTransactionForReceipt(receiptId: string): CardPaymentDetails | null {
  // A failed attempt of 12:05 hides a successful one of 12:00, since the status is not looked at.
  // Without a row the answer is null.
  const row = initDatabase().execute(
    `SELECT transaction_code, card_type, card_last4, entry_mode FROM sumup_transactions
     WHERE receipt_id = ? ORDER BY created_at DESC LIMIT 1`,
    [receiptId],
  ).rows._array[0];
  return row
    ? {
        transactionCode: toText(row.transaction_code),
        cardType: toText(row.card_type),
        cardLast4: toText(row.card_last4),
        entryMode: toText(row.entry_mode),
      }
    : null;
}
