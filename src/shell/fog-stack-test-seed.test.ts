/*
 * Checks the bulk seed by what it leaves in the till: how many receipts and closings, in which
 * order they are reported, and where a run stops. One cloud TSE peer is bound for all tests, while
 * the catalog is emptied before each. The last test resets the till itself before it expects no
 * receipts.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { clearCatalogTables, upsertProduct } from "../sales/catalog/catalog-store";
import { receiptTotal } from "../sales/money";
import { listReceipts, listReceiptsSinceLastReconciliation } from "../sales/receipt-queries";
import { resetTill } from "../sales/testing";
import { saveTseSettings } from "../storage/settings/tse";
import { type BoundTse, bindCloudTse, countFinishes } from "../testing/tse-peers";
import { type BulkSeedProgress, runBulkReceiptReconciliationSeed } from "./fog-stack-test-seed";

let tse: BoundTse;

beforeAll(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  tse = await bindCloudTse();
});
beforeEach(() => clearCatalogTables());
afterAll(() => tse.close());

test("each receipt is paid and signed; every batch but the last is closed", async () => {
  upsertProduct({ _id: 1, name: "Brot", price: 4.5, tax_rate: 7 });
  upsertProduct({ _id: 2, name: "Tüte", price: 0, tax_rate: 19 });
  const steps: BulkSeedProgress["phase"][] = [];
  const result = await runBulkReceiptReconciliationSeed({
    batchCount: 2,
    receiptsPerBatch: 5,
    onProgress: ({ phase }) => steps.push(phase),
  });
  // Two batches of five make ten receipts but one closing, which falls between them; hence five
  // receipts are still open for the next closing.
  expect(result).toEqual({ cancelled: false, receiptsCreated: 10, reconciliationsCreated: 1 });
  expect(steps.join(" ")).toBe(`${"receipt ".repeat(5)}reconcile${" receipt".repeat(5)}`);
  expect(countFinishes(tse.signing)).toBe(10);
  expect(listReceiptsSinceLastReconciliation()).toHaveLength(5);
  for (const receipt of listReceipts()) {
    expect(receipt).toMatchObject({ status: "paid", paymentMethod: "cash", total: receiptTotal(receipt) });
    // With a single priced product each receipt has exactly one line, however many were drawn, and
    // the free one must not appear. The quantity is random and therefore left out.
    expect(receipt.lines).toMatchObject([{ productId: "1", price: 4.5, taxRate: 7 }]);
    expect(receipt.tseFinish).not.toBeNull();
  }
});

test("a cancelled run stops before its next receipt", async () => {
  upsertProduct({ _id: 1, name: "Brot", price: 4.5, tax_rate: 7 });
  let created = 0;
  const result = await runBulkReceiptReconciliationSeed({
    onProgress: ({ receiptsCreated }) => {
      created = receiptsCreated;
    },
    // Progress is reported after a receipt is counted and this is asked before the next begins, so
    // the run ends at exactly two.
    shouldCancel: () => created === 2,
  });
  expect(result).toEqual({ cancelled: true, receiptsCreated: 2, reconciliationsCreated: 0 });
});

test("nothing is written without products to sell or without a TSE", async () => {
  resetTill();
  upsertProduct({ _id: 2, name: "Tüte", price: 0, tax_rate: 19 });
  await expect(runBulkReceiptReconciliationSeed()).rejects.toThrow("No sellable products in the catalog.");
  // The TSE check comes before the one for products, so the same empty choice of goods now fails
  // with the other message.
  saveTseSettings({ authToken: "" });
  await expect(runBulkReceiptReconciliationSeed()).rejects.toThrow("TSE is not configured");
  expect(listReceipts()).toEqual([]);
});
