/*
 * Reads the catalog tables and turns their rows into the shapes that the tiles, the sale, the
 * customer display and the showroom shelf need. The queries run synchronously, apart from the one
 * in `getProductById`. Rows keep the order of the SQL, and pictures are matched to them by index
 * through `pictureOnDemand`, so a list must not be filtered or sorted between the two steps. Layer
 * and variant items look up their picture when `imageUri` is read, whereas the shelf does so while
 * it is built. Nothing is written here.
 */
import { trimmedText } from "../../base/values";
import type { SqlRow, SqlValue } from "../../platform/sqlite";
import { initDatabase, ROOT_CATEGORY_PARENT_ID, ROOT_PRODUCT_CATEGORY_ID } from "../../storage/database";
import { toNumber } from "../money";
import type {
  CatalogCategoryItem,
  CatalogItem,
  CatalogProductItem,
  ProductStockInfo,
  ShowcaseProduct,
  ShowroomShelfProduct,
} from "../types";
import {
  asText,
  PRODUCT_COLUMNS,
  toPictureWish,
  toProductItem,
  toProductItems,
  usesStock,
  VARIANT_STATISTICS,
} from "./catalog-items";
import { pictureOnDemand, readPictureUris, readProductUris, toPictureRef } from "./picture-uris";

/**
 * A row just as the query returns it, hence the column name `tax_rate`; no field is converted.
 */
export interface SellableProduct {
  id: string;
  name: string;
  price: number;
  tax_rate: number;
}

type Id = string | number | null | undefined;

/** The flag comes from the shop's server; `parent` of other rows tells which products really have variants. */
const IS_SELLABLE = "coalesce(product.is_parent, '0') <> '1'";

/**
 * The left join keeps categories that have no picture; their `picture_id` and `picture_hash` are
 * null.
 */
const LAYER_CATEGORIES = `
  SELECT category.id, category.name, category.parent_id, category.imghash,
    picture.id AS picture_id, picture.imghash AS picture_hash
  FROM categories category LEFT JOIN pictures picture ON picture.category_id = category.id
  WHERE category.parent_id = ? ORDER BY category.sort, category.name`;

/**
 * The join to the variants multiplies the rows, and `GROUP BY` folds them into one per product
 * again, with count and price range. Variants themselves are left out by the `parent` test, which
 * treats null, empty and '0' as having no parent.
 */
const LAYER_PRODUCTS = `
  SELECT ${PRODUCT_COLUMNS}, picture.id AS picture_id, picture.imghash AS picture_hash, ${VARIANT_STATISTICS}
  FROM products product
  LEFT JOIN pictures picture ON picture.product_id = product.id
  LEFT JOIN products variant ON variant.parent = product.id
  WHERE product.category_id = ? AND (product.parent IS NULL OR product.parent IN ('', '0'))
  GROUP BY product.id ORDER BY product.name`;

function query(sql: string, ...params: SqlValue[]): SqlRow[] {
  return initDatabase().execute(sql, params).rows._array;
}

/** One layer of the catalog: sub-categories, then products without their variants. No id, or "0", is the top. */
export function getCatalogItemsAt(categoryId?: Id): CatalogItem[] {
  // Categories and products mark the top with different ids, so `isTop` picks a separate parameter
  // for each query below.
  const id = asText(categoryId);
  const isTop = id === "" || id === ROOT_CATEGORY_PARENT_ID;
  // The cast to a pair relies on the results coming back in the order of the statements.
  const [categories, products] = initDatabase()
    .executeBatch([
      { sql: LAYER_CATEGORIES, params: [isTop ? ROOT_CATEGORY_PARENT_ID : id] },
      { sql: LAYER_PRODUCTS, params: [isTop ? ROOT_PRODUCT_CATEGORY_ID : id] },
    ])
    .map((result) => result.rows._array) as [SqlRow[], SqlRow[]];
  const rows = [...categories, ...products];
  // Own pictures only: a borrowed one would change under the tile when its own arrives.
  const imageAt = pictureOnDemand(rows, (group) =>
    readPictureUris(group.map((row) => toPictureRef(row.picture_id, row.picture_hash))),
  );
  // The index runs over the joined list, categories first. With 3 categories and 5 products, 0 to
  // 2 become category items and 3 to 7 product items, and the same index finds the picture.
  return rows.map((row, index) => {
    const readImage = () => imageAt(index);
    const item = index < categories.length ? toCategoryItem(row, readImage) : toProductItem(row, readImage);
    // Set here for both kinds, because the hash comes from the joined `pictures` row and not from
    // the item's own `imghash`.
    item.pictureHash = asText(row.picture_hash);
    return item;
  });
}

