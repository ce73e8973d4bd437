import { runtimeSingleton } from "../base/runtime-singleton";
import type { IsCurrent } from "../base/single-run";
import { errorMessage, isRecord, toRecord, trimmedText } from "../base/values";
import { t } from "../i18n";
import { toNumber } from "../sales/money";
import type { SyncWorkerSnapshot } from "../storage/app-store";
import { isCustomerDisplayMode } from "../storage/settings/customer-display";
import {
  DEFAULT_MANDANT_ID,
  getBoundSyncShop,
  getSyncCompanyUuid,
  getSyncCursors,
  getSyncSettings,
  hasCompanyUuidMismatch,
  hasSyncShopChanged,
  type InitRecord,
  isCompanyUuidBlocked,
  isPendingShopWipe,
  NO_CURSORS,
  resetSyncCursors,
  type SyncCursors,
  setBoundSyncShop,
  setCompanyUuidBlocked,
  setLastInitCompany,
  setLastInitCounts,
  setPendingShopWipe,
  setSyncCompanyUuid,
} from "../storage/settings/sync";
import { SYNC_KEYS, setSetting } from "../storage/settings-store";
import { eventsClient } from "./events-client";
import { goodsPass } from "./goods-pass";
import { syncLog, syncWarn } from "./log";
import { startMachinery, stopMachinery, wipeSyncedShopData } from "./machinery";
import { listLostCursors } from "./older-server";
import { orderWorker } from "./order-worker";
import { categoryWorker, customerWorker, deletedWorker, productWorker } from "./paging-workers";
import { imageWorker } from "./picture-worker";
import {
  buildBaseUrl,
  fetchInit,
  type SyncChangeKind,
  type SyncInitResponse,
  type SyncQueuePayload,
} from "./server-api";
import {
  hasCatalogError,
  isEngineStarted,
  isShopSettled,
  isSyncAllowed,
  mayServerBeAnother,
  notifyCatalogChanged,
  notifyStatusListeners,
  setCompanyUuidVerified,
  setEngineStarted,
} from "./status";
import { CANCELLED, type PassResult, SyncWorker } from "./worker";

export const INIT_POLL_MS = 15_000;

const INIT_FIELDS: readonly (keyof SyncInitResponse)[] = [
  "companyUuid",
  "mandantId",
  "product_count",
  "category_count",
  "customer_count",
  "deletedEntity_count",
];

interface Trigger {
  kind: SyncChangeKind;
  worker: SyncWorker;
  count?: keyof InitRecord;
  /** Fetched with the other goods, in their order. */
  isGoods?: true;
  isTillOnly?: true;
}

const TRIGGERS: readonly Trigger[] = [
  { kind: "category", worker: categoryWorker, count: "category_count", isGoods: true },
  { kind: "product", worker: productWorker, count: "product_count", isGoods: true },
  { kind: "customer", worker: customerWorker, count: "customer_count", isTillOnly: true },
  { kind: "deletedEntity", worker: deletedWorker, count: "deletedEntity_count", isGoods: true },
  { kind: "order", worker: orderWorker, isTillOnly: true },
];

/** Asks the server what is new and whose shop it serves, and sets the other workers going. */
export class InitWorker extends SyncWorker {
  private timer: ReturnType<typeof setInterval> | undefined;
  private nextPollAt: number | null = null;
  /** Whether the server still has to show that it knows all that the till got from it. */
  private isAgeUncertain = false;

  constructor() {
    super("init");
    eventsClient.setSyncQueueHandler((payload) => this.applySyncQueue(payload));
    eventsClient.setGapHandler(() => this.runInBackground());
  }

  protected override getExtraFields(): Partial<SyncWorkerSnapshot> {
    return { nextPollAt: this.nextPollAt };
  }

  start({ immediate = true }: { immediate?: boolean } = {}): void {
    if (this.timer) return;
    this.timer = setInterval(() => {
      // What a healthy stream announced may still have failed to arrive.
      if (!eventsClient.isHealthy() || hasCatalogError()) this.poll();
    }, INIT_POLL_MS);
    this.nextPollAt = Date.now() + INIT_POLL_MS;
    if (immediate) this.runInBackground();
    else this.publish();
  }

  private poll(): void {
    this.nextPollAt = Date.now() + INIT_POLL_MS;
    this.runInBackground();
  }

  /** A run that is under way goes on. */
  stopPolling(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    this.nextPollAt = null;
    this.publish();
  }

  override cancel(): void {
    this.stopPolling();
    super.cancel();
  }

