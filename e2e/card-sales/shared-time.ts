import { SteppedClock } from "./stepped-clock";
import type { TillProcess } from "./till-process";

/** A request and its answer take a few steps: about as long as in a shop. */
const STEP_MS = 25;

/** Time goes on once this process and all tills have come so far: a busy machine only makes it slower, for everybody. */
export async function liveTogether<Result>(
  tills: ReadonlySet<TillProcess>,
  day: () => Promise<Result>,
): Promise<Result> {
  const clock = new SteppedClock(Date.now());
  let isOver = false;
  const result = day().finally(() => {
    isOver = true;
  });
  result.catch(() => {});
  while (!isOver) {
    const untilMs = clock.nowMs + STEP_MS;
    await Promise.all([clock.advanceTo(untilMs), ...[...tills].map((till) => till.call("liveUntil", untilMs))]);
  }
  return result;
}
