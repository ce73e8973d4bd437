import { SUMUP_REQUEST_TIMEOUT_MS } from "./card-service";

/** Tests shorten them all by one factor. */
export const cardTiming = {
  /** Between two questions for a payment. */
  pollMs: 2_000,
  /** The same once the card service has sent word of it. */
  fastPollMs: 250,
  fastForMs: 10_000,
  /** An accepted payment may take so long to appear on the reader, which refuses every other one meanwhile. */
  appearanceMs: 60_000,
  /** The card service has been seen to know nothing of finished payments: it must say so for a while to be believed. */
  silenceMs: 5_000,
  /** How long a recheck waits for an answer that settles the payment. */
  recheckMs: 12_000,
  /** Between two attempts to reach a reader, or to give it a payment. */
  retryMs: 2_000,
  /** A request that was given up may still reach the card service within this time. */
  requestMs: SUMUP_REQUEST_TIMEOUT_MS,
};
