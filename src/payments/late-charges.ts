import { getReceipt } from "../sales/receipt-queries";
import { stillPending, throwIfSuperseded } from "./card-errors";
import { applyCharged, applyPaid, type CardPaymentResult, correctSurplus, recordUnpaid } from "./payment-result";
import { findTransaction, noteCardPresented } from "./payment-verdict";
import { cardTiming } from "./timing";
import { listSumUpTransactionsForReceipt, type SumUpTransaction } from "./transaction-store";
import { isPaidStatus, isUnpaidStatus } from "./transactions";

/** A charge that comes late waits until nothing else can pay its receipt any more. */
function isAnotherOnItsWay({ id, receiptId }: SumUpTransaction): boolean {
  const isOpen = (other: SumUpTransaction) => other.stage === "open" && other.id !== id;
  return getReceipt(receiptId)?.status === "pending" || listSumUpTransactionsForReceipt(receiptId).some(isOpen);
}

const lastLooks = new Map<string, number>();

/** Ever less often, the longer ago the attempt seemed to end. */
export function isDueForLook({ id, watchedSince }: SumUpTransaction): boolean {
  const ageMs = Date.now() - Date.parse(watchedSince);
  const { firstLookMs, lastLookMs } = cardTiming;
  const pauseMs = Math.min(Math.max(ageMs / 4, firstLookMs), lastLookMs);
  return performance.now() - (lastLooks.get(id) ?? Number.NEGATIVE_INFINITY) >= pauseMs;
}

/**
 * Asks once more about an attempt that silence alone has ended, or about a charge that no receipt took. Answers the
 * payment where that pays the receipt after all.
 */
export async function lookAgain(
  attempt: SumUpTransaction,
  { signal, isInBackground = false }: { signal?: AbortSignal; isInBackground?: boolean },
): Promise<CardPaymentResult | null> {
  const { id, stage } = attempt;
  if (stage !== "silent" && stage !== "surplus") return null;
  lastLooks.set(id, performance.now());
  const found = await findTransaction(attempt, signal).finally(() => signal?.aborted && lastLooks.delete(id));
  throwIfSuperseded(signal);
  if (isUnpaidStatus(found?.status)) {
    recordUnpaid(attempt, found!, isInBackground);
    return null;
  }
  if (stage === "surplus") {
    const charge = found ? correctSurplus(attempt, found) : attempt;
    // The cashier was told to change the receipt, and may have done so.
    return isInBackground ? null : applyCharged(charge);
  }
  if (!found) return null;
  if (isPaidStatus(found.status)) {
    // Where it can't be booked yet, the next round does it.
    lastLooks.delete(id);
    return isInBackground && isAnotherOnItsWay(attempt) ? null : applyPaid(attempt, found, { isInBackground });
  }
  noteCardPresented(attempt);
  if (isInBackground) return null;
  throw stillPending();
}
