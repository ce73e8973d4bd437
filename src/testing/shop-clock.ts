import { setImmediate } from "node:timers/promises";
import { vi } from "vitest";
import { runExclusively } from "../base/run-exclusively";

/** The till waits for nothing longer than this, unless it waits for ever. */
const LIMIT_MINUTES = 30;

let newest: Promise<unknown> = Promise.resolve();

/**
 * From now on, time passes only in the functions below. While a request is under way, it stands still: a busy machine
 * makes the tests slower, but no wait ends before the code has come to it.
 */
export function stopTime(): void {
  if (vi.isFakeTimers()) return;
  const nowMs = performance.now();
  vi.useFakeTimers({
    toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date", "performance"],
  });
  // The till has noted times while it was loaded, which must not lie ahead.
  vi.advanceTimersByTime(nowMs);
}

/** However long it really takes. One comes after the other, so that chance decides nothing. */
export function withinOneMs<Result>(request: () => Promise<Result>): Promise<Result> {
  const run = runExclusively("request within 1 ms", () => request().finally(() => vi.advanceTimersByTime(1)));
  newest = run.catch(() => {});
  return run;
}

export async function untilNothingIsUnderWay(): Promise<void> {
  let seen: typeof newest;
  do {
    seen = newest;
    await seen;
    // What the answer led to has been done by then.
    await setImmediate();
  } while (seen !== newest);
}

/** Lets time pass until the condition holds. It is asked whenever nothing is under way, and time stands still again. */
export async function until(isReached: () => boolean): Promise<void> {
  let isTooLate = false;
  const limit = setTimeout(() => {
    isTooLate = true;
  }, LIMIT_MINUTES * 60_000);
  try {
    for (;;) {
      await untilNothingIsUnderWay();
      if (isReached()) return;
      if (isTooLate) throw new Error(`Not reached within ${LIMIT_MINUTES} minutes of the shop's time: ${isReached}`);
      vi.advanceTimersToNextTimer();
    }
  } finally {
    clearTimeout(limit);
  }
}

/** Lets time pass until the promise has settled, and answers as it does. */
export async function inTime<Result>(promise: Promise<Result>): Promise<Result> {
  let isSettled = false;
  const settle = () => {
    isSettled = true;
  };
  promise.then(settle, settle);
  await until(() => isSettled);
  return promise;
}

export const pass = (ms: number): Promise<void> => inTime(new Promise((resolve) => setTimeout(resolve, ms)));
