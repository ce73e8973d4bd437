import fc from "fast-check";
import { expect, test } from "vitest";
import { startCashMovementReceipt } from "./cash-movements";
import { addCustomLineToReceipt, deleteReceiptLine, receiptWriteArgs, updateReceiptLine } from "./line-operations";
import { receiptLineTotal, stepLineQty, toCents } from "./money";
import * as lifecycle from "./receipt-lifecycle";
import { getReceipt, listReceipts, loadOpenReceipt } from "./receipt-queries";
import { ReceiptNotMutableError } from "./receipt-rows";
import * as reconciliation from "./reconciliation";
import { ReturnExceedsSoldError } from "./return-limits";
import { startReturnReceiptFrom } from "./returns";
import { roundUpSmoothTotalOnReceipt } from "./smoothing";
import { payCash, resetTill } from "./testing";
import type { Receipt } from "./types";

/** What a till may refuse in the middle of a random day. */
function attempt(run: () => unknown): void {
  try {
    run();
  } catch (error) {
    const isRefusal =
      error instanceof ReceiptNotMutableError ||
      error instanceof ReturnExceedsSoldError ||
      (error as Error).message === "NOTHING_TO_RETURN";
    if (!isRefusal) throw error;
  }
}

const pick = <Item>(items: readonly Item[], index: number): Item | undefined => items[index % (items.length || 1)];
const onOpen = (run: (receipt: Receipt) => unknown) => () => {
  const receipt = loadOpenReceipt();
  if (receipt) attempt(() => run(receipt));
};
const onStatus = (status: Receipt["status"], index: number, run: (receipt: Receipt) => unknown) => () => {
  const receipt = pick(listReceipts({ status }), index);
  if (receipt) attempt(() => run(receipt));
};

const index = fc.nat(20);
const price = fc.integer({ min: 0, max: 5000 }).map((cents) => cents / 100);
const rebatePct = fc.constantFrom(0, 0, 10, 33, 100);
const taxRate = fc.constantFrom(0, 7, 19);
const line = fc.record({ name: fc.constant("Tee"), price, qty: fc.integer({ min: 1, max: 5 }), rebatePct, taxRate });

/** Quantities of sold goods go down to nothing at most: a free refund without a receipt is the shop's own decision. */
function stepQty(receipt: Receipt, at: number, delta: number): void {
  const stepped = pick(receipt.lines, at);
  if (!stepped) return;
  const qty = stepLineQty(stepped.qty, delta);
  if (qty > 0 || receipt.returnOf || stepped.cashMovement) updateReceiptLine(receipt, stepped.id, { qty });
}

const step: fc.Arbitrary<() => unknown> = fc.oneof(
  {
    weight: 6,
    arbitrary: line.map((values) => () => {
      const open = loadOpenReceipt() ?? lifecycle.createOpenReceipt();
      if (!open.returnOf) attempt(() => addCustomLineToReceipt(open, values));
    }),
  },
  fc.tuple(index, fc.integer({ min: -3, max: 3 })).map(([at, delta]) => onOpen((open) => stepQty(open, at, delta))),
  fc
    .tuple(index, fc.record({ price, rebatePct }, { requiredKeys: [] }))
    .map(([at, patch]) => onOpen((open) => updateReceiptLine(open, pick(open.lines, at)?.id ?? "", patch))),
  index.map((at) => onOpen((open) => deleteReceiptLine(open, pick(open.lines, at)?.id ?? ""))),
  fc.constant(onOpen(roundUpSmoothTotalOnReceipt)),
  { weight: 4, arbitrary: fc.constant(onOpen(payCash)) },
  fc.constant(
    onOpen((open) => lifecycle.finalizeReceipt({ id: lifecycle.startReceiptCheckout(receiptWriteArgs(open)).id })),
  ),
  fc.constant(onOpen((open) => lifecycle.completeInvoiceReceipt(receiptWriteArgs(open)))),
  fc.constant(onOpen((open) => lifecycle.cancelReceipt(receiptWriteArgs(open)))),
  fc.constant(onOpen((open) => lifecycle.parkReceipt(receiptWriteArgs(open)))),
  index.map((at) => onStatus("parked", at, ({ id }) => lifecycle.unparkReceipt(id))),
  { weight: 4, arbitrary: index.map((at) => onStatus("paid", at, startReturnReceiptFrom)) },
  fc.constantFrom("deposit" as const, "withdrawal" as const).map((kind) => () => startCashMovementReceipt(kind)),
  fc.constant(() =>
    reconciliation.createReconciliation().catch((error) => expect(error.code).toBe("RECONCILIATION_BLOCKED")),
  ),
);

