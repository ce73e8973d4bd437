import type { QueryResult, SqlCommand } from "../../platform/sqlite";
import { initDatabase } from "../../storage/database";
import type { CatalogPictureNeed } from "../types";
import { announceCatalogStored } from "./catalog-changes";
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

function toUpsert({ imghash, productId, categoryId, dataBase64, mime }: PictureUpsert): SqlCommand | null {
  const [column, owner] = productId ? ["product_id", productId] : ["category_id", categoryId];
  if (!owner || !imghash || !dataBase64) return null;
  return {
    sql: `INSERT INTO pictures (imghash, ${column}, data, mime) VALUES (?, ?, ?, ?)
     ON CONFLICT(${column}) DO UPDATE SET imghash = excluded.imghash, data = excluded.data, mime = excluded.mime
     RETURNING id`,
    params: [imghash, String(owner), dataBase64, mime ?? "image/jpeg"],
  };
}

function announcePicture({ rows }: QueryResult): void {
  forgetPicture(Number(rows.item(0)?.id));
  announceCatalogStored([]);
}

/** Fails when the owner isn't stored. */
export function upsertPicture(picture: PictureUpsert): void {
  const command = toUpsert(picture);
  if (command) announcePicture(initDatabase().execute(command.sql, command.params));
}

/** The same while the screen stays free. */
export async function storePicture(picture: PictureUpsert): Promise<void> {
  const command = toUpsert(picture);
  if (command) announcePicture(await initDatabase().executeAsync(command.sql, command.params));
}

const selectNeeds = (kind: CatalogPictureNeed["kind"], table: string) =>
  `SELECT owner.id, owner.imghash, '${kind}' AS kind
   FROM ${table} owner LEFT JOIN pictures picture ON picture.${kind}_id = owner.id
   WHERE owner.imghash <> '' AND picture.imghash IS NOT owner.imghash`;
const NEEDS = `${selectNeeds("category", "categories")} UNION ALL ${selectNeeds("product", "products")}`;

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
  const { rowsAffected } = await initDatabase().executeAsync(
    `DELETE FROM pictures WHERE imghash = '' OR NOT EXISTS (
       SELECT 1 FROM products WHERE id = pictures.product_id AND imghash = pictures.imghash
       UNION ALL
       SELECT 1 FROM categories WHERE id = pictures.category_id AND imghash = pictures.imghash)`,
  );
  if (rowsAffected > 0) announceCatalogStored([]);
  return rowsAffected;
}
