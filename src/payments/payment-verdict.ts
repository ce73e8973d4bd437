import { errorMessage } from "../base/values";
import { readText } from "./answers";
import { SumUpHttpError } from "./card-service";
import { sumupLog } from "./log";
import { isReaderCheckoutActive, isReaderIdle, isReaderOffline } from "./reader-states";
import { getCheckoutStatus, getReaderStatus } from "./readers";
import { cardTiming } from "./timing";
import {
  getSumUpTransaction,
  hasNewerOnReader,
  type SumUpTransaction,
  updateSumUpTransaction,
} from "./transaction-store";
import {
  getTransaction,
  isPaidStatus,
  isTransactionNotFoundError,
  isUnpaidStatus,
  type SumUpTransactionData,
  type TransactionQuery,
} from "./transactions";

/*
 * Whether a customer has paid, the card service alone can say, and it doesn't always: for a payment without a card it
 * may know nothing for ever, and for a finished one it has been seen to know nothing for a while. So its word decides
 * where there is one, and otherwise its silence:
 *
 * - Silence is that every look-up answers "not found" while nobody can present a card. A request that fails is none.
 * - It counts from the moment when the payment can't come up on the reader any more: the reader has asked for it and
 *   is at rest, has accepted a newer one, or has let the minute pass in which it may begin to ask.
 * - Where anything speaks for a payment (a card was presented, the service's message said so, its record of the
 *   checkout is still open) or nobody knows what the reader does, silence proves nothing for ten minutes. Afterwards
 *   it does, since no payment takes so long, and the shop must go on; the cashier is then told to look for himself.
 * - Silence is never final. `late-charges.ts` goes on asking.
 */

/** What is known of an attempt. Only "unpaid" permits to charge its receipt again. */
export type PaymentVerdict =
  | { outcome: "paid"; data: SumUpTransactionData }
  /**
   * `data` without a status: concluded from silence, `isDoubtful` although something had spoken for a payment.
   * `isReaderAway`: the reader is silent, too.
   */
  | { outcome: "unpaid"; data: SumUpTransactionData; isDoubtful?: boolean; isReaderAway?: boolean }
  /** `status` is for the cashier. */
  | { outcome: "open"; status: string; reason: OpenReason };

/** Why nobody can say yet whether an attempt was paid. */
export type OpenReason =
  /** Somebody may still present a card. */
  | "reader asks"
  /** Or the service has said so, but its look-up knows no end, or nothing at all. */
  | "card presented"
  | "checkout record pending"
  | "reader not at rest"
  /** The reader may still begin to ask for it. */
  | "too early"
  | "silence too short";

/** What the till has seen of an attempt beside the card service's answers; lost with the process. */
interface Evidence {
  /** The reader has asked for the card. */
  hasShown: boolean;
  /** For a whole minute, a reader that doesn't tell what it does was told to stop. */
  isStopped: boolean;
  silentMs: number;
  /** End of the last round that was part of the silence; null: something came between. */
  lastSilentMs: number | null;
  wasOffline: boolean;
  /** The attempt's last change, by a clock that nobody sets. */
  changedAt: string;
  changedMs: number;
  /** By the same clock: the end of its sending. Without an answer, the till ended while the request was on its way. */
  sentMs: number;
  toldReason: OpenReason | null;
}

const evidence = new Map<string, Evidence>();

const toSteadyMs = (time: string) => performance.now() - Math.max(0, Date.now() - Date.parse(time));

function evidenceOf({ id, status, createdAt, updatedAt }: SumUpTransaction): Evidence {
  const known = evidence.get(id) ?? {
    hasShown: false,
    isStopped: false,
    silentMs: 0,
    lastSilentMs: null,
    wasOffline: false,
    changedAt: "",
    changedMs: 0,
    sentMs: 0,
    toldReason: null,
  };
  if (known.changedAt !== updatedAt) {
    known.changedMs = toSteadyMs(updatedAt);
    if (status === "processing") known.sentMs = known.changedMs;
    else if (!known.changedAt) known.sentMs = toSteadyMs(createdAt);
    known.changedAt = updatedAt;
  }
  evidence.set(id, known);
  return known;
}

