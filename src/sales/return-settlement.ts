import { fromCents, receiptTotal, toCents, toNumber } from "./money";
import { getReceipt, listReturnsOfReceipt } from "./receipt-queries";
import { isActiveReturn, isReturnLine } from "./return-limits";
import type { Receipt, ReceiptLine } from "./types";

/** What is left of the lines' worth when everything has come back. */
const DUST = 1e-6;

export function withoutSettlement(lines: readonly ReceiptLine[]): ReceiptLine[] {
  return lines.map(({ settlement, ...line }) => line);
}

/** What the returned goods change of the payment, whatever is sold on the same receipt. */
function returnedCents(lines: readonly ReceiptLine[]): number {
  const sold = lines.filter((line) => !isReturnLine(line));
  return toCents(receiptTotal({ lines })) - toCents(receiptTotal({ lines: sold }));
}

/**
 * Each return pays whole cents, and several of them may miss what the customer has paid: three pieces for 1.00 € would
 * bring back 0.99 €. The return that completes them makes up for it on its last returned line.
 */
export function settleLastReturn({ id, returnOf, lines }: Pick<Receipt, "id" | "returnOf" | "lines">): ReceiptLine[] {
  const plain = withoutSettlement(lines);
  const last = plain.findLastIndex(isReturnLine);
  if (!returnOf || last < 0) return plain;
  const others = listReturnsOfReceipt(returnOf).filter((other) => other.id !== id && isActiveReturn(other));
  if (others.length === 0) return plain;
  const goods = (getReceipt(returnOf)?.lines ?? []).filter((line) => toNumber(line.qty) > 0);
  const returned = [...plain, ...withoutSettlement(others.flatMap((other) => other.lines))].filter(isReturnLine);
  if (Math.abs(receiptTotal({ lines: [...goods, ...returned] })) > DUST) return plain;
  const returnedBefore = others.reduce((sum, other) => sum + returnedCents(other.lines), 0);
  const missing = 0 - toCents(receiptTotal({ lines: goods })) - returnedBefore - returnedCents(plain);
  if (missing === 0) return plain;
  // To the whole cent, or half a cent would be rounded once more.
  const total = receiptTotal({ lines: plain });
  const settlement = fromCents(toCents(total) + missing) - total;
  return plain.with(last, { ...plain[last]!, settlement });
}
