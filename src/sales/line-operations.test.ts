/*
 * Exercises changes to receipt lines together with what must follow them: parts, deposits, returns
 * and cash movements. A change saves the receipt and hands back its new state, so the next step
 * has to work on that result. Most tests look goods up in a fixed table through the resolver in
 * the options, and the till is reset before each test.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { startCashMovementReceipt } from "./cash-movements";
import {
  addProductToReceipt,
  deleteReceiptLine,
  ensureActiveReceipt,
  openLineEdit,
  updateReceiptLine,
} from "./line-operations";
import { createOpenReceipt } from "./receipt-lifecycle";
import { getReceipt, listReceipts } from "./receipt-queries";
import { ReceiptNotMutableError } from "./receipt-rows";
import { startReturnReceiptFrom } from "./returns";
import { GOODS, openReceiptWith, payCash, resetTill } from "./testing";
import type { Receipt } from "./types";

const lookup = { resolveProduct: (id: string) => GOODS[id] };
const add = (receipt: Receipt, id: string) => addProductToReceipt(receipt, GOODS[id]!, [], lookup)!;
/**
 * Lines with the same product collapse into the last one here, so tests that expect two such lines
 * map over the lines instead.
 */
const quantities = (receipt: Receipt) =>
  Object.fromEntries(receipt.lines.map((line) => [line.productId ?? line.name, line.qty]));
const lineOf = (receipt: Receipt, productId: string) => receipt.lines.find((line) => line.productId === productId)!;

beforeEach(resetTill);

describe("sets and options", () => {
  test("a set sells its parts, a box without price only them", () => {
    expect(quantities(add(createOpenReceipt(), "set"))).toEqual({ set: 1, tea: 2, gone: 1 });
    // The box leaves no line of its own, and its tea comes to 3 where a set alone brings 2.
    expect(quantities(add(createOpenReceipt(), "box"))).toEqual({ set: 1, tea: 3, gone: 1 });
  });

  test("parts and mandated options follow the quantity, picked options stay", () => {
    let receipt = addProductToReceipt(createOpenReceipt(), GOODS.cup!, [GOODS.cup!.optionslist![1]!], lookup)!;
    receipt = add(receipt, "cup");
    expect(quantities(receipt)).toEqual({ cup: 2, deposit: 4, lid: 1 });
    receipt = updateReceiptLine(receipt, lineOf(receipt, "cup").id, { qty: 3 }, lookup);
    expect(quantities(receipt)).toEqual({ cup: 3, deposit: 6, lid: 1 });
    // Deleting counts as quantity 0: the delta of -3 takes all 6 deposits off, and a line that
    // reaches 0 is removed.
    receipt = deleteReceiptLine(receipt, lineOf(receipt, "cup").id, lookup);
    expect(quantities(receipt)).toEqual({ lid: 1 });
    expect(getReceipt(receipt.id)).toEqual(receipt);
  });

  test("products merge at any price, options only at their own", () => {
    let receipt = add(createOpenReceipt(), "cup");
    receipt = updateReceiptLine(receipt, lineOf(receipt, "cup").id, { price: 1 }, lookup);
    receipt = updateReceiptLine(receipt, lineOf(receipt, "deposit").id, { price: 1 }, lookup);
    // The cup merges and keeps its changed price of 1, but the new deposit at 1.5 finds no line at
    // that price and gets its own.
    receipt = add(receipt, "cup");
    expect(receipt.lines.map(({ productId, qty, price }) => [productId, qty, price])).toEqual([
      ["cup", 2, 1],
      ["deposit", 2, 1],
      ["deposit", 2, 1.5],
    ]);
  });
});

describe("the quantity of a line goes there and back", () => {
  test.each<[string, string, string[], number[]]>([
    ["below zero with a deposit", "cup", [], [-1, -2, 1]],
    ["with a deposit that was taken off", "cup", ["deposit"], [2, -1, 1]],
    ["with a part that was taken off", "set", ["tea"], [2, 3, 1]],
  ])("%s", (_name, id, removed, steps) => {
    let receipt = add(add(createOpenReceipt(), "lid"), id);
    for (const part of removed) receipt = deleteReceiptLine(receipt, lineOf(receipt, part).id, lookup);
    const before = receipt;
    const line = lineOf(receipt, id);
    // Taken once, after the removals, and shared by all steps: the last step is back at the opened
    // quantity, so the delta from here is 0 and no part that was taken off reappears.
    const options = { ...lookup, opening: openLineEdit(receipt.lines) };
    for (const qty of steps) receipt = updateReceiptLine(receipt, line.id, { qty }, options);
    // Compares whole lines, so ids and order have to survive too.
    expect(receipt.lines).toEqual(before.lines);
  });

  test("what else came onto the receipt meanwhile stays", () => {
    let receipt = add(createOpenReceipt(), "cup");
    const options = { ...lookup, opening: openLineEdit(receipt.lines) };
    const { id } = lineOf(receipt, "cup");
    receipt = add(updateReceiptLine(receipt, id, { qty: 2 }, options), "tea");
    // Replaying the edit from the opening doesn't give the tea, so the change counts from the
    // current lines: deposit 4 - 2 = 2.
    expect(quantities(updateReceiptLine(receipt, id, { qty: 1 }, options))).toEqual({ cup: 1, deposit: 2, tea: 1 });
  });
});

