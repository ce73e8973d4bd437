/*
 * Creates batches of random cash receipts, signs each through the TSE, and closes every batch but
 * the last with a reconciliation. The checks for a TSE and for priced products come first, so a
 * run that fails them writes nothing. One pair of counters feeds both the progress reports and the
 * result. Receipts are made strictly one after another, with short pauses in which the interface
 * can draw and take input.
 */
import { listSellableProducts, type SellableProduct } from "../sales/catalog/catalog-browse";
import { MIN_CHECKOUT_TOTAL, receiptTotal, toNumber } from "../sales/money";
import { completeCashReceipt, createOpenReceipt, updateOpenReceiptContent } from "../sales/receipt-lifecycle";
import { createReconciliation } from "../sales/reconciliation";
import type { ReceiptLine } from "../sales/types";
import { isTseConfigured } from "../storage/settings/tse";
import { finishReceiptTseTransaction, startReceiptTseTransaction } from "../tse/receipt-signing";

/**
 * With 100 receipts to a batch, a full run makes 150,000 receipts and 1,499 reconciliations.
 */
export const BULK_BATCH_COUNT = 1500;
export const BULK_RECEIPTS_PER_BATCH = 100;

const MAX_LINES = 3;
const MAX_QTY = 3;
const RECEIPTS_BETWEEN_PAUSES = 5;

interface BatchProgress {
  /** Counted from 1, like the receipt's. */
  batchIndex: number;
  batchCount: number;
  receiptsCreated: number;
  reconciliationsCreated: number;
}

/**
 * The receipt index starts again at 1 in each batch, while receiptsCreated runs through: in
 * batches of 5, receipt 2 of batch 3 is reported with 12 created.
 */
export type BulkSeedProgress =
  | (BatchProgress & { phase: "receipt"; receiptIndex: number; receiptsPerBatch: number })
  | (BatchProgress & { phase: "reconcile" });

export interface BulkSeedOptions {
  receiptsPerBatch?: number;
  batchCount?: number;
  onProgress?: (progress: BulkSeedProgress) => void;
  shouldCancel?: () => boolean;
}

/**
 * After a cancel the counts tell what was written and stays; nothing is rolled back. An error
 * midway rejects instead and gives no counts.
 */
export interface BulkSeedResult {
  cancelled: boolean;
  receiptsCreated: number;
  reconciliationsCreated: number;
}

/** Fills the till with signed cash receipts and day closings. The last batch stays in the open period. */
export async function runBulkReceiptReconciliationSeed(options: BulkSeedOptions = {}): Promise<BulkSeedResult> {
  const { receiptsPerBatch = BULK_RECEIPTS_PER_BATCH, batchCount = BULK_BATCH_COUNT } = options;
  const { onProgress, shouldCancel = () => false } = options;
  if (!isTseConfigured()) throw new Error("TSE is not configured — pair TSE before running bulk seed.");
  // Goods at a price of 0 or less are left out, so a catalog of free products alone counts as
  // empty.
  const products = listSellableProducts().filter(({ price }) => toNumber(price) > 0);
  if (products.length === 0) throw new Error("No sellable products in the catalog.");

  const created = { receiptsCreated: 0, reconciliationsCreated: 0 };
  for (let batchIndex = 1; batchIndex <= batchCount; batchIndex++) {
    for (let receiptIndex = 1; receiptIndex <= receiptsPerBatch; receiptIndex++) {
      if (shouldCancel()) return { cancelled: true, ...created };
      await createPaidReceiptWithTse(products);
      created.receiptsCreated++;
      // Spreading copies the counts, so a report that a listener keeps does not change as the run
      // goes on.
      onProgress?.({ phase: "receipt", batchIndex, batchCount, receiptIndex, receiptsPerBatch, ...created });
      if (receiptIndex % RECEIPTS_BETWEEN_PAUSES === 0) await pause();
    }
    // Asked once more, so that a cancel during the batch's last receipt does not still close the
    // period.
    if (shouldCancel()) return { cancelled: true, ...created };
    if (batchIndex < batchCount) {
      await createReconciliation();
      created.reconciliationsCreated++;
      onProgress?.({ phase: "reconcile", batchIndex, batchCount, ...created });
    }
    await pause();
  }
  return { cancelled: false, ...created };
}

/**
 * The receipt is opened first because its id ties the start and the finish of the TSE transaction
 * together. It is filled while open, then completed, then signed off. An error on the way ends the
 * whole run and leaves this receipt at the step it had reached.
 */
async function createPaidReceiptWithTse(products: readonly SellableProduct[]): Promise<void> {
  const { id, currency } = createOpenReceipt();
  await startReceiptTseTransaction(id);
  let lines = pickRandomLines(products, randomUpTo(MAX_LINES));
  // A draw below the minimum is repeated once with as many products as allowed; the total is then
  // raised to the minimum if it is still short.
  if (receiptTotal({ lines }) < MIN_CHECKOUT_TOTAL) lines = pickRandomLines(products, MAX_LINES);
  const total = Math.max(MIN_CHECKOUT_TOTAL, receiptTotal({ lines }));
  const content = { id, currency, total, lines };
  updateOpenReceiptContent(content);
  completeCashReceipt({ ...content, cashGiven: total, cashChange: 0 });
  await finishReceiptTseTransaction(id, "cash");
}

/** Different products, as far as there are as many. */
function pickRandomLines(products: readonly SellableProduct[], count: number): ReceiptLine[] {
  // Drawn products are cut out of this copy, which keeps the lines different and leaves the
  // caller's list whole for the next receipt.
  const rest = [...products];
  return Array.from({ length: Math.min(count, products.length) }, (_, index) => {
    const [product] = rest.splice(randomUpTo(rest.length) - 1, 1) as [SellableProduct];
    return {
      id: `line-bulk-${Date.now()}-${index}-${product.id}`,
      productId: product.id,
      name: product.name,
      qty: randomUpTo(MAX_QTY),
      price: toNumber(product.price),
      taxRate: toNumber(product.tax_rate),
      rebatePct: 0,
      imageUri: null,
    };
  });
}

/**
 * A whole number from 1 to count, both included: for a count of 3, a random 0.5 gives 1 +
 * floor(1.5) = 2.
 */
const randomUpTo = (count: number): number => 1 + Math.floor(Math.random() * count);

/**
 * A timer and not a resolved promise, because promise callbacks run before the event loop gets
 * back to drawing and input.
 */
const pause = () => new Promise((resolve) => setTimeout(resolve, 0));
