import { beforeEach, describe, expect, test } from "vitest";
import { startCashMovementReceipt } from "./cash-movements";
import { addProductToReceipt, deleteReceiptLine, ensureActiveReceipt, updateReceiptLine } from "./line-operations";
import type { SoldProduct } from "./product-expansion";
import { createOpenReceipt } from "./receipt-lifecycle";
import { getReceipt, listReceipts } from "./receipt-queries";
import { ReceiptNotMutableError } from "./receipt-rows";
import { startReturnReceiptFrom } from "./returns";
import { openReceiptWith, payCash, resetTill } from "./testing";
import type { Receipt } from "./types";

const catalog: Record<string, SoldProduct> = {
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
const lookup = { resolveProduct: (id: string) => catalog[id] };
const add = (receipt: Receipt, id: string) => addProductToReceipt(receipt, catalog[id]!, [], lookup)!;
const quantities = (receipt: Receipt) =>
  Object.fromEntries(receipt.lines.map((line) => [line.productId ?? line.name, line.qty]));
const lineOf = (receipt: Receipt, productId: string) => receipt.lines.find((line) => line.productId === productId)!;

beforeEach(resetTill);

describe("sets and options", () => {
  test("a set sells its parts, a box without price only them", () => {
    expect(quantities(add(createOpenReceipt(), "set"))).toEqual({ set: 1, tea: 2, gone: 1 });
    expect(quantities(add(createOpenReceipt(), "box"))).toEqual({ set: 1, tea: 3, gone: 1 });
  });

  test("parts and mandated options follow the quantity, picked options stay", () => {
    let receipt = addProductToReceipt(createOpenReceipt(), catalog.cup!, [catalog.cup!.optionslist![1]!], lookup)!;
    receipt = add(receipt, "cup");
    expect(quantities(receipt)).toEqual({ cup: 2, deposit: 4, lid: 1 });
    receipt = updateReceiptLine(receipt, lineOf(receipt, "cup").id, { qty: 3 }, lookup);
    expect(quantities(receipt)).toEqual({ cup: 3, deposit: 6, lid: 1 });
    receipt = deleteReceiptLine(receipt, lineOf(receipt, "cup").id, lookup);
    expect(quantities(receipt)).toEqual({ lid: 1 });
    expect(getReceipt(receipt.id)).toEqual(receipt);
  });

  test("products merge at any price, options only at their own", () => {
    let receipt = add(createOpenReceipt(), "cup");
    receipt = updateReceiptLine(receipt, lineOf(receipt, "cup").id, { price: 1 }, lookup);
    receipt = updateReceiptLine(receipt, lineOf(receipt, "deposit").id, { price: 1 }, lookup);
    receipt = add(receipt, "cup");
    expect(receipt.lines.map(({ productId, qty, price }) => [productId, qty, price])).toEqual([
      ["cup", 2, 1],
      ["deposit", 2, 1],
      ["deposit", 2, 1.5],
    ]);
  });
});

test("changing or deleting a return line never sells its parts", () => {
  const sold = payCash(updateReceiptLineTo2(add(createOpenReceipt(), "set")));
  let receipt = startReturnReceiptFrom(sold);
  expect(quantities(receipt)).toEqual({ set: -2, tea: -4, gone: -2 });
  receipt = updateReceiptLine(receipt, lineOf(receipt, "set").id, { qty: -1 }, lookup);
  expect(quantities(receipt)).toEqual({ set: -1, tea: -4, gone: -2 });
  receipt = deleteReceiptLine(receipt, lineOf(receipt, "set").id, lookup);
  expect(quantities(receipt)).toEqual({ tea: -4, gone: -2 });
  // Goods sold in exchange stand beside the returned ones.
  expect(add(receipt, "tea").lines.map(({ qty }) => qty)).toEqual([-4, -2, 1]);
});

function updateReceiptLineTo2(receipt: Receipt): Receipt {
  return updateReceiptLine(receipt, lineOf(receipt, "set").id, { qty: 2 }, lookup);
}

test.each([
  ["deposit", 1],
  ["withdrawal", -1],
] as const)("a %s keeps its sign and takes no goods", (kind, sign) => {
  let receipt = startCashMovementReceipt(kind);
  const { id } = receipt.lines[0]!;
  receipt = updateReceiptLine(receipt, id, { price: -50 });
  receipt = updateReceiptLine(receipt, id, { qty: -sign });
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
  expect(addProductToReceipt(created, { type: "category", id: "1" })).toBeNull();
  expect(listReceipts()).toHaveLength(1);
  const shown = openReceiptWith({});
  expect(ensureActiveReceipt({ activeReceipt: shown })).toBe(shown);
});
