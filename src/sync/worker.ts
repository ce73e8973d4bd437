import { type IsCurrent, SingleRun } from "../base/single-run";
import { errorMessage, toRecord } from "../base/values";
import { t } from "../i18n";
import type { SyncWorkerSnapshot } from "../storage/app-store";
import { notifySyncUnauthorized, publishWorkerSnapshot, type SyncWorkerName } from "./status";

export interface PassResult {
  ok?: boolean;
  skipped?: true;
  cancelled?: true;
  changed?: boolean;
  /** False: the pass found nothing to do and proves nothing. */
  touchLastOk?: boolean;
}

export const CANCELLED: PassResult = { ok: false, cancelled: true };

/** One kind of sync work, done in passes: one at a time, and one more for whoever asked meanwhile. */
export abstract class SyncWorker {
  private readonly passes = new SingleRun((isCurrent) => this.pass(isCurrent));
  private active: Promise<PassResult> = Promise.resolve({});
  private running = false;
  private isRerunWanted = false;
  private detail = "";
  private lastError: string | null = null;
  private lastOkAt: number | null = null;

  constructor(readonly name: SyncWorkerName) {}

  /** After each wait, a pass asks whether it is still current: if not, it must not store what it got. */
  protected abstract runOnce(isCurrent: IsCurrent): Promise<PassResult>;

  get isRunning(): boolean {
    return this.running;
  }

  /** What the worker's own subclass adds to its snapshot. */
  protected getExtraFields(): Partial<SyncWorkerSnapshot> {
    return {};
  }

  getSnapshot(): SyncWorkerSnapshot {
    return {
      name: this.name,
      state: this.lastError !== null ? "error" : this.running ? "running" : "idle",
      running: this.running,
      detail: this.detail,
      lastError: this.lastError,
      lastOkAt: this.lastOkAt,
      pendingRerun: this.isRerunWanted,
      ...this.getExtraFields(),
    };
  }

  /** Answers the pass that is under way when there is one. */
  requestRun(): Promise<PassResult> {
    const started = this.passes.start();
    if (started) this.active = started;
    else if (!this.isRerunWanted) {
      this.isRerunWanted = true;
      this.publish();
    }
    return this.active;
  }

  /** Failures show in the status. */
  runInBackground(): void {
    this.requestRun().catch(() => {});
  }

  /** What the pass under way still gets belongs to another server or shop and is dropped. */
  cancel(): void {
    this.passes.cancel();
    this.running = false;
    this.isRerunWanted = false;
    this.detail = "";
    this.lastError = null;
    this.publish();
  }

  protected setProgress(detail: string): void {
    this.detail = detail;
    this.lastError = null;
    this.publish();
  }

  protected publish(): void {
    publishWorkerSnapshot(this.getSnapshot());
  }

  private async pass(isCurrent: IsCurrent): Promise<PassResult> {
    this.running = true;
    this.isRerunWanted = false;
    this.setProgress(this.detail);
    try {
      const result = await this.runOnce(isCurrent);
      if (!isCurrent()) return CANCELLED;
      this.lastError = null;
      if (result.touchLastOk !== false) this.lastOkAt = Date.now();
      return result;
    } catch (error) {
      if (!isCurrent()) return CANCELLED;
      this.lastError = errorMessage(error, "Sync failed");
      if (toRecord(error).status === 401) {
        // The server's own words tell nobody what to do.
        this.lastError = `${t("sync.pairAgain")} (${this.lastError})`;
        notifySyncUnauthorized({ source: this.name, status: 401, error });
      }
      throw error;
    } finally {
      if (isCurrent()) {
        this.running = false;
        this.detail = "";
        this.publish();
      }
    }
  }
}
