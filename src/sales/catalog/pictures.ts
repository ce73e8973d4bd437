import type { QueryResult, SqlCommand } from "../../platform/sqlite";
import { initDatabase } from "../../storage/database";
import type { CatalogPictureNeed } from "../types";
import { announceCatalogStored, NO_PRODUCTS } from "./catalog-changes";
import { forgetPicture } from "./picture-uris";

export { getProductImageUri, pictureDataToUri } from "./picture-uris";

export interface PictureUpsert {
  imghash: string;
  /** Goes before `categoryId`. */
  productId?: string | number | null;
  categoryId?: string | number | null;
  dataBase64: string;
  mime?: string | null;
}

function toUpsert({ imghash, productId, categoryId, dataBase64, mime }: PictureUpsert): SqlCommand {
  const [kind, owner] = productId ? ["product", productId] : ["category", categoryId];
  const table = productId ? "products" : "categories";
  return {
    sql: `INSERT INTO pictures (imghash, ${kind}_id, data, mime) SELECT ?, id, ?, ? FROM ${table} WHERE id = ?
     ON CONFLICT(${kind}_id) DO UPDATE SET imghash = excluded.imghash, data = excluded.data, mime = excluded.mime
     RETURNING id`,
    params: [imghash, dataBase64, mime ?? "image/jpeg", String(owner ?? "")],
  };
}

const isComplete = ({ imghash, dataBase64 }: PictureUpsert) => imghash !== "" && dataBase64 !== "";

function announcePictures(pictures: readonly PictureUpsert[], results: readonly QueryResult[]): void {
  for (const [at, { rows }] of results.entries()) {
    const { productId } = pictures[at]!;
    if (rows.length > 0) forgetPicture(Number(rows.item(0)!.id), productId ? String(productId) : undefined);
  }
  announceCatalogStored(NO_PRODUCTS);
}

/** Does nothing when the owner isn't stored. */
export function upsertPicture(picture: PictureUpsert): void {
  if (isComplete(picture)) announcePictures([picture], initDatabase().executeBatch([toUpsert(picture)]));
}

/** The same for several at once, while the screen stays free. */
export async function storePictures(given: readonly PictureUpsert[]): Promise<void> {
  const pictures = given.filter(isComplete);
  if (pictures.length > 0) {
    announcePictures(pictures, await initDatabase().executeBatchAsync(pictures.map(toUpsert)));
  }
}

/** The pictures that owners of one kind want and those that they have; comparing sorted lists takes a tenth of a join. */
const wanted = (table: string) => `SELECT id, imghash FROM ${table} WHERE imghash <> ''`;
/** Not "IS NOT NULL", which uses no index. */
const stored = (kind: string) => `SELECT ${kind}_id, imghash FROM pictures WHERE ${kind}_id > ''`;

const selectNeeds = (kind: CatalogPictureNeed["kind"], table: string) =>
  `SELECT id, imghash, '${kind}' AS kind FROM (${wanted(table)} EXCEPT ${stored(kind)})`;
const NEEDS = `${selectNeeds("category", "categories")} UNION ALL ${selectNeeds("product", "products")}`;

const isObsolete = (kind: CatalogPictureNeed["kind"], table: string) =>
  `${kind}_id IN (SELECT ${kind}_id FROM (${stored(kind)} EXCEPT ${wanted(table)}))`;
const DELETE_OBSOLETE = `DELETE FROM pictures
  WHERE ${isObsolete("category", "categories")} OR ${isObsolete("product", "products")} RETURNING id`;

/** Owners whose picture is missing or no longer the right one: categories first. There may be thousands of them. */
export async function listEntitiesNeedingPictures(): Promise<CatalogPictureNeed[]> {
  return (await initDatabase().executeAsync(NEEDS)).rows._array as unknown as CatalogPictureNeed[];
}

export async function countEntitiesNeedingPictures(): Promise<number> {
  const { rows } = await initDatabase().executeAsync(`SELECT count(*) AS count FROM (${NEEDS})`);
  return Number(rows.item(0)?.count);
}

/** Removes pictures whose owner is gone or has no picture or another one; answers how many. */
export async function deleteObsoletePictures(): Promise<number> {
  const { rows } = await initDatabase().executeAsync(DELETE_OBSOLETE);
  for (const { id } of rows._array) forgetPicture(Number(id));
  return rows.length;
}
