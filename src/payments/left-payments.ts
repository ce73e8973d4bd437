import { createListenerSet } from "../base/listeners";
import { errorMessage } from "../base/values";
import { t } from "../i18n";
import { getReceiptStatus, listPendingReceiptIds } from "../sales/receipt-queries";
import { isSumUpConfigured } from "../storage/settings/sumup";
import { hasMessageKey, isSuperseded } from "./card-errors";
import { isDueForLook, lookAgain } from "./late-charges";
import { sumupLog } from "./log";
import { noteCardPresented } from "./payment-verdict";
import { getRestMs, inBackgroundTurn } from "./receipt-turns";
import { settleAttempts } from "./settlement";
import { publishSurplusCharges } from "./surplus-charges";
import { cardTiming } from "./timing";
import {
  getSumUpTransaction,
  getSumUpTransactionByClientTransactionId,
  getSumUpTransactionForReceipt,
  listWatchedSumUpTransactions,
  type SumUpTransaction,
  updateSumUpTransaction,
} from "./transaction-store";

/** What became of a payment that nobody waited for. */
export interface LeftPaymentSettled {
  receiptId: string;
  isPaid: boolean;
  /** Something is left for a person to do, and this says what. */
  warning?: string;
}

const listeners = createListenerSet<LeftPaymentSettled>((error) => console.error("[SumUp] Screen not told:", error));
export const onLeftPaymentSettled = listeners.add;

let timer: ReturnType<typeof setInterval> | undefined;
let roundStartMs = Number.NEGATIVE_INFINITY;

/**
 * A receipt can leave the screen, or the till can end, before it is certain whether the card was charged. It would
 * stay locked, and keep the reader from the next customer, until somebody thinks of it.
 */
export function startSettlingLeftPayments(): void {
  stopSettlingLeftPayments();
  publishSurplusCharges();
  timer = setInterval(() => {
    settleLeftPayments().catch((error) => sumupLog("[SumUp] Left payments not settled yet:", errorMessage(error)));
  }, cardTiming.pollMs);
}

export function stopSettlingLeftPayments(): void {
  clearInterval(timer);
}

/** So soon after its last step, the payment usually comes to an end by itself. */
function isFresh(receiptId: string): boolean {
  const changedAtMs = Date.parse(getSumUpTransactionForReceipt(receiptId)?.updatedAt ?? "");
  return Math.abs(Date.now() - changedAtMs) < 2 * cardTiming.appearanceMs;
}

/** Without its account, its end could no longer be asked for. An old one must not tie the shop to an account for ever. */
export const findFreshPayment = (): string | undefined => listPendingReceiptIds().find(isFresh);

export function refuseDuringPayment(receiptId: string | undefined): void {
  if (receiptId) throw new Error(t("sumup.readerHasPayment", { receiptId }));
}

async function settleLeftPayments(): Promise<void> {
  if (getRestMs() < cardTiming.pollMs || !isSumUpConfigured()) return;
  const watched = listWatchedSumUpTransactions();
  const announced = watched.filter(({ stage }) => stage === "open").map(({ receiptId }) => receiptId);
  await Promise.all([
    settleInRounds([...new Set([...listPendingReceiptIds(), ...announced])]),
    ...watched.filter((attempt) => attempt.stage !== "open" && isDueForLook(attempt)).map(lookAfter),
  ]);
}

async function settleInRounds(left: readonly string[]): Promise<void> {
  if (left.length === 0) return;
  const sinceMs = performance.now() - roundStartMs;
  // What couldn't be settled by now waits for the card service, or for a person. Its silence only counts when it is
  // heard for a while, so each round asks several times.
  if (!left.some(isFresh) && sinceMs >= cardTiming.recheckMs) {
    if (sinceMs < cardTiming.appearanceMs) return;
    roundStartMs = performance.now();
  }
  await Promise.all(left.map(settleLeft));
}

/** Asks once. The answer comes through the listeners. */
export function settleLeft(receiptId: string): Promise<void> {
  return inBackground(receiptId, async (signal) => {
    const wasPending = getReceiptStatus(receiptId) === "pending";
    const settled = await settleAttempts(receiptId, { signal, isInBackground: true });
    if (!settled) return;
    if (!(settled instanceof Error)) listeners.notify({ receiptId, isPaid: true });
    else if (hasMessageKey(settled, "checkout.lookIntoSumUp")) {
      listeners.notify({ receiptId, isPaid: false, warning: settled.message });
    } else if (wasPending) listeners.notify({ receiptId, isPaid: false });
  });
}

/** Silence was wrong at times: what it alone called unpaid is asked about for a day. */
async function lookAfter(attempt: SumUpTransaction): Promise<void> {
  const { id, receiptId, stage, watchedSince } = attempt;
  if (stage === "silent" && Date.now() - Date.parse(watchedSince) > cardTiming.watchMs) {
    updateSumUpTransaction(id, { watchedSince: "" });
    return;
  }
  return inBackground(receiptId, async (signal) => {
    const present = getSumUpTransaction(id);
    const late = present && (await lookAgain(present, { signal, isInBackground: true }));
    if (late) listeners.notify({ receiptId, isPaid: true });
  });
}

/**
 * The card service's message pays nothing by itself, since anybody could send it. But after its "successful", silence
 * doesn't mean unpaid any more, also where that had been concluded already. Its "failed" proves nothing.
 */
export function takeMessage(clientTransactionId: string, isSuccessful: boolean): void {
  const attempt = getSumUpTransactionByClientTransactionId(clientTransactionId);
  if (!attempt) return;
  const isWatched = attempt.stage === "silent";
  if (isSuccessful && (isWatched || attempt.stage === "open")) noteCardPresented(attempt);
  if (isWatched) void (isSuccessful ? settleLeft(attempt.receiptId) : lookAfter(attempt));
}

async function inBackground(receiptId: string, step: (signal: AbortSignal) => Promise<void>): Promise<void> {
  try {
    await inBackgroundTurn(receiptId, step);
  } catch (error) {
    if (isSuperseded(error) || hasMessageKey(error, "checkout.paymentStillPending")) return;
    if (hasMessageKey(error, "paymentTerminal.surplus")) {
      listeners.notify({ receiptId, isPaid: false, warning: errorMessage(error) });
      return;
    }
    sumupLog(`[SumUp] Payment of ${receiptId} not settled yet:`, errorMessage(error));
  }
}
