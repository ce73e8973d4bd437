import { clearCatalogTables } from "../sales/catalog/catalog-store";
import { clearCustomersTable } from "../sales/catalog/customers";
import { runInTransaction } from "../storage/database";
import { isCustomerDisplayMode } from "../storage/settings/customer-display";
import { clearLastInitCounts, resetSyncCursors } from "../storage/settings/sync";
import { eventsClient } from "./events-client";
import { goodsPass } from "./goods-pass";
import { type SyncLogScope, syncLog } from "./log";
import { orderWorker } from "./order-worker";
import { customerWorker } from "./paging-workers";
import { imageWorker } from "./picture-worker";
import { flushCatalogChanged } from "./status";

/** All that works for the shop to which the till belongs: it may run only once the server has named that shop. */

export function startMachinery(): void {
  imageWorker.start();
  if (isCustomerDisplayMode()) orderWorker.cancel();
  else orderWorker.start();
  eventsClient.start();
}

/** What is still under way is dropped when it arrives. */
export function stopMachinery(): void {
  eventsClient.stop();
  for (const work of [goodsPass, customerWorker, orderWorker, imageWorker]) work.cancel();
}

/**
 * Removes all that came from a shop; receipts stay. `rebind` stores in the same step which shop comes next, so that no
 * power cut leaves one shop's goods under the other's name.
 */
export function wipeSyncedShopData(scope: SyncLogScope, rebind: () => void): void {
  syncLog(scope, "wipeSyncedShopData");
  stopMachinery();
  runInTransaction(() => {
    clearCatalogTables();
    clearCustomersTable();
    resetSyncCursors();
    clearLastInitCounts();
    rebind();
  });
  flushCatalogChanged();
}
