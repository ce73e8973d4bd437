import { t } from "../i18n/index";
import { runInTransaction } from "../storage/database";
import { CASH_MOVEMENT_DEPOSIT, CASH_MOVEMENT_WITHDRAWAL } from "./cash-movement-lines";
import { nextLineTime } from "./line-time";
import { receiptTotal } from "./money";
import { createOpenReceipt, updateOpenReceiptContent } from "./receipt-lifecycle";
import { loadOpenReceipt } from "./receipt-queries";
import { startTseInBackground } from "./services";
import type { CashMovementKind, Receipt, ReceiptLine } from "./types";

/** The amount is the line's price; the cashier enters it afterwards. */
export function startCashMovementReceipt(kind: CashMovementKind): Receipt {
  if (kind !== CASH_MOVEMENT_DEPOSIT && kind !== CASH_MOVEMENT_WITHDRAWAL) throw new Error("INVALID_CASH_MOVEMENT");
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
  return fillEmptyReceipt({ lines: [line] }, "cash-movement transaction");
}

/**
 * Into the stored open receipt when nothing is on it yet, else into a new one, whose TSE transaction starts.
 * A refused content leaves no receipt behind: an empty one would block the day closing.
 */
export function fillEmptyReceipt(
  content: { lines: ReceiptLine[]; currency?: string; returnOf?: string },
  what: string,
): Receipt {
  const { stored, isNew } = runInTransaction(() => {
    const open = loadOpenReceipt();
    const isEmpty = open?.lines.length === 0 && !open.returnOf?.trim();
    const { id, currency } = isEmpty ? open : createOpenReceipt();
    const stored = updateOpenReceiptContent({
      id,
      total: receiptTotal(content),
      ...content,
      currency: content.currency || currency,
    });
    return { stored, isNew: !isEmpty };
  });
  if (isNew) startTseInBackground(stored, what);
  return stored;
}
