/*
 * Turns a row of the `products` table into the item the till works with, and names the columns a
 * query must select for that. Conversion is forgiving: null becomes an empty text, and the lists
 * stored as JSON are parsed and sorted on the way. Pictures come in as a function, so the caller
 * decides where they are looked up.
 */
import type { SqlRow } from "../../platform/sqlite";
import { toNumber } from "../money";
import type { CatalogProductItem } from "../types";
import { normalizeArticleList, parseOptionsList } from "./catalog-lists";
import { type PictureWish, pictureOnDemand, readProductUris } from "./picture-uris";

/** The columns that every product item is made of. */
export const PRODUCT_ITEM_COLUMNS = [
  "id",
  "name",
  "sku",
  "category_id",
  "imghash",
  "price",
  "tax_rate",
  "parent",
  "variants",
  "use_stock",
  "stock",
  "optionslist_id",
  "options_count",
  "optionslist",
  "articlelist_id",
  "articlelist_count",
  "articlelist",
] as const;

/** Of a `product`, to be selected with the statistics of its variants. */
export const PRODUCT_COLUMNS = PRODUCT_ITEM_COLUMNS.map((column) => `product.${column}`).join(", ");
/**
 * Needs a left join under the alias `variant` and a `GROUP BY`. `count(variant.id)` skips nulls,
 * so a product without variants counts 0.
 */
export const VARIANT_STATISTICS = `count(variant.id) AS variant_count, min(variant.price) AS variant_min_price,
  max(variant.price) AS variant_max_price`;

/**
 * Null and undefined become an empty text, but 0 becomes "0"; the tests for "0" rely on that.
 */
export const asText = (value: unknown): string => (value == null ? "" : String(value));

export function isVariant(row: SqlRow): boolean {
  return !["", "0"].includes(asText(row.parent).trim());
}

/**
 * Matches the number 1 and the text "1" alike.
 */
export function usesStock(row: SqlRow): boolean {
  return asText(row.use_stock) === "1";
}

/** `row` may carry `variant_count`, `variant_min_price` and `variant_max_price`. */
export function toProductItem(row: SqlRow, readImage: () => string | null): CatalogProductItem {
  // Parsed before the item is built, because the list lengths stand in for the stored counts: an
  // `options_count` of 0 with 3 options gives 3.
  const options = parseOptionsList(row.optionslist);
  const articles = normalizeArticleList(row.articlelist);
  return {
    id: asText(row.id),
    type: "product",
    name: asText(row.name),
    sku: asText(row.sku),
    categoryId: asText(row.category_id),
    imghash: asText(row.imghash),
    price: toNumber(row.price),
    taxRate: toNumber(row.tax_rate),
    // Calls `readImage` on each access; nothing is remembered in the item.
    get imageUri() {
      return readImage();
    },
    variantCount: isVariant(row) ? 0 : toNumber(row.variant_count),
    variantMinPrice: priceOrNull(row.variant_min_price),
    variantMaxPrice: priceOrNull(row.variant_max_price),
    variantLabel: isVariant(row) ? asText(row.variants) : "",
    useStock: usesStock(row),
    stock: toNumber(row.stock),
    optionslistId: row.optionslist_id == null ? null : String(row.optionslist_id),
    optionsCount: toNumber(row.options_count) || options.length,
    optionslist: options,
    articlelistId: row.articlelist_id == null ? null : String(row.articlelist_id),
    articlelistCount: toNumber(row.articlelist_count) || articles.length,
    articlelist: articles,
  };
}

/** Items that show their own picture or the nearest one to it. */
export function toProductItems(rows: readonly SqlRow[]): CatalogProductItem[] {
  // Rows are handed over as a whole so that lookups can be done in groups; `imageAt` expects the
  // index within these same rows.
  const imageAt = pictureOnDemand(rows, (group) => readProductUris(group.map(toPictureWish)));
  return rows.map((row, index) => toProductItem(row, () => imageAt(index)));
}

export function toPictureWish(row: SqlRow): PictureWish {
  return { productId: asText(row.id), imghash: asText(row.imghash) };
}

/**
 * Keeps "no variant price" apart from a price of 0.
 */
function priceOrNull(value: unknown): number | null {
  return value == null ? null : toNumber(value);
}
