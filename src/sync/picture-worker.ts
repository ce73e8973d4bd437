import { GrowingPause } from "../base/growing-pause";
import { runtimeSingleton } from "../base/runtime-singleton";
import type { IsCurrent } from "../base/single-run";
import { errorMessage } from "../base/values";
import {
  deleteObsoletePictures,
  listEntitiesNeedingPictures,
  type PictureUpsert,
  storePictures,
} from "../sales/catalog/pictures";
import type { CatalogPictureNeed } from "../sales/types";
import type { SyncWorkerSnapshot } from "../storage/app-store";
import { getSyncSettings } from "../storage/settings/sync";
import { httpsGetBytes } from "./https";
import { syncLog } from "./log";
import { findPictureType } from "./picture-type";
import { imageViewport } from "./picture-viewport";
import { syncImageUrl } from "./server-api";
import { isSyncAllowed, notifyCatalogChanged } from "./status";
import { CANCELLED, type PassResult, SyncWorker } from "./worker";

const PARALLEL_DOWNLOADS = 4;
const COUNT_PUBLISH_MS = 500;
/** Each refresh draws the catalog anew. */
const CATALOG_REFRESH_MS = 1500;
const RETRY_PAUSES_MS = [5_000, 15_000, 60_000, 180_000] as const;

/** "unavailable": the server had no time or couldn't be reached, and may have the picture. */
type Failure = "refused" | "unavailable";

/**
 * Fetches the pictures that the catalog names and the till lacks. It runs when it is woken, from `start` to `cancel`,
 * and by itself after failures that pass.
 */
export class ImageWorker extends SyncWorker {
  private isStarted = false;
  private areOtherTilesVisible = false;
  private isListOutdated = false;
  private isRetry = false;
  private readonly retry = new GrowingPause(RETRY_PAUSES_MS, () => {
    this.isRetry = true;
    this.runInBackground();
  });
  /** What the server doesn't have is asked for again when the worker is woken, not before. */
  private readonly refused = new Set<string>();
  private remaining: number | null = null;
  private lastPublishAt = 0;
  private lastRefreshAt = 0;

  constructor() {
    super("images");
    // They only change the order: a tap with nothing to fetch must cause no work.
    imageViewport.onChange(() => {
      this.areOtherTilesVisible = true;
    });
  }

  protected override getExtraFields(): Partial<SyncWorkerSnapshot> {
    return { pendingCount: this.remaining };
  }

  start(): void {
    this.isStarted = true;
    this.wake("start");
  }

  override cancel(): void {
    this.isStarted = false;
    this.remaining = null;
    this.retry.reset();
    super.cancel();
  }

  wake(reason = "wake"): void {
    if (!this.isStarted) return;
    syncLog("images", "wake", reason);
    this.isListOutdated = true;
    this.runInBackground();
  }

  protected async runOnce(isCurrent: IsCurrent): Promise<PassResult> {
    if (!isSyncAllowed()) return { skipped: true, touchLastOk: false };
    const { isRetry } = this;
    this.isRetry = false;
    if (!isRetry) {
      this.retry.reset();
      this.refused.clear();
    }
    let isComplete = false;
    try {
      const removed = await deleteObsoletePictures();
      if (removed > 0) syncLog("images", "removed obsolete", removed);
      let changed = removed > 0;
      // Those that failed get another chance as long as others succeed.
      for (let saved = 1; saved > 0 && isCurrent(); changed ||= saved > 0) {
        saved = await this.download(isCurrent, isRetry);
        if (saved > 0 && isCurrent()) this.retry.reset();
      }
      if (!isCurrent()) return CANCELLED;
      isComplete = this.remaining === this.refused.size;
      if (changed) notifyCatalogChanged();
      return { ok: true, changed, touchLastOk: changed };
    } finally {
      if (!isComplete && isCurrent()) this.retry.start();
    }
  }

  /**
   * Goes through the missing pictures once and answers how many came. A retry ends as soon as it finds that the server
   * is still unavailable.
   */
  private async download(isCurrent: IsCurrent, isRetry: boolean): Promise<number> {
    this.isListOutdated = false;
    const missing = new Set(await listEntitiesNeedingPictures());
    if (!isCurrent()) return 0;
    const total = missing.size;
    this.setRemaining(total);
    const listDue = () => [...missing].filter((need) => !this.refused.has(keyOf(need)));
    // A server may break down on the same few pictures each time: a retry that began with them would never get past.
    let queue = isRetry ? beginAnywhere(listDue()) : imageViewport.prioritize(listDue());
    this.areOtherTilesVisible = isRetry;
    for (let at = 0; at < queue.length; ) {
      const group = queue.slice(at, at + PARALLEL_DOWNLOADS);
      at += group.length;
      const answers = await Promise.all(group.map(fetchPicture));
      if (!isCurrent()) return total - missing.size;
      await storePictures(answers.filter((answer) => typeof answer === "object"));
      if (!isCurrent()) return total - missing.size;
      for (const [index, need] of group.entries()) {
        if (answers[index] === "refused") this.refused.add(keyOf(need));
        else if (answers[index] !== "unavailable") missing.delete(need);
      }
      this.setRemaining(missing.size);
      this.refreshCatalog(total - missing.size);
      if (isRetry && answers.every((answer) => answer === "unavailable")) break;
      if (!this.areOtherTilesVisible) continue;
      // Whoever changed the catalog has asked for another pass, which lists it anew.
      if (this.isListOutdated) break;
      this.areOtherTilesVisible = false;
      // With them, those that failed get another chance.
      queue = imageViewport.prioritize(listDue());
      at = 0;
    }
    if (total > 0) syncLog("images", "download end", total, total - missing.size);
    return total - missing.size;
  }

  private refreshCatalog(saved: number): void {
    if (saved === 0 || performance.now() - this.lastRefreshAt < CATALOG_REFRESH_MS) return;
    this.lastRefreshAt = performance.now();
    notifyCatalogChanged();
  }

  private setRemaining(count: number): void {
    this.remaining = count;
    if (count > 0 && performance.now() - this.lastPublishAt < COUNT_PUBLISH_MS) return;
    this.lastPublishAt = performance.now();
    this.publish();
  }
}

const keyOf = ({ kind, id }: CatalogPictureNeed) => `${kind}:${id}`;

function beginAnywhere(needs: readonly CatalogPictureNeed[]): readonly CatalogPictureNeed[] {
  const start = Math.floor(Math.random() * needs.length);
  return [...needs.slice(start), ...needs.slice(0, start)];
}

/** One that can't be had must not keep the others away. */
async function fetchPicture({ id, imghash, kind }: CatalogPictureNeed): Promise<PictureUpsert | Failure> {
  let failure: Failure = "unavailable";
  try {
    const { synchost, syncport, synccert, syncauthtoken } = getSyncSettings();
    const url = syncImageUrl(synchost, syncport, kind, imghash)!;
    const { ok, status, bodyBase64 } = await httpsGetBytes(url, synccert.trim(), syncauthtoken);
    if (status !== 429 && status < 500) failure = "refused";
    if (!ok || !bodyBase64) throw new Error(`http-${status}`);
    const mime = findPictureType(bodyBase64);
    if (!mime) throw new Error("no picture");
    return { imghash, ...(kind === "product" ? { productId: id } : { categoryId: id }), dataBase64: bodyBase64, mime };
  } catch (error) {
    syncLog("images", "skipped", kind, id, errorMessage(error));
    return failure;
  }
}

export const imageWorker = runtimeSingleton("imageWorker", () => new ImageWorker());
