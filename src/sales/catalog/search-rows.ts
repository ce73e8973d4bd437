import type { SqlRow } from "../../platform/sqlite";
import { initDatabase } from "../../storage/database";
import { toNumber } from "../money";
import { type CatalogChange, onCatalogStored } from "./catalog-changes";
import { asText, isVariant, PRODUCT_ITEM_COLUMNS, toPictureWish } from "./catalog-items";
import { locatePictures } from "./picture-uris";

/**
 * All products, kept in the page: reading ten thousand of them takes longer than a key press may.
 * Changes bring their rows along, so that typing and scanning stay quick while the shop syncs.
 */

export interface SearchableProduct {
  row: SqlRow;
  name: string;
  /** The searched text. */
  haystack: string;
}

/** Some 10 ms of reading. */
const SLICE_ROWS = 500;
const SELECT = `SELECT ${PRODUCT_ITEM_COLUMNS.join(", ")}, barcode FROM products`;
const SELECT_ROWS = `${SELECT} WHERE id IN (SELECT value FROM json_each(?))`;

const products = new Map<string, SearchableProduct>();
/** The same by name, parents with the statistics of their variants; null when it must be made anew. */
let sorted: SearchableProduct[] | null = null;
/** Ids still to be read; null before they are listed. */
let unread: Set<string> | null = null;
/** How many of the sorted ones have their picture located. */
let locatedCount = 0;

onCatalogStored((change: CatalogChange) => {
  locatedCount = 0;
  if (change === "all") unread = null;
  else if (unread) for (const [id, row] of change) keep(id, row);
});

const toSearchable = (row: SqlRow): SearchableProduct => ({
  row,
  name: asText(row.name),
  haystack: catalogProductHaystack(row),
});

function keep(id: string, row: SqlRow | null | undefined): void {
  if (row) products.set(id, toSearchable(row));
  else products.delete(id);
  unread?.delete(id);
  sorted = null;
}

function catalogProductHaystack(row: Readonly<Record<string, unknown>>): string {
  return `${asText(row.name)} ${asText(row.sku)} ${asText(row.barcode)} ${asText(row.variants)}`.toLowerCase();
}

/**
 * Reads the next part of the catalog ahead of the first search, then which pictures its results will show, and tells
 * whether more is left. For idle moments; a search in between reads the rest at once.
 */
export function prepareCatalogSearch(): boolean {
  readUnread(SLICE_ROWS);
  if (listUnread().size > 0) return true;
  const all = getSearchableProducts();
  const part = all.slice(locatedCount, locatedCount + SLICE_ROWS);
  locatePictures(part.map(({ row }) => toPictureWish(row)));
  locatedCount += part.length;
  return locatedCount < all.length;
}

export function getSearchableProducts(): readonly SearchableProduct[] {
  readUnread(Number.POSITIVE_INFINITY);
  if (!sorted) {
    sorted = [...products.values()].sort(byName);
    addVariantStatistics(sorted, sorted);
  }
  return sorted;
}

function listUnread(): Set<string> {
  if (!unread) {
    // By name, so that the map is nearly in order and sorting it again takes no time.
    const { rows } = initDatabase().execute("SELECT id FROM products ORDER BY name");
    unread = new Set(rows._array.map(({ id }) => asText(id)));
    products.clear();
    sorted = null;
  }
  return unread;
}

function readUnread(maxRows: number): void {
  const waiting = listUnread();
  if (waiting.size === 0) return;
  const ids = [...waiting].slice(0, maxRows);
  const { rows } = initDatabase().execute(SELECT_ROWS, [JSON.stringify(ids)]);
  const found = new Map(rows._array.map((row) => [asText(row.id), row]));
  for (const id of ids) keep(id, found.get(id));
}

/** As SQLite orders the other listings: capitals before small letters. */
function byName(a: SearchableProduct, b: SearchableProduct): number {
  return a.name < b.name ? -1 : Number(a.name > b.name);
}

function addVariantStatistics(parents: readonly SearchableProduct[], all: readonly SearchableProduct[]): void {
  const pricesOf = new Map(parents.map(({ row }) => [asText(row.id), [] as number[]]));
  for (const { row } of all) {
    if (isVariant(row)) pricesOf.get(asText(row.parent))?.push(toNumber(row.price));
  }
  for (const { row } of parents) {
    const prices = pricesOf.get(asText(row.id))!;
    row.variant_count = prices.length;
    row.variant_min_price = prices.length > 0 ? Math.min(...prices) : null;
    row.variant_max_price = prices.length > 0 ? Math.max(...prices) : null;
  }
}
