import { setImmediate as turn } from "node:timers/promises";

interface SteppedTimer {
  dueMs: number;
  run(): void;
}

/**
 * Takes the place of this process's clocks and timers. Time goes on only when it is told to: whoever moves several
 * processes so keeps them together, however little of the machine each of them gets.
 */
export class SteppedClock {
  private readonly timers = new Set<SteppedTimer>();

  constructor(public nowMs: number) {
    const startMs = nowMs;
    performance.now = () => this.nowMs - startMs;
    Date.now = () => this.nowMs;
    globalThis.Date = new Proxy(Date, {
      construct: (date, values, target) => Reflect.construct(date, values.length > 0 ? values : [this.nowMs], target),
    });
    const { clearTimeout: clearOlder } = globalThis;
    const clear = (timer: unknown) => {
      if (!this.timers.delete(timer as SteppedTimer)) clearOlder(timer as NodeJS.Timeout);
    };
    const set = (repeats: boolean) =>
      ((run: (...values: unknown[]) => void, ms = 0, ...values: unknown[]) =>
        this.startTimer(() => run(...values), Math.max(1, ms), repeats)) as unknown as typeof setTimeout;
    Object.assign(globalThis, {
      setTimeout: set(false),
      setInterval: set(true),
      clearTimeout: clear,
      clearInterval: clear,
    });
  }

  private startTimer(run: () => void, ms: number, repeats: boolean) {
    const timer = {
      dueMs: 0,
      run() {
        if (repeats) timer.refresh();
        run();
      },
      refresh: () => {
        timer.dueMs = this.nowMs + ms;
        this.timers.add(timer);
        return timer;
      },
      ref: () => timer,
      unref: () => timer,
    };
    return timer.refresh();
  }

  /** What is due happens in its order; each time, what waits for it gets its turn before the next. */
  async advanceTo(endMs: number): Promise<void> {
    for (;;) {
      const due = [...this.timers].filter(({ dueMs }) => dueMs <= endMs);
      const [next] = due.sort((a, b) => a.dueMs - b.dueMs);
      if (!next) break;
      this.timers.delete(next);
      this.nowMs = Math.max(this.nowMs, next.dueMs);
      next.run();
      await turn();
    }
    this.nowMs = endMs;
    await turn();
  }
}
