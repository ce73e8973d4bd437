/*
 * Checks how receipts get their numbers and move between statuses, and what is stored on the way.
 * A table of steps runs each lifecycle function against each status, while the other tests cover
 * partial content, parking, cash change and a backup that fails during a sale. Several tests write
 * settings or columns directly to reach a state, then compare what a function returns with what
 * the database holds.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { getDatabase } from "../storage/database";
import { getSetting, setSetting, TSE_KEYS } from "../storage/settings-store";
import { receiptWriteArgs } from "./line-operations";
import * as lifecycle from "./receipt-lifecycle";
import { getReceipt, listMissedBackups } from "./receipt-queries";
import { formatReceiptId, ReceiptNotMutableError, TseNotPairedError } from "./receipt-rows";
import { registerSalesServices } from "./services";
import { openReceiptWith, payCash, resetTill, writeColumns } from "./testing";
import type { Receipt, ReceiptStatus } from "./types";

beforeEach(resetTill);

describe("receipt numbers", () => {
  test("each receipt takes the next number, which the preview already shows", () => {
    // The setting holds the last number used, not the next one. Previewing twice gives the same id
    // because a preview writes nothing.
    setSetting("receiptnextnumber", "41");
    expect([lifecycle.peekNextReceiptId(), lifecycle.peekNextReceiptId()]).toEqual(["R-00042", "R-00042"]);
    expect(lifecycle.createOpenReceipt()).toMatchObject({ id: "R-00042", status: "open", lines: [], synced: false });
    expect(getSetting("receiptnextnumber")).toBe("42");
  });

  test("a counter that was set back skips the numbers in use", () => {
    // Numbers 1 to 25 are in use. From 3 the search tries 4 to 13 and finds none free, so the
    // larger second probe from 14 on has to find 26.
    for (let count = 0; count < 25; count++) lifecycle.createOpenReceipt();
    setSetting("receiptnextnumber", "3");
    expect(lifecycle.createOpenReceipt().id).toBe("R-00026");
    expect(getSetting("receiptnextnumber")).toBe("26");
  });

  // A length of 0 or one that is no number falls back to the default of five digits, and -2 is
  // raised to 1. Longer numbers are never cut, and a negative number counts as 0.
  test.each([
    ["R-", 7, 0, "R-00007"],
    ["R-", 7, -2, "R-7"],
    [undefined, 123456, 5, "123456"],
    ["A", -3, "x", "A00000"],
  ])("id of prefix %s, number %s, length %s", (prefix, number, length, id) => {
    expect(formatReceiptId(prefix, number, length)).toBe(id);
  });

  // The pairing is checked before a number is taken; the other way round, each refused attempt
  // would leave a gap.
  test("without a TSE nothing is opened and no number is used", () => {
    setSetting(TSE_KEYS.authToken, "");
    expect(() => lifecycle.createOpenReceipt()).toThrow(TseNotPairedError);
    expect(getSetting("receiptnextnumber")).toBe("0");
  });
});

/**
 * `from` lists the statuses in which a step works, `to` the status it leaves. A card payment may
 * also pay an open or parked receipt, since its success can become known late.
 */
const steps: Record<string, { from: ReceiptStatus[]; to: ReceiptStatus; run: (receipt: Receipt) => Receipt }> = {
  content: { from: ["open"], to: "open", run: (r) => lifecycle.updateOpenReceiptContent(receiptWriteArgs(r)) },
  park: { from: ["open"], to: "parked", run: (r) => lifecycle.parkReceipt(receiptWriteArgs(r)) },
  unpark: { from: ["parked"], to: "open", run: (r) => lifecycle.unparkReceipt(r.id) },
  cardStart: { from: ["open"], to: "pending", run: (r) => lifecycle.startReceiptCheckout(receiptWriteArgs(r)) },
  cardEnd: { from: ["pending"], to: "open", run: (r) => lifecycle.reopenReceiptFromCheckout(r.id) },
  cardPaid: { from: ["pending", "open", "parked"], to: "paid", run: (r) => lifecycle.finalizeReceipt({ id: r.id }) },
  cash: { from: ["open"], to: "paid", run: payCash },
  invoice: { from: ["open"], to: "paid", run: (r) => lifecycle.completeInvoiceReceipt(receiptWriteArgs(r)) },
  cancel: { from: ["open"], to: "cancelled", run: (r) => lifecycle.cancelReceipt(receiptWriteArgs(r)) },
  customer: { from: ["open"], to: "open", run: (r) => lifecycle.setReceiptCustomer(r.id, " 7 ") },
};

