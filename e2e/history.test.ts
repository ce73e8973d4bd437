/*
 * Drives one till through its past in a single long test: open receipts, closings, and the web
 * shop's orders. The till is paired with a sync server peer, and its history is written straight
 * into its SQLite file between two starts, when the tables exist and no host is running on them.
 * The steps share one page, each going on from the panels that the one before left open or closed.
 * Afterwards the page must have collected no errors and the server no faults.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import { afterEach, expect, test } from "vitest";
import { createBakeryCatalog } from "../peers/bakery/catalog";
import { SyncShop } from "../peers/sync/shop";
import { type SyncServerPeer, startSyncServer } from "../peers/sync-server";
import { DB_NAME } from "../src/storage/schema-layout";
import { findAccessibilityFaults } from "./harness/axe";
import { Cashier } from "./harness/cashier";
import { screenshot } from "./harness/screenshot";
import { type Shop, startShop } from "./harness/shop";

/**
 * Receipts A-1 to A-70 belong to closing 2, A-71 to A-90 to no closing yet. The test names A-1,
 * A-42 and A-70, so they have to stay within the closed ones.
 */
const SOLD = 90;
const CLOSED = 70;
const ORDER = {
  orderId: "77",
  orderNumber: "B-1077",
  externalOrderNumber: "WEB-2041",
  customerNumber: "10042",
  creationDate: "2026-12-24 18:05:11",
  currencyIso: "EUR",
  shippingName: "Café Sonnenschein, Petra Bönninghausen",
  orderItems: [
    {
      orderItemId: "1",
      name: "Dinkel-Vollkornbrot mit Sonnenblumenkernen",
      quantity: "2",
      priceGross: "5.40",
      vat: "7",
    },
    { orderItemId: "2", name: "Brezel", quantity: "12", priceGross: "0.95", vat: "7" },
    { orderItemId: "3", name: "Mehrwegkiste", quantity: "1", priceGross: "3.00", vat: "19", isReturn: "1" },
  ],
};

let server: SyncServerPeer;
let shop: Shop;

afterEach(async () => {
  expect(shop.till.pageErrors).toEqual([]);
  expect(server.faults).toEqual([]);
  await shop.close();
  await server.close();
});

/** Two closed days and the present one, with a receipt of each kind that needs the cashier. */
function fillHistory(dataFolder: string): void {
  const file = new Database(join(dataFolder, DB_NAME));
  // Closing 2 lies one day before the clock, closing 1 on a fixed date. %f writes seconds with
  // three decimals, the form that toISOString gives the receipts.
  file.exec(`INSERT INTO reconciliations (id, created_at)
    VALUES (1, '2026-09-01T18:00:00.000Z'), (2, strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-1 day'))`);
  const insert = file.prepare(`INSERT INTO receipts (id, status, total, lines_json, created_at, completed_at,
      payment_method, cash_given, cash_change, reconciliation_id, synced, tse_error, tse_finish_json, customer_id)
    VALUES (@id, @status, 3.8, @lines, @at, @at, @method, 5, 1.2, @closing, '1', @error, @finish, @customer)`);
  const add = (id: string, minutesAgo: number, rest: object = {}) =>
    insert.run({
      id,
      status: "paid",
      method: "cash",
      at: new Date(Date.now() - minutesAgo * 60_000).toISOString(),
      closing: null,
      error: null,
      finish: '{"signatureValue":"x"}',
      customer: null,
      lines: JSON.stringify([
        { id: "1", productId: null, name: `Roggenbrot ${id}`, qty: 1, price: 3.8, taxRate: 7, rebatePct: 0 },
      ]),
      ...rest,
    });
  // Higher numbers are newer: A-1 is 2999 minutes old, A-90 is 2910. Where number % 7 is 0 the
  // receipt has the customer, so A-42 has one and A-1 has none.
  for (let number = 1; number <= SOLD; number++) {
    const isClosed = number <= CLOSED;
    add(`A-${number}`, 3000 - number, { closing: isClosed ? 2 : null, customer: number % 7 ? null : "10042" });
  }
  add("UNSIGNED", 20, { error: "not_open", finish: null, method: "card" });
  add("WAITING", 10, { status: "pending", finish: null, method: "card" });
  file.close();
}

