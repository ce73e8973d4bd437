import { t } from "../i18n/index";
import { CASH_MOVEMENT_DEPOSIT, CASH_MOVEMENT_WITHDRAWAL } from "./cash-movement-lines";
import { nextLineTime } from "./line-time";
import { createOpenReceipt, updateOpenReceiptContent } from "./receipt-lifecycle";
import { loadOpenReceipt } from "./receipt-queries";
import { startTseInBackground } from "./services";
import type { CashMovementKind, Receipt, ReceiptLine } from "./types";

/** The amount is the line's price; the cashier enters it afterwards. */
export function startCashMovementReceipt(kind: CashMovementKind): Receipt {
  if (kind !== CASH_MOVEMENT_DEPOSIT && kind !== CASH_MOVEMENT_WITHDRAWAL) throw new Error("INVALID_CASH_MOVEMENT");
  const { receipt, isNew } = takeEmptyReceipt();
  const line: ReceiptLine = {
    id: `line-cash-${kind}-${nextLineTime()}`,
    productId: null,
    name:
      kind === CASH_MOVEMENT_DEPOSIT
        ? t("receipt.cashDeposit", "Cash deposit")
        : t("receipt.cashWithdrawal", "Cash withdrawal"),
    qty: kind === CASH_MOVEMENT_DEPOSIT ? 1 : -1,
    price: 0,
    taxRate: 0,
    rebatePct: 0,
    imageUri: null,
    cashMovement: kind,
  };
  const stored = updateOpenReceiptContent({ id: receipt.id, currency: receipt.currency, total: 0, lines: [line] });
  if (isNew) startTseInBackground(stored, "cash-movement transaction");
  return stored;
}

/** The stored open receipt when nothing is on it yet, else a new one, whose TSE transaction the caller starts. */
export function takeEmptyReceipt(): { receipt: Receipt; isNew: boolean } {
  const open = loadOpenReceipt();
  if (open && open.lines.length === 0 && !open.returnOf?.trim()) return { receipt: open, isNew: false };
  return { receipt: createOpenReceipt(), isNew: true };
}
