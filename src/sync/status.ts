import { createListenerSet, type Listener } from "../base/listeners";
import { countCatalogCategories, countCatalogPictures, countCatalogProducts } from "../sales/catalog/catalog-store";
import { countCustomers } from "../sales/catalog/customers";
import { countEntitiesNeedingPictures } from "../sales/catalog/pictures";
import { INITIAL_APP_STATE } from "../storage/app-state";
import {
  dispatchCatalogGeneration,
  dispatchSyncConnection,
  dispatchSyncCounts,
  dispatchSyncCursors,
  dispatchSyncDetail,
  dispatchSyncErrorState,
  dispatchSyncImagesRunning,
  dispatchSyncLastInit,
  dispatchSyncLastOkAt,
  dispatchSyncPhase,
  dispatchSyncPolling,
  dispatchSyncRunning,
  dispatchSyncSse,
  dispatchSyncSyncers,
  type SseSnapshot,
  type SyncState,
  type SyncWorkerSnapshot,
  setSyncError,
} from "../storage/app-store";
import {
  DEFAULT_MANDANT_ID,
  getLastInitCounts,
  getSyncCursors,
  getSyncSettings,
  isCompanyUuidBlocked,
  isPendingShopWipe,
  isSyncConfigured,
  isSyncEnabled,
} from "../storage/settings/sync";
import { syncWarn } from "./log";

/** What the parts of the sync tell of themselves, and its way into the app's store. */

export type SyncWorkerName = "init" | "category" | "product" | "customer" | "deleted" | "images" | "order";
export type SyncStatus = Omit<SyncState, "catalogGeneration">;

export interface SyncUnauthorizedEvent {
  source: SyncWorkerName | "sse";
  status: 401;
  error: unknown;
}

const WORKER_NAMES: readonly SyncWorkerName[] = [
  "init",
  "category",
  "product",
  "customer",
  "deleted",
  "images",
  "order",
];
/** Whose work brings the catalog up to date. */
const CATALOG_WORKERS: readonly SyncWorkerName[] = ["init", "category", "product", "customer", "deleted"];
const CATALOG_FLUSH_MS = 100;
/** Each one draws the catalog anew: while a whole assortment pours in, more of them would hold up the cashier. */
const CATALOG_FLUSH_PAUSE_MS = 500;

const workers = new Map<SyncWorkerName, SyncWorkerSnapshot>();
let { sse, counts }: Pick<SyncState, "sse" | "counts"> = INITIAL_APP_STATE.sync;
let isStarted = false;
let isVerified = false;
let isServerNew = true;

async function recountTables(): Promise<void> {
  const [categories, products, customers, pictures, pendingPictures] = await Promise.all([
    countCatalogCategories(),
    countCatalogProducts(),
    countCustomers(),
    countCatalogPictures(),
    getWorkerSnapshot("images").pendingCount ?? (isSyncConfigured() ? countEntitiesNeedingPictures() : 0),
  ]);
  counts = { categories, products, customers, pictures, pendingPictures };
  notifyStatusListeners();
}

/** To be called when rows were stored or removed: the status is published far more often. */
export function recountInBackground(): void {
  recountTables().catch((error) => syncWarn("engine", "tables not counted", error));
}

export function isSyncAllowed(): boolean {
  return isSyncConfigured() && isSyncEnabled();
}

/** The till's data belong to the server's shop, as far as is known: neither side must be mixed with another's. */
export function isShopSettled(): boolean {
  return !isCompanyUuidBlocked() && !isPendingShopWipe();
}

/** Until the server has named its company, the settings may lead to another one. */
export function isAwaitingVerification(): boolean {
  return !isVerified;
}

/** Who gets the till's receipts, as people know it; empty when sync is off. */
export function getServerName(): string {
  if (!isSyncAllowed()) return "";
  const { synchost, syncport } = getSyncSettings();
  const address = `${synchost}:${syncport}`;
  // Before its first answer, the name stored is that of the server before.
  const company = isVerified || isCompanyUuidBlocked() ? getLastInitCounts().companyName : "";
  return company ? `${company} (${address})` : address;
}

export function publishWorkerSnapshot(snapshot: SyncWorkerSnapshot): void {
  workers.set(snapshot.name as SyncWorkerName, snapshot);
  notifyStatusListeners();
}

function getWorkerSnapshot(name: SyncWorkerName): SyncWorkerSnapshot {
  const unused = { detail: "", lastError: null, lastOkAt: null, pendingRerun: false, pendingCount: null };
  return workers.get(name) ?? { name, state: "idle", running: false, ...unused };
}

/** Whether something of the catalog is known to be missing. */
export function hasCatalogError(): boolean {
  return CATALOG_WORKERS.some((name) => getWorkerSnapshot(name).lastError !== null);
}