test("receipts are found, signed, taken back; past days and the shop's orders open beside the catalog", async () => {
  server = await startSyncServer({ shop: new SyncShop({ catalog: createBakeryCatalog(), orders: [ORDER] }) });
  shop = await startShop({ syncServer: server });
  // The callback runs after the old host has ended and before the new one starts. shop.till is
  // still the closed till then; its folder is there because startShop passed it in, and startTill
  // removes only folders it made itself.
  const { page } = await shop.restart(() => fillHistory(shop.till.dataFolder));
  const cashier = new Cashier(page);
  const get = (testId: string) => page.getByTestId(testId);
  const shots = async (name: string) => {
    if (process.env.SHOTS) await screenshot(page, `history-${name}`);
  };

  // A start goes on with the card payment that waits; its receipt is found again in the list.
  await cashier.press("receipt-close");
  await cashier.press("receipt-nav-all");
  await get("receipt-row-WAITING").waitFor();
  await shots("list");
  expect(await findAccessibilityFaults(page)).toEqual([]);

  await cashier.press("receipt-row-UNSIGNED");
  await get("receipt-restart-warning").waitFor();
  await shots("unsigned");
  await cashier.holdAndConfirm("receipt-restart-tse");
  await get("receipt-restart-warning").waitFor({ state: "detached" });
  await shots("signed");
  await cashier.press("panel-receipt-detail-close");

  await cashier.press("receipt-row-WAITING");
  await shots("pending");
  await expect(get("receipt-action-cancel").count()).resolves.toBe(0);
  await cashier.press("receipt-action-park");

  await cashier.press("receipts-search");
  await page.locator("[data-testid=receipts-search-field]:focus").waitFor();
  // This is no single piece of "Roggenbrot A-42", so the words have to match one by one. A-42 is
  // in closing 2, so the search must reach beyond the present day.
  await page.keyboard.type("Roggen A-42");
  await get("receipt-row-A-42").waitFor();
  await shots("search");
  await cashier.press("receipt-row-A-42");
  await get("panel-receipt-detail").getByText("Zurück: 1,20 €").waitFor();
  await shots("detail");
  await cashier.press("panel-receipt-detail-close");

  await cashier.press("receipts-previous");
  await cashier.press("lookback-months");
  await get("closing-row-1").waitFor({ state: "detached" });
  await shots("closings");
  await cashier.press("closing-row-2");
  await get("receipt-row-A-70").waitFor();
  await shots("closing");
  await get("receipt-row-A-70").hover();
  await expect
    .poll(async () => {
      // The wheel scrolls what is under the pointer, hence the hover. A-1 is the oldest of 70
      // receipts, so each poll goes 2,000 pixels further until it shows.
      await page.mouse.wheel(0, 2_000);
      return get("receipt-row-A-1").isVisible();
    })
    .toBe(true);
  await cashier.press("panel-closing-receipts-close");
  await cashier.press("panel-reconciliation-history-close");
  await cashier.press("panel-receipts-close");

  await cashier.press("receipt-nav-search");
  await get("order-search-orderQuery").fill("brezel");
  const malformed = [null, "B-1", { ...ORDER, orderItems: "Brezel" }];
  // Unlike the three malformed entries, this one is wrong only in parts, a number as name and a
  // null item, and still has to be listed.
  const order = { ...ORDER, shippingName: 7, orderItems: [null, ...ORDER.orderItems] };
  server.misbehave({ on: "order", body: JSON.stringify([...malformed, order]) });
  await cashier.press("order-search-start");
  await page.getByText("WEB-2041 · 10042 · 2026-12-24 18:05:11").waitFor();
  await shots("orders");
  server.misbehave({ on: "order", status: 503 });
  await cashier.press("order-search-start");
  await get("order-search-error").waitFor();
  await shots("orders-failed");
  // The failed search has to leave the earlier result in place, or there would be nothing to press
  // here.
  await cashier.press(page.getByText("WEB-2041 · 10042"));
  // 2 x 5.40 and 12 x 0.95 make 10.80 + 11.40 = 22.20. The crate marked isReturn adds nothing.
  await get("order-preview").getByText("22,20 €").waitFor();
  await shots("order");
  await cashier.press("order-open");
  await get("receipt-panel").getByText("WEB-2041").waitFor();
});
