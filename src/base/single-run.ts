/** False once the run was cancelled: what it still learns belongs to settings or data that have changed, and is dropped. */
export type IsCurrent = () => boolean;

interface Run {
  isRerunWanted: boolean;
}

/**
 * Work of which one run at a time makes sense, such as a poll. However often it is asked for meanwhile, exactly one
 * more run follows, which sees what has changed since the first began.
 */
export class SingleRun<Result> {
  private current: Run | null = null;

  /** `onRerunFailed` hears of failures that no caller waits for. */
  constructor(
    private readonly work: (isCurrent: IsCurrent) => Promise<Result>,
    private readonly onRerunFailed: (error: unknown) => void = () => {},
  ) {}

  get isRunning(): boolean {
    return this.current !== null;
  }

  /** Null when a run is under way; one more follows it then. */
  start(): Promise<Result> | null {
    if (this.current) {
      this.current.isRerunWanted = true;
      return null;
    }
    return this.run();
  }

  /** The next start doesn't wait for the run that is under way, and no rerun follows that one. */
  cancel(): void {
    this.current = null;
  }

  private async run(): Promise<Result> {
    const run: Run = { isRerunWanted: false };
    this.current = run;
    try {
      return await this.work(() => this.current === run);
    } finally {
      if (this.current === run) {
        this.current = null;
        if (run.isRerunWanted) this.run().catch(this.onRerunFailed);
      }
    }
  }
}