export const hasReaderShown = (attempt: SumUpTransaction): boolean => evidenceOf(attempt).hasShown;

export function noteStopped(attempt: SumUpTransaction): void {
  evidenceOf(attempt).isStopped = true;
}

export function forgetEvidence(): void {
  evidence.clear();
}

/** For a minute, the reader may begin to ask for it. */
export function mayStillAppear(attempt: SumUpTransaction): boolean {
  if (hasNewerOnReader(attempt)) return false;
  const isAnswered = attempt.updatedAt !== attempt.createdAt;
  const windowMs = cardTiming.appearanceMs + (isAnswered ? 0 : cardTiming.requestMs);
  return performance.now() - evidenceOf(attempt).sentMs < windowMs;
}

/** The service's answer, or null where it knows nothing. */
async function lookUp(query: TransactionQuery, signal?: AbortSignal): Promise<SumUpTransactionData | null> {
  if (!query.clientTransactionId && !query.foreignTransactionId) return null;
  try {
    return await getTransaction(query, signal);
  } catch (error) {
    if (isTransactionNotFoundError(error)) return null;
    throw error;
  }
}

/** The service's second record of a payment, where its answer to the checkout named one. Null: no help. */
async function readCheckoutRecord(attempt: SumUpTransaction): Promise<SumUpTransactionData | null> {
  const checkoutId = readText(attempt.raw?.checkout_id);
  if (!checkoutId) return null;
  try {
    const status = await getCheckoutStatus(attempt.readerId, checkoutId);
    return {
      status: status.toUpperCase(),
      client_transaction_id: attempt.clientTransactionId,
      foreign_transaction_id: attempt.foreignTransactionId,
    };
  } catch (error) {
    if (error instanceof SumUpHttpError && [400, 404, 405, 501].includes(error.status)) return null;
    throw error;
  }
}

/** All that the service knows of a payment that seems to be over. */
export async function findTransaction(
  attempt: SumUpTransaction,
  signal?: AbortSignal,
): Promise<SumUpTransactionData | null> {
  const { clientTransactionId, foreignTransactionId } = attempt;
  const found = (await lookUp({ clientTransactionId }, signal)) ?? (await lookUp({ foreignTransactionId }, signal));
  if (found) return found;
  const recorded = await readCheckoutRecord(attempt);
  return recorded && (isPaidStatus(recorded.status) || isUnpaidStatus(recorded.status)) ? recorded : null;
}

/** For whoever asks later why a receipt stayed pending. */
function stillOpen(attempt: SumUpTransaction, reason: OpenReason, status = "pending"): PaymentVerdict {
  const known = evidenceOf(attempt);
  if (known.toldReason !== reason) sumupLog(`[SumUp] Payment of ${attempt.receiptId} (${attempt.id}) open: ${reason}`);
  known.toldReason = reason;
  return { outcome: "open", status, reason };
}

/** From now on, that the service knows nothing of it can only be its own fault. */
export function noteCardPresented({ id, status, stage, watchedSince }: SumUpTransaction): void {
  if (status === "pending") return;
  // Its receipt is no longer pending, so that only the watch leads to it.
  const isUnwatched = stage === "silent" && !watchedSince;
  updateSumUpTransaction(id, { status: "pending", ...(isUnwatched && { watchedSince: new Date().toISOString() }) });
}

function judgeTransaction(attempt: SumUpTransaction, data: SumUpTransactionData): PaymentVerdict {
  if (isPaidStatus(data.status)) return { outcome: "paid", data };
  if (isUnpaidStatus(data.status)) return { outcome: "unpaid", data };
  noteCardPresented(attempt);
  return stillOpen(attempt, "card presented", data.status || "pending");
}

