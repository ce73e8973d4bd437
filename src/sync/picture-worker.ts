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

/** Fetches the pictures that the catalog names and the till lacks. It runs when it is woken, from `start` to `cancel`. */
export class ImageWorker extends SyncWorker {
  private isStarted = false;
  private areOtherTilesVisible = false;
  private isListOutdated = false;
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
    const removed = await deleteObsoletePictures();
    if (removed > 0) syncLog("images", "removed obsolete", removed);
    let changed = removed > 0;
    // Those that failed get another chance as long as others succeed.
    for (let saved = 1; saved > 0 && isCurrent(); changed ||= saved > 0) saved = await this.download(isCurrent);
    if (!isCurrent()) return CANCELLED;
    if (changed) notifyCatalogChanged();
    return { ok: true, changed, touchLastOk: changed };
  }

  /** Goes through the missing pictures once and answers how many came. */
  private async download(isCurrent: IsCurrent): Promise<number> {
    this.isListOutdated = false;
    const missing = new Set(await listEntitiesNeedingPictures());
    if (!isCurrent()) return 0;
    const total = missing.size;
    this.setRemaining(total);
    let queue: readonly CatalogPictureNeed[] = imageViewport.prioritize([...missing]);
    this.areOtherTilesVisible = false;
    for (let at = 0; at < queue.length; ) {
      const group = queue.slice(at, at + PARALLEL_DOWNLOADS);
      at += group.length;
      const pictures = await Promise.all(group.map(fetchPicture));
      if (!isCurrent()) return total - missing.size;
      await storePictures(pictures.filter((picture) => picture !== null));
      if (!isCurrent()) return total - missing.size;
      for (const [index, need] of group.entries()) if (pictures[index]) missing.delete(need);
      this.setRemaining(missing.size);
      this.refreshCatalog(total - missing.size);
      if (!this.areOtherTilesVisible) continue;
      // Whoever changed the catalog has asked for another pass, which lists it anew.
      if (this.isListOutdated) break;
      this.areOtherTilesVisible = false;
      // With them, those that failed get another chance.
      queue = imageViewport.prioritize([...missing]);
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

/** Null for one that can't be had: it must not keep the others away. */
async function fetchPicture({ id, imghash, kind }: CatalogPictureNeed): Promise<PictureUpsert | null> {
  try {
    const { synchost, syncport, synccert, syncauthtoken } = getSyncSettings();
    const url = syncImageUrl(synchost, syncport, kind, imghash)!;
    const { ok, status, bodyBase64 } = await httpsGetBytes(url, synccert.trim(), syncauthtoken);
    if (!ok || !bodyBase64) throw new Error(`http-${status}`);
    const mime = findPictureType(bodyBase64);
    if (!mime) throw new Error("no picture");
    return { imghash, ...(kind === "product" ? { productId: id } : { categoryId: id }), dataBase64: bodyBase64, mime };
  } catch (error) {
    syncLog("images", "skipped", kind, id, errorMessage(error));
    return null;
  }
}

export const imageWorker = runtimeSingleton("imageWorker", () => new ImageWorker());
