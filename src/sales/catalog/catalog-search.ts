/*
 * Finds products by free text or by a code. Free text is matched in memory: the terms are looked
 * for in a prepared text of each product, and only the matches get their variant statistics. A
 * code is compared in the database, first with barcodes, then with SKUs, and goes to the free text
 * search when neither has it. Both ways read through one wrapper, which logs a failure and passes
 * the error on.
 */
import { trimmedText } from "../../base/values";
import type { SqlRow } from "../../platform/sqlite";
import { initDatabase } from "../../storage/database";
import { trimmedSql } from "../../storage/schema-layout";
import type { CatalogProductItem } from "../types";
import { PRODUCT_COLUMNS, toProductItems, VARIANT_STATISTICS } from "./catalog-items";
import { searchError, searchLog, searchWarn } from "./search-log";
import { getSearchableProducts, toRowsWithStatistics } from "./search-rows";

export { searchError, searchLog, searchWarn } from "./search-log";
export { prepareCatalogSearch } from "./search-rows";

/** Counts for the whole query: its terms may be shorter. */
export const CATALOG_SEARCH_MIN_LENGTH = 3;

export function catalogSearchIsActive(query: string | null | undefined): boolean {
  // Measured after trimming but with inner blanks: `a b` counts 3 and is active, `  co` counts 2
  // and is not.
  return trimmedText(query).length >= CATALOG_SEARCH_MIN_LENGTH;
}

export function catalogSearchTerms(query: string | null | undefined): string[] {
  // Trimmed before the split, since a blank at either end would yield an empty term, and every
  // text contains that.
  return catalogSearchIsActive(query) ? trimmedText(query).toLowerCase().split(/\s+/) : [];
}

function hasAllTerms(haystack: string, terms: readonly string[]): boolean {
  // True for an empty list too, so callers must stop before this when there are no terms.
  return terms.every((term) => haystack.includes(term));
}

/** Every product, variants and their parents alike, whose text holds all terms; by name. */
export function searchCatalogProducts(query: string): CatalogProductItem[] {
  const terms = catalogSearchTerms(query);
  if (terms.length === 0) {
    searchLog("skipped — no search terms", { query });
    return [];
  }
  const products = readProducts(getSearchableProducts, "database query failed", { query, terms });
  // Warns about an empty catalog, not about a query without matches.
  if (products.length === 0) searchWarn("database returned 0 product rows", { query, terms });
  // Filtered first, so that statistics are worked out for the matches alone. The filter keeps the
  // order in which the rows come.
  const matches = toRowsWithStatistics(products.filter(({ haystack }) => hasAllTerms(haystack, terms)));
  searchLog("complete", {
    query,
    terms,
    dbRowCount: products.length,
    matchCount: matches.length,
    sampleMatches: matches.slice(0, 5).map(({ id, name, sku }) => ({ id, name, sku })),
    sampleDbRows: products
      .slice(0, 3)
      .map(({ row: { id, name, sku, barcode, variants } }) => ({ id, name, sku, barcode, variants })),
  });
  return toProductItems(matches);
}

/** `value` is trimmed already; stored values may have blanks around them. */
function queryProductsByExactField(column: "barcode" | "sku", value: string): CatalogProductItem[] {
  // Passed on as a function, so that a failure to open the database is logged as well. The column
  // becomes part of the SQL text, hence its type of two fixed names; the value is bound.
  const read = (): SqlRow[] => initDatabase().execute(selectByCode(column), [value]).rows._array;
  return toProductItems(readProducts(read, "barcode lookup failed", { column, value }));
}

/**
 * The LEFT JOIN keeps products without variants, and the grouping folds the others back into one
 * row each: a parent with two variants comes once, not twice.
 */
const selectByCode = (column: "barcode" | "sku") =>
  `SELECT ${PRODUCT_COLUMNS}, ${VARIANT_STATISTICS}
   FROM products product LEFT JOIN products variant ON variant.parent = product.id
   WHERE ${trimmedSql(`product.${column}`)} = ? GROUP BY product.id ORDER BY product.name, product.rowid`;

/** A barcode goes before an equal SKU of another product, and both before a search. */
export function findCatalogProductsByBarcode(code: string): CatalogProductItem[] {
  const value = trimmedText(code);
  // An empty value would equal every stored code that consists of blanks.
  if (!value) return [];
  for (const column of ["barcode", "sku"] as const) {
    const found = queryProductsByExactField(column, value);
    if (found.length > 0) return found;
  }
  return searchCatalogProducts(value);
}

function readProducts<Product>(read: () => Product, failure: string, details: object): Product {
  try {
    return read();
  } catch (error) {
    searchError(failure, { ...details, error: error instanceof Error ? error.message : error });
    throw error;
  }
}
