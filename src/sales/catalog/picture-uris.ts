import { bytesToBase64 } from "../../base/bytes";
import { trimmedText } from "../../base/values";
import type { SqlValue } from "../../platform/sqlite";
import { initDatabase } from "../../storage/database";
import { onCatalogStored } from "./catalog-changes";

/** Pictures are the bulk of the database: each crosses the channel once, when it is first shown. */

export interface PictureRef {
  /** Its row, which stays with the owner when the picture is replaced. */
  id: number;
  imghash: string;
}

export interface PictureWish {
  productId: string;
  /** For goods that are no longer in the catalog; may be empty. */
  imghash: string;
}

/** A screenful of tiles in their usual size, and the rows beyond its edge. */
const GROUP_SIZE = 48;

const shown = new Map<number, { imghash: string; uri: string | null }>();
const located = new Map<string, { wish: PictureWish; ref: PictureRef | null }>();

onCatalogStored((change) => {
  if (change === "all" || [...change.values()].includes(null)) located.clear();
  // A receipt asks for each of its lines anew: while the shop syncs, the places of all others must stay known.
  else forgetLocations((wish) => change.has(wish.productId));
  // Row numbers start again in new tables.
  if (change === "all") shown.clear();
});

function forgetLocations(isOutdated: (wish: PictureWish, ref: PictureRef | null) => boolean): void {
  for (const [key, { wish, ref }] of located) if (isOutdated(wish, ref)) located.delete(key);
}

/** For a picture that was just stored: whoever had none, or a borrowed one, may show it. */
export function forgetPicture(id: number, owner?: string): void {
  shown.delete(id);
  forgetLocations(({ productId }, ref) => ref === null || ref.id === id || productId === owner);
}

export function pictureDataToUri(data: unknown, mime?: string | null): string | null {
  if (typeof data === "string" && data.startsWith("data:")) return data;
  const base64 = data instanceof Uint8Array ? bytesToBase64(data) : data;
  if (typeof base64 !== "string" || base64 === "") return null;
  return `data:${mime?.split(";")[0]?.trim() || "image/jpeg"};base64,${base64}`;
}

/** The product's own picture, else the same picture stored for another owner, else its parent's. */
export function getProductImageUri(productId: string | number | null, imghash?: string | null): string | null {
  return readProductUris([{ productId: trimmedText(productId), imghash: trimmedText(imghash) }])[0]!;
}

export function readProductUris(wishes: readonly PictureWish[]): (string | null)[] {
  return readPictureUris(locatePictures(wishes));
}

export function readPictureUris(refs: readonly (PictureRef | null)[]): (string | null)[] {
  const missing = refs.filter((ref) => ref !== null && shown.get(ref.id)?.imghash !== ref.imghash);
  if (missing.length > 0) {
    const { rows } = initDatabase().execute(
      "SELECT id, imghash, data, mime FROM pictures WHERE id IN (SELECT value FROM json_each(?))",
      [JSON.stringify(missing.map((ref) => ref!.id))],
    );
    for (const { id, imghash, data, mime } of rows._array) {
      shown.set(Number(id), { imghash: String(imghash), uri: pictureDataToUri(data, mime as string | null) });
    }
  }
  return refs.map((ref) => (ref && shown.get(ref.id)?.uri) ?? null);
}

/**
 * The pictures of a list, for entries that ask for theirs when they are drawn. The first one asked for brings its
 * neighbours along: on a screen full of tiles that saves one round trip a tile.
 */
export function pictureOnDemand<Source>(
  sources: readonly Source[],
  read: (group: readonly Source[]) => (string | null)[],
): (index: number) => string | null {
  const groups = new Map<number, (string | null)[]>();
  return (index) => {
    const start = index - (index % GROUP_SIZE);
    let uris = groups.get(start);
    if (!uris) {
      try {
        uris = read(sources.slice(start, start + GROUP_SIZE));
      } catch (error) {
        // Asked for while a screen is drawn: a tile without its picture is better than no screen.
        console.warn("[Catalog] pictures not read:", error);
        return null;
      }
      groups.set(start, uris);
    }
    return uris[index - start] ?? null;
  };
}

const wishKey = ({ productId, imghash }: PictureWish) => JSON.stringify([productId, imghash]);

/** Where they lie, without reading them. Kept until the catalog changes. */
export function locatePictures(wishes: readonly PictureWish[]): (PictureRef | null)[] {
  const unknown = wishes.filter((wish) => !located.has(wishKey(wish)));
  if (unknown.length > 0) {
    const { rows } = initDatabase().execute(LOCATE_PICTURES, [JSON.stringify(unknown)]);
    for (const wish of unknown) located.set(wishKey(wish), { wish, ref: null });
    for (const { position, id, imghash } of rows._array) {
      const wish = unknown[Number(position)]!;
      located.set(wishKey(wish), { wish, ref: toPictureRef(id, imghash) });
    }
  }
  return wishes.map((wish) => located.get(wishKey(wish))?.ref ?? null);
}

export function toPictureRef(id: SqlValue | undefined, imghash: SqlValue | undefined): PictureRef | null {
  return id == null ? null : { id: Number(id), imghash: String(imghash) };
}

/** Each wish goes down the list only until a picture is found: one picture may belong to thousands of products. */
const LOCATE_PICTURES = `
  WITH wish AS (
    SELECT key AS position, value ->> 'productId' AS product_id, value ->> 'imghash' AS imghash FROM json_each(?)
  ), owner AS (
    SELECT wish.*, product.imghash AS own_imghash, parent.id AS parent_id, parent.imghash AS parent_imghash
    FROM wish LEFT JOIN products product ON product.id = wish.product_id
    LEFT JOIN products parent ON parent.id = product.parent AND parent.id NOT IN ('', '0', product.id)
  )
  SELECT owner.position, picture.id, picture.imghash
  FROM owner JOIN pictures picture ON picture.id = coalesce(${[
    "product_id = owner.product_id",
    "imghash = owner.imghash",
    "imghash = owner.own_imghash",
    "product_id = owner.parent_id",
    "imghash = owner.parent_imghash",
  ]
    .map((match) => `(SELECT id FROM pictures WHERE ${match} AND octet_length(data) > 0 LIMIT 1)`)
    .join(", ")})`;
