import { getDatabase } from "../storage/database";
import { setSetting, TSE_KEYS } from "../storage/settings-store";
import { addCustomLineToReceipt, type CustomLineValues, receiptWriteArgs } from "./line-operations";
import { receiptTotal } from "./money";
import { completeCashReceipt, createOpenReceipt } from "./receipt-lifecycle";
import { registerSalesServices } from "./services";
import type { Receipt } from "./types";

/** An empty till with a TSE, and nothing above the sales core that would answer differently from one run to the next. */
export function resetTill(): void {
  for (const key of [TSE_KEYS.serverHost, TSE_KEYS.serverPort, TSE_KEYS.cashRegisterId, TSE_KEYS.authToken]) {
    setSetting(key, "1");
  }
  setSetting("receiptnextnumber", "0");
  for (const table of ["receipts", "reconciliations"]) getDatabase().execute(`DELETE FROM ${table}`);
  registerSalesServices({
    startTseTransaction: async () => {},
    finishTseTransaction: async () => {},
    enqueueReceiptS3Backup: () => {},
    requestOrderSync: async () => {},
  });
}

export function openReceiptWith(...lines: Partial<CustomLineValues>[]): Receipt {
  return lines.reduce<Receipt>(
    (receipt, values) =>
      addCustomLineToReceipt(receipt, { name: "Tee", price: 10, qty: 1, rebatePct: 0, taxRate: 19, ...values }),
    createOpenReceipt(),
  );
}

export function payCash(receipt: Receipt): Receipt {
  return completeCashReceipt({ ...receiptWriteArgs(receipt), cashGiven: Math.max(0, receiptTotal(receipt)) });
}

export function writeColumns(id: string, columns: Record<string, string | number | null>): void {
  const assignments = Object.keys(columns).map((column) => `${column} = ?`);
  getDatabase().execute(`UPDATE receipts SET ${assignments.join(", ")} WHERE id = ?`, [...Object.values(columns), id]);
}
