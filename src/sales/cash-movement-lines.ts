/*
 * Tells from its lines whether a receipt is a cash deposit or withdrawal, and holds such a line to
 * the sign that fits its kind.
 */
import { toNumber } from "./money";
import type { CashMovementKind, Receipt, ReceiptLine } from "./types";

export const CASH_MOVEMENT_DEPOSIT = "deposit" satisfies CashMovementKind;
export const CASH_MOVEMENT_WITHDRAWAL = "withdrawal" satisfies CashMovementKind;

/**
 * Case does not matter; a missing or unknown value makes it an ordinary line.
 */
function movementOfLine(line: ReceiptLine): CashMovementKind | null {
  const kind = String(line.cashMovement ?? "").toLowerCase();
  return kind === CASH_MOVEMENT_DEPOSIT || kind === CASH_MOVEMENT_WITHDRAWAL ? kind : null;
}

/**
 * The first marked line decides; later ones are not looked at.
 */
export function cashMovementOf(receipt: Pick<Receipt, "lines"> | null | undefined): CashMovementKind | null {
  for (const line of receipt?.lines ?? []) {
    const kind = movementOfLine(line);
    if (kind) return kind;
  }
  return null;
}

export function isCashMovementReceipt(receipt: Pick<Receipt, "lines"> | null | undefined): boolean {
  return cashMovementOf(receipt) !== null;
}

/** Stepping the quantity or typing a minus must not turn a deposit into a withdrawal; and no money is put in cheaper. */
export function keepCashMovement(line: ReceiptLine): ReceiptLine {
  const kind = movementOfLine(line);
  if (!kind) return line;
  // A deposit typed as -3 becomes 3, a withdrawal of 2 becomes -2, and a quantity of 0 becomes 1
  // before the sign is set.
  const qty = Math.abs(toNumber(line.qty)) || 1;
  return {
    ...line,
    qty: kind === CASH_MOVEMENT_DEPOSIT ? qty : -qty,
    rebatePct: 0,
    price: line.price === null ? null : Math.abs(toNumber(line.price)),
  };
}
