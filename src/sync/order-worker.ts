import { runExclusively } from "../base/run-exclusively";
import { runtimeSingleton } from "../base/runtime-singleton";
import type { IsCurrent } from "../base/single-run";
import { errorMessage, toRecord } from "../base/values";
import { getProductSkuById } from "../sales/catalog/catalog-browse";
import { countUnsyncedPaidReceipts, listUnsyncedPaidReceipts, markReceiptSynced } from "../sales/receipt-queries";
import type { Receipt } from "../sales/types";
import type { SyncWorkerSnapshot } from "../storage/app-store";
import { getLanguage } from "../storage/settings/base-info";
import { getSyncSettings } from "../storage/settings/sync";
import { syncError, syncLog, syncWarn } from "./log";
import { buildOrderPayload, orderResultIsOk } from "./order-payload";
import { buildBaseUrl, refuseForeignText, submitOrder } from "./server-api";
import { isShopSettled, isSyncAllowed, mayServerBeAnother } from "./status";
import { CANCELLED, type PassResult, SyncWorker } from "./worker";

const ORDER_POLL_MS = 20_000;
const BATCH_SIZE = 50;
/** A rejected receipt waits so long, then twice as long each time. */
const FIRST_RETRY_MS = 60_000;
/** With the poll that finds it due, an hour at most. */
const LONGEST_RETRY_MS = 60 * 60_000 - 2 * ORDER_POLL_MS;

/** Of the till's token, or of a server that has no time. */
const NO_JUDGEMENT = [401, 408, 429];

/** "unavailable": the server didn't judge the receipt at all. */
type Outcome = "accepted" | "rejected" | "unavailable";

export interface UploadResult extends PassResult {
  reason?: "not-enabled";
  syncedCount?: number;
  failedCount?: number;
}

/** Uploads paid receipts as orders, each until the server has accepted it. */
export class OrderWorker extends SyncWorker {
  private timer: ReturnType<typeof setInterval> | undefined;
  private pendingCount: number | null = null;
  /** By receipt, and not by the clock, which may be set back. */
  private readonly rejected = new Map<string, { waitMs: number; dueAt: number }>();
  /** Their turn comes after all others: a receipt on which the server breaks down must not keep newer ones back. */
  private readonly postponed = new Set<string>();

  constructor() {
    super("order");
  }

  protected override getExtraFields(): Partial<SyncWorkerSnapshot> {
    return { pendingCount: this.pendingCount };
  }

  /** Called again whenever the server has told whose it is: receipts may have waited for that. */
  start(): void {
    this.timer ??= setInterval(() => this.runInBackground(), ORDER_POLL_MS);
    this.runInBackground();
  }

  /** Tries what was rejected without waiting any longer: somebody may have put the server right. */
  retryNow(): void {
    this.rejected.clear();
    if (this.timer) this.runInBackground();
  }

  /** Another connection may lead to a server that accepts what the last one rejected. */
  override cancel(): void {
    this.rejected.clear();
    this.postponed.clear();
    clearInterval(this.timer);
    this.timer = undefined;
    this.pendingCount = null;
    super.cancel();
  }

  protected runOnce(isCurrent: IsCurrent): Promise<UploadResult> {
    // A cancelled pass may still wait for an answer: its receipt must not be on its way twice.
    return runExclusively("order upload", () => this.upload(isCurrent));
  }

  private async upload(isCurrent: IsCurrent): Promise<UploadResult> {
    // Another company's server would accept the receipts as well, and they would be missing in the right one's books.
    if (!isSyncAllowed() || !isShopSettled() || mayServerBeAnother()) {
      // People see that receipts are waiting all the same.
      this.pendingCount = isSyncAllowed() ? countUnsyncedPaidReceipts() : null;
      return { skipped: true, reason: "not-enabled" };
    }
    const now = performance.now();
    const waitingIds = [...this.rejected].filter(([, { dueAt }]) => dueAt > now).map(([id]) => id);
    const failedIds: string[] = [];
    let syncedCount = 0;
    while (isCurrent()) {
      const exceptIds = [...waitingIds, ...failedIds, ...this.postponed];
      const receipts = listUnsyncedPaidReceipts({ limit: BATCH_SIZE, exceptIds });
      this.pendingCount = new Set(exceptIds).size + receipts.length;
      if (receipts.length === 0) {
        const isComplete = [...this.postponed].every((id) => failedIds.includes(id));
        this.postponed.clear();
        if (isComplete) return { ok: true, syncedCount, failedCount: failedIds.length };
        continue;
      }
      this.setProgress(`Syncing ${syncedCount + receipts.length} order(s)…`);
      let isServerWorking = false;
      for (const receipt of receipts) {
        this.setProgress(`Syncing order ${receipt.id}…`);
        const outcome = await this.submit(receipt, isCurrent);
        if (!isCurrent()) return CANCELLED;
        this.remember(receipt.id, outcome);
        if (outcome === "accepted") syncedCount++;
        else failedIds.push(receipt.id);
        isServerWorking ||= outcome !== "unavailable";
      }
      if (!isServerWorking) return { ok: true, syncedCount, failedCount: failedIds.length };
    }
    return CANCELLED;
  }

  private remember(id: string, outcome: Outcome): void {
    if (outcome === "accepted") this.rejected.delete(id);
    else if (outcome === "unavailable") this.postponed.add(id);
    else {
      const waitedMs = this.rejected.get(id)?.waitMs ?? 0;
      const waitMs = Math.min(2 * waitedMs || FIRST_RETRY_MS, LONGEST_RETRY_MS);
      this.rejected.set(id, { waitMs, dueAt: performance.now() + waitMs });
    }
  }

  private async submit(receipt: Receipt, isCurrent: IsCurrent): Promise<Outcome> {
    const { id } = receipt;
    const { synchost, syncport } = getSyncSettings();
    const languageIso = getLanguage() === "de" ? "de" : "en";
    const order = buildOrderPayload(receipt, { resolveSku: getProductSkuById, languageIso });
    let answer: unknown;
    try {
      answer = await submitOrder(buildBaseUrl(synchost, syncport), order);
      refuseForeignText(answer);
    } catch (error) {
      syncError("order", "submit failed", { receiptId: id, error: errorMessage(error) });
      const { status } = toRecord(error) as { status?: number };
      return status === undefined || NO_JUDGEMENT.includes(status) || status >= 500 ? "unavailable" : "rejected";
    }
    if (!isCurrent()) return "unavailable";
    if (!orderResultIsOk(answer, id)) {
      syncWarn("order", "rejected", { receiptId: id, answer });
      return "rejected";
    }
    markReceiptSynced(id);
    syncLog("order", "submitted", { receiptId: id });
    return "accepted";
  }
}

export const orderWorker = runtimeSingleton("orderWorker", () => new OrderWorker());
