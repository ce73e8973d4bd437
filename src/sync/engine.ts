import { runtimeSingleton } from "../base/runtime-singleton";
import {
  isCompanyUuidBlocked,
  isPendingShopWipe,
  isSyncEnabled,
  setBoundSyncShop,
  setCompanyUuidBlocked,
  setPendingShopWipe,
  setSyncCompanyUuid,
  setSyncEnabled,
} from "../storage/settings/sync";
import { initWorker } from "./init-worker";
import { syncError, syncLog } from "./log";
import { startMachinery, stopMachinery, wipeSyncedShopData } from "./machinery";
import {
  isAwaitingVerification,
  isSyncAllowed,
  recountInBackground,
  setCompanyUuidVerified,
  setEngineStarted,
  settleCatalogChanges,
} from "./status";
import type { PassResult } from "./worker";

export interface SyncStartOptions {
  /** False: the server is asked at the next poll and not at once. */
  immediateInit?: boolean;
}

export interface ClearResult extends PassResult {
  /** Nothing comes after the old catalog, since sync is switched off. */
  disabled?: boolean;
}

/** Decides what of the sync may run. Whoever called `start` or `stop` last has the say. */
export class SyncEngine {
  private clearing: Promise<ClearResult> | null = null;

  /** Answers whether the engine runs. It begins with the question whose shop the server serves. */
  start({ immediateInit = true }: SyncStartOptions = {}): boolean {
    if (!isSyncAllowed()) {
      this.stop();
      return false;
    }
    if (isCompanyUuidBlocked()) {
      syncLog("engine", "start: blocked by companyUuid mismatch — verifying init only");
      this.stop();
      initWorker.runInBackground();
      return false;
    }
    if (isPendingShopWipe() || isAwaitingVerification()) {
      syncLog("engine", "start: awaiting init companyUuid verification");
      stopMachinery();
    } else {
      syncLog("engine", "start");
      startMachinery();
    }
    setEngineStarted(true);
    initWorker.start({ immediate: immediateInit });
    return true;
  }

  stop(): void {
    syncLog("engine", "stop");
    initWorker.cancel();
    stopMachinery();
    settleCatalogChanges();
    setEngineStarted(false);
  }

  /** For other settings or another database: nothing that was learnt before counts any more. */
  restart(options?: SyncStartOptions): boolean {
    this.stop();
    setCompanyUuidVerified(false);
    recountInBackground();
    return this.start(options);
  }

  setEnabled(isEnabled: boolean): boolean {
    setSyncEnabled(isEnabled);
    if (isEnabled) return this.start();
    this.stop();
    return false;
  }

  /** Empties the catalog, forgets the shop and fetches everything anew. A second call joins the running one. */
  clearCatalog(): Promise<ClearResult> {
    this.clearing ??= this.clear().finally(() => {
      this.clearing = null;
    });
    return this.clearing;
  }

  private async clear(): Promise<ClearResult> {
    this.stop();
    try {
      wipeSyncedShopData("engine", () => {
        setSyncCompanyUuid("");
        setCompanyUuidBlocked(false);
        setPendingShopWipe(false);
        setBoundSyncShop("");
      });
    } catch (error) {
      syncError("engine", "catalog not cleared", error);
      // The old catalog is still whole, and goes on being kept up to date.
      this.start();
      throw error;
    }
    setCompanyUuidVerified(false);
    if (!this.start({ immediateInit: false })) return { skipped: true, disabled: !isSyncEnabled() };
    return initWorker.requestRun();
  }
}

export const syncEngine = runtimeSingleton("syncEngine", () => new SyncEngine());
