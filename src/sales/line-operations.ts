import { trimmedText } from "../base/values";
import { t } from "../i18n/index";
import { cashMovementOf, keepCashMovement } from "./cash-movement-lines";
import { getCatalogProductById } from "./catalog/catalog-browse";
import {
  adjustOptionLines,
  adjustProductLineByDelta,
  findCompanions,
  moveReturnedCompanions,
  moveSoldCompanions,
} from "./line-merging";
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
import { isReturnLine, readReturnable } from "./return-limits";
import { settleLastReturn, withoutSettlement } from "./return-settlement";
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
  if (!receipt.returnOf) return updateOpenReceiptContent(receiptWriteArgs(receipt));
  const content = receiptWriteArgs({ ...receipt, lines: settleLastReturn(receipt) });
  // The customer has kept everything and buys something else: as a return, that could never be brought back.
  const isSale = content.lines.length > 0 && !content.lines.some(isReturnLine);
  return updateOpenReceiptContent({ ...content, ...(isSale && { returnOf: null }) });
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
  options?: LineChangeOptions,
): Receipt {
  return changeLine(receipt, lineId, (line) => [patchLine(line, patch)], options);
}

export function deleteReceiptLine(receipt: Receipt, lineId: string, options?: LineChangeOptions): Receipt {
  return changeLine(receipt, lineId, () => [], options);
}

/** Goods come back at the rate at which they were sold; cash put in or taken out bears no tax. */
export function hasFixedTaxRate(line: ReceiptLine): boolean {
  return isReturnLine(line) || cashMovementOf({ lines: [line] }) !== null;
}

function patchLine(line: ReceiptLine, patch: Partial<ReceiptLine>): ReceiptLine {
  const patched = keepCashMovement({ ...line, ...patch });
  return hasFixedTaxRate(line) ? { ...patched, taxRate: line.taxRate } : patched;
}

/** The receipt as it was when the editor of a line opened. */
export interface LineEditOpening {
  lines: readonly ReceiptLine[];
  /** For the ids of lines that come with the change, so that each step gives them the same. */
  now: number;
}

export function openLineEdit(lines: readonly ReceiptLine[]): LineEditOpening {
  return { lines: withoutSettlement(lines), now: nextLineTime() };
}

export interface LineChangeOptions extends LookupOptions {
  /** Parts follow from here and not step by step: a quantity that goes there and back changes nothing. */
  opening?: LineEditOpening;
}

function changeLine(
  settled: Receipt,
  lineId: string,
  change: (line: ReceiptLine) => ReceiptLine[],
  { resolveProduct = getCatalogProductById, opening }: LineChangeOptions = {},
): Receipt {
  const receipt = { ...settled, lines: withoutSettlement(settled.lines) };
  const changeIn = (lines: readonly ReceiptLine[]) => lines.flatMap((it) => (it.id === lineId ? change(it) : [it]));
  const line = receipt.lines.find(({ id }) => id === lineId);
  const qty = line ? toNumber(change(line)[0]?.qty) : 0;
  const companions = line && qty !== toNumber(line.qty) ? findCompanions(line, resolveProduct) : null;
  if (!line || !companions) return persistOpenReceipt({ ...receipt, lines: changeIn(receipt.lines) });

  const leftOf = isReturnLine(line) ? readReturnable(receipt) : null;
  const follow = (lines: ReceiptLine[], fromQty: unknown, toQty: unknown) => {
    const delta = toNumber(toQty) - toNumber(fromQty);
    return leftOf
      ? moveReturnedCompanions(lines, companions, delta, (it) => leftOf(it.returnedFromLineId).left)
      : moveSoldCompanions(lines, companions, delta, opening?.now ?? nextLineTime());
  };
  const opened = opening?.lines.find(({ id }) => id === lineId);
  const openedLines = opening?.lines.map((it) => (it.id === lineId ? line : it)) ?? [];
  // Whatever else has changed the receipt meanwhile must not be undone.
  const isOnlyEdited =
    opened && JSON.stringify(follow(openedLines, opened.qty, line.qty)) === JSON.stringify(receipt.lines);
  const lines = isOnlyEdited
    ? follow(changeIn(openedLines), opened.qty, qty)
    : follow(changeIn(receipt.lines), line.qty, qty);
  return persistOpenReceipt({ ...receipt, lines });
}

/** The day closing books such a receipt as cash put in or taken out: goods on it would escape turnover and tax. */
function refuseSaleInCashMovement(receipt: Receipt): void {
  if (cashMovementOf(receipt)) {
    throw new ReceiptNotMutableError(t("receipt.cashMovementBlockedOpen", "Close the open receipt first."));
  }
}