test.each(Object.entries(steps))("%s needs its status, and a paid receipt comes back as it is", (_, step) => {
  const receipt = openReceiptWith({});
  for (const status of ["open", "parked", "pending", "cancelled", "failed"] as const) {
    // Forces the status on the same receipt for each pass, as the step before may have changed it.
    writeColumns(receipt.id, { status });
    // The step's result is partly put together from the lines just sent, so it is compared with a
    // fresh read.
    if (step.from.includes(status)) expect(step.run(receipt)).toEqual(getReceipt(receipt.id));
    else expect(() => step.run(receipt)).toThrow(ReceiptNotMutableError);
    expect(getReceipt(receipt.id)?.status).toBe(step.from.includes(status) ? step.to : status);
  }
  writeColumns(receipt.id, { status: "paid", payment_method: "card", completed_at: "2024-01-01T00:00:00.000Z" });
  const paid = getReceipt(receipt.id);
  // The emptied lines would show if a step wrote to the paid receipt. It has to return the stored
  // one without an error.
  expect(step.run({ ...receipt, lines: [] })).toEqual(paid);
  expect(getReceipt(receipt.id)).toEqual(paid);
});

test("content keeps what isn't given and clears what is given empty", () => {
  const { id } = lifecycle.createOpenReceipt();
  lifecycle.updateOpenReceiptContent({ id, returnOf: "R-1", externalOrderNumber: "A-1" });
  // Only the two optional references are kept when left out. Total and currency are written each
  // time, here as 0 and the default.
  expect(lifecycle.updateOpenReceiptContent({ id, externalOrderNumber: "A-2" })).toMatchObject({
    returnOf: "R-1",
    externalOrderNumber: "A-2",
    total: 0,
    currency: "EUR",
  });
  expect(lifecycle.updateOpenReceiptContent({ id, returnOf: null }).returnOf).toBeNull();
});

test("reopening parks the other open receipts, but none when it can't reopen", () => {
  const [reopened, other] = [openReceiptWith({}), openReceiptWith({})];
  // The receipt is open, not pending, so the change is refused before the statement that parks the
  // others runs.
  expect(() => lifecycle.reopenReceiptFromCheckout(reopened.id)).toThrow(ReceiptNotMutableError);
  expect(getReceipt(other.id)?.status).toBe("open");
  lifecycle.startReceiptCheckout(receiptWriteArgs(reopened));
  expect(lifecycle.reopenReceiptFromCheckout(reopened.id).status).toBe("open");
  expect(getReceipt(other.id)).toMatchObject({ status: "parked", lines: other.lines, total: other.total });
});

// Too little cash gives a change of 0, not a negative one. 3 * 1.1 is slightly more than 3.3 in
// binary, but both are 330 cents, so nothing is missing.
test.each([
  [50, 42.5, 7.5],
  [40, 42.5, 0],
  ["", 42.5, null],
  [3.3, 3 * 1.1, 0],
])("cash %s for %d gives the change %s", (cashGiven, total, cashChange) => {
  const { id } = lifecycle.createOpenReceipt();
  expect(lifecycle.completeCashReceipt({ id, total, cashGiven })).toMatchObject({
    cashChange,
    total: Math.round(total * 100) / 100,
  });
});

test("a backup for which the disk has no room doesn't undo the sale", () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  const receipt = openReceiptWith({});
  const backedUp: unknown[] = [];
  registerSalesServices({
    enqueueReceiptS3Backup({ status }) {
      // As SQLite does by itself on a full disk.
      if (backedUp.push(status) === 1) getDatabase().execute("ROLLBACK");
    },
  });
  expect(payCash(receipt)).toEqual(getReceipt(receipt.id));
  // One entry shows that the second attempt stores the sale without queueing it again; the receipt
  // is marked as a missed backup instead.
  expect([getReceipt(receipt.id)?.status, backedUp]).toEqual(["paid", ["paid"]]);
  expect(listMissedBackups()).toEqual([{ id: receipt.id, reason: "" }]);
  log.mockRestore();
});
