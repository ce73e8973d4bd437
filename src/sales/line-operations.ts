import { t } from "../i18n/index";
import { trimmedText } from "../platform/values";
import { cashMovementOf, keepCashMovementSign } from "./cash-movement-lines";
import { getCatalogProductById } from "./catalog/catalog-browse";
import { adjustOptionLines, adjustProductLineByDelta, applyDependentDelta } from "./line-merging";
import { nextLineTime } from "./line-time";
import { receiptTotal, toNumber } from "./money";
import {
  expandProductForReceipt,
  productIdOf,
  type ResolveProduct,
  type SoldOption,
  type SoldProduct,
} from "./product-expansion";
import { createOpenReceipt, resolveReceiptCurrency, updateOpenReceiptContent } from "./receipt-lifecycle";
import { loadOpenReceipt } from "./receipt-queries";
import { ReceiptNotMutableError } from "./receipt-rows";
import { startTseInBackground } from "./services";
import type { Receipt, ReceiptLine, ReceiptWriteArgs } from "./types";

export { resolveReceiptCurrency } from "./receipt-lifecycle";

export interface LookupOptions {
  resolveProduct?: ResolveProduct;
}

export interface CustomLineValues {
  name: string;
  price: number | null;
  qty: number;
  rebatePct: number;
  taxRate: number;
  sku?: string;
}

export function receiptWriteArgs(receipt: Receipt): ReceiptWriteArgs {
  return {
    id: receipt.id,
    currency: receipt.currency || resolveReceiptCurrency(),
    total: receiptTotal(receipt),
    lines: receipt.lines ?? [],
  };
}

export function persistOpenReceipt(receipt: Receipt): Receipt {
  return updateOpenReceiptContent(receiptWriteArgs(receipt));
}

/** The receipt to sell into: the one on the screen, else the stored open one, else a new one. */
export function ensureActiveReceipt(state: { activeReceipt?: Receipt | null }): Receipt {
  const present = state.activeReceipt ?? loadOpenReceipt();
  if (present) return present;
  const created = createOpenReceipt();
  startTseInBackground(created, "transaction");
  return created;
}

/** What the cashier may add to a product; empty when it can be sold at once. */
export function collectOptionalProductOptions(
  product: SoldProduct | null | undefined,
  { resolveProduct = getCatalogProductById }: LookupOptions = {},
): SoldOption[] {
  return product?.type === "product" ? expandProductForReceipt(product, resolveProduct).optionalOptions : [];
}

export function addProductToReceipt(
  receipt: Receipt,
  product: SoldProduct,
  selectedOptions: readonly SoldOption[] = [],
  { resolveProduct = getCatalogProductById }: LookupOptions = {},
): Receipt | null {
  if (product?.type !== "product") return null;
  refuseSaleInCashMovement(receipt);
  const now = nextLineTime();
  const { productItems, mandatedOptions } = expandProductForReceipt(product, resolveProduct);
  const withProducts = productItems.reduce<ReceiptLine[]>(
    (lines, item, seq) => adjustProductLineByDelta(lines, item.product, item.qty, { now, seq }),
    [...receipt.lines],
  );
  const lines = adjustOptionLines(withProducts, [...mandatedOptions, ...selectedOptions], 1, {
    now,
    parentProductId: productIdOf(product),
  });
  return persistOpenReceipt({ ...receipt, lines });
}

export function addCustomLineToReceipt(receipt: Receipt, values: CustomLineValues): Receipt {
  refuseSaleInCashMovement(receipt);
  const line: ReceiptLine = {
    id: `line-custom-${nextLineTime()}`,
    productId: null,
    sku: trimmedText(values.sku),
    name: values.name,
    qty: values.qty,
    price: values.price,
    rebatePct: values.rebatePct,
    taxRate: values.taxRate,
    imageUri: null,
  };
  return persistOpenReceipt({ ...receipt, lines: [...receipt.lines, line] });
}

export function updateReceiptLine(
  receipt: Receipt,
  lineId: string,
  patch: Partial<ReceiptLine>,
  { resolveProduct = getCatalogProductById }: LookupOptions = {},
): Receipt {
  const old = receipt.lines.find((line) => line.id === lineId);
  const delta = old && "qty" in patch ? toNumber(patch.qty) - toNumber(old.qty) : 0;
  const lines = receipt.lines.map((line) => (line.id === lineId ? keepCashMovementSign({ ...line, ...patch }) : line));
  return persistOpenReceipt({
    ...receipt,
    lines: old ? applyDependentDelta(lines, old, delta, { now: nextLineTime(), resolveProduct }) : lines,
  });
}

export function deleteReceiptLine(
  receipt: Receipt,
  lineId: string,
  { resolveProduct = getCatalogProductById }: LookupOptions = {},
): Receipt {
  const old = receipt.lines.find((line) => line.id === lineId);
  const lines = receipt.lines.filter((line) => line.id !== lineId);
  return persistOpenReceipt({
    ...receipt,
    lines: old ? applyDependentDelta(lines, old, -toNumber(old.qty), { now: nextLineTime(), resolveProduct }) : lines,
  });
}

/** The day closing books such a receipt as cash put in or taken out: goods on it would escape turnover and tax. */
function refuseSaleInCashMovement(receipt: Receipt): void {
  if (cashMovementOf(receipt)) {
    throw new ReceiptNotMutableError(t("receipt.cashMovementBlockedOpen", "Close the open receipt first."));
  }
}
