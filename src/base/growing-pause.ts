/** Waits before each further attempt, longer from one to the next. The last pause repeats. */
export class GrowingPause {
  private count = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly pausesMs: readonly [number, ...number[]],
    private readonly tryAgain: () => void,
  ) {}

  /** In place of one that is still under way. */
  start(): { attempt: number; delayMs: number } {
    this.cancel();
    const delayMs = this.pausesMs[this.count] ?? this.pausesMs.at(-1)!;
    this.timer = setTimeout(this.tryAgain, delayMs);
    return { attempt: ++this.count, delayMs };
  }

  cancel(): void {
    clearTimeout(this.timer);
  }

  /** Cancels, and the next pause is the shortest again. */
  reset(): void {
    this.cancel();
    this.count = 0;
  }
}
