import type { SqlCommand } from "../../platform/sqlite";
import { initDatabase, recreateCatalogTables } from "../../storage/database";
import { TABLES, type TableName } from "../../storage/schema-layout";
import { type SettingEntry, writeWithSettings } from "../../storage/settings-store";
import type { SyncCategoryRow, SyncProductRow } from "../types";
import { announceCatalogStored, type CatalogChange, NO_PRODUCTS } from "./catalog-changes";
import { findUnreadableAmount, toCategoryRecord, toProductRecord } from "./sync-rows";
import { createUpsert } from "./upsert";

type CategoryRecord = ReturnType<typeof toCategoryRecord>;
type ProductRecord = ReturnType<typeof toProductRecord>;

const toCategoryUpsert = createUpsert(
  "categories",
  Object.keys(TABLES.categories.columns) as (keyof CategoryRecord)[],
  "id",
);
const toProductUpsert = createUpsert("products", Object.keys(TABLES.products.columns) as (keyof ProductRecord)[], "id");

/** Statements that are carried out together, and the products that they change. */
export interface CatalogWrite {
  commands: readonly SqlCommand[];
  /** Left out when nothing of the catalog changes. */
  changed?: CatalogChange;
}

/** These leave out records without an id. */
export function toCategoryWrite(rows: readonly SyncCategoryRow[]): CatalogWrite {
  const categories = rows.map(toCategoryRecord).filter(({ id }) => id !== "");
  return { commands: categories.map(toCategoryUpsert), changed: NO_PRODUCTS };
}

export function toProductWrite(rows: readonly SyncProductRow[]): CatalogWrite {
  const products = rows
    .filter(hasReadableAmounts)
    .map(toProductRecord)
    .filter(({ id }) => id !== "");
  const withoutPicture = products.filter(({ imghash }) => imghash === "").map(({ id }) => id);
  const commands = products.map(toProductUpsert);
  // A picture with another hash stays until the new one has arrived: the old look is better than none.
  if (withoutPicture.length > 0) commands.push(deleteRows("pictures", "product_id", withoutPicture));
  return { commands, changed: new Map(products.map((product) => [product.id, product])) };
}

/** A product without them stays as the till knows it, and the others come. */
function hasReadableAmounts(row: SyncProductRow): boolean {
  const amount = findUnreadableAmount(row);
  if (amount)
    console.warn(`[Catalog] product ${row._id ?? row.id} (${row.name}) not taken over: ${amount} is no number`);
  return !amount;
}

export interface GoodsIds {
  productIds?: readonly string[];
  categoryIds?: readonly string[];
}

export async function hasAnyGoods({ productIds = [], categoryIds = [] }: GoodsIds): Promise<boolean> {
  const { rows } = await initDatabase().executeAsync(
    `SELECT EXISTS (SELECT 1 FROM products WHERE id IN (SELECT value FROM json_each(?)))
         OR EXISTS (SELECT 1 FROM categories WHERE id IN (SELECT value FROM json_each(?))) AS found`,
    [JSON.stringify(productIds), JSON.stringify(categoryIds)],
  );
  return Boolean(rows.item(0)?.found);
}

/** A category's products and sub-categories stay; the search still finds them. */
export function toDeletionWrite(gone: GoodsIds): CatalogWrite {
  const { productIds = [], categoryIds = [] } = gone;
  const commands = [deleteRows("products", "id", productIds), deleteRows("categories", "id", categoryIds)];
  return { commands, changed: new Map(productIds.map((id) => [id, null])) };
}

function deleteRows(table: "products" | "categories" | "pictures", column: string, ids: readonly string[]): SqlCommand {
  const sql = `DELETE FROM ${table} WHERE ${column} IN (SELECT value FROM json_each(?))`;
  return { sql, params: [JSON.stringify(ids)] };
}

/** All of it or nothing. */
function writeNow({ commands, changed }: CatalogWrite): void {
  if (commands.length === 0) return;
  initDatabase().executeBatch(commands);
  if (changed) announceCatalogStored(changed);
}

/** Stores a page of the shop's server, and with it how far the till has got; the screen stays free meanwhile. */
export async function writeSyncedPage(
  { commands, changed }: CatalogWrite,
  progress: readonly SettingEntry[],
): Promise<void> {
  const writing = writeWithSettings(commands, progress);
  // At once, so that changes are announced in the order of their writes; whatever reads now reads after this one.
  if (changed) announceCatalogStored(changed);
  try {
    await writing;
  } catch (error) {
    if (changed) announceCatalogStored("all");
    throw error;
  }
}

export const upsertCategories = (rows: readonly SyncCategoryRow[]): void => writeNow(toCategoryWrite(rows));
export const upsertCategory = (row: SyncCategoryRow): void => upsertCategories([row]);
export const upsertProducts = (rows: readonly SyncProductRow[]): void => writeNow(toProductWrite(rows));
export const upsertProduct = (row: SyncProductRow): void => upsertProducts([row]);
export const deleteCategory = (id: string | number): void => writeNow(toDeletionWrite({ categoryIds: [String(id)] }));
export const deleteProduct = (id: string | number): void => writeNow(toDeletionWrite({ productIds: [String(id)] }));

export function clearCatalogTables(): void {
  recreateCatalogTables(initDatabase());
  announceCatalogStored("all");
}

export const countCatalogCategories = (): Promise<number> => countRows("categories");
export const countCatalogProducts = (): Promise<number> => countRows("products");
export const countCatalogPictures = (): Promise<number> => countRows("pictures");

/** For information only, so the screen doesn't wait for it. */
export async function countRows(table: TableName): Promise<number> {
  const { rows } = await initDatabase().executeAsync(`SELECT count(*) AS count FROM ${table}`);
  return Number(rows.item(0)?.count);
}
