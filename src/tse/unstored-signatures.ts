import { errorMessage } from "../base/values";
import { onDatabaseReplaced } from "../storage/database-replaced";
import { storeSurely } from "../storage/reserve";

const RETRY_MS = 2_000;

/** Signatures that the TSE has made and the database had no room for, with the way to store each. */
const unstored = new Map<string, () => void>();

onDatabaseReplaced(() => unstored.clear());

/** The TSE tells a signature only once: it is kept until it is stored. */
export function keepSignature(receiptId: string, store: () => void, error: unknown): void {
  console.error(`[TSE] Signature of ${receiptId} not stored:`, errorMessage(error));
  unstored.set(receiptId, store);
  storeLater(receiptId);
}

/** Before anything else happens to the receipt at the TSE. Fails as long as there is no room. */
export function storeKeptSignature(receiptId: string): void {
  const store = unstored.get(receiptId);
  if (store) storeSurely(store);
  unstored.delete(receiptId);
}

function storeLater(receiptId: string): void {
  setTimeout(() => {
    try {
      storeKeptSignature(receiptId);
    } catch {
      storeLater(receiptId);
    }
  }, RETRY_MS);
}
