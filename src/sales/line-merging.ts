import { trimmedText } from "../base/values";
import { normalizeTaxRatePct, roundQty, toNumber } from "./money";
import {
  articleIdOf,
  countOf,
  expandProductForReceipt,
  type ProductExpansion,
  productIdOf,
  type ResolveProduct,
  type SoldOption,
  type SoldProduct,
  safeResolveProduct,
} from "./product-expansion";
import { isReturnLine } from "./return-limits";
import type { ReceiptLine } from "./types";

interface Article {
  productId: string;
  sku: string;
  name: string;
}

function articleOf(productId: string, { sku, name }: SoldProduct | SoldOption): Article {
  return { productId, sku: trimmedText(sku), name: trimmedText(name) };
}

/** Goods that come back never mix with goods that are sold. */
function isSameArticle(line: ReceiptLine, article: Article): boolean {
  return !isReturnLine(line) && hasArticle(line, article);
}

/** By product id; articles without one by SKU, else by name. */
function hasArticle(line: ReceiptLine, { productId, sku, name }: Article): boolean {
  if (productId) return String(line.productId ?? "") === productId;
  if (trimmedText(line.productId)) return false;
  return sku ? trimmedText(line.sku) === sku : trimmedText(line.name) === name;
}

function mergeDelta(
  lines: readonly ReceiptLine[],
  delta: number,
  isMatch: (line: ReceiptLine) => boolean,
  created: ReceiptLine,
): ReceiptLine[] {
  if (!Number.isFinite(delta) || delta === 0) return [...lines];
  const index = lines.findIndex(isMatch);
  const line = lines[index];
  if (!line) return delta > 0 ? [...lines, created] : [...lines];
  const qty = roundQty(toNumber(line.qty) + delta);
  if (qty === 0) return lines.toSpliced(index, 1);
  return lines.with(index, { ...line, qty, sku: trimmedText(line.sku) ? line.sku : created.sku });
}

/** Merges whatever price, tax rate and rebate the existing line has. */
export function adjustProductLineByDelta(
  lines: readonly ReceiptLine[],
  product: SoldProduct,
  delta: number,
  { now, seq }: { now: number; seq: number },
): ReceiptLine[] {
  const article = articleOf(productIdOf(product), product);
  return mergeDelta(lines, delta, (line) => isSameArticle(line, article), {
    id: `line-${now}-${article.productId || article.sku || "item"}-${seq}`,
    productId: article.productId || null,
    sku: article.sku,
    name: article.name,
    qty: delta,
    price: product.price ?? 0,
    taxRate: product.taxRate ?? product.tax_rate ?? 0,
    rebatePct: 0,
    imghash: product.imghash ?? "",
    imageUri: null,
  });
}

/** An option at another price or tax rate becomes a line of its own. */
export function adjustOptionLineByDelta(
  lines: readonly ReceiptLine[],
  option: SoldOption,
  delta: number,
  { now, parentProductId, index }: { now: number; parentProductId: string; index: number },
): ReceiptLine[] {
  const article = articleOf(articleIdOf(option), option);
  const price = toNumber(option.price);
  const taxRate = toNumber(option.taxRate ?? option.tax_rate);
  const isMatch = (line: ReceiptLine) =>
    toNumber(line.price) === price &&
    normalizeTaxRatePct(line.taxRate) === normalizeTaxRatePct(taxRate) &&
    isSameArticle(line, article);
  return mergeDelta(lines, delta, isMatch, {
    id: `line-${now}-${parentProductId}-opt-${index}`,
    productId: article.productId || null,
    sku: article.sku,
    name: article.name,
    qty: delta,
    price,
    taxRate,
    rebatePct: 0,
    imghash: "",
    imageUri: null,
  });
}

export function adjustOptionLines(
  lines: readonly ReceiptLine[],
  options: readonly SoldOption[],
  factor: number,
  { now, parentProductId }: { now: number; parentProductId: string },
): ReceiptLine[] {
  return options.reduce<ReceiptLine[]>(
    (merged, option, index) =>
      typeof option === "object" && option !== null
        ? adjustOptionLineByDelta(merged, option, countOf(option) * factor, { now, parentProductId, index })
        : merged,
    [...lines],
  );
}

/** What goes along with a line: the parts of its product and the options that can't be refused. */
export interface Companions {
  parentProductId: string;
  parts: ProductExpansion["productItems"];
  options: SoldOption[];
}

export function findCompanions(line: ReceiptLine, resolveProduct: ResolveProduct): Companions | null {
  const parentProductId = trimmedText(line.productId);
  const product = safeResolveProduct(resolveProduct, parentProductId);
  if (!product) return null;
  const { productItems, mandatedOptions } = expandProductForReceipt(product, resolveProduct);
  const own = productItems.findIndex((item) => productIdOf(item.product) === parentProductId);
  return { parentProductId, parts: productItems.filter((_, index) => index !== own), options: mandatedOptions };
}

/** Parts and mandated options follow the quantity of goods that are sold; options that the cashier picked stay. */
export function moveSoldCompanions(
  lines: readonly ReceiptLine[],
  { parentProductId, parts, options }: Companions,
  delta: number,
  now: number,
): ReceiptLine[] {
  const withParts = parts.reduce<ReceiptLine[]>(
    (merged, { product, qty }, seq) => adjustProductLineByDelta(merged, product, qty * delta, { now, seq }),
    [...lines],
  );
  return adjustOptionLines(withParts, options, delta, { now, parentProductId });
}

/**
 * What came with goods goes back with them: between all that is left to return of it and nothing.
 * What the cashier has taken off the return stays off.
 */
export function moveReturnedCompanions(
  lines: readonly ReceiptLine[],
  { parts, options }: Companions,
  delta: number,
  leftOf: (line: ReceiptLine) => number,
): ReceiptLine[] {
  const articles = [
    ...parts.map(({ product, qty }) => ({ ...articleOf(productIdOf(product), product), price: null, qty })),
    ...options.map((option) => ({
      ...articleOf(articleIdOf(option), option),
      price: toNumber(option.price),
      qty: countOf(option),
    })),
  ];
  return articles.reduce<ReceiptLine[]>(
    (moved, article) => {
      const matches = moved.filter((line) => isReturnLine(line) && hasArticle(line, article));
      // The catalog's price may have changed since the sale.
      const line = matches.find(({ price }) => toNumber(price) === article.price) ?? matches[0];
      if (!line) return moved;
      const wanted = roundQty(toNumber(line.qty) + article.qty * delta);
      const qty = Math.min(0, Math.max(-leftOf(line), wanted));
      const index = moved.indexOf(line);
      return qty === 0 ? moved.toSpliced(index, 1) : moved.with(index, { ...line, qty });
    },
    [...lines],
  );
}
