import { errorMessage, toText } from "../platform/values";
import { SumUpHttpError } from "./card-service";
import { isReaderCheckoutActive, isReaderIdle, isReaderOffline } from "./reader-states";
import { getCheckoutStatus, getReaderStatus, type SumUpReaderStatus } from "./readers";
import { cardTiming } from "./timing";
import { type SumUpTransaction, updateSumUpTransaction } from "./transaction-store";
import {
  getTransaction,
  isPaidStatus,
  isTransactionNotFoundError,
  isUnpaidStatus,
  type SumUpTransactionData,
  type TransactionQuery,
} from "./transactions";

/** What is known of an attempt. Only "unpaid" permits to charge its receipt again. */
export type PaymentVerdict =
  | { outcome: "paid"; data: SumUpTransactionData }
  /** Without a status, where nothing was ever heard of it; `isReaderAway`: nor of the reader. */
  | { outcome: "unpaid"; data: SumUpTransactionData; isReaderAway?: boolean }
  /** `status` is for the cashier. `isReaderAsking`: somebody may still present a card. */
  | { outcome: "open"; status: string; isReaderAsking: boolean };

/** What the till has seen of an attempt beside the card service's answers; lost with the process. */
interface Evidence {
  hasShown: boolean;
  /** Since then, the service knew nothing of it and the reader asked for nothing. */
  silentSinceMs: number | null;
  lastSilentMs: number;
  firstAskedMs: number;
}

const evidence = new Map<string, Evidence>();

function evidenceOf({ id }: SumUpTransaction): Evidence {
  const nowMs = performance.now();
  const known = evidence.get(id) ?? { hasShown: false, silentSinceMs: null, lastSilentMs: nowMs, firstAskedMs: nowMs };
  evidence.set(id, known);
  return known;
}

export const hasReaderShown = (attempt: SumUpTransaction): boolean => evidenceOf(attempt).hasShown;

export function forgetEvidence(): void {
  evidence.clear();
}

/** The attempt's last change is the end of its sending; without one, the till ended while the request was on its way. */
function getAppearanceEndMs({ createdAt, updatedAt }: SumUpTransaction): number {
  const isAnswered = updatedAt !== createdAt;
  return Date.parse(updatedAt) + (isAnswered ? 0 : cardTiming.requestMs) + cardTiming.appearanceMs;
}

/** The service's answer, or null where it knows nothing. */
async function lookUp(query: TransactionQuery, signal?: AbortSignal): Promise<SumUpTransactionData | null> {
  try {
    return await getTransaction(query, signal);
  } catch (error) {
    if (isTransactionNotFoundError(error)) return null;
    throw error;
  }
}

function judgeTransaction(attempt: SumUpTransaction, data: SumUpTransactionData): PaymentVerdict {
  if (isPaidStatus(data.status)) return { outcome: "paid", data };
  if (isUnpaidStatus(data.status)) return { outcome: "unpaid", data };
  // A card was presented: from now on, that the service knows nothing can only be its own fault.
  if (attempt.status !== "pending") updateSumUpTransaction(attempt.id, { status: "pending" });
  return { outcome: "open", status: data.status || "pending", isReaderAsking: false };
}

/** The service's second record of a payment, where its answer to the checkout named one. Null: no help. */
async function readCheckoutRecord(attempt: SumUpTransaction): Promise<PaymentVerdict | null> {
  const checkoutId = toText(attempt.raw?.checkout_id);
  if (!checkoutId) return null;
  let status: string;
  try {
    status = await getCheckoutStatus(attempt.readerId, checkoutId);
  } catch (error) {
    if (error instanceof SumUpHttpError && [400, 404, 405, 501].includes(error.status)) return null;
    throw error;
  }
  const data = {
    status: status.toUpperCase(),
    client_transaction_id: attempt.clientTransactionId,
    foreign_transaction_id: attempt.foreignTransactionId,
  };
  if (isPaidStatus(status)) return { outcome: "paid", data };
  if (isUnpaidStatus(status)) return { outcome: "unpaid", data };
  return { outcome: "open", status: "pending", isReaderAsking: false };
}

/**
 * One round of questions about an attempt. That the service knows nothing of it proves little: it says so before the
 * card is presented, and at times long after.
 */
export async function examineAttempt(attempt: SumUpTransaction, signal?: AbortSignal): Promise<PaymentVerdict> {
  const { clientTransactionId, foreignTransactionId } = attempt;
  const startedMs = performance.now();
  const found = clientTransactionId ? await lookUp({ clientTransactionId }, signal) : null;
  if (found) return judgeTransaction(attempt, found);

  const known = evidenceOf(attempt);
  const reader = await readReader(attempt.readerId, signal);
  if (isReaderCheckoutActive(reader)) {
    known.hasShown = true;
    known.silentSinceMs = null;
    return { outcome: "open", status: "pending", isReaderAsking: true };
  }
  const foundByOwnId = foreignTransactionId ? await lookUp({ foreignTransactionId }, signal) : null;
  if (foundByOwnId) return judgeTransaction(attempt, foundByOwnId);
  const recorded = await readCheckoutRecord(attempt);
  if (recorded) return recorded;

  const mayBeOver = isReaderIdle(reader) || isReaderOffline(reader);
  const wasGivenUp = attempt.stage === "silent";
  // A clock that was set back meanwhile would keep the receipt locked for just as long.
  const hasWaited = performance.now() - known.firstAskedMs >= cardTiming.requestMs + cardTiming.appearanceMs;
  const hadItsChance = known.hasShown || wasGivenUp || hasWaited || Date.now() >= getAppearanceEndMs(attempt);
  const nowMs = performance.now();
  // While nobody could ask, without a network perhaps, the customer may have paid.
  const wasInterrupted = !wasGivenUp && startedMs - known.lastSilentMs > cardTiming.silenceMs;
  if (attempt.status === "pending" || !mayBeOver) known.silentSinceMs = null;
  else if (known.silentSinceMs === null || wasInterrupted) known.silentSinceMs = nowMs;
  known.lastSilentMs = nowMs;
  const isSilent = known.silentSinceMs !== null && nowMs - known.silentSinceMs >= cardTiming.silenceMs;
  if (isSilent && hadItsChance) {
    return { outcome: "unpaid", data: {}, isReaderAway: isReaderOffline(reader) };
  }
  return { outcome: "open", status: "pending", isReaderAsking: false };
}

async function readReader(readerId: string, signal?: AbortSignal): Promise<SumUpReaderStatus | null> {
  try {
    return await getReaderStatus(readerId, signal);
  } catch (error) {
    console.warn("[SumUp] Reader not asked:", errorMessage(error));
    return null;
  }
}
