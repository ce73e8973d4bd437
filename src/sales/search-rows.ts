import type { SqlRow } from "../platform/sqlite";
import { initDatabase } from "../storage/database";
import { type CatalogChange, onCatalogStored } from "./catalog-changes";
import { asText, isVariant, PRODUCT_ITEM_COLUMNS } from "./catalog-items";
import { toNumber } from "./money";

/**
 * All products, kept in the page: reading ten thousand of them takes longer than a key press may.
 * After a change only the rows that changed are read again, so that typing stays quick while the shop syncs.
 */

export interface SearchableProduct {
  row: SqlRow;
  /** The searched text. */
  haystack: string;
}

const SELECT = `SELECT ${PRODUCT_ITEM_COLUMNS.join(", ")}, barcode FROM products`;

let products = new Map<string, SearchableProduct>();
/** The same by name, parents with the statistics of their variants. */
let sorted: SearchableProduct[] = [];
let outdated: Set<string> | "all" = "all";

onCatalogStored((change: CatalogChange) => {
  if (change === "all") outdated = "all";
  else if (outdated !== "all") for (const id of change) outdated.add(id);
});

export function catalogProductHaystack(row: Readonly<Record<string, unknown>>): string {
  return `${asText(row.name)} ${asText(row.sku)} ${asText(row.barcode)} ${asText(row.variants)}`.toLowerCase();
}

export function getSearchableProducts(): readonly SearchableProduct[] {
  if (outdated === "all") {
    products = new Map(readRows(SELECT));
  } else if (outdated.size > 0) {
    const ids = [...outdated];
    const rows = readRows(`${SELECT} WHERE id IN (SELECT value FROM json_each(?))`, JSON.stringify(ids));
    for (const id of ids) products.delete(id);
    for (const [id, product] of rows) products.set(id, product);
  } else {
    return sorted;
  }
  sorted = [...products.values()].sort(byName);
  addVariantStatistics();
  outdated = new Set();
  return sorted;
}

function readRows(sql: string, ...params: string[]): [string, SearchableProduct][] {
  const { rows } = initDatabase().execute(sql, params);
  return rows._array.map((row) => [asText(row.id), { row, haystack: catalogProductHaystack(row) }]);
}

/** As SQLite orders the other listings: capitals before small letters. */
function byName(a: SearchableProduct, b: SearchableProduct): number {
  const [nameA, nameB] = [asText(a.row.name), asText(b.row.name)];
  return nameA < nameB ? -1 : Number(nameA > nameB);
}

function addVariantStatistics(): void {
  const prices = new Map<string, number[]>();
  for (const { row } of sorted) {
    if (!isVariant(row)) continue;
    const parentId = asText(row.parent);
    const siblings = prices.get(parentId);
    if (siblings) siblings.push(toNumber(row.price));
    else prices.set(parentId, [toNumber(row.price)]);
  }
  for (const [id, { row }] of products) {
    const variants = prices.get(id);
    row.variant_count = variants?.length ?? 0;
    row.variant_min_price = variants ? Math.min(...variants) : null;
    row.variant_max_price = variants ? Math.max(...variants) : null;
  }
}