/** What the reader does, as far as this payment is concerned. */
type ReaderActivity = "asks" | "at rest" | "offline" | "untold" | "not answered";

async function readActivity(attempt: SumUpTransaction, signal?: AbortSignal): Promise<ReaderActivity> {
  if (hasNewerOnReader(attempt)) return "at rest";
  try {
    const status = await getReaderStatus(attempt.readerId, signal);
    if (isReaderCheckoutActive(status)) return "asks";
    if (isReaderOffline(status)) return "offline";
    return isReaderIdle(status) || (!status.state && evidenceOf(attempt).isStopped) ? "at rest" : "untold";
  } catch (error) {
    console.warn("[SumUp] Reader not asked:", errorMessage(error));
    // It was removed, or paired anew under another id.
    return error instanceof SumUpHttpError && error.status === 404 ? "untold" : "not answered";
  }
}

/** What keeps the service's present silence from meaning anything. */
function findDoubt(attempt: SumUpTransaction, activity: ReaderActivity, isRecordOpen: boolean): OpenReason | null {
  if (activity === "not answered") return "reader not at rest";
  const { hasShown, changedMs } = evidenceOf(attempt);
  if (performance.now() - changedMs >= cardTiming.doubtMs) return null;
  if (attempt.status === "pending") return "card presented";
  if (isRecordOpen) return "checkout record pending";
  if (activity === "untold") return "reader not at rest";
  return hasShown || !mayStillAppear(attempt) ? null : "too early";
}

/** Answers whether the silence suffices. */
function hearSilence(known: Evidence, startedMs: number, isOffline: boolean): boolean {
  const nowMs = performance.now();
  const { lastSilentMs } = known;
  if (lastSilentMs !== null && startedMs - lastSilentMs <= cardTiming.breathMs) known.silentMs += nowMs - lastSilentMs;
  // Back in the network for a while, the reader may have gone on asking.
  else if (known.wasOffline) known.silentMs = 0;
  known.lastSilentMs = nowMs;
  known.wasOffline = isOffline;
  return known.silentMs >= cardTiming.silenceMs;
}

/** One round of questions about an open attempt. */
export async function examineAttempt(attempt: SumUpTransaction, signal?: AbortSignal): Promise<PaymentVerdict> {
  const { clientTransactionId, foreignTransactionId } = attempt;
  const startedMs = performance.now();
  const known = evidenceOf(attempt);
  const { lastSilentMs } = known;
  // Unless this round comes to its end.
  known.lastSilentMs = null;
  const found = await lookUp({ clientTransactionId }, signal);
  if (found) return judgeTransaction(attempt, found);

  const activity = await readActivity(attempt, signal);
  if (activity === "asks") {
    known.hasShown = true;
    known.silentMs = 0;
    return stillOpen(attempt, "reader asks");
  }
  // After the reader: a card that was presented just before it came to rest has a transaction by now.
  const foundByOwnId = await lookUp({ foreignTransactionId }, signal);
  if (foundByOwnId) return judgeTransaction(attempt, foundByOwnId);
  const recorded = await readCheckoutRecord(attempt);
  if (isPaidStatus(recorded?.status) || isUnpaidStatus(recorded?.status)) return judgeTransaction(attempt, recorded!);

  // The service's message may have come during the questions.
  const present = getSumUpTransaction(attempt.id) ?? attempt;
  const doubt = findDoubt(present, activity, recorded !== null);
  if (doubt) return stillOpen(present, doubt);
  known.lastSilentMs = lastSilentMs;
  const isOffline = activity === "offline";
  if (!hearSilence(known, startedMs, isOffline)) return stillOpen(attempt, "silence too short");
  return { outcome: "unpaid", data: {}, isReaderAway: isOffline, isDoubtful: present.status === "pending" };
}
