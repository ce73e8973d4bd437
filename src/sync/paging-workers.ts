/*
 * Downloads categories, products, customers and deletions page by page and stores them. One worker
 * class holds the loop, and each kind supplies its own fetch, conversion, page size and cursor. A
 * pass starts at the stored cursor, asks for a page, turns it into a write and stores it together
 * with the new cursor, so that the next pass goes on from there. Pages that change the catalog
 * also notify its readers and wake the picture worker.
 */
import { runtimeSingleton } from "../base/runtime-singleton";
import type { IsCurrent } from "../base/single-run";
import { isRecord } from "../base/values";
import {
  type CatalogWrite,
  hasAnyGoods,
  toCategoryWrite,
  toDeletionWrite,
  toProductWrite,
  writeSyncedPage,
} from "../sales/catalog/catalog-store";
import { toCustomerWrite } from "../sales/catalog/customers";
import {
  getSyncCursors,
  getSyncSettings,
  listCursorsAtDeletions,
  markDeletionsComplete,
  type SyncCursorKey,
} from "../storage/settings/sync";
import type { SettingEntry } from "../storage/settings-store";
import { isCursorGreater, maxCursor } from "./cursors";
import { imageWorker } from "./picture-worker";
import {
  buildBaseUrl,
  fetchCategories,
  fetchCustomers,
  fetchDeletedEntities,
  fetchProducts,
  refuseForeignText,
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

interface PageWrite extends CatalogWrite {
  /** Stored in the same step, unless the server only repeats what the till knows. */
  settings?: readonly SettingEntry[];
}

/**
 * What sets one kind of row apart from the others. `pageSize` is both the limit sent to the server
 * and the measure by which the loop recognises the last page.
 */
interface RowKind<Row> {
  worker: SyncWorkerName;
  cursorKey: SyncCursorKey;
  pageSize: number;
  fetch: (baseUrl: string, cursor: string, limit: number) => Promise<Row[]>;
  toWrite: (rows: readonly Row[]) => PageWrite | Promise<PageWrite>;
  describePage: (page: number, cursor: string) => string;
  /** After the last page. */
  onComplete?: () => Promise<void>;
}

/** Brings everything of one kind that changed since the last page it stored. */
class PagingWorker<Row extends { readonly lastChanged?: unknown }> extends SyncWorker {
  constructor(private readonly kind: RowKind<Row>) {
    super(kind.worker);
  }

  protected async runOnce(isCurrent: IsCurrent): Promise<PassResult> {
    if (!isSyncAllowed()) return { skipped: true };
    const { cursorKey, pageSize, fetch, toWrite, describePage, onComplete } = this.kind;
    const { synchost, syncport } = getSyncSettings();
    const baseUrl = buildBaseUrl(synchost, syncport);
    let cursor = getSyncCursors()[cursorKey];
    let changed = false;
    for (let page = 1; ; page++) {
      this.setProgress(describePage(page, cursor));
      const answer = await fetch(baseUrl, cursor, pageSize);
      // Checked anew after each await, because the pass may have been cancelled meanwhile. Before
      // the write, this leaves the cursor where it was, and the page is fetched again next time.
      if (!isCurrent()) return CANCELLED;
      refuseForeignText(answer);
      // An answer that is no list ends the pass without an error, but also without `onComplete`:
      // deletions are then not marked complete.
      if (!Array.isArray(answer)) return { ok: true, changed };
      if (answer.length === 0) break;
      // One entry that is no record must not keep all others from the shop.
      const rows = answer.filter(isRecord) as Row[];
      const write = await toWrite(rows);
      if (!isCurrent()) return CANCELLED;
      const next = maxCursor(cursor, rows);
      const isNews = isCursorGreater(next, cursor);
      // The cursor is stored even if the page brought no commands, or the same rows would come
      // again in the next pass.
      await writeSyncedPage(write, [[cursorKey, next], ...((isNews && write.settings) || [])]);
      if (!isCurrent()) return CANCELLED;
      if (write.changed) {
        changed = true;
        notifyCatalogChanged();
        imageWorker.wake(`${this.name}-page`);
      } else recountInBackground();
      // Counts the answer, not `rows`: a full page of 50 with one unusable entry leaves 49 rows
      // and would otherwise pass for the last one.
      if (answer.length < pageSize) break;
      // Asked again, the server would send the same rows for ever.
      if (!isNews) throw new Error(`The sync server's ${this.name} list does not get past ${cursor}.`);
      cursor = next;
    }
    await onComplete?.();
    if (changed && this.name === "deleted") flushCatalogChanged();
    return { ok: true, changed };
  }
}

/**
 * Types are compared as text, so 1 and "1" both mean a product, and 2 a category; rows of other
 * types are dropped. If the till has none of the goods, the write is empty and lacks `changed`, so
 * the loop merely recounts and moves the cursor on. Otherwise the settings from
 * `listCursorsAtDeletions` go along, which the loop stores only if the cursor advances.
 */
async function toDeletions(rows: readonly SyncDeletedEntityRow[]): Promise<PageWrite> {
  const listIds = (type: string) =>
    rows.filter(({ entityType }) => String(entityType) === type).map(({ entityId }) => String(entityId));
  const gone = { productIds: listIds("1"), categoryIds: listIds("2") };
  if (!(await hasAnyGoods(gone))) return { commands: [] };
  return { ...toDeletionWrite(gone), settings: listCursorsAtDeletions() };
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
      // Shows the cursor in place of a page number.
      describePage: (_page, cursor) => `Deleted entities… (cursor ${cursor})`,
      onComplete: markDeletionsComplete,
    }),
);
