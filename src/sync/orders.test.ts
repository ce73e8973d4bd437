/*
 * Checks the order payload built from a receipt, then runs the upload against a paired test
 * server. The first tests only turn receipts and answers into values and compare them. The later
 * ones sell receipts, make the server reject, fail or hang, and compare what it received with the
 * ids in order of sale. Those tests share `server` and the one `orderWorker`, so each resets the
 * till first and teardown cancels the worker before closing the server.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { findOrderFault } from "../../peers/sync/order-form";
import type { SyncServerPeer } from "../../peers/sync-server";
import { listUnsyncedPaidReceipts } from "../sales/receipt-queries";
import { openReceiptWith, payCash, resetTill } from "../sales/testing";
import type { Receipt, ReceiptLine } from "../sales/types";
import { startPairedServer } from "../testing/sync-peer";
import { buildOrderPayload, formatOrderDate, orderResultIsOk } from "./order-payload";
import { orderWorker } from "./order-worker";
import { requestOrderSync, runSyncCycle } from "./service";
import { setCompanyUuidVerified } from "./status";

const line = (values: Partial<ReceiptLine> = {}): ReceiptLine => ({
  id: "l1",
  productId: null,
  name: "Tee",
  qty: 1,
  price: 10,
  taxRate: 19,
  rebatePct: 0,
  ...values,
});
const receipt = (values: Partial<Receipt> = {}) =>
  ({
    id: "R-1",
    currency: "EUR",
    total: 19.99,
    lines: [line()],
    createdAt: "2025-03-07T08:05:00.000Z",
    completedAt: null,
    paymentMethod: "cash",
    cashGiven: null,
    cashChange: null,
    returnOf: null,
    customerNumber: null,
    externalOrderNumber: null,
    ...values,
  }) as Receipt;

// Each row gives what the receipt changes, the fields expected in the order and, if named, those
// of its first item. Fields not listed are ignored. With the default line, 10.00 gross at 19 % is
// 8.40 net, and half of it taken back is 4.20 net of 5.00.
test.each<[what: string, Partial<Receipt>, order: object, item?: object]>([
  [
    "cash",
    { cashGiven: 20, cashChange: 0.01 },
    { paymentMethodName: "BAR", payments: [{ amount: "19.99" }], amountGiven: "20.00", amountBack: "0.01" },
    { priceNet: String(10 / 1.19), priceGross: "10.00", vat: "19.00", quantity: "1", totalPriceNet: "8.40" },
  ],
  ["card", { paymentMethod: "card" }, { paymentMethodName: "KARTE", amountGiven: "19.99", amountBack: "0" }],
  [
    "invoice",
    { paymentMethod: "invoice", customerNumber: " 7 " },
    {
      paymentMethodName: "Rechnung",
      payments: [{ amount: "0" }],
      amountGiven: "0",
      totalGross: "10.00",
      customerNumber: "7",
    },
  ],
  [
    "return",
    { returnOf: "R-0", total: -5, lines: [line({ qty: -0.5 })], note: "Storno: R-0" },
    { note: "Storno: R-0", payments: [{ amount: "5.00" }], totalNet: "4.20", totalGross: "5.00" },
    { isReturn: "1", quantity: "-0.5", totalPriceGross: "5.00" },
  ],
  [
    "lines of both signs: the net is that of what was paid",
    { externalOrderNumber: "A-7", lines: [line({ price: 11.9 }), line({ price: 5.95, qty: -1 })] },
    { note: "Auftrag: A-7", totalGross: "5.95", totalNet: "5.00" },
  ],
  [
    "rebate, weight and a rate stored as a fraction",
    { externalOrderNumber: "R-1", lines: [line({ qty: 1.23456, price: 5, rebatePct: 10, taxRate: 0.07, sku: " A " })] },
    { note: "" },
    { quantity: "1.235", priceGross: "4.50", discountPercent: "10", vat: "7.00", sku: "A", isReturn: "0" },
  ],
])("the order of a receipt: %s", (_what, values, order, item = {}) => {
  const built = buildOrderPayload(receipt(values));
  expect(built).toMatchObject(order);
  expect(built.orderItems[0]).toMatchObject(item);
  expect(findOrderFault(built)).toBeUndefined();
  // toMatchObject would let an unexpected customer number pass, so the key's presence is compared
  // apart.
  expect("customerNumber" in built).toBe("customerNumber" in order);
});

test("money moved into the drawer is no article, but part of the total", () => {
  // Array lengths are compared too, so the empty `orderItems` proves that neither the deposit nor
  // the line with quantity 0 became an item.
  const lines = [line({ cashMovement: "deposit", taxRate: 0, price: 50 }), line({ qty: 0 })];
  expect(buildOrderPayload(receipt({ lines }))).toMatchObject({ orderItems: [], totalGross: "50.00" });
  // Built from local time and passed as UTC, so the expected text holds in whatever time zone the
  // test runs.
  expect(formatOrderDate(new Date(2025, 2, 7, 9, 5).toISOString())).toBe("2025-03-07 09:05:00");
  expect([formatOrderDate(null), formatOrderDate("soon")]).toEqual(["", ""]);
});

test("only the server's word for this receipt accepts it", () => {
  // An entry with this receipt's id outranks one without an id, in both directions. A lone entry
  // without an id counts, and the status may be in lower case.
  const accepted = [[{ status: "ok" }], [{ status: "NO" }, { externalOrderId: "R-1", status: "OK" }]];
  const refused = [{ status: "OK" }, [], null, [{ status: "OK" }, { externalOrderId: "R-1", status: "NO" }]];
  expect(accepted.map((answer) => orderResultIsOk(answer, "R-1"))).toEqual([true, true]);
  expect(refused.map((answer) => orderResultIsOk(answer, "R-1"))).toEqual([false, false, false, false]);
});

let server: SyncServerPeer | undefined;
beforeEach(() => {
  setCompanyUuidVerified(true);
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(async () => {
  orderWorker.cancel();
  await server?.close();
  server = undefined;
});

const sell = (count: number) => Array.from({ length: count }, () => payCash(openReceiptWith({ price: 3 })).id);
const countPosts = () => server!.requests.filter(({ method }) => method === "POST").length;

test("receipts that the server rejects don't keep newer ones back, and are tried ever less often", async () => {
  resetTill();
  server = await startPairedServer();
  // Sold first and sent first, so the 60 answers of `[]` fall on these: an empty list accepts
  // nothing.
  const rejected = sell(60);
  const sold = sell(60);
  server.misbehave({ on: "order", body: "[]", times: 60 });
  const result = await requestOrderSync();
  expect(result).toMatchObject({ syncedCount: 60, failedCount: 60 });
  expect([...server.shop.orders.keys()]).toEqual(sold);
  expect(listUnsyncedPaidReceipts({ limit: 100 }).map(({ id }) => id)).toEqual(rejected);

  server.misbehave({ on: "order", body: "[]", times: 10_000 });
  const start = Math.ceil(performance.now());
  const clock = vi.spyOn(performance, "now");
  const triedAt: number[] = [];
  for (let minute = 0; minute <= 240; minute++) {
    clock.mockReturnValue(start + minute * 60_000 + 30_000);
    const before = countPosts();
    await requestOrderSync();
    expect(orderWorker.getSnapshot()).toMatchObject({ pendingCount: 60, lastError: null });
    if (countPosts() > before) triedAt.push(minute);
  }
  // The gaps are 2, 4, 8, 16 and 32 minutes, then 60 each time: the pause doubles up to an hour.
  // The next attempt would be due at 243, after the loop has ended.
  expect(triedAt).toEqual([1, 3, 7, 15, 31, 63, 123, 183]);

  // The clock stands at minute 240, so the pause still runs and neither `start` nor a plain
  // request sends the 60 again. A full sync cycle does.
  server.behave();
  orderWorker.start();
  await requestOrderSync();
  expect(server.shop.orders.size).toBe(60);
  await runSyncCycle();
  await vi.waitFor(() => expect(server!.shop.orders.size).toBe(120));
});

test("a server that fails is left alone, and one that breaks down on some receipts gets the others", async () => {
  resetTill();
  server = await startPairedServer();
  const sold = sell(120);
  // Fifty failures in a row end the pass with 70 receipts untried. The next pass begins with those
  // 70 and takes the 50 that failed last.
  server.misbehave({ on: "order", status: 500, times: 50 });
  await requestOrderSync();
  expect([countPosts(), server.shop.orders.size]).toEqual([50, 0]);
  await requestOrderSync();
  expect([...server.shop.orders.keys()]).toEqual([...sold.slice(50), ...sold.slice(0, 50)]);
});

test("an order whose answer got lost is kept once, and a cancelled upload never runs beside the next one", async () => {
  resetTill();
  server = await startPairedServer();
  const ids = sell(3);
  // Keeps the first order unanswered until its upload is cancelled and the next one is already
  // requested.
  const letPass = server.hold("/order?");
  const cancelled = requestOrderSync();
  await vi.waitFor(() => expect(countPosts()).toBe(1));
  orderWorker.cancel();
  const next = requestOrderSync();
  letPass();
  expect(await cancelled).toMatchObject({ cancelled: true });
  expect(await next).toMatchObject({ syncedCount: 3 });
  // The first order is posted twice, since its answer no longer counted for the cancelled pass.
  // The others follow once each, in order, which overlapping passes would upset. The server ends
  // up with three orders all the same.
  expect(
    server.requests
      .filter(({ method }) => method === "POST")
      .map(({ body }) => JSON.parse(body.toString()).orders[0].orderId),
  ).toEqual([ids[0], ...ids]);
  expect([...server.shop.orders.keys()]).toEqual(ids);
});