  protected async runOnce(isCurrent: IsCurrent): Promise<PassResult> {
    if (!isSyncAllowed()) return { skipped: true };
    this.setProgress("Checking for updates…");
    const isWipePending = isPendingShopWipe();
    let answer = await this.ask(isWipePending ? NO_CURSORS : getSyncCursors());
    if (!isCurrent()) return CANCELLED;

    const companyUuid = trimmedText(answer.companyUuid).toLowerCase();
    if (hasCompanyUuidMismatch(companyUuid)) this.block(companyUuid, answer);
    const wasBlocked = isCompanyUuidBlocked();
    if (wasBlocked) setCompanyUuidBlocked(false);
    this.isAgeUncertain ||= mayServerBeAnother();
    setCompanyUuidVerified(true);
    if (companyUuid && !getSyncCompanyUuid()) {
      setSyncCompanyUuid(companyUuid);
      // The sales screen may still offer goods of the company before, and this one may have none.
      notifyCatalogChanged();
    }

    const isOtherShop = this.bindShop(trimmedText(answer.mandantId), isWipePending);
    // A run on request doesn't start an engine that was stopped.
    if (isWipePending || wasBlocked || isEngineStarted()) {
      this.start({ immediate: false });
      startMachinery();
      setEngineStarted(true);
    }
    const isBehind = this.isAgeUncertain && (await this.startLostCursorsAnew(isCurrent));
    if (!isCurrent()) return CANCELLED;
    if (isBehind || (isOtherShop && !isWipePending)) {
      answer = await this.ask(getSyncCursors());
      if (!isCurrent()) return CANCELLED;
    }
    this.applyCounts(answer);
    return { ok: true };
  }

  /** Answers whether there are any. Without that knowledge, new goods still come; the next run asks again. */
  private async startLostCursorsAnew(isCurrent: IsCurrent): Promise<boolean> {
    const lost = await listLostCursors((cursors) => this.ask(cursors)).catch((error) => {
      syncWarn("init", "age of the server's data unknown", errorMessage(error));
      return null;
    });
    if (!lost || !isCurrent()) return false;
    this.isAgeUncertain = false;
    if (lost.length === 0) return false;
    syncWarn("init", "the server is older than the till's data — fetching anew", lost);
    // A page that is under way would bring the old cursor back.
    goodsPass.cancel();
    customerWorker.cancel();
    resetSyncCursors(lost);
    return true;
  }

  private async ask(cursors: SyncCursors): Promise<SyncInitResponse> {
    const { synchost, syncport } = getSyncSettings();
    const answer = toRecord(await fetchInit(buildBaseUrl(synchost, syncport), cursors));
    // A proxy's notice would pass for a shop without a company, and the goods be wiped for it.
    if (!INIT_FIELDS.some((field) => field in answer)) throw new Error(t("sync.foreignAnswer"));
    return answer;
  }

  /** The till's data belong to another company: nothing may be mixed until somebody has decided. */
  private block(actual: string, { companyName, version }: SyncInitResponse): never {
    const expected = getSyncCompanyUuid();
    syncLog("init", "companyUuid mismatch — blocking sync", { expected, actual });
    setCompanyUuidBlocked(true);
    setCompanyUuidVerified(false);
    // Who decides what happens next must see whose server this is.
    setLastInitCompany({ companyName: companyName ?? null, version: version ?? null });
    this.stopPolling();
    stopMachinery();
    setEngineStarted(false);
    throw new Error(t("sync.companyUuidMismatch", { expected, actual }));
  }

  /** Answers whether the server serves another shop than the one whose goods were here. */
  private bindShop(answeredMandantId: string, isWipePending: boolean): boolean {
    const { synchost, syncmandantid } = getSyncSettings();
    const mandantId = answeredMandantId || syncmandantid.trim() || DEFAULT_MANDANT_ID;
    const bound = getBoundSyncShop();
    if (isWipePending || hasSyncShopChanged({ synchost, syncmandantid: answeredMandantId }, bound)) {
      syncLog("init", "new shop verified — wiping shop data", { isWipePending, mandantId: answeredMandantId });
      wipeSyncedShopData("init", () => {
        setSetting(SYNC_KEYS.mandantId, mandantId);
        setBoundSyncShop(synchost, mandantId);
        setPendingShopWipe(false);
      });
      return true;
    }
    if (answeredMandantId || !bound.host || !bound.mandantId) setBoundSyncShop(synchost, mandantId);
    return false;
  }

  /** Pushed by the server, while a run may be under way. */
  private applySyncQueue({ counts, changed }: SyncQueuePayload): void {
    if (!isSyncAllowed() || !isShopSettled()) return;
    const given: InitRecord = isRecord(counts) ? counts : {};
    const { synchost } = getSyncSettings();
    if (hasSyncShopChanged({ synchost, syncmandantid: trimmedText(given.mandantId) })) {
      // The goods here are another shop's: a run of its own replaces them.
      this.runInBackground();
    } else this.applyCounts(given, Array.isArray(changed) ? changed : []);
  }

  private applyCounts(counts: InitRecord, changed: readonly SyncChangeKind[] = []): void {
    try {
      setLastInitCounts(counts);
    } catch (error) {
      // On a full disk. The workers fail on it as well, and so are set going again until they succeed.
      syncWarn("init", "counts not stored", errorMessage(error));
    }
    notifyStatusListeners();
    imageWorker.wake();
    const isDisplay = isCustomerDisplayMode();
    const due = TRIGGERS.filter(({ kind, worker, count, isTillOnly }) => {
      if (isTillOnly && isDisplay) return false;
      // What failed is due as well: its error would stand for ever if the server has taken back what was missing.
      const isMissing = count !== undefined && (toNumber(counts[count]) > 0 || worker.getSnapshot().lastError !== null);
      return isMissing || changed.includes(kind);
    });
    for (const { worker, isGoods } of due) if (!isGoods) worker.runInBackground();
    goodsPass.request(due.filter(({ isGoods }) => isGoods).map(({ worker }) => worker));
  }
}

export const initWorker = runtimeSingleton("initWorker", () => new InitWorker());
