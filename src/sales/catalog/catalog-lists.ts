/*
 * Brings option and article lists into one shape, whether they arrive as JSON text or as arrays.
 * `listEntries` sorts out what is usable, `articleOf` fills the common fields, and the result is
 * ordered by `sort`.
 */
import { parseJson, trimmedText } from "../../base/values";
import { toFiniteNumber } from "../money";
import { articleIdOf, countOf, isOptionMandated, type SoldOption } from "../product-expansion";
import type { ArticleListEntry, ProductOption } from "../types";

/** Options as the `products` table keeps them. */
export type StoredProductOption = Omit<ProductOption, "taxRate"> & { tax_rate: number };

type ListEntry = SoldOption & { sort?: unknown };

/** A product's parts: from the shop's server, or from the table. */
export function normalizeArticleList(list: unknown): ArticleListEntry[] {
  // `map` has made a new array by then, so sorting leaves the caller's list as it was.
  return listEntries(list).map(articleOf).sort(bySort);
}

/**
 * Accepts `tax_rate` and `taxRate`, so the output of either function here can be read in again.
 */
export function parseOptionsList(list: unknown): ProductOption[] {
  return listEntries(list)
    .map((entry) => ({
      ...articleOf(entry),
      mandated: isOptionMandated(entry),
      price: toFiniteNumber(entry.price),
      taxRate: toFiniteNumber(entry.tax_rate ?? entry.taxRate),
    }))
    .sort(bySort);
}

export function normalizeOptionsList(list: unknown): StoredProductOption[] {
  return parseOptionsList(list).map(({ taxRate, ...option }) => ({ ...option, tax_rate: taxRate }));
}

function articleOf(entry: ListEntry): ArticleListEntry {
  return {
    id: entry.id ?? null,
    articleId: articleIdOf(entry),
    sku: trimmedText(entry.sku),
    name: trimmedText(entry.name),
    count: countOf(entry),
    sort: toFiniteNumber(entry.sort),
  };
}

function bySort(a: { sort: number }, b: { sort: number }): number {
  return a.sort - b.sort;
}

/**
 * Anything that is not a list gives an empty one, and entries that are null or no objects are
 * dropped.
 */
export function listEntries(list: unknown): ListEntry[] {
  // Nearly every product has none, and the search maps thousands at a time.
  if (list === "[]" || list === "") return [];
  const entries = typeof list === "string" ? parseJson(list) : list;
  return Array.isArray(entries) ? entries.filter((entry) => typeof entry === "object" && entry !== null) : [];
}
