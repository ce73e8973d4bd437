import { isRecord } from "../platform/values";
import {
  type CatalogWrite,
  toCategoryWrite,
  toDeletionWrite,
  toProductWrite,
  writeSyncedPage,
} from "../sales/catalog/catalog-store";
import { toCustomerWrite } from "../sales/catalog/customers";
import { runtimeSingleton } from "../storage/runtime-singleton";
import { getSyncCursors, getSyncSettings, type SyncCursorKey } from "../storage/settings/sync";
import type { IsCurrent } from "../storage/single-run";
import { isCursorGreater, maxCursor } from "./cursors";
import { imageWorker } from "./picture-worker";
import {
  buildBaseUrl,
  fetchCategories,
  fetchCustomers,
  fetchDeletedEntities,
  fetchProducts,
  type SyncDeletedEntityRow,
} from "./server-api";
import {
  flushCatalogChanged,
  isSyncAllowed,
  notifyCatalogChanged,
  recountInBackground,
  type SyncWorkerName,
} from "./status";
import { CANCELLED, type PassResult, SyncWorker } from "./worker";

interface RowKind<Row> {
  worker: SyncWorkerName;
  cursorKey: SyncCursorKey;
  pageSize: number;
  fetch: (baseUrl: string, cursor: string, limit: number) => Promise<Row[]>;
  toWrite: (rows: readonly Row[]) => CatalogWrite;
  describePage: (page: number, cursor: string) => string;
}

/** Brings everything of one kind that changed since the last page it stored. */
class PagingWorker<Row extends { readonly lastChanged?: unknown }> extends SyncWorker {
  constructor(private readonly kind: RowKind<Row>) {
    super(kind.worker);
  }

  protected async runOnce(isCurrent: IsCurrent): Promise<PassResult> {
    if (!isSyncAllowed()) return { skipped: true };
    const { cursorKey, pageSize, fetch, toWrite, describePage } = this.kind;
    const { synchost, syncport } = getSyncSettings();
    const baseUrl = buildBaseUrl(synchost, syncport);
    let cursor = getSyncCursors()[cursorKey];
    let changed = false;
    for (let page = 1; ; page++) {
      this.setProgress(describePage(page, cursor));
      const answer = await fetch(baseUrl, cursor, pageSize);
      if (!isCurrent()) return CANCELLED;
      if (!Array.isArray(answer) || answer.length === 0) break;
      // One entry that is no record must not keep all others from the shop.
      const rows = answer.filter(isRecord) as Row[];
      const write = toWrite(rows);
      const next = maxCursor(cursor, rows);
      await writeSyncedPage(write, [[cursorKey, next]]);
      if (!isCurrent()) return CANCELLED;
      if (write.changed) {
        changed = true;
        notifyCatalogChanged();
        imageWorker.wake(`${this.name}-page`);
      } else recountInBackground();
      if (answer.length < pageSize) break;
      // Asked again, the server would send the same rows for ever.
      if (!isCursorGreater(next, cursor))
        throw new Error(`The sync server's ${this.name} list does not get past ${cursor}.`);
      cursor = next;
    }
    if (changed && this.name === "deleted") flushCatalogChanged();
    return { ok: true, changed };
  }
}

function toDeletions(rows: readonly SyncDeletedEntityRow[]): CatalogWrite {
  const listIds = (type: string) =>
    rows.filter(({ entityType }) => String(entityType) === type).map(({ entityId }) => String(entityId));
  const [productIds, categoryIds] = [listIds("1"), listIds("2")];
  return productIds.length + categoryIds.length > 0 ? toDeletionWrite({ productIds, categoryIds }) : { commands: [] };
}

const describePageOf = (things: string) => (page: number) => `Downloading ${things} (page ${page})…`;

export const categoryWorker = runtimeSingleton(
  "categoryWorker",
  () =>
    new PagingWorker({
      worker: "category",
      cursorKey: "lastChangedCategory",
      pageSize: 50,
      fetch: fetchCategories,
      toWrite: toCategoryWrite,
      describePage: describePageOf("categories"),
    }),
);

export const productWorker = runtimeSingleton(
  "productWorker",
  () =>
    new PagingWorker({
      worker: "product",
      cursorKey: "lastChangedProduct",
      pageSize: 50,
      fetch: fetchProducts,
      toWrite: toProductWrite,
      describePage: describePageOf("products"),
    }),
);

export const customerWorker = runtimeSingleton(
  "customerWorker",
  () =>
    new PagingWorker({
      worker: "customer",
      cursorKey: "lastChangedCustomer",
      pageSize: 20,
      fetch: fetchCustomers,
      toWrite: toCustomerWrite,
      describePage: describePageOf("customers"),
    }),
);

export const deletedWorker = runtimeSingleton(
  "deletedWorker",
  () =>
    new PagingWorker({
      worker: "deleted",
      cursorKey: "lastChangedDeletedEntity",
      pageSize: 600,
      fetch: fetchDeletedEntities,
      toWrite: toDeletions,
      describePage: (_page, cursor) => `Deleted entities… (cursor ${cursor})`,
    }),
);
