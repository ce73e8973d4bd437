import { errorMessage } from "../platform/values";
import { sumupWarn } from "./log";
import { pause } from "./pause";
import { isReaderCheckoutActive, isReaderIdle } from "./reader-states";
import { getReaderStatus, terminateCheckout } from "./readers";
import { cardTiming } from "./timing";

const stopping = new Map<string, AbortController>();

async function terminate(readerId: string): Promise<void> {
  try {
    await terminateCheckout(readerId);
  } catch (error) {
    sumupWarn("[SumUp] Reader not stopped:", errorMessage(error));
  }
}

/**
 * Nobody waits for this payment any more, so the reader must not go on asking the next customer for it. Whether a
 * terminate arrives is never confirmed, and one that comes before the reader asks for the card may be lost: the reader
 * is watched until it has come to rest. The answer comes with the first attempt.
 */
export async function stopReader(readerId: string, hasAsked: boolean): Promise<void> {
  // It is being stopped. One more terminate might arrive late, and end its next payment.
  if (stopping.has(readerId)) return;
  const watch = new AbortController();
  stopping.set(readerId, watch);
  await terminate(readerId);
  void watchUntilIdle(readerId, hasAsked, watch.signal).finally(() => {
    if (stopping.get(readerId) === watch) stopping.delete(readerId);
  });
}

async function watchUntilIdle(readerId: string, hasAsked: boolean, signal: AbortSignal): Promise<void> {
  const endMs = Date.now() + cardTiming.appearanceMs;
  let hasShown = hasAsked;
  while (Date.now() < endMs) {
    await pause(cardTiming.retryMs, signal);
    if (signal.aborted) return;
    const status = await getReaderStatus(readerId, signal).catch(() => null);
    if (signal.aborted || (hasShown && isReaderIdle(status))) return;
    if (!isReaderCheckoutActive(status)) continue;
    hasShown = true;
    await terminate(readerId);
  }
}

/** Before the reader gets its next payment, which must not be the one that is stopped. */
export function endStopping(readerId: string): void {
  stopping.get(readerId)?.abort();
  stopping.delete(readerId);
}

export function endAllStopping(): void {
  for (const readerId of [...stopping.keys()]) endStopping(readerId);
}
