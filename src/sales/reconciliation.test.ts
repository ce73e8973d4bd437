/*
 * Checks the closing of a day, its report, its due date and its history against the till's
 * database. The tests make receipts through the sales functions, close them with
 * createReconciliation and compare what is stored or reported afterwards. Dates and TSE answers
 * that a test needs to be special are written straight into the columns. Database and registered
 * services are shared, so each test relies on resetTill having run before it.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { bytesToBase64 } from "../base/bytes";
import { store } from "../storage/app-store";
import { getDatabase } from "../storage/database";
import { startCashMovementReceipt } from "./cash-movements";
import { receiptWriteArgs, updateReceiptLine } from "./line-operations";
import { computePeriodMetrics } from "./period-metrics";
import { cancelReceipt, completeInvoiceReceipt, createOpenReceipt, finalizeReceipt } from "./receipt-lifecycle";
import * as reconciliation from "./reconciliation";
import { registerSalesServices } from "./services";
import { openReceiptWith, payCash, resetTill, writeColumns } from "./testing";

beforeEach(resetTill);

const HOUR_MS = 3_600_000;

test("an open receipt blocks the closing, and nothing is written", async () => {
  const paid = payCash(openReceiptWith({}));
  createOpenReceipt();
  await expect(reconciliation.createReconciliation()).rejects.toMatchObject({ code: "RECONCILIATION_BLOCKED" });
  expect(await reconciliation.getLastReconciliation()).toBeNull();
  // The paid receipt is still unassigned: the refused closing must not have taken it.
  expect(await reconciliation.countUnreconciledCloseableReceipts()).toBe(1);
  expect((await reconciliation.buildOpenPeriodMetrics()).firstReceipt?.id).toBe(paid.id);
});

test("a second press gets the same closing, the next day its own", async () => {
  payCash(openReceiptWith({}));
  const first = reconciliation.createReconciliation();
  const presses = [first, reconciliation.createReconciliation()];
  // A press that the browser held back while the statements ran.
  setTimeout(() => presses.push(reconciliation.createReconciliation()));
  // By now the timer above has fired. It was set before the one closeDay waits for, so its press
  // still found the closing in progress, and `presses` has three entries.
  const { id } = await first;
  expect((await Promise.all(presses)).map((closing) => closing.id)).toEqual(presses.map(() => id));
  // Once the closing has settled, the shared promise is cleared and a press starts a new one.
  expect((await reconciliation.createReconciliation()).id).toBe(id + 1);
  expect((await reconciliation.getLastReconciliation())?.id).toBe(id + 1);
});

test("a closing that is stored is a success, whatever fails afterwards", async () => {
  // Storing uses the synchronous `execute`, so the rejection first hits the reading of the due
  // date, after the closing is written. closeDay logs it, hence the silenced console.
  vi.spyOn(getDatabase(), "executeAsync").mockRejectedValueOnce(new Error("no answer"));
  vi.spyOn(console, "error").mockImplementationOnce(() => {});
  const { id } = await reconciliation.createReconciliation();
  expect((await reconciliation.getLastReconciliation())?.id).toBe(id);
  vi.restoreAllMocks();
});

test("figures of a closing", async () => {
  payCash(openReceiptWith({ price: 10 }));
  finalizeReceipt({ id: openReceiptWith({ price: 5, qty: -1 }).id });
  const invoice = completeInvoiceReceipt(receiptWriteArgs(openReceiptWith({ price: 100 })));
  cancelReceipt(receiptWriteArgs(openReceiptWith({ price: 11.9 })));
  for (const [kind, price] of [
    ["deposit", 50],
    ["withdrawal", 20],
  ] as const) {
    const movement = startCashMovementReceipt(kind);
    payCash(updateReceiptLine(movement, movement.lines[0]!.id, { price }));
  }
  // Sorts the invoice before the receipts completed today. Its 100 appears in neither sales nor
  // cash.
  writeColumns(invoice.id, { completed_at: "2020-01-01T00:00:00.000Z" });
  const open = await reconciliation.buildOpenPeriodMetrics();
  // Gross is 10 - 5 = 5, net 5 / 1.19 = 4.20, tax 0.80. The drawer holds 10 + 50 - 20 = 40, as the
  // refund went by card. The cancelled 11.90 is only listed.
  expect(open).toMatchObject({
    receiptCount: 6,
    firstReceipt: { id: invoice.id },
    salesCount: 1,
    salesGross: 10,
    returnsGross: -5,
    grossTotal: 5,
    netTotal: 4.2,
    taxTotal: 0.8,
    taxRows: [{ rate: 19, net: 4.2, tax: 0.8, gross: 5 }],
    paymentTotals: { cash: 10, card: -5 },
    cancelled: [{ gross: 11.9, net: 10, reason: "" }],
    deposits: 50,
    withdrawals: 20,
    cashBalance: 40,
  });
  const { id } = await reconciliation.createReconciliation();
  const { currency, receiptCount, ...figures } = open;
  const report = await reconciliation.buildReconciliationReport(id);
  expect(report).toMatchObject({ currency, reconciliation: { id }, previousReconciliation: null, cashBalance: 40 });
  expect(report?.taxRows).toEqual(figures.taxRows);
  // Nothing is left to take, so the 40 comes wholly from the closing before.
  const next = await reconciliation.createReconciliation();
  expect(await reconciliation.buildReconciliationReport(next.id)).toMatchObject({
    previousReconciliation: { id },
    cashBalanceOld: 40,
    cashBalance: 40,
    firstReceipt: null,
    grossTotal: 0,
  });
  expect(await reconciliation.buildReconciliationReport(next.id + 1)).toBeNull();
});

test("a closing names the TSE that signed it, whatever TSE the till has now", async () => {
  registerSalesServices({ getTseSerial: () => "of today" });
  // "{}" is enough to count as signed: it parses to a finish record with empty fields, whereas
  // null gives no record.
  const sell = (serialNumber: string, clientId: string, isSigned: boolean) =>
    writeColumns(payCash(openReceiptWith({})).id, {
      tse_start_json: JSON.stringify({ serialNumber, clientId }),
      tse_finish_json: isSigned ? "{}" : null,
    });
  const describeClosing = async () => {
    const { id } = await reconciliation.createReconciliation();
    const { serial, cashRegisterId } = (await reconciliation.buildReconciliationReport(id))!;
    return [serial, cashRegisterId];
  };
  const today = await describeClosing();
  expect(today[0]).toBe("of today");
  sell("TSE-1", "Kasse 1", true);
  // 32 bytes make 43 Base64 characters and a "=", the form that describeSerial turns into
  // hexadecimal. These bytes also bring "+" and "/" into the text.
  sell(bytesToBase64(new Uint8Array(32).fill(0xfb)), "Kasse 2", true);
  sell("TSE-3", "Kasse 3", false);
  // Receipts are searched from the newest: Kasse 3 is passed over as unsigned, so Kasse 2 comes
  // before Kasse 1.
  expect(await describeClosing()).toEqual(["FB".repeat(32), "Kasse 2"]);
  // 64 hexadecimal digits don't fit the Base64 pattern and stay as written. The empty client id
  // falls back to the till's own.
  sell("7a".repeat(32), "", true);
  expect(await describeClosing()).toEqual(["7a".repeat(32), today[1]]);
  registerSalesServices({ getTseSerial: () => "" });
});

test("tax comes from the turnover of a rate, not from taxes rounded for each receipt", () => {
  const receipt = payCash(openReceiptWith({ price: 2.49 }));
  // Rounded singly, each receipt would have 0.40 tax, 400.00 in all; 2490 - 2490 / 1.19 gives
  // 397.56.
  expect(computePeriodMetrics(Array(1000).fill(receipt), 0)).toMatchObject({
    taxRows: [{ rate: 19, net: 2092.44, tax: 397.56, gross: 2490 }],
    taxTotal: 397.56,
  });
});

test("a closing is due once a receipt has waited a day", async () => {
  expect(await reconciliation.refreshReportDue()).toBe(false);
  // An open receipt starts the clock too, although it blocks the closing.
  const createdMs = Date.parse(createOpenReceipt().createdAt);
  // The limit itself is already late: one millisecond less than 24 hours is fine, exactly 24 hours
  // is due.
  expect(await reconciliation.isReconciliationIconOk(createdMs + 24 * HOUR_MS - 1)).toBe(true);
  expect(await reconciliation.refreshReportDue(createdMs + 24 * HOUR_MS)).toBe(true);
  expect(store.getState().state.reportDue).toBe(true);
});

describe("history", () => {
  test("pages end at the look-back", async () => {
    for (const createdAt of ["2001-01-01T00:00:00.000Z", new Date().toISOString()]) {
      getDatabase().execute("INSERT INTO reconciliations (created_at) VALUES (?)", [createdAt]);
    }
    // The page reads one row more than its limit; that second row is what makes `hasMore` true.
    expect(await reconciliation.listReconciliationsPage({ limit: 1 })).toMatchObject({ hasMore: true });
    expect((await reconciliation.listReconciliationsPage({ yearsAgo: 1 })).items).toHaveLength(1);
  });

  // Fractions are cut off and negatives count as 0, so 1.7 months is one month, and -3 months with
  // 1 year is twelve. Nothing left means no cutoff.
  test.each([
    [0, 0, null],
    ["x", -3, null],
    [1.7, 0, 1],
    [-3, 1, 12],
  ])("look-back of %s months and %s years", (months, years, monthsBack) => {
    const expected = new Date();
    if (monthsBack) expected.setMonth(expected.getMonth() - monthsBack);
    const cutoff = reconciliation.historyLookbackCutoffIso(months, years);
    // Sixteen characters reach to the minute, as the two clocks are read moments apart.
    expect(cutoff?.slice(0, 16) ?? null).toBe(monthsBack ? expected.toISOString().slice(0, 16) : null);
  });
});
