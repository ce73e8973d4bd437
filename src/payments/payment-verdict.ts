import { errorMessage, toText } from "../platform/values";
import { SumUpHttpError } from "./card-service";
import { sumupLog } from "./log";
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
  /** `status` is for the cashier. */
  | { outcome: "open"; status: string; reason: OpenReason };

/** Why nobody can say yet whether an attempt was paid. */
export type OpenReason =
  /** Somebody may still present a card. */
  | "reader asks"
  /** The service has a transaction, but not yet its end, or it has lost sight of it. */
  | "card presented"
  | "checkout record pending"
  | "reader not at rest"
  /** The reader may still begin to ask for it. */
  | "too early"
  /** Or interrupted, while nobody could ask. */
  | "silence too short";

/** What the till has seen of an attempt beside the card service's answers; lost with the process. */
interface Evidence {
  hasShown: boolean;
  /** Since then, the service knew nothing of it and the reader asked for nothing. */
  silentSinceMs: number | null;
  lastSilentMs: number;
  firstAskedMs: number;
  toldReason: OpenReason | null;
}

const evidence = new Map<string, Evidence>();

function evidenceOf({ id }: SumUpTransaction): Evidence {
  const nowMs = performance.now();
  const unknown = { hasShown: false, silentSinceMs: null, lastSilentMs: nowMs, firstAskedMs: nowMs, toldReason: null };
  const known = evidence.get(id) ?? unknown;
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

/** For whoever asks later why a receipt stayed pending. */
function stillOpen(attempt: SumUpTransaction, reason: OpenReason, status = "pending"): PaymentVerdict {
  const known = evidenceOf(attempt);
  if (known.toldReason !== reason) sumupLog(`[SumUp] Payment of ${attempt.receiptId} (${attempt.id}) open: ${reason}`);
  known.toldReason = reason;
  return { outcome: "open", status, reason };
}

function judgeTransaction(attempt: SumUpTransaction, data: SumUpTransactionData): PaymentVerdict {
  if (isPaidStatus(data.status)) return { outcome: "paid", data };
  if (isUnpaidStatus(data.status)) return { outcome: "unpaid", data };
  // A card was presented: from now on, that the service knows nothing can only be its own fault.
  if (attempt.status !== "pending") updateSumUpTransaction(attempt.id, { status: "pending" });
  return stillOpen(attempt, "card presented", data.status);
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
  return stillOpen(attempt, "checkout record pending");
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
    return stillOpen(attempt, "reader asks");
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
  if (attempt.status === "pending") return stillOpen(attempt, "card presented");
  if (!mayBeOver) return stillOpen(attempt, "reader not at rest");
  return stillOpen(attempt, isSilent ? "too early" : "silence too short");
}

async function readReader(readerId: string, signal?: AbortSignal): Promise<SumUpReaderStatus | null> {
  try {
    return await getReaderStatus(readerId, signal);
  } catch (error) {
    console.warn("[SumUp] Reader not asked:", errorMessage(error));
    return null;
  }
}