function toCategoryItem(row: SqlRow, readImage: () => string | null): CatalogCategoryItem {
  return {
    id: asText(row.id),
    type: "category",
    name: asText(row.name),
    parentId: asText(row.parent_id),
    imghash: asText(row.imghash),
    price: null,
    // A getter, so a tile that is never drawn need not cost a picture lookup. Copying the item
    // with a spread reads it at once and freezes the result.
    get imageUri() {
      return readImage();
    },
    pictureHash: "",
  };
}

export function getProductVariantItems(parentId: Id): CatalogProductItem[] {
  const sql = `SELECT ${PRODUCT_COLUMNS} FROM products product WHERE product.parent = ? ORDER BY product.name`;
  return toProductItems(query(sql, asText(parentId)));
}

/** For selling: without the statistics of its variants. */
export function getCatalogProductById(productId: Id): CatalogProductItem | null {
  // A missing or blank id ends here without a query.
  const id = trimmedText(productId);
  if (!id) return null;
  return toProductItems(query(`SELECT ${PRODUCT_COLUMNS} FROM products product WHERE product.id = ?`, id))[0] ?? null;
}

export async function getProductById(productId: Id): Promise<ProductStockInfo | null> {
  const id = trimmedText(productId);
  if (!id) return null;
  const sql = "SELECT id, sku, barcode, use_stock, stock FROM products WHERE id = ?";
  const row = (await initDatabase().executeAsync(sql, [id])).rows.item(0);
  if (!row) return null;
  return {
    id: asText(row.id),
    sku: trimmedText(row.sku),
    barcode: trimmedText(row.barcode),
    useStock: usesStock(row),
    stock: toNumber(row.stock),
  };
}

export function getProductSkuById(productId: Id): string | null {
  const id = trimmedText(productId);
  // A blank id, an unknown product and an empty SKU all come out as null.
  return (id && trimmedText(query("SELECT sku FROM products WHERE id = ?", id)[0]?.sku)) || null;
}

/**
 * Sorted across the whole table, not layer by layer: children need not follow their parent.
 */
export function listAllCategoryIds(): string[] {
  return query("SELECT id FROM categories ORDER BY sort, name").map(({ id }) => asText(id));
}

/**
 * The table must keep the alias `product`, since `IS_SELLABLE` refers to it.
 */
export function listSellableProducts(): SellableProduct[] {
  const sql = `SELECT id, name, price, tax_rate FROM products product WHERE ${IS_SELLABLE} ORDER BY name`;
  return query(sql) as unknown as SellableProduct[];
}

/** For the customer display: products with a picture first. */
export function listCustomerDisplayShowcaseProducts(): ShowcaseProduct[] {
  // SQLite yields 1 or 0 for `IS NOT NULL`; that is why sorting downwards puts pictures first and
  // `hasImage` compares with 1.
  return query(
    `SELECT product.id, product.sku, product.name, product.price, product.tax_rate, product.imghash,
       picture.id IS NOT NULL AS has_image
     FROM products product LEFT JOIN pictures picture ON picture.product_id = product.id
     WHERE ${IS_SELLABLE} ORDER BY has_image DESC, product.name`,
  ).map((row) => ({
    id: asText(row.id),
    sku: asText(row.sku),
    name: asText(row.name),
    price: toNumber(row.price),
    taxRate: toNumber(row.tax_rate),
    imghash: asText(row.imghash),
    hasImage: row.has_image === 1,
  }));
}

export function listShowroomShelfProducts(): ShowroomShelfProduct[] {
  const rows = query(
    `SELECT id, name, sku, barcode, price, tax_rate, category_id, imghash, use_stock, stock
     FROM products product WHERE ${IS_SELLABLE} ORDER BY name`,
  );
  const imageAt = pictureOnDemand(rows, (group) => readProductUris(group.map(toPictureWish)));
  return rows.map((row, index) => {
    // Read right away for every product, as the shelf item holds a plain value; without a picture
    // the `image` key is left out altogether.
    const image = imageAt(index);
    const sku = trimmedText(row.sku);
    const useStock = usesStock(row);
    // The name falls back to the SKU and then to the id. Stock is rounded and never negative: a
    // counted -2 gives 0, a counted 2.4 gives 2, an uncounted 0 gives 1 and an uncounted 5 stays
    // 5.
    return {
      id: asText(row.id),
      name: trimmedText(row.name) || sku || asText(row.id),
      sku,
      barcode: trimmedText(row.barcode),
      price: toNumber(row.price),
      taxRate: toNumber(row.tax_rate),
      categoryId: trimmedText(row.category_id),
      useStock,
      // A product whose stock nobody counts is on the shelf.
      stock: Math.max(useStock ? 0 : 1, Math.round(toNumber(row.stock))),
      ...(image ? { image } : {}),
    };
  });
}