export function publishSseSnapshot(changes: Partial<SseSnapshot>): void {
  if (sse.connected && changes.connected === false) isServerNew = true;
  sse = { ...sse, ...changes };
  notifyStatusListeners();
}

export function getSseSnapshot(): SseSnapshot {
  return sse;
}

export function setEngineStarted(flag: boolean): void {
  isStarted = flag;
  notifyStatusListeners();
}

export const isEngineStarted = (): boolean => isStarted;

export function setCompanyUuidVerified(flag: boolean): void {
  isVerified = flag;
  isServerNew = !flag;
}

/** Since it last told whose it is, the server was out of sight, and may have come back as another one. */
export const mayServerBeAnother = (): boolean => isServerNew;

export function getAggregateStatus(): SyncStatus {
  const syncers = Object.fromEntries(WORKER_NAMES.map((name) => [name, getWorkerSnapshot(name)]));
  const catalog = CATALOG_WORKERS.map(getWorkerSnapshot);
  const [init, ...paging] = catalog;
  const images = getWorkerSnapshot("images");
  const running = catalog.some((worker) => worker.running);
  const { synchost: host, syncport: port, syncmandantid } = getSyncSettings();
  const configured = isSyncConfigured();
  const times = [...catalog.map(({ lastOkAt }) => lastOkAt), sse.lastHeartbeatAt, sse.lastConnectedAt];
  const { at: _, ...lastInit } = getLastInitCounts();
  return {
    phase: running ? "syncing" : "idle",
    error:
      [...catalog, images].map(({ lastError }) => lastError).find(Boolean) ??
      ((sse.state === "error" && sse.lastError) || null),
    running,
    polling: isStarted && isSyncAllowed(),
    imagesRunning: images.running,
    configured,
    enabled: isSyncEnabled(),
    host,
    port,
    mandantId: configured ? syncmandantid.trim() || DEFAULT_MANDANT_ID : "",
    detail: [...paging, init!].find((worker) => worker.running && worker.detail)?.detail ?? "",
    lastOkAt: Math.max(0, ...times.map(Number)) || null,
    sse,
    lastInit,
    syncers,
    cursors: getSyncCursors(),
    counts: { ...counts, pendingPictures: images.pendingCount ?? (configured ? counts.pendingPictures : 0) },
  };
}

/** Puts the status into the store. Its readers are screens: trouble with them must not stop the sync. */
export function notifyStatusListeners(): void {
  try {
    const status = getAggregateStatus();
    setSyncError(status.error);
    dispatchSyncPhase(status.phase);
    dispatchSyncErrorState(status.error);
    dispatchSyncRunning(status.running);
    dispatchSyncPolling(status.polling);
    dispatchSyncImagesRunning(status.imagesRunning);
    dispatchSyncConnection(status);
    dispatchSyncDetail(status.detail);
    dispatchSyncLastOkAt(status.lastOkAt);
    dispatchSyncLastInit(status.lastInit);
    dispatchSyncSyncers(status.syncers);
    dispatchSyncCursors(status.cursors);
    dispatchSyncSse(status.sse);
    dispatchSyncCounts(status.counts);
  } catch {
    // The next change publishes everything again.
  }
}

const catalogFlushed = createListenerSet<void>((error) => console.error("[KolvaniSync] catalog listener:", error));
const unauthorized = createListenerSet<SyncUnauthorizedEvent>();

export const onCatalogFlushed = (listener: Listener<void>): (() => void) => catalogFlushed.add(listener);
/** For answers that say that the till's token is no longer valid. */
export const onSyncUnauthorized = (listener: Listener<SyncUnauthorizedEvent>): (() => void) =>
  unauthorized.add(listener);
export const notifySyncUnauthorized = (event: SyncUnauthorizedEvent): void => unauthorized.notify(event);

let flushTimer: ReturnType<typeof setTimeout> | undefined;
/** Not by the clock: once that was set back an hour, new goods would show an hour later. */
let lastFlushAt = 0;

/** Pages that arrive in quick succession redraw the catalog once. */
export function notifyCatalogChanged(): void {
  const pauseMs = lastFlushAt + CATALOG_FLUSH_PAUSE_MS - performance.now();
  flushTimer ??= setTimeout(flushCatalogChanged, Math.max(CATALOG_FLUSH_MS, pauseMs));
}

/** For whoever needs the database to himself from now on. */
export function settleCatalogChanges(): void {
  if (flushTimer) flushCatalogChanged();
}

export function flushCatalogChanged(): void {
  clearTimeout(flushTimer);
  flushTimer = undefined;
  lastFlushAt = performance.now();
  dispatchCatalogGeneration();
  notifyStatusListeners();
  catalogFlushed.notify();
  recountInBackground();
}
