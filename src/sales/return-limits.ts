import { trimmedText } from "../base/values";
import { t } from "../i18n/index";
import { receiptLineUnitPrice, roundQty, toNumber } from "./money";
import { getReceipt, listReturnsOfReceipt } from "./receipt-queries";
import { hasStatus } from "./receipt-state";
import type { Receipt, ReceiptLine } from "./types";

const PRICE_DUST = 1e-9;

export class ReturnExceedsSoldError extends Error {
  override name = "ReturnExceedsSoldError";
  readonly code = "RETURN_EXCEEDS_SOLD";
}

export function isReturnLine(line: ReceiptLine): boolean {
  return trimmedText(line.returnedFromLineId) !== "";
}

/** Open and parked returns count too; a cancelled one gives its quantities back. */
export function isActiveReturn(receipt: Receipt): boolean {
  return hasStatus(receipt, "open", "parked", "pending", "paid");
}

export function sumReturnedQty(returns: readonly Receipt[]): Map<string, number> {
  const returned = new Map<string, number>();
  for (const line of returns.filter(isActiveReturn).flatMap((receipt) => receipt.lines)) {
    if (!isReturnLine(line)) continue;
    const soldId = String(line.returnedFromLineId).trim();
    returned.set(soldId, roundQty((returned.get(soldId) ?? 0) + Math.abs(toNumber(line.qty))));
  }
  return returned;
}

/** For each sold line, by its id: the sale's lines with that id and how much of them the other returns have left. */
export function readReturnable({ id, returnOf }: Pick<Receipt, "id" | "returnOf">) {
  const sold = returnOf ? getReceipt(returnOf) : null;
  const returned = sumReturnedQty(listReturnsOfReceipt(returnOf ?? "").filter((other) => other.id !== id));
  return (lineId: unknown) => {
    const soldId = trimmedText(lineId);
    const soldLines = (sold?.lines ?? []).filter((line) => line.id === soldId && toNumber(line.qty) > 0);
    const soldQty = soldLines.reduce((sum, line) => sum + toNumber(line.qty), 0);
    return { soldLines, left: roundQty(soldQty - (returned.get(soldId) ?? 0)) };
  };
}

/**
 * Refuses lines that take back more of a sold line than is left, or pay more for it than the customer did.
 * `returnOf` is given by the write that makes the receipt a return; else the stored one holds.
 */
export function assertReturnsWithinSold(
  id: string,
  lines: readonly ReceiptLine[] | undefined,
  returnOf?: string | null,
): void {
  const returnLines = (lines ?? []).filter(isReturnLine);
  if (returnLines.length === 0) return;
  const returnable = readReturnable({
    id,
    returnOf: (returnOf === undefined ? getReceipt(id)?.returnOf : returnOf) ?? null,
  });
  const taken = new Map<string, number>();
  for (const line of returnLines) {
    const soldId = trimmedText(line.returnedFromLineId);
    const { soldLines, left } = returnable(soldId);
    const qty = roundQty((taken.get(soldId) ?? 0) + Math.abs(toNumber(line.qty)));
    const soldPrices = soldLines.map(receiptLineUnitPrice);
    const price = receiptLineUnitPrice(line);
    // Empties that the shop took back for money cost the customer the same again.
    const isPriceWithin =
      price >= Math.min(0, ...soldPrices) - PRICE_DUST && price <= Math.max(...soldPrices) + PRICE_DUST;
    if (toNumber(line.qty) > 0 || qty > left || !isPriceWithin) {
      throw new ReturnExceedsSoldError(
        t("receipt.returnExceedsSold", '"{{name}}": no more can be returned than was sold.', { name: line.name }),
      );
    }
    taken.set(soldId, qty);
  }
}
