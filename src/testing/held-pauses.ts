import { vi } from "vitest";

/**
 * Timers of these lengths end when the test says so, and not before: however slow the machine is, nothing overtakes
 * what the test is about to do.
 */
export function holdPauses(lengthsMs: readonly number[]) {
  const { setTimeout: wait, clearTimeout: forget } = globalThis;
  const held = new Map<unknown, () => void>();
  /** The seconds of each, in the order in which they began. */
  const begun: number[] = [];
  const begin = (run: (...args: unknown[]) => void, ms = 0, ...args: unknown[]) => {
    if (!lengthsMs.includes(ms)) return wait(run, ms, ...args);
    begun.push(ms / 1000);
    const timer = wait(() => {}, 0);
    held.set(timer, () => run(...args));
    return timer;
  };
  vi.spyOn(globalThis, "setTimeout").mockImplementation(begin as typeof setTimeout);
  vi.spyOn(globalThis, "clearTimeout").mockImplementation((timer) => {
    held.delete(timer);
    forget(timer);
  });
  return {
    begun,
    count: () => held.size,
    /** Ends the oldest, once there is one. */
    async end(): Promise<void> {
      await vi.waitUntil(() => {
        const [oldest] = held;
        if (!oldest) return false;
        held.delete(oldest[0]);
        oldest[1]();
        return true;
      });
    },
  };
}
