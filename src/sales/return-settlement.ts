import { fromCents, receiptTotal, toCents, toNumber } from "./money";
import { getReceipt, listReturnsOfReceipt } from "./receipt-queries";
import { isActiveReturn } from "./return-limits";
import type { Receipt, ReceiptLine } from "./types";

/** What is left of the lines' worth when everything has come back. */
const DUST = 1e-6;

export function withoutSettlement(lines: readonly ReceiptLine[]): ReceiptLine[] {
  return lines.map(({ settlement, ...line }) => line);
}

/**
 * Each return pays whole cents, and several of them may miss what the customer has paid: three pieces for 1.00 € would
 * bring back 0.99 €. The return that completes them makes up for it on its last line.
 */
export function settleLastReturn({ id, returnOf, lines }: Pick<Receipt, "id" | "returnOf" | "lines">): ReceiptLine[] {
  const plain = withoutSettlement(lines);
  const others = returnOf
    ? listReturnsOfReceipt(returnOf).filter((other) => other.id !== id && isActiveReturn(other))
    : [];
  const last = plain.at(-1);
  if (!returnOf || !last || others.length === 0) return plain;
  const goods = (getReceipt(returnOf)?.lines ?? []).filter((line) => toNumber(line.qty) > 0);
  const returned = [...plain, ...withoutSettlement(others.flatMap((other) => other.lines))];
  if (Math.abs(receiptTotal({ lines: [...goods, ...returned] })) > DUST) return plain;
  const paidOutCents = others.reduce((sum, other) => sum + toCents(receiptTotal(other)), 0);
  const dueCents = 0 - toCents(receiptTotal({ lines: goods })) - paidOutCents;
  const total = receiptTotal({ lines: plain });
  return toCents(total) === dueCents ? plain : plain.with(-1, { ...last, settlement: fromCents(dueCents) - total });
}