describe("what came with goods goes back with them", () => {
  function returnTwo(id: string): Receipt {
    const receipt = add(add(createOpenReceipt(), id), id);
    return startReturnReceiptFrom(payCash(receipt));
  }

  test("one of two cups pays one deposit, also when its price has changed since", () => {
    const receipt = returnTwo("cup");
    const { id } = lineOf(receipt, "cup");
    const [deposit, ...others] = GOODS.cup!.optionslist!;
    const dearer = { ...GOODS.cup, optionslist: [{ ...deposit, price: 9 }, ...others] };
    for (const options of [lookup, { resolveProduct: () => dearer }]) {
      // From -2 to -1 is a delta of 1, which moves the deposit from -4 to -2. At the changed price
      // no line matches, so the first return line of the article is taken.
      expect(quantities(updateReceiptLine(receipt, id, { qty: -1 }, options))).toEqual({ cup: -1, deposit: -2 });
      // Writes the lines of the unchanged receipt back, so that the next round starts from -2 in
      // the store as well.
      updateReceiptLine(receipt, id, { qty: -2 }, options);
    }
    expect(quantities(deleteReceiptLine(receipt, id, lookup))).toEqual({});
  });

  test("never more than is left, and nothing that was taken off the return", () => {
    let receipt = returnTwo("set");
    const { id } = lineOf(receipt, "set");
    expect(quantities(receipt)).toEqual({ set: -2, tea: -4, gone: -2 });
    receipt = updateReceiptLine(receipt, id, { qty: -1 }, lookup);
    receipt = updateReceiptLine(receipt, lineOf(receipt, "tea").id, { qty: -3 }, lookup);
    receipt = deleteReceiptLine(receipt, lineOf(receipt, "gone").id, lookup);
    receipt = updateReceiptLine(receipt, id, { qty: -2 }, lookup);
    // Tea would go from -3 to -5 but stops at the 4 that are left; the deleted part has no line to
    // move and stays off.
    expect(quantities(receipt)).toEqual({ set: -2, tea: -4 });
    // Goods sold in exchange stand beside the returned ones.
    expect(add(receipt, "tea").lines.map(({ qty }) => qty)).toEqual([-2, -4, 1]);
  });
});

test("returned goods and cash movements keep their tax rate", () => {
  for (const receipt of [startCashMovementReceipt("deposit"), startReturnReceiptFrom(payCash(openReceiptWith({})))]) {
    const { id, taxRate } = receipt.lines[0]!;
    // The line's own rate is put over the patched one, while the price goes through.
    expect(updateReceiptLine(receipt, id, { taxRate: 7, price: 5 }).lines[0]).toMatchObject({ taxRate, price: 5 });
  }
});

test.each([
  ["deposit", 1],
  ["withdrawal", -1],
] as const)("a %s keeps its sign and amount and takes no goods", (kind, sign) => {
  let receipt = startCashMovementReceipt(kind);
  const { id } = receipt.lines[0]!;
  receipt = updateReceiptLine(receipt, id, { price: -50 });
  // Neither the opposite quantity nor the rebate may change the total.
  receipt = updateReceiptLine(receipt, id, { qty: -sign, rebatePct: 10 });
  expect(receipt.total).toBe(50 * sign);
  expect(() => add(receipt, "tea")).toThrow(ReceiptNotMutableError);
});

test("a cash movement reuses an empty receipt, else opens its own", () => {
  const empty = createOpenReceipt();
  expect(startCashMovementReceipt("deposit").id).toBe(empty.id);
  expect(startCashMovementReceipt("deposit").id).not.toBe(empty.id);
  expect(() => startCashMovementReceipt("Deposit" as never)).toThrow("INVALID_CASH_MOVEMENT");
});

test("selling goes into the receipt on the screen, else the stored one, else a new one", () => {
  const created = ensureActiveReceipt({});
  expect(ensureActiveReceipt({ activeReceipt: null }).id).toBe(created.id);
  // A category is refused before anything is saved, which leaves one receipt in the list.
  expect(addProductToReceipt(created, { type: "category", id: "1" })).toBeNull();
  expect(listReceipts()).toHaveLength(1);
  const shown = openReceiptWith({});
  // The receipt on the screen comes back as the same object, without a look at the store.
  expect(ensureActiveReceipt({ activeReceipt: shown })).toBe(shown);
});
