/*
 * Plays random days at the till and checks afterwards that receipts, returns, signatures and
 * closings agree to the cent. Generators produce steps as functions that run later, one after the
 * other, on the receipts as the steps before left them. Refusals that the till is entitled to are
 * swallowed; other errors end the run. checkDay then reads the stored receipts and hands them to
 * the separate checks. One test runs many short days that fast-check can shrink, the other a
 * single long one.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { buildReceiptProcessData } from "../tse/process-data";
import { startCashMovementReceipt } from "./cash-movements";
import {
  addCustomLineToReceipt,
  addProductToReceipt,
  deleteReceiptLine,
  openLineEdit,
  receiptWriteArgs,
  updateReceiptLine,
} from "./line-operations";
import { receiptLineTotal, receiptTotal, stepLineQty, toCents } from "./money";
import * as lifecycle from "./receipt-lifecycle";
import { getReceipt, listReceipts, loadOpenReceipt } from "./receipt-queries";
import { ReceiptNotMutableError } from "./receipt-rows";
import * as reconciliation from "./reconciliation";
import { ReturnExceedsSoldError } from "./return-limits";
import { withoutSettlement } from "./return-settlement";
import { startReturnReceiptFrom } from "./returns";
import { roundUpSmoothTotalOnReceipt } from "./smoothing";
import { GOODS, payCash, resetTill } from "./testing";
import type { Receipt, ReceiptLine } from "./types";

/** RECEIPTS=1000 SEED=7 gives another, longer day. */
const RECEIPTS = Number(process.env.RECEIPTS ?? 100);
const SEED = Number(process.env.SEED ?? 1);

/** What a till may refuse in the middle of a random day. */
function attempt(run: () => unknown): void {
  // Only errors thrown at once are caught here; a step that returns a promise has to handle its
  // own.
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

/**
 * The index wraps around, so 20 picks the third of three. Without items the divisor is 1 instead
 * of 0, and the answer is undefined.
 */
const pick = <Item>(items: readonly Item[], index: number): Item | undefined => items[index % (items.length || 1)];
/**
 * The receipt is read when the step runs; when the step is generated, the day hasn't begun.
 */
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

const lookup = { resolveProduct: (id: string) => GOODS[id] };

/** As in the line's editor: wherever the quantity has been, its first one brings back the receipt. */
function stepQty(receipt: Receipt, at: number, deltas: readonly number[]): void {
  const stepped = pick(receipt.lines, at);
  if (!stepped) return;
  const options = { ...lookup, opening: openLineEdit(receipt.lines) };
  const step = (from: Receipt, qty: number) => updateReceiptLine(from, stepped.id, { qty }, options);
  let changed = receipt;
  for (const delta of deltas) {
    const { qty } = changed.lines.find(({ id }) => id === stepped.id)!;
    // A refused step throws before the assignment, so the last accepted receipt stays and the next
    // delta starts from there.
    attempt(() => {
      changed = step(changed, stepLineQty(qty, delta));
    });
  }
  expect(step(changed, stepped.qty).lines).toEqual(receipt.lines);
  // The line must still be there, even at quantity 0. Its last quantity is then set in one go from
  // the original receipt, unless that would leave an ordinary sale at zero or below.
  const { qty } = changed.lines.find(({ id }) => id === stepped.id)!;
  // A refund without a receipt is the shop's own decision.
  if (qty > 0 || receipt.returnOf || stepped.cashMovement) step(receipt, qty);
}

/**
 * Entries without a weight count 1 against the 6 and 4 of the others, so selling, paying and
 * returning make up most of a day and closings stay rare.
 */
const step: fc.Arbitrary<() => unknown> = fc.oneof(
  {
    weight: 6,
    arbitrary: line.map((values) => () => {
      const open = loadOpenReceipt() ?? lifecycle.createOpenReceipt();
      // Returns get no free lines here; the next entry still adds products to them, which makes
      // exchanges.
      if (!open.returnOf) attempt(() => addCustomLineToReceipt(open, values));
    }),
  },
  {
    weight: 4,
    arbitrary: fc.constantFrom(...Object.values(GOODS)).map((goods) => () => {
      attempt(() => addProductToReceipt(loadOpenReceipt() ?? lifecycle.createOpenReceipt(), goods, [], lookup));
    }),
  },
  fc
    .tuple(index, fc.array(fc.integer({ min: -3, max: 3 }), { minLength: 1, maxLength: 4 }))
    .map(([at, deltas]) => onOpen((open) => stepQty(open, at, deltas))),
  fc
    .tuple(index, fc.record({ price, rebatePct }, { requiredKeys: [] }))
    .map(([at, patch]) => onOpen((open) => updateReceiptLine(open, pick(open.lines, at)?.id ?? "", patch))),
  index.map((at) => onOpen((open) => deleteReceiptLine(open, pick(open.lines, at)?.id ?? "", lookup))),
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
    if (returns.length === 0) continue;
    const goods = sold.lines.filter(({ qty }) => qty > 0);
    const returned = returns.flatMap((receipt) => receipt.lines);
    for (const line of goods) {
      const back = returned.filter((entry) => entry.returnedFromLineId === line.id);
      const paidOut = back.reduce((sum, entry) => sum - receiptLineTotal(entry), 0);
      // A last return may carry cents that make up for earlier rounding; they are left out of the
      // line's limit.
      const settled = back.reduce((sum, entry) => sum - (entry.settlement ?? 0), 0);
      expect(paidOut - settled).toBeLessThanOrEqual(Math.max(0, receiptLineTotal(line)) + 1e-6);
    }
    const worth = receiptTotal({ lines: [...goods, ...withoutSettlement(returned)] });
    // Everything came back at its full worth, so the refunds together must equal the price paid,
    // as 0.33, 0.33 and 0.34 do for 1.00. The sum is subtracted from 0 because a minus sign would
    // turn 0 into -0, which toBe tells apart.
    if (Math.abs(worth) < 1e-6) expect(0 - sumCents(returns)).toBe(toCents(receiptTotal({ lines: goods })));
    const isWhole = returns.length === 1 && returned.length === goods.length;
    // Lines are compared by position, as a return keeps the order of the goods.
    const isUnchanged = (line: ReceiptLine, at: number) =>
      returned[at]!.returnedFromLineId === line.id && receiptLineTotal(line) === -receiptLineTotal(returned[at]!);
    if (isWhole && goods.every(isUnchanged))
      expect(0 - sumCents(returns)).toBe(toCents(receiptTotal({ lines: goods })));
  }
}

