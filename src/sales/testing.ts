/*
 * Gives the sales tests an empty till, goods and short ways to open, pay and alter receipts.
 * Receipts are built and paid through the sales core itself, so its rules apply; only writeColumns
 * goes past them. resetTill has to run before each test, since the database and the registered
 * services outlive it.
 */
import { getDatabase } from "../storage/database";
import { setSetting, TSE_KEYS } from "../storage/settings-store";
import { addCustomLineToReceipt, type CustomLineValues, receiptWriteArgs } from "./line-operations";
import { receiptTotal } from "./money";
import type { SoldProduct } from "./product-expansion";
import { completeCashReceipt, createOpenReceipt } from "./receipt-lifecycle";
import { registerSalesServices } from "./services";
import type { Receipt } from "./types";

/** What a till may sell; the same catalog has to be given to whatever looks up parts. */
export const GOODS: Record<string, SoldProduct> = {
  tea: { id: "tea", type: "product", name: "Tee", price: 3, taxRate: 7 },
  cup: {
    id: "cup",
    type: "product",
    name: "Becher",
    price: 2,
    taxRate: 19,
    optionslist: [
      { articleId: "deposit", name: "Pfand", count: 2, mandated: true, price: 1.5, taxRate: 7 },
      { articleId: "lid", name: "Deckel", price: 0.5, taxRate: 19 },
    ],
  },
  lid: { id: "lid", type: "product", name: "Deckel", price: 0.5, taxRate: 19 },
  empties: { id: "empties", type: "product", name: "Leergut", price: -0.25, taxRate: 19 },
  set: {
    id: "set",
    type: "product",
    name: "Set",
    price: 5,
    articlelist: [
      { articleId: "tea", count: 2 },
      { articleId: "set" },
      { articleId: "gone", name: "Fehlt", count: -1 },
    ],
  },
  box: {
    id: "box",
    type: "product",
    name: "Kiste",
    price: 0,
    articlelist: [{ articleId: "set" }, { articleId: "tea" }],
  },
};
/** An empty till with a TSE, and nothing above the sales core that would answer differently from one run to the next. */
export function resetTill(): void {
  for (const key of [TSE_KEYS.serverHost, TSE_KEYS.serverPort, TSE_KEYS.cashRegisterId, TSE_KEYS.authToken]) {
    setSetting(key, "1");
  }
  setSetting("receiptnextnumber", "0");
  for (const table of ["sumup_transactions", "receipts", "reconciliations"]) {
    getDatabase().execute(`DELETE FROM ${table}`);
  }
  // Merged into the one shared object: what isn't named here, such as the card payment calls,
  // keeps whatever was registered before.
  registerSalesServices({
    startTseTransaction: async () => {},
    finishTseTransaction: async () => {},
    enqueueReceiptS3Backup: () => {},
    enqueueReconciliationS3Backup: () => {},
    requestOrderSync: async () => {},
  });
}

/**
 * The values are laid over one Tee for 10.00 at 19 %. Each line goes onto the receipt that the one
 * before it gave back; without arguments the receipt stays empty.
 */
export function openReceiptWith(...lines: Partial<CustomLineValues>[]): Receipt {
  return lines.reduce<Receipt>(
    (receipt, values) =>
      addCustomLineToReceipt(receipt, { name: "Tee", price: 10, qty: 1, rebatePct: 0, taxRate: 19, ...values }),
    createOpenReceipt(),
  );
}

/**
 * Pays the exact amount. A return has a negative total, such as -27, and takes no cash from the
 * customer, so 0 is given.
 */
export function payCash(receipt: Receipt): Receipt {
  return completeCashReceipt({ ...receiptWriteArgs(receipt), cashGiven: Math.max(0, receiptTotal(receipt)) });
}

export function writeColumns(id: string, columns: Record<string, string | number | null>): void {
  // Needs at least one column. The names become part of the SQL text, while the values are bound
  // in the same order, with the id last for the WHERE.
  const assignments = Object.keys(columns).map((column) => `${column} = ?`);
  getDatabase().execute(`UPDATE receipts SET ${assignments.join(", ")} WHERE id = ?`, [...Object.values(columns), id]);
}
