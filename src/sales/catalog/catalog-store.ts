import type { DatabaseConnection } from "../../platform/sqlite";
import { initDatabase, recreateCatalogTables } from "../../storage/database";
import { TABLES } from "../../storage/schema-layout";
import type { SyncCategoryRow, SyncProductRow } from "../types";
import { announceCatalogStored } from "./catalog-changes";
import { toCategoryRecord, toProductRecord } from "./sync-rows";
import { createUpsert } from "./upsert";

type CategoryRecord = ReturnType<typeof toCategoryRecord>;
type ProductRecord = ReturnType<typeof toProductRecord>;

const toCategoryUpsert = createUpsert(
  "categories",
  Object.keys(TABLES.categories.columns) as (keyof CategoryRecord)[],
  "id",
);
const toProductUpsert = createUpsert("products", Object.keys(TABLES.products.columns) as (keyof ProductRecord)[], "id");

/** All of them or none; a record without an id is left out. */
export function upsertCategories(rows: readonly SyncCategoryRow[]): void {
  const categories = rows.map(toCategoryRecord).filter(({ id }) => id !== "");
  if (categories.length === 0) return;
  initDatabase().executeBatch(categories.map(toCategoryUpsert));
  announceCatalogStored([]);
}

export function upsertCategory(row: SyncCategoryRow): void {
  upsertCategories([row]);
}

/** All of them or none; a record without an id is left out. */
export function upsertProducts(rows: readonly SyncProductRow[]): void {
  const products = rows.map(toProductRecord).filter(({ id }) => id !== "");
  if (products.length === 0) return;
  const withoutPicture = products.filter(({ imghash }) => imghash === "").map(({ id }) => id);
  // A picture with another hash stays until the new one has arrived: the old look is better than none.
  initDatabase().executeBatch([
    ...products.map(toProductUpsert),
    {
      sql: "DELETE FROM pictures WHERE product_id IN (SELECT value FROM json_each(?))",
      params: [JSON.stringify(withoutPicture)],
    },
  ]);
  announceCatalogStored(products.map(({ id }) => id));
}

export function upsertProduct(row: SyncProductRow): void {
  upsertProducts([row]);
}

/** Its products and sub-categories stay; the search still finds them. */
export function deleteCategory(id: string | number): void {
  initDatabase().execute("DELETE FROM categories WHERE id = ?", [String(id)]);
  announceCatalogStored([]);
}

export function deleteProduct(id: string | number): void {
  initDatabase().execute("DELETE FROM products WHERE id = ?", [String(id)]);
  announceCatalogStored([String(id)]);
}

export function clearCatalogTables(): void {
  recreateCatalogTables(initDatabase());
  announceCatalogStored("all");
}

export const countCatalogCategories = () => countRows(initDatabase(), "categories");
export const countCatalogProducts = () => countRows(initDatabase(), "products");
export const countCatalogPictures = () => countRows(initDatabase(), "pictures");

function countRows(connection: DatabaseConnection, table: "categories" | "products" | "pictures"): number {
  return Number(connection.execute(`SELECT count(*) AS count FROM ${table}`).rows.item(0)?.count);
}
