import { runtimeSingleton } from "../base/runtime-singleton";
import { callSafely, StatusHolder } from "../base/status-holder";
import { errorMessage } from "../base/values";
import { getS3BackupSettings } from "../storage/settings/s3-backup";
import { describeMissedBackups, enqueueMissedReceipts, isBackupOn, writeClosingDocument } from "./enqueue";
import {
  countMissedBackups,
  countMissedBackupsAsync,
  countOpenS3BackupItems,
  countOpenS3BackupItemsAsync,
  getArchiveNotKept,
  listNextS3BackupItems,
  listOpenS3BackupItems,
  listOpenS3BackupItemsAsync,
  markS3BackupItemFailed,
  markS3BackupItemUploaded,
  onS3BackupQueueChange,
  onS3BackupQueued,
  resetFailedS3BackupItems,
  S3_BACKUP_LIST_LIMIT,
  type S3BackupQueueItem,
  takeS3BackupBody,
} from "./queue";
import { concernsWholeBucket, putS3Object } from "./s3-upload";

export const S3_BACKUP_RETRY_MS = 30_000;
/** Long enough for the upload after a sale: else the icon would raise an alarm at each one. */
const PUBLISH_DELAY_MS = 1000;
/** With a bucket that can't be reached, the rest of the queue would only fail as well. */
const MAX_FAILURES_IN_A_ROW = 3;

export interface S3BackupStatus {
  configured: boolean;
  /** The service runs. */
  active: boolean;
  /** As entered, with its path. */
  bucket: string;
  /** Empty: it is asked for. */
  region: string;
  flushing: boolean;
  /** Of all, also those beyond the list. */
  openCount: number;
  /** Oldest first, at most 200. */
  items: readonly S3BackupQueueItem[];
  /** Since the service started. */
  lastSuccessAt: string | null;
  /** Until the next success. */
  lastError: string | null;
  /** Why the latest archive of the TSE is missing from the queue, for people; empty: it isn't. */
  archiveNotKept: string;
}

export interface S3FlushResult {
  uploaded: number;
  failed: number;
  /** The service doesn't run. */
  skipped?: true;
}

interface Flush {
  stop: AbortController;
  isRerunWanted: boolean;
  done: Promise<S3FlushResult>;
}

const NO_OUTCOME = { lastSuccessAt: null as string | null, lastError: null as string | null };
const SKIPPED: S3FlushResult = { uploaded: 0, failed: 0, skipped: true };

/** Uploads the queue, one item at a time: at once, and again every 30 s as long as something is left. */
export class S3BackupEngine {
  private readonly status = new StatusHolder<S3BackupStatus>({
    ...NO_OUTCOME,
    configured: false,
    active: false,
    bucket: "",
    region: "",
    flushing: false,
    openCount: 0,
    items: [],
    archiveNotKept: "",
  });
  private outcome = NO_OUTCOME;
  private retryTimer: ReturnType<typeof setInterval> | undefined;
  private publishTimer: ReturnType<typeof setTimeout> | undefined;
  private publishing: Promise<void> = Promise.resolve();
  private current: Flush | null = null;

  constructor() {
    onS3BackupQueueChange(this.publishSoon);
    // The sale that has just queued its receipt comes first.
    onS3BackupQueued(() => setTimeout(this.flushInBackground));
  }

  /** The listener hears the present status at once, too. */
  readonly onStatusChange = (listener: (status: S3BackupStatus) => void): (() => void) => {
    callSafely(() => listener(this.getStatus()));
    return this.status.onChange(listener);
  };

  getStatus(): S3BackupStatus {
    try {
      return this.describe(listOpenS3BackupItems(), countOpenS3BackupItems(), countMissedBackups());
    } catch (error) {
      console.error("[Backup] Status not read:", error);
      return this.status.getState();
    }
  }

  private describe(items: readonly S3BackupQueueItem[], openCount: number, missedCount: number): S3BackupStatus {
    const { bucket, region } = getS3BackupSettings();
    const configured = isBackupOn();
    return {
      ...this.outcome,
      lastError: describeMissedBackups(missedCount) ?? this.outcome.lastError,
      configured,
      active: configured && this.retryTimer !== undefined,
      bucket: bucket.trim(),
      region: region.trim(),
      flushing: this.current !== null,
      openCount,
      items,
      archiveNotKept: configured ? getArchiveNotKept() : "",
    };
  }

  private readonly publishSoon = (): void => {
    this.publishTimer ??= setTimeout(this.publish, PUBLISH_DELAY_MS);
  };

