import { errorMessage } from "../base/values";
import { throwIfSuperseded } from "./card-errors";
import { SumUpHttpError } from "./card-service";
import { registerCheckoutPollWake } from "./checkout-wake";
import { type SumUpTimer, sumupLog } from "./log";
import { pause } from "./pause";
import { examineAttempt, type PaymentVerdict } from "./payment-verdict";
import { cardTiming } from "./timing";
import { getSumUpTransaction, type SumUpTransaction } from "./transaction-store";

/** Each doubles the pause. */
const MOST_REFUSALS = 4;

export interface PollOptions {
  signal?: AbortSignal;
  /** After each round of questions: what the service said, or "error:" and why it said nothing. */
  onStatus?: (status: string) => void;
  /** The reader asks for the card: somebody may still pay. */
  onReaderAsking?: () => void;
  /** Asks in short intervals from the start, as after word from the card service. */
  isUrgent?: boolean;
  /** Gives up when the payment is still open after so long, and the reader asks nobody for a card. */
  patienceMs?: number;
  /** Nobody looks at the receipt: it is asked about once, and neither the reader nor the next sale is disturbed. */
  isInBackground?: boolean;
}

export interface PolledPayment {
  verdict: PaymentVerdict;
  /** Of the message that woke the poll. */
  timer: SumUpTimer | null;
}

/**
 * Asks for a payment until its end is certain: one question after the other, never two on their way. The device's clock
 * may be set meanwhile, so it measures nothing here.
 */
export async function pollTransaction(attempt: SumUpTransaction, options: PollOptions = {}): Promise<PolledPayment> {
  const { signal, onStatus, onReaderAsking, isUrgent = false, isInBackground = false } = options;
  const patienceMs = isInBackground ? 0 : (options.patienceMs ?? Number.POSITIVE_INFINITY);
  let wake = new AbortController();
  const cutPause = () => wake.abort();
  const startedAt = performance.now();
  let timer = null as SumUpTimer | null;
  let fastUntil = isUrgent ? startedAt + cardTiming.fastForMs : 0;
  let refusals = 0;
  let notBefore = 0;

  const removeWake = registerCheckoutPollWake(attempt.clientTransactionId, (webhookTimer) => {
    if (timer) return;
    timer = webhookTimer;
    fastUntil = performance.now() + cardTiming.fastForMs;
    webhookTimer.log(`[SumUp] Webhook → fast poll for ${attempt.clientTransactionId}`);
    cutPause();
  });
  signal?.addEventListener("abort", cutPause);
  try {
    for (let round = 1; ; round++) {
      throwIfSuperseded(signal);
      const roundStartedAt = performance.now();
      wake = new AbortController();
      try {
        const verdict = await examineAttempt(getSumUpTransaction(attempt.id) ?? attempt, signal);
        const status = verdict.outcome === "open" ? verdict.status : (verdict.data.status ?? "cancelled");
        const log = timer?.log ?? sumupLog;
        log(`[SumUp] Transaction poll #${round} (${attempt.clientTransactionId || attempt.id}) → ${status}`);
        onStatus?.(status);
        if (verdict.outcome !== "open" || isInBackground) return { verdict, timer };
        if (verdict.reason === "reader asks") onReaderAsking?.();
        else if (performance.now() - startedAt >= patienceMs) return { verdict, timer };
        refusals = 0;
      } catch (error) {
        throwIfSuperseded(signal);
        onStatus?.(`error: ${errorMessage(error)}`);
        if (performance.now() - startedAt >= patienceMs) throw error;
        const isTooMany = error instanceof SumUpHttpError && error.status === 429;
        refusals = isTooMany ? Math.min(refusals + 1, MOST_REFUSALS) : 0;
        notBefore = isTooMany ? performance.now() + error.retryAfterMs : 0;
      }
      const isFast = refusals === 0 && performance.now() < fastUntil;
      const nextAt = isFast
        ? performance.now() + cardTiming.fastPollMs
        : roundStartedAt + cardTiming.pollMs * 2 ** refusals;
      // Word that came during the questions is worth new ones at once.
      await pause(Math.max(0, nextAt - performance.now(), notBefore - performance.now()), wake.signal);
    }
  } finally {
    removeWake();
    signal?.removeEventListener("abort", cutPause);
  }
}
