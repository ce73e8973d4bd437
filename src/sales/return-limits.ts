import { t } from "../i18n/index";
import { trimmedText } from "../platform/values";
import { receiptLineUnitPrice, roundQty, toNumber } from "./money";
import { getReceipt, listReturnsOfReceipt } from "./receipt-queries";
import type { Receipt, ReceiptLine } from "./types";

const ACTIVE_STATUSES = new Set(["open", "parked", "pending", "paid"]);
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
  return ACTIVE_STATUSES.has(receipt.status.toLowerCase());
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
  const soldId = returnOf === undefined ? getReceipt(id)?.returnOf : returnOf;
  const sold = soldId ? getReceipt(soldId) : null;
  const returned = sumReturnedQty(listReturnsOfReceipt(soldId ?? "").filter((other) => other.id !== id));
  for (const line of returnLines) {
    const lineId = String(line.returnedFromLineId).trim();
    const soldLines = (sold?.lines ?? []).filter((entry) => entry.id === lineId && toNumber(entry.qty) > 0);
    const soldQty = soldLines.reduce((sum, entry) => sum + toNumber(entry.qty), 0);
    const soldPrice = Math.max(0, ...soldLines.map(receiptLineUnitPrice));
    const taken = roundQty((returned.get(lineId) ?? 0) + Math.abs(toNumber(line.qty)));
    const price = receiptLineUnitPrice(line);
    if (toNumber(line.qty) > 0 || taken > roundQty(soldQty) || price < 0 || price > soldPrice + PRICE_DUST) {
      throw new ReturnExceedsSoldError(
        t("receipt.returnExceedsSold", '"{{name}}": no more can be returned than was sold.', { name: line.name }),
      );
    }
    returned.set(lineId, taken);
  }
}
