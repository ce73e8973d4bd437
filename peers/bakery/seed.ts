/*
 * Fills a till's data folder with the demo catalog and records a hash of what was written in a
 * stamp file. A later run with the same catalog finds the same hash and stops before it opens the
 * database. Otherwise the folder is opened, the stores are loaded, and the catalog tables are
 * cleared and refilled.
 */
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { openTillFolder } from "../till-folder";
import { createBakeryCatalog, createLargeCatalog, type ShopCatalog } from "./catalog";
import { readPicture } from "./picture-files";

/** Writes the shop's goods into a till's data folder, unless they are there already. No till may be running on it. */
export async function seedBakery(folder: string, productCount = 0): Promise<void> {
  // Zero or a negative count gives the normal bakery goods.
  const catalog = productCount > 0 ? createLargeCatalog(productCount) : createBakeryCatalog();
  const stampFile = join(folder, "demo-catalog.stamp");
  // The hash covers categories and products in their order, so a changed price or a swapped pair
  // leads to a new seeding.
  const stamp = createHash("sha256")
    .update(JSON.stringify([catalog.categories, catalog.products]))
    .digest("hex");
  if (existsSync(stampFile) && readFileSync(stampFile, "utf8") === stamp) return;
  await storeCatalog(folder, catalog);
  // Written last: if storing throws, the stamp stays as it was and the next run tries again.
  writeFileSync(stampFile, stamp);
  console.log(`Sortiment der Demo: ${catalog.products.length} Artikel in ${catalog.categories.length} Kategorien`);
}

async function storeCatalog(folder: string, catalog: ShopCatalog): Promise<void> {
  openTillFolder(folder);
  // Stores read the database while they load.
  const { clearCatalogTables, upsertCategories, upsertProducts } = await import(
    "../../src/sales/catalog/catalog-store"
  );
  const { upsertPicture } = await import("../../src/sales/catalog/pictures");
  const { closeDatabase, runInTransaction } = await import("../../src/storage/database");
  // Pictures are read before any table is touched. A missing file throws here, while the old
  // catalog is still in place.
  const pictures = new Map([...catalog.drawings.keys()].map((hash) => [hash, readPicture(hash)!.toString("base64")]));
  const storePicture = (imghash: string, owner: { productId: number } | { categoryId: number }) =>
    upsertPicture({ imghash, ...owner, dataBase64: pictures.get(imghash) ?? "", mime: "image/webp" });
  // The callback is synchronous, with everything it needs loaded beforehand. A picture is stored
  // once per owner, even when several share a hash.
  runInTransaction(() => {
    clearCatalogTables();
    upsertCategories(catalog.categories);
    upsertProducts(catalog.products);
    for (const { _id, imghash } of catalog.categories) storePicture(imghash, { categoryId: _id });
    for (const { _id, imghash } of catalog.products) storePicture(imghash, { productId: _id });
  });
  closeDatabase();
}
