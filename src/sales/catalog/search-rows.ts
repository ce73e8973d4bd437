import type { SqlRow, SqlValue } from "../../platform/sqlite";
import { initDatabase } from "../../storage/database";
import { toNumber } from "../money";
import { type CatalogChange, onCatalogStored } from "./catalog-changes";
import { asText, isVariant, PRODUCT_ITEM_COLUMNS, toPictureWish } from "./catalog-items";
import { locatePictures } from "./picture-uris";

/**
 * All products, kept in the page: reading ten thousand of them takes longer than a key press may.
 * Changes bring their rows along, so that typing stays quick while the shop syncs.
 */

export interface SearchableProduct {
  row: SqlRow;
  name: string;
  /** The searched text. */
  haystack: string;
}

/** Some 10 ms of reading. */
const SLICE_ROWS = 500;
const ALL_ROWS = -1;
/** By name, so that the copy is nearly in order and sorting it takes no time. */
const SELECT_SLICE = `SELECT ${PRODUCT_ITEM_COLUMNS.join(", ")}, barcode, rowid FROM products
  WHERE (name, rowid) > (?, ?) ORDER BY name, rowid LIMIT ?`;
const START: readonly SqlValue[] = ["", 0];

const products = new Map<string, SearchableProduct>();
/** The same by name; null when it must be made anew. */
let sorted: SearchableProduct[] | null = null;
/** By parent, as of the last sorting. */
let variantPrices: ReadonlyMap<string, readonly number[]> = new Map();
/** Name and row of the last product read; null once all are. */
let readUpTo: readonly SqlValue[] | null = START;
/** How many of the sorted ones have their picture located. */
let locatedCount = 0;

onCatalogStored((change: CatalogChange) => {
  locatedCount = 0;
  if (change === "all") {
    readUpTo = START;
    products.clear();
    sorted = null;
  } else if (readUpTo !== START) for (const [id, row] of change) keep(id, row);
});

const toSearchable = (row: SqlRow): SearchableProduct => ({
  row,
  name: asText(row.name),
  haystack: catalogProductHaystack(row),
});

function keep(id: string, row: SqlRow | null | undefined): void {
  if (row) products.set(id, toSearchable(row));
  else products.delete(id);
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
  readOn(SLICE_ROWS);
  if (readUpTo) return true;
  const all = getSearchableProducts();
  const part = all.slice(locatedCount, locatedCount + SLICE_ROWS);
  locatePictures(part.map(({ row }) => toPictureWish(row)));
  locatedCount += part.length;
  return locatedCount < all.length;
}

export function getSearchableProducts(): readonly SearchableProduct[] {
  readOn(ALL_ROWS);
  if (!sorted) {
    sorted = [...products.values()].sort(byName);
    variantPrices = groupVariantPrices();
  }
  return sorted;
}

function readOn(limit: number): void {
  if (!readUpTo) return;
  const { rows } = initDatabase().execute(SELECT_SLICE, [...readUpTo, limit]);
  for (const row of rows._array) keep(asText(row.id), row);
  const last = rows.item(rows.length - 1);
  readUpTo = last && rows.length === limit ? [last.name!, last.rowid!] : null;
}

/** As SQLite orders the other listings: capitals before small letters. */
function byName(a: SearchableProduct, b: SearchableProduct): number {
  return a.name < b.name ? -1 : Number(a.name > b.name);
}

function groupVariantPrices(): Map<string, number[]> {
  const prices = new Map<string, number[]>();
  for (const { row } of products.values()) {
    if (!isVariant(row)) continue;
    const parent = asText(row.parent);
    const siblings = prices.get(parent);
    if (siblings) siblings.push(toNumber(row.price));
    else prices.set(parent, [toNumber(row.price)]);
  }
  return prices;
}

/** The rows of some of the products, parents with the statistics of their variants. */
export function toRowsWithStatistics(found: readonly SearchableProduct[]): SqlRow[] {
  return found.map(({ row }) => {
    const prices = variantPrices.get(asText(row.id)) ?? [];
    row.variant_count = prices.length;
    row.variant_min_price = prices.length > 0 ? Math.min(...prices) : null;
    row.variant_max_price = prices.length > 0 ? Math.max(...prices) : null;
    return row;
  });
}
