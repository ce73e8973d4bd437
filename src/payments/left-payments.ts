import { errorMessage } from "../platform/values";
import { listPendingReceiptIds } from "../sales/receipt-queries";
import { createListenerSet } from "../storage/listeners";
import { isSumUpConfigured } from "../storage/settings/sumup";
import { hasMessageKey, isSuperseded } from "./card-errors";
import { sumupLog } from "./log";
import { getRestMs, inBackgroundTurn } from "./receipt-turns";
import { settleAttempts } from "./settlement";
import { cardTiming } from "./timing";
import { getSumUpTransactionForReceipt } from "./transaction-store";

export interface LeftPaymentSettled {
  receiptId: string;
  isPaid: boolean;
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
  timer = setInterval(() => void settleLeftPayments(), cardTiming.pollMs);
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

async function settleLeftPayments(): Promise<void> {
  if (getRestMs() < cardTiming.pollMs || !isSumUpConfigured()) return;
  const left = listPendingReceiptIds();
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
export async function settleLeft(receiptId: string): Promise<void> {
  try {
    const settled = await inBackgroundTurn(receiptId, (signal) =>
      settleAttempts(receiptId, { signal, isInBackground: true }),
    );
    if (settled) listeners.notify({ receiptId, isPaid: !(settled instanceof Error) });
  } catch (error) {
    if (isSuperseded(error) || hasMessageKey(error, "checkout.paymentStillPending")) return;
    sumupLog(`[SumUp] Payment of ${receiptId} not settled yet:`, errorMessage(error));
  }
}
