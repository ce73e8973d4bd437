import { trimmedText } from "../base/values";
import { toNumber } from "./money";
import type { ArticleListEntry, ProductOption } from "./types";

/** What selling reads of a product. Catalog items fit; so do records that still carry the shop server's names. */
export interface SoldProduct {
  id?: string | number | null;
  _id?: string | number | null;
  type?: string;
  sku?: string | null;
  name?: string | null;
  price?: number | null;
  taxRate?: number | null;
  tax_rate?: number | null;
  imghash?: string | null;
  articlelist?: readonly (Partial<ArticleListEntry> & { article_id?: string })[];
  optionslist?: readonly SoldOption[];
}

export type SoldOption = Partial<ProductOption> & { article_id?: string; tax_rate?: number };

export type ResolveProduct = (id: string) => SoldProduct | null | undefined;

export interface ProductExpansion {
  /** Set products bring their parts; each product comes before its parts. */
  productItems: { product: SoldProduct; qty: number }[];
  /** Options carry their count for one unit of the expanded product. */
  mandatedOptions: SoldOption[];
  optionalOptions: SoldOption[];
}

export function productIdOf(product: SoldProduct): string {
  return trimmedText(product.id ?? product._id);
}

export function articleIdOf(entry: { articleId?: string; article_id?: string }): string {
  return trimmedText(entry.articleId ?? entry.article_id);
}

/** A missing, zero or negative count means one. */
export function countOf(entry: { count?: number }): number {
  const count = toNumber(entry.count);
  return count > 0 ? count : 1;
}

export function isOptionMandated(option: SoldOption): boolean {
  return [true, 1, "1", "true"].includes(option.mandated as boolean | number | string);
}

export function splitProductOptions(product: SoldProduct): { mandated: SoldOption[]; optional: SoldOption[] } {
  const options = recordsOf(product.optionslist);
  return {
    mandated: options.filter(isOptionMandated),
    optional: options.filter((option) => !isOptionMandated(option)),
  };
}

export function safeResolveProduct(resolve: ResolveProduct | undefined, id: string): SoldProduct | null {
  if (!id || !resolve) return null;
  try {
    return resolve(id) ?? null;
  } catch (error) {
    // Its goods are sold without what belongs to them, a deposit perhaps.
    console.error(`[Sales] Product ${id} not read:`, error);
    return null;
  }
}

export function expandProductForReceipt(product: SoldProduct, resolve: ResolveProduct): ProductExpansion {
  const expansion: ProductExpansion = { productItems: [], mandatedOptions: [], optionalOptions: [] };
  walk(product, 1, new Set());
  return expansion;

  /** `ancestors` guards one path only: the same part may well stand in two branches. */
  function walk(current: SoldProduct, qty: number, ancestors: ReadonlySet<string>): void {
    if (typeof current !== "object" || current === null) return;
    const path = new Set([...ancestors, productIdOf(current)].filter(Boolean));
    const parts = recordsOf(current.articlelist);
    // A set without a price of its own is only the box around its parts.
    if (parts.length === 0 || toNumber(current.price) !== 0) expansion.productItems.push({ product: current, qty });
    for (const part of parts) {
      const partId = articleIdOf(part);
      if (partId && path.has(partId)) continue;
      const partQty = qty * countOf(part);
      const resolved = safeResolveProduct(resolve, partId);
      if (resolved) walk(resolved, partQty, path);
      else expansion.productItems.push({ product: missingPart(partId, part), qty: partQty });
    }
    const { mandated, optional } = splitProductOptions(current);
    const perUnit = (option: SoldOption) => ({ ...option, count: qty * countOf(option) });
    expansion.mandatedOptions.push(...mandated.map(perUnit));
    expansion.optionalOptions.push(...optional.map(perUnit));
  }
}

function missingPart(id: string, part: Partial<ArticleListEntry>): SoldProduct {
  return {
    id: id || null,
    type: "product",
    sku: trimmedText(part.sku),
    name: trimmedText(part.name),
    price: 0,
    taxRate: 0,
    imghash: "",
  };
}

function recordsOf<Entry>(list: readonly Entry[] | undefined): Entry[] {
  return Array.isArray(list) ? list.filter((entry) => typeof entry === "object" && entry !== null) : [];
}
