import { vi } from "vitest";

/** Makes timers of these lengths run a thousand times faster. Answers the seconds of each as it begins. */
export function hastenPauses(pausesMs: readonly number[]): number[] {
  const begun: number[] = [];
  const { setTimeout: wait } = globalThis;
  const begin = (run: (...args: unknown[]) => void, ms = 0, ...args: unknown[]) => {
    if (!pausesMs.includes(ms)) return wait(run, ms, ...args);
    begun.push(ms / 1000);
    return wait(run, ms / 1000, ...args);
  };
  vi.spyOn(globalThis, "setTimeout").mockImplementation(begin as typeof setTimeout);
  return begun;
}