  private readonly publish = (): void => {
    clearTimeout(this.publishTimer);
    this.publishTimer = undefined;
    this.publishing = Promise.all([
      listOpenS3BackupItemsAsync(),
      countOpenS3BackupItemsAsync(),
      countMissedBackupsAsync(),
    ])
      .then((read) => this.status.setState(this.describe(...read)))
      .catch((error) => console.error("[Backup] Status not read:", error));
  };

  /** Answers whether there is a bucket to upload to. */
  start(): boolean {
    this.halt();
    this.outcome = NO_OUTCOME;
    enqueueMissedReceipts();
    this.publish();
    if (!isBackupOn()) return false;
    this.retryTimer = setInterval(this.retryInBackground, S3_BACKUP_RETRY_MS);
    this.flushInBackground();
    return true;
  }

  /** An upload under way breaks off and stays in the queue. */
  async stop(): Promise<void> {
    const running = this.current?.done;
    this.halt();
    clearTimeout(this.publishTimer);
    this.publishTimer = undefined;
    await Promise.allSettled([running, this.publishing]);
    this.status.setState({ active: false, flushing: false });
  }

  private halt(): void {
    clearInterval(this.retryTimer);
    this.retryTimer = undefined;
    this.current?.stop.abort();
  }

  private readonly flushInBackground = (): void => {
    this.flush().catch((error) => console.error("[Backup] Uploading failed:", error));
  };

  private readonly retryInBackground = (): void => {
    enqueueMissedReceipts();
    countOpenS3BackupItemsAsync().then((count) => {
      if (count > 0) this.flushInBackground();
    }, console.error);
  };

  /** For somebody who waits for it and watches. */
  async retryAll(): Promise<S3FlushResult> {
    await resetFailedS3BackupItems();
    const flush = this.flush();
    this.publish();
    return flush.finally(this.publish);
  }

  /** While one is under way, callers get its result, and it goes through the queue once more. */
  flush(): Promise<S3FlushResult> {
    if (!this.retryTimer || !isBackupOn()) return Promise.resolve(SKIPPED);
    if (this.current && !this.current.stop.signal.aborted) {
      this.current.isRerunWanted = true;
      return this.current.done;
    }
    const previous = this.current?.done;
    const flush: Flush = { stop: new AbortController(), isRerunWanted: false, done: Promise.resolve(SKIPPED) };
    this.current = flush;
    this.publishSoon();
    flush.done = this.runPasses(flush, previous).finally(() => {
      if (this.current === flush) this.current = null;
      if (!flush.stop.signal.aborted) this.publishSoon();
    });
    return flush.done;
  }

  private async runPasses(flush: Flush, previous?: Promise<unknown>): Promise<S3FlushResult> {
    await previous?.catch(() => {});
    const result: S3FlushResult = { uploaded: 0, failed: 0 };
    let hasMore = true;
    while (hasMore && !flush.stop.signal.aborted) {
      flush.isRerunWanted = false;
      const uploadedBefore = result.uploaded;
      const items = await listNextS3BackupItems();
      await this.uploadAll(items, flush.stop.signal, result);
      const isProgressing = items.length === S3_BACKUP_LIST_LIMIT && result.uploaded > uploadedBefore;
      hasMore = flush.isRerunWanted || isProgressing;
    }
    return result;
  }

  private async uploadAll(
    items: readonly S3BackupQueueItem[],
    signal: AbortSignal,
    result: S3FlushResult,
  ): Promise<void> {
    let failuresInARow = 0;
    for (const item of items) {
      const { objectKey } = item;
      if (signal.aborted || failuresInARow >= MAX_FAILURES_IN_A_ROW) return;
      try {
        await writeClosingDocument(item);
        // Read only now: it may have been replaced since the list was made.
        const body = await takeS3BackupBody(objectKey);
        if (!body) continue;
        await putS3Object({ ...getS3BackupSettings(), objectKey, body, signal });
      } catch (error) {
        if (signal.aborted) return;
        const lastError = errorMessage(error);
        await markS3BackupItemFailed(objectKey, lastError);
        result.failed++;
        this.outcome = { ...this.outcome, lastError };
        failuresInARow = concernsWholeBucket(error) ? failuresInARow + 1 : 0;
        continue;
      }
      await markS3BackupItemUploaded(objectKey);
      result.uploaded++;
      failuresInARow = 0;
      this.outcome = { lastSuccessAt: new Date().toISOString(), lastError: null };
    }
  }
}

export const s3BackupEngine = runtimeSingleton("s3BackupEngine", () => new S3BackupEngine());
