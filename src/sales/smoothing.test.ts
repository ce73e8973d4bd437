/*
 * Checks how a receipt is smoothed by coins, rounded up to the next whole unit and set back again.
 * The functions ending in OnReceipt store their result and the others only compute it, so the
 * tests hand each returned receipt on to the next call.
 */
import { beforeEach, expect, test } from "vitest";
import { startCashMovementReceipt } from "./cash-movements";
import { addCustomLineToReceipt, updateReceiptLine } from "./line-operations";
import { getReceipt } from "./receipt-queries";
import { startReturnReceiptFrom } from "./returns";
import * as smoothing from "./smoothing";
import { openReceiptWith, payCash, resetTill } from "./testing";

beforeEach(resetTill);

test("rounding up, coins and reset work on one line", () => {
  const receipt = openReceiptWith({ price: 17.35, taxRate: 0.07 }, { price: 5, qty: 0, taxRate: 19 });
  // The goods give the rate, 0.07 read as 7 %; the line at 19 % has quantity 0 and doesn't count.
  const withCoin = smoothing.addCoinSmoothTotalOnReceipt(receipt, 0.5)!;
  expect(withCoin.lines[2]).toMatchObject({ name: "Summe glätten", price: 0.5, taxRate: 7, isSmoothTotal: true });
  // 17.85 needs 0.15 more, which joins the coin on its line: 0.65 under the same id.
  const rounded = smoothing.roundUpSmoothTotalOnReceipt(withCoin)!;
  expect(rounded).toMatchObject({ total: 18, lines: [{}, {}, { id: withCoin.lines[2]?.id, price: 0.65 }] });
  expect(smoothing.getSmoothTotalAmount(rounded)).toBe(0.65);
  expect(smoothing.roundUpSmoothTotal(rounded)).toBeNull();
  expect(smoothing.resetSmoothTotalOnReceipt(rounded)?.lines).toEqual(receipt.lines);
  expect(getReceipt(receipt.id)?.total).toBe(17.35);
});

test("nothing to do changes nothing", () => {
  const empty = openReceiptWith();
  const refund = openReceiptWith({ price: 1.5, qty: -1 });
  for (const receipt of [empty, refund, null]) expect(smoothing.roundUpSmoothTotal(receipt)).toBeNull();
  for (const amount of [0, -1, "x"]) expect(smoothing.addCoinSmoothTotal(refund, amount)).toBeNull();
  expect(smoothing.addCoinSmoothTotal(empty, 1)).toBeNull();
});

test("cash put into the drawer is not rounded", () => {
  const deposit = startCashMovementReceipt("deposit");
  // Goods for 10.50 would be rounded up by 0.50.
  const counted = updateReceiptLine(deposit, deposit.lines[0]!.id, { price: 10.5 });
  expect(smoothing.smoothRoundUpDeltaCents(counted)).toBe(0);
  expect(smoothing.addCoinSmoothTotalOnReceipt(counted, 1)).toBeNull();
});

test("an edited line and a free line of the same name count as smoothing", () => {
  const receipt = openReceiptWith({ name: " Summe glätten ", qty: 2, price: 0.3, rebatePct: 50 });
  // The line was worth 2 times 0.30 less 50 %, so 0.30, and the coin makes it 1.30 at quantity 1.
  // No other goods give a rate, hence 0.
  expect(smoothing.addCoinSmoothTotal(receipt, 1)?.lines).toMatchObject([
    { qty: 1, price: 1.3, rebatePct: 0, taxRate: 0 },
  ]);
  expect(smoothing.resetSmoothTotal(receipt)?.lines).toEqual([]);
});

test("smoothing that is given back stays a return when goods are sold in exchange", () => {
  const sold = payCash(smoothing.roundUpSmoothTotalOnReceipt(openReceiptWith({ price: 1.35 }))!);
  const returned = startReturnReceiptFrom(sold);
  const exchange = addCustomLineToReceipt(returned, { name: "Kaffee", price: 5.2, qty: 1, rebatePct: 0, taxRate: 19 });
  // The return gives back 2.00, of which 0.65 is smoothing, and the coffee costs 5.20. The
  // remaining 3.20 is rounded up by 0.80 in a new line; the returned one stays as it is.
  const rounded = smoothing.roundUpSmoothTotalOnReceipt(exchange)!;
  expect(rounded.total).toBe(4);
  expect(rounded.lines.slice(0, 2)).toEqual(returned.lines);
  expect(smoothing.resetSmoothTotal(rounded)?.lines).toEqual(exchange.lines);
});
