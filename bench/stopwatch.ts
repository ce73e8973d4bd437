import type { Page } from "playwright-core";

export interface Step {
  /** Until the page's own work is done, the next frame apart. */
  scriptMs: number;
  /** Until the browser has painted. */
  paintedMs: number;
}

interface Stopwatch {
  /** `isDone` is for what answers later; it is asked with each frame. */
  time(act: () => void, isDone?: () => boolean): Promise<Step>;
  /** As a hand scanner types. */
  scan(code: string): void;
}

declare global {
  /** In the page. */
  var stopwatch: Stopwatch;
}

export async function installStopwatch(page: Page): Promise<void> {
  // tsx wraps named functions in a helper that the page doesn't know.
  await page.evaluate("globalThis.__name = (named) => named");
  await page.evaluate(() => {
    const nextFrame = () => new Promise(requestAnimationFrame);
    const untilPainted = () =>
      new Promise<void>((resolve) => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => resolve();
        port2.postMessage(null);
      });
    globalThis.stopwatch = {
      async time(act, isDone = () => true) {
        const startMs = performance.now();
        act();
        // React draws what a press has changed in a microtask.
        await null;
        const scriptMs = performance.now() - startMs;
        do await nextFrame();
        while (!isDone());
        await untilPainted();
        return { scriptMs, paintedMs: performance.now() - startMs };
      },
      scan(code) {
        for (const key of [...code, "Enter"]) {
          document.body.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
        }
      },
    };
  });
}

export function percentile95(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.ceil(values.length * 0.95) - 1]!;
}

export const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

/** A row of the table. */
export function summarize(step: string, steps: readonly Step[], limitMs: number) {
  return {
    step,
    medianMs: median(steps.map(({ paintedMs }) => paintedMs)),
    scriptP95Ms: percentile95(steps.map(({ scriptMs }) => scriptMs)),
    p95Ms: percentile95(steps.map(({ paintedMs }) => paintedMs)),
    limitMs,
  };
}