/** The amounts by tax rate and the payment that the TSE signs are those of the receipt. */
function checkSignatures(receipts: readonly Receipt[]): void {
  for (const receipt of receipts.filter(({ status }) => status === "paid")) {
    // Of the parts joined by ^, the second holds the amounts by tax rate, joined by _, and the
    // third starts with the amount paid. An invoice has to sign 0 in both, whatever its total.
    const [, slots, payment] = buildReceiptProcessData(receipt, receipt.paymentMethod!).split("^");
    const paidCents = receipt.paymentMethod === "invoice" ? 0 : toCents(receipt.total);
    expect(toCents(payment!.split(":")[0])).toBe(paidCents);
    expect(slots!.split("_").reduce((sum, slot) => sum + toCents(slot), 0)).toBe(paidCents);
  }
}

async function checkClosings(receipts: readonly Receipt[]): Promise<void> {
  // Turned round so that the oldest closing comes first: the chain of cash balances below starts
  // there with 0.
  const closings = (await reconciliation.listReconciliationsPage({ limit: 500 })).items.reverse();
  const reports = await Promise.all(closings.map(({ id }) => reconciliation.buildReconciliationReport(id)));
  const open = await reconciliation.buildOpenPeriodMetrics();
  let cashBalance = 0;
  // The open period comes last and is held to the same rules; its old balance is what the last
  // closing left.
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
  // No receipt may be in two closings. Those in closings and the open period together must be the
  // paid and cancelled ones; open and parked receipts don't count yet.
  expect(new Set(ids).size).toBe(ids.length);
  expect(ids.length + open.receiptCount).toBe(
    receipts.filter((receipt) => receipt.status === "paid" || receipt.status === "cancelled").length,
  );
}

async function checkDay(): Promise<void> {
  // The limit has to cover the whole day, cancelled and parked receipts included, as one cut off
  // would upset the sums.
  const receipts = listReceipts({ limit: 2 * RECEIPTS + 1000 });
  for (const receipt of receipts) expect(getReceipt(receipt.id)).toEqual(receipt);
  checkReturns(receipts);
  checkSignatures(receipts);
  await checkClosings(receipts);
}

test("no day at the till loses a cent, a receipt or the cash of the day before", async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 20, maxLength: 80, size: "max" }), async (steps) => {
      // fast-check calls this anew for each run and while it shrinks a failure, so the till is
      // emptied here.
      resetTill();
      // Awaited in turn: a closing is asynchronous, and the next step must find it done.
      for (const run of steps) await run();
      await checkDay();
    }),
    { numRuns: 150 },
  );
}, 60_000);

test(`nor does a day of ${RECEIPTS} receipts`, async () => {
  resetTill();
  // The seed has to move on, or each round would repeat the same hundred steps. The till isn't
  // emptied in between, and a round is played to its end, so the day may hold more paid receipts
  // than asked for.
  for (let seed = SEED * 1000; listReceipts({ status: "paid", limit: RECEIPTS }).length < RECEIPTS; seed++) {
    for (const run of fc.sample(step, { seed, numRuns: 100 })) await run();
  }
  await checkDay();
}, 60_000);
