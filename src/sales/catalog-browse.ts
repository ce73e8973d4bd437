import type { CatalogProductItem } from "./types";

/** Finds nothing until the catalog is stored on the till. */
export function getCatalogProductById(_id: string): CatalogProductItem | null {
  return null;
}
