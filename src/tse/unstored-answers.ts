import { errorMessage } from "../base/values";
import { onDatabaseReplaced } from "../storage/database-replaced";
import { storeSurely } from "../storage/reserve";

const RETRY_MS = 2_000;

/** Transactions that the TSE has started or signed and the database didn't take, with the way to store each. */
const unstored = new Map<string, () => void>();

onDatabaseReplaced(() => unstored.clear());

/** The TSE tells a signature only once, and keeps each transaction open that was started in place of a lost one. */
export function keepAnswer(receiptId: string, store: () => void, error: unknown): void {
  console.error(`[TSE] Answer for ${receiptId} not stored:`, errorMessage(error));
  unstored.set(receiptId, store);
  storeLater(receiptId);
}

/** Before anything else happens to the receipt at the TSE. Fails as long as the database doesn't take it. */
export function storeKeptAnswer(receiptId: string): void {
  const store = unstored.get(receiptId);
  if (store) storeSurely(store);
  unstored.delete(receiptId);
}

/** For whoever looks through the receipts for a transaction. */
export function storeKeptAnswers(): void {
  for (const receiptId of unstored.keys()) storeKeptAnswer(receiptId);
}

function storeLater(receiptId: string): void {
  setTimeout(() => {
    try {
      storeKeptAnswer(receiptId);
    } catch {
      storeLater(receiptId);
    }
  }, RETRY_MS);
}
