import { SUMUP_REQUEST_TIMEOUT_MS } from "./card-service";

export const cardTiming = {
  /** Between two questions for a payment. */
  pollMs: 2_000,
  /** The same once the card service has sent word of it. */
  fastPollMs: 250,
  fastForMs: 10_000,
  /** An accepted payment may take so long to appear on the reader, which refuses every other one meanwhile. */
  appearanceMs: 60_000,
  /** The card service has been seen to know nothing of finished payments: it must say so for a while to be believed. */
  silenceMs: 20_000,
  /** Between two answers that count as one silence. */
  breathMs: 5_000,
  /** So long after its last sign of life, silence suffices whatever spoke for the payment before. */
  doubtMs: 10 * 60_000,
  /** How long a recheck waits for an answer that settles the payment: longer than the silence that proves it unpaid. */
  recheckMs: 30_000,
  /** What silence alone called unpaid is looked up again for so long, at first and at last in these intervals. */
  watchMs: 24 * 60 * 60_000,
  firstLookMs: 10_000,
  lastLookMs: 60 * 60_000,
  /** Between two attempts to reach a reader, or to give it a payment. */
  retryMs: 2_000,
  /** A request that was given up may still reach the card service within this time. */
  requestMs: SUMUP_REQUEST_TIMEOUT_MS,
};