const sumCents = (receipts: readonly Receipt[]) => receipts.reduce((sum, receipt) => sum + toCents(receipt.total), 0);

function checkReturns(receipts: readonly Receipt[]): void {
  for (const sold of receipts.filter((receipt) => receipt.status === "paid" && !receipt.returnOf)) {
    const returns = receipts.filter((receipt) => receipt.returnOf === sold.id && receipt.status === "paid");
    for (const soldLine of sold.lines) {
      const paidOut = returns
        .flatMap((receipt) => receipt.lines)
        .filter((entry) => entry.returnedFromLineId === soldLine.id)
        .reduce((sum, entry) => sum - receiptLineTotal(entry), 0);
      expect(paidOut).toBeLessThanOrEqual(Math.max(0, receiptLineTotal(soldLine)) + 1e-6);
    }
    // Each return rounds to whole cents for itself.
    if (returns.length > 0) {
      expect(-sumCents(returns)).toBeLessThanOrEqual(Math.max(0, toCents(sold.total)) + Math.ceil(returns.length / 2));
    }
  }
}

async function checkClosings(receipts: readonly Receipt[]): Promise<void> {
  const closings = (await reconciliation.listReconciliationsPage({ limit: 500 })).items.reverse();
  const reports = await Promise.all(closings.map(({ id }) => reconciliation.buildReconciliationReport(id)));
  const open = await reconciliation.buildOpenPeriodMetrics();
  let cashBalance = 0;
  for (const figures of [...reports, open]) {
    expect(figures?.cashBalanceOld).toBe(cashBalance);
    cashBalance = figures!.cashBalance;
    expect(toCents(figures!.netTotal) + toCents(figures!.taxTotal)).toBe(toCents(figures!.grossTotal));
    expect(figures!.paymentTotal).toBe(figures!.grossTotal);
    for (const { net, tax, gross } of figures!.taxRows) expect(toCents(net) + toCents(tax)).toBe(toCents(gross));
    for (const [part, whole] of [
      ["net", "netTotal"],
      ["tax", "taxTotal"],
      ["gross", "grossTotal"],
    ] as const) {
      expect(figures!.taxRows.reduce((sum, row) => sum + toCents(row[part]), 0)).toBe(toCents(figures![whole]));
    }
  }
  const drawer = receipts.filter((receipt) => receipt.status === "paid" && receipt.paymentMethod === "cash");
  expect(toCents(cashBalance)).toBe(sumCents(drawer));
  const closed = await Promise.all(closings.map(({ id }) => reconciliation.listReceiptsForReconciliation(id)));
  const ids = closed.flat().map(({ id }) => id);
  expect(new Set(ids).size).toBe(ids.length);
  expect(ids.length + open.receiptCount).toBe(
    receipts.filter((receipt) => receipt.status === "paid" || receipt.status === "cancelled").length,
  );
}

test("no day at the till loses a cent, a receipt or the cash of the day before", async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 20, maxLength: 80, size: "max" }), async (steps) => {
      resetTill();
      for (const run of steps) await run();
      const receipts = listReceipts({ limit: 1000 });
      for (const receipt of receipts) expect(getReceipt(receipt.id)).toEqual(receipt);
      checkReturns(receipts);
      await checkClosings(receipts);
    }),
    { numRuns: 150 },
  );
}, 60_000);
