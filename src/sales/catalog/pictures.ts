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

/** Fails when the owner isn't stored. */
export function upsertPicture({ imghash, productId, categoryId, dataBase64, mime }: PictureUpsert): void {
  const [column, owner] = productId ? ["product_id", productId] : ["category_id", categoryId];
  if (!owner || !imghash || !dataBase64) return;
  const { rows } = initDatabase().execute(
    `INSERT INTO pictures (imghash, ${column}, data, mime) VALUES (?, ?, ?, ?)
     ON CONFLICT(${column}) DO UPDATE SET imghash = excluded.imghash, data = excluded.data, mime = excluded.mime
     RETURNING id`,
    [imghash, String(owner), dataBase64, mime ?? "image/jpeg"],
  );
  forgetPicture(Number(rows.item(0)?.id));
  announceCatalogStored(productId ? [String(productId)] : []);
}

/** Empty when nothing is stored for the owner. */
export function getStoredPictureHash({
  productId,
  categoryId,
}: {
  productId?: string | number | null;
  categoryId?: string | number | null;
}): string {
  const [column, owner] = productId ? ["product_id", productId] : ["category_id", categoryId];
  const { rows } = initDatabase().execute(`SELECT imghash FROM pictures WHERE ${column} = ?`, [String(owner ?? "")]);
  return String(rows.item(0)?.imghash ?? "");
}

/** Owners whose picture is missing or no longer the right one: categories first. */
export function listEntitiesNeedingPictures(): CatalogPictureNeed[] {
  const selectNeeds = (kind: CatalogPictureNeed["kind"], table: string) =>
    `SELECT owner.id, owner.imghash, '${kind}' AS kind
     FROM ${table} owner LEFT JOIN pictures picture ON picture.${kind}_id = owner.id
     WHERE owner.imghash <> '' AND picture.imghash IS NOT owner.imghash`;
  const sql = `${selectNeeds("category", "categories")} UNION ALL ${selectNeeds("product", "products")}`;
  return initDatabase().execute(sql).rows._array as unknown as CatalogPictureNeed[];
}

/** Removes pictures whose owner is gone or has no picture or another one; answers how many. */
export function deleteObsoletePictures(): number {
  const { rowsAffected } = initDatabase().execute(
    `DELETE FROM pictures WHERE imghash = '' OR NOT EXISTS (
       SELECT 1 FROM products WHERE id = pictures.product_id AND imghash = pictures.imghash
       UNION ALL
       SELECT 1 FROM categories WHERE id = pictures.category_id AND imghash = pictures.imghash)`,
  );
  if (rowsAffected > 0) announceCatalogStored([]);
  return rowsAffected;
}
