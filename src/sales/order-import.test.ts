/*
 * Feeds synced orders through the import and checks the resulting lines and receipts. A table
 * covers the conversion of single items; the other tests run the whole creation and look at what
 * was stored, refused or undone. Receipt counts and numbers rely on the till being reset before
 * each test.
 */
import { beforeEach, expect, test } from "vitest";
import { getDatabase } from "../storage/database";
import { createReceiptFromOrder, orderItemsToReceiptLines } from "./order-import";
import { getReceipt } from "./receipt-queries";
import { resetTill } from "./testing";
import type { SyncOrderItem } from "./types";

beforeEach(resetTill);

test.each<[SyncOrderItem, object]>([
  [{ priceGross: "12.50" }, { price: 12.5, qty: 1, taxRate: 0, name: "Artikel", sku: "", productId: null }],
  [{ priceGross: -3, priceNet: 5 }, { price: 0 }],
  [{ priceGross: 0, priceNet: 5 }, { price: 0 }],
  [
    { priceNet: 10, vat: "19" },
    { price: 11.9, taxRate: 19 },
  ],
  [
    { priceGross: null, priceNet: "8.4034", vat: 0.19 },
    { price: 10, taxRate: 19 },
  ],
  [
    { priceGross: "", priceNet: 8.4, vat: 0.07 },
    { price: 8.988, taxRate: 7 },
  ],
  [{ quantity: "0.5" }, { qty: 0.5 }],
  [{ quantity: 2.5 }, { qty: 2.5 }],
  [{ quantity: -2 }, { qty: 1 }],
  [{ quantity: "two" }, { qty: 1 }],
  [
    { productId: 0, name: " Tee " },
    { productId: null, name: "Tee" },
  ],
  [
    { productId: 12, sku: " T1 " },
    { productId: "12", sku: "T1" },
  ],
])("order item %j becomes %j", (item, line) => {
  expect(orderItemsToReceiptLines({ orderItems: [item] })).toMatchObject([line]);
});

test("an order with a price that is no number becomes no receipt", () => {
  // The comma makes the second price NaN, and that refuses the whole order, its good first item
  // included.
  const orderItems = [{ priceGross: 1.1 }, { priceGross: "2,50" }];
  expect(() => createReceiptFromOrder({ orderNumber: "A-2", orderItems })).toThrow("no number");
});

test("an order becomes one open receipt with its goods, number and customer", () => {
  const receipt = createReceiptFromOrder({
    orderNumber: "A-1",
    externalOrderNumber: " ",
    customerNumber: " K7 ",
    currencyIso: "CHF",
    orderItems: [{ priceGross: 1.1, quantity: 3 }, { priceGross: 2 }, { priceGross: 9, isReturn: "1" }],
  });
  // 3 × 1.1 + 2 = 5.3, as the returned item is left out. The blank external number gives way to
  // the order number.
  expect(receipt).toMatchObject({
    status: "open",
    total: 5.3,
    currency: "CHF",
    customerNumber: "K7",
    externalOrderNumber: "A-1",
  });
  expect(receipt.lines.map(({ id }) => id)).toEqual([
    expect.stringMatching(/^line-order-\d+-x$/),
    expect.stringMatching(/^line-order-\d+-x$/),
  ]);
  expect(new Set(receipt.lines.map(({ id }) => id)).size).toBe(2);
  expect(getReceipt(receipt.id)).toEqual(receipt);
  expect(createReceiptFromOrder({})).toMatchObject({ lines: [], customerNumber: null, externalOrderNumber: null });
});

test("an order that can't be written leaves neither a receipt nor a used number", () => {
  const database = getDatabase();
  // The receipt's insert passes and only the later write of its lines fails, so there is something
  // to roll back.
  database.execute(
    "CREATE TEMP TRIGGER refuse BEFORE UPDATE OF lines_json ON receipts BEGIN SELECT raise(ABORT, 'disk full'); END",
  );
  expect(() => createReceiptFromOrder({ orderItems: [{ priceGross: 1 }] })).toThrow("disk full");
  database.execute("DROP TRIGGER refuse");
  expect(database.execute("SELECT count(*) AS count FROM receipts").rows.item(0)).toEqual({ count: 0 });
  expect(createReceiptFromOrder({}).id).toMatch(/0*1$/);
});
