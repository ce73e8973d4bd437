import { registerSalesServices } from "../sales/services";
import { type ClearResult, type SyncStartOptions, syncEngine } from "./engine";
import { initWorker } from "./init-worker";
import { orderWorker } from "./order-worker";
import { imageViewport, type VisibleItem } from "./picture-viewport";
import type { PassResult } from "./worker";

export { eventsClient } from "./events-client";
export { INIT_POLL_MS } from "./init-worker";
export { syncWarn } from "./log";
export {
  buildBaseUrl,
  fetchCustomerDisplayTargets,
  fetchOrders,
  pushCustomerDisplayState,
  registerCustomerDisplayRole,
  type SseConnectedPayload,
  sendCustomerDisplayCommand,
} from "./server-api";
export { getServerName, onCatalogFlushed, onSyncUnauthorized, type SyncStatus } from "./status";

/** Answers whether sync runs; it may have to find out first whose shop the server serves. */
export function startSyncService(): boolean {
  // The database may be another one than before.
  return syncEngine.restart();
}

export function stopSyncService(): void {
  syncEngine.stop();
}

/** After every change of the connection's settings. */
export function restartSyncService(options?: SyncStartOptions): boolean {
  return syncEngine.restart(options);
}

/** Stores the switch and follows it. */
export function setSyncEnabled(isEnabled: boolean): boolean {
  return syncEngine.setEnabled(isEnabled);
}

/** Asks the server now what is new, and sends it all that it has yet to accept. */
export function runSyncCycle(): Promise<PassResult> {
  orderWorker.retryNow();
  return initWorker.requestRun();
}

export function requestOrderSync(): Promise<PassResult> {
  return orderWorker.requestRun();
}

export function clearCatalog(): Promise<ClearResult> {
  return syncEngine.clearCatalog();
}

/** The tiles in sight: their pictures are downloaded first. */
export function setVisibleCatalogImages(items: readonly VisibleItem[]): void {
  imageViewport.setVisibleItems(items);
}

registerSalesServices({ requestOrderSync });
