import { errorMessage } from "../base/values";
import { sumupWarn } from "./log";
import { pause } from "./pause";
import { hasReaderShown, noteStopped } from "./payment-verdict";
import { isReaderCheckoutActive, isReaderIdle, isReaderOffline } from "./reader-states";
import { getReaderStatus, terminateCheckout } from "./readers";
import { cardTiming } from "./timing";
import { hasNewerOnReader, type SumUpTransaction } from "./transaction-store";

const stopping = new Map<string, AbortController>();
/** By reader: what was sent last, until the service has answered it. */
const terminating = new Map<string, Promise<boolean>>();

/** Answers whether the service has passed it on. */
function terminate(readerId: string): Promise<boolean> {
  const sent = terminateCheckout(readerId).then(
    () => true,
    (error) => {
      sumupWarn("[SumUp] Reader not stopped:", errorMessage(error));
      return false;
    },
  );
  terminating.set(readerId, sent);
  return sent;
}

/**
 * Nobody waits for this payment any more, so the reader must not go on asking the next customer for it. Whether a
 * terminate arrives is never confirmed, and one that comes before the reader asks for the card may be lost: the reader
 * is watched until it has come to rest. The answer comes with the first attempt.
 */
export async function stopReader(attempt: SumUpTransaction): Promise<void> {
  const { readerId } = attempt;
  // It is being stopped, or has the next payment: one more terminate might arrive late, and end that.
  if (stopping.has(readerId) || hasNewerOnReader(attempt)) return;
  const watch = new AbortController();
  stopping.set(readerId, watch);
  await terminate(readerId);
  void watchUntilIdle(attempt, watch.signal).finally(() => {
    if (stopping.get(readerId) === watch) stopping.delete(readerId);
  });
}

async function watchUntilIdle(attempt: SumUpTransaction, signal: AbortSignal): Promise<void> {
  const { readerId } = attempt;
  const endMs = performance.now() + cardTiming.appearanceMs;
  let hasShown = hasReaderShown(attempt);
  let isTold = false;
  while (performance.now() < endMs) {
    await pause(cardTiming.retryMs, signal);
    if (signal.aborted) return;
    const status = await getReaderStatus(readerId, signal).catch(() => null);
    if (signal.aborted || (hasShown && isReaderIdle(status))) return;
    const isAsking = isReaderCheckoutActive(status);
    hasShown ||= isAsking;
    // Older ones don't tell what they do.
    const isUntold = status !== null && !status.state && !isReaderOffline(status);
    if (isAsking || isUntold) isTold = await terminate(readerId);
  }
  if (isTold) noteStopped(attempt);
}

/** Before the reader gets its next payment, which a terminate that is still on its way would end. */
export async function endStopping(readerId: string): Promise<void> {
  stopping.get(readerId)?.abort();
  stopping.delete(readerId);
  await terminating.get(readerId);
  terminating.delete(readerId);
}

export function endAllStopping(): void {
  for (const readerId of [...stopping.keys()]) void endStopping(readerId);
}
