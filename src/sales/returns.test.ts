/*
 * Sells goods for cash, takes them back and checks quantities, refunds and refusals. The usual
 * path is openReceiptWith for the sale, payCash to complete it, startReturnReceiptFrom for the
 * return and changeFirst to edit it. What has come back is read from the stored receipts, so the
 * steps within a test build on each other and keep their order.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { fillEmptyReceipt, startCashMovementReceipt } from "./cash-movements";
import { addCustomLineToReceipt, deleteReceiptLine, updateReceiptLine } from "./line-operations";
import { cancelReceipt } from "./receipt-lifecycle";
import { getReceipt, loadOpenReceipt } from "./receipt-queries";
import { attachReturnMeta, buildRemainingReturnLines, startReturnReceiptFrom } from "./returns";
import { openReceiptWith, payCash, resetTill, writeColumns } from "./testing";
import type { Receipt } from "./types";

beforeEach(resetTill);

const changeFirst = (receipt: Receipt, patch: object) => updateReceiptLine(receipt, receipt.lines[0]!.id, patch);

test("a receipt is returned in steps, and a cancelled return gives its goods back", () => {
  const sold = payCash(openReceiptWith({ qty: 3, rebatePct: 10 }));
  const first = startReturnReceiptFrom(sold);
  expect(first).toMatchObject({ returnOf: sold.id, total: -27 });
  payCash(changeFirst(first, { qty: -1 }));
  expect(attachReturnMeta(sold)).toMatchObject({
    canReturn: true,
    hasReturns: true,
    lines: [{ returnedQty: 1, partiallyReturned: true, fullyReturned: false }],
  });
  // One of three came back, so two are left. While this second return is open it holds them, and a
  // third finds nothing; cancelling it frees them again.
  const second = startReturnReceiptFrom(sold);
  expect(second.lines[0]?.qty).toBe(-2);
  expect(() => startReturnReceiptFrom(sold)).toThrow("NOTHING_TO_RETURN");
  cancelReceipt({ id: second.id, lines: second.lines });
  expect(buildRemainingReturnLines(sold)[0]?.qty).toBe(-2);
  // A return can't be returned itself.
  expect(buildRemainingReturnLines(first)).toEqual([]);
});

test.each([
  [{ qty: 3, price: 0.35, rebatePct: 5 }, [-0.33, -0.33, -0.34]],
  [{ qty: 3, price: 0.55, rebatePct: 10 }, [-0.5, -0.5, -0.49]],
])("several returns of %j pay back what was paid", (line, refunds) => {
  // Three at 0.35 less 5 % come to 0.9975, paid as 1.00, but one alone gives back 0.33. Two
  // returns pay 0.66, so the last has to pay 0.34. In the second row one alone gives 0.50, and
  // 0.49 is left of 1.49.
  const sold = payCash(openReceiptWith(line));
  const totals = refunds.map(() => {
    const receipt = startReturnReceiptFrom(sold);
    const changed = changeFirst(changeFirst(receipt, { qty: -1 }), { name: "Tee, zurück" });
    return payCash(changed).total;
  });
  expect(totals).toEqual(refunds);
});

test("goods sold on the last of several returns don't keep it from paying back everything", () => {
  const sold = payCash(openReceiptWith({ qty: 2, price: 0.55, rebatePct: 10 }));
  // Two cost 0.99, and the first return gives 0.50 for one. The second is therefore worth 0.49,
  // and goods for 3.00 leave 2.51 to pay.
  payCash(changeFirst(startReturnReceiptFrom(sold), { qty: -1 }));
  const exchange = addCustomLineToReceipt(startReturnReceiptFrom(sold), {
    ...sold.lines[0]!,
    qty: 1,
    price: 3,
    rebatePct: 0,
  });
  expect([sold.total, exchange.total]).toEqual([0.99, 2.51]);
});

test("a return from which everything was taken off becomes a sale with the first goods", () => {
  const receipt = startReturnReceiptFrom(payCash(openReceiptWith({})));
  // The emptied return still names its sale. Goods put into it cut that link, or the new sale
  // would count as a return.
  const emptied = deleteReceiptLine(receipt, receipt.lines[0]!.id);
  expect(emptied.returnOf).toBe(receipt.returnOf);
  const sold = payCash(addCustomLineToReceipt(emptied, { name: "Tee", price: 3, qty: 1, rebatePct: 0, taxRate: 7 }));
  expect([sold.returnOf, attachReturnMeta(sold).canReturn]).toEqual([null, true]);
});

test("cash that was put in is no sale to give back", () => {
  const deposit = startCashMovementReceipt("deposit");
  const paid = payCash(changeFirst(deposit, { price: 50 }));
  expect(attachReturnMeta(paid).canReturn).toBe(false);
  expect(() => startReturnReceiptFrom(paid)).toThrow("NOTHING_TO_RETURN");
});

describe("a return pays out no more than was sold", () => {
  // Two were sold at 10.00 less 5 %, so the return may pay out 19.00 at most.
  test.each([{ qty: -3 }, { qty: 1 }, { price: 10.01 }, { price: -1 }, { rebatePct: 0 }])("%j is refused", (patch) => {
    const receipt = startReturnReceiptFrom(payCash(openReceiptWith({ qty: 2, rebatePct: 5 })));
    const dearer = "price" in patch ? { ...patch, rebatePct: 0 } : patch;
    expect(() => changeFirst(receipt, dearer)).toThrow(/Tee/);
    // A refusal must leave the stored receipt as it was; a smaller refund, 4.00 less 5 %, still
    // goes through.
    expect(getReceipt(receipt.id)).toEqual(receipt);
    expect(changeFirst(receipt, { qty: -1, price: 4 }).total).toBe(-3.8);
  });

  test("empties that the shop paid for cost the same again, whatever else comes back", () => {
    const sold = payCash(openReceiptWith({ price: 3 }, { price: -0.25, qty: 4, name: "Leergut" }));
    const receipt = startReturnReceiptFrom(sold);
    // Four empties at -0.25 took 1.00 off the 3.00. Returned, their line charges that 1.00 again,
    // and a lower price or a rebate would let the customer keep part of it.
    expect([sold.total, receipt.total]).toEqual([2, -2]);
    for (const patch of [{ price: 0 }, { rebatePct: 50 }]) {
      expect(() => updateReceiptLine(receipt, receipt.lines[1]!.id, patch)).toThrow(/Leergut/);
    }
  });

  test("a return that is refused leaves no receipt behind", () => {
    const sold = payCash(openReceiptWith({}));
    const lines = [{ ...sold.lines[0]!, qty: -2, returnedFromLineId: sold.lines[0]!.id }];
    expect(() => fillEmptyReceipt({ lines, returnOf: sold.id }, "return")).toThrow(/Tee/);
    expect(loadOpenReceipt()).toBeNull();
  });

  test("two open returns share what is left", () => {
    const sold = payCash(openReceiptWith({ qty: 2 }));
    // The first return lets go of one piece and the second takes it, so the first can't have it
    // back while both are open.
    const first = changeFirst(startReturnReceiptFrom(sold), { qty: -1 });
    const second = startReturnReceiptFrom(sold);
    expect(second.lines[0]?.qty).toBe(-1);
    expect(() => changeFirst(first, { qty: -2 })).toThrow(/Tee/);
  });

  test("lines that share an id can each come back once", () => {
    const { id } = openReceiptWith({});
    const lines = [1, 2].map((qty) => ({ id: "x", name: "Tee", qty, price: qty, taxRate: 19, rebatePct: 0 }));
    // Both lines go straight into the row with the id x. Of the three pieces that come back under
    // it, the first line accounts for one and the last for two.
    writeColumns(id, { lines_json: JSON.stringify(lines), status: "paid" });
    const sold = getReceipt(id)!;
    expect(startReturnReceiptFrom(sold).lines.map((line) => line.qty)).toEqual([-1, -2]);
    expect(attachReturnMeta(sold)).toMatchObject({ canReturn: false, lines: [{ returnedQty: 1 }, { returnedQty: 2 }] });
  });
});
