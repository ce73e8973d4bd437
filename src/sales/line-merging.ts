import { trimmedText } from "../platform/values";
import { normalizeTaxRatePct, roundQty, toNumber } from "./money";
import {
  articleIdOf,
  countOf,
  expandProductForReceipt,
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

/** By product id; articles without one by SKU, else by name. Goods that come back never mix with goods that are sold. */
function isSameArticle(line: ReceiptLine, { productId, sku, name }: Article): boolean {
  if (isReturnLine(line)) return false;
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
  const article = {
    productId: productIdOf(product),
    sku: trimmedText(product.sku),
    name: trimmedText(product.name),
  };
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
  const article = { productId: articleIdOf(option), sku: trimmedText(option.sku), name: trimmedText(option.name) };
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

/** Parts and mandated options follow the quantity of their product; options that the cashier picked stay. */
export function applyDependentDelta(
  lines: readonly ReceiptLine[],
  changed: ReceiptLine,
  delta: number,
  { now, resolveProduct }: { now: number; resolveProduct: ResolveProduct },
): ReceiptLine[] {
  const parentProductId = trimmedText(changed.productId);
  // Goods that come back are lines of their own already; passing the change on would sell their parts.
  if (!parentProductId || !Number.isFinite(delta) || delta === 0 || isReturnLine(changed)) return [...lines];
  const product = safeResolveProduct(resolveProduct, parentProductId);
  if (!product) return [...lines];
  const { productItems, mandatedOptions } = expandProductForReceipt(product, resolveProduct);
  const own = productItems.findIndex((item) => productIdOf(item.product) === parentProductId);
  const parts = productItems.filter((_, index) => index !== own);
  const withParts = parts.reduce<ReceiptLine[]>(
    (merged, { product: part, qty }, seq) => adjustProductLineByDelta(merged, part, qty * delta, { now, seq }),
    [...lines],
  );
  return adjustOptionLines(withParts, mandatedOptions, delta, { now, parentProductId });
}
