/*
 * Tests how ReceiptBrowser keeps the receipt on show in step with the store while signatures and
 * card payments finish. Each test starts from a reset till and a freshly bound TSE peer, whose log
 * tells how often something was really signed. Some changes are asked for through the browser,
 * others happen behind its back and reach it only through followTse or followPayment.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { insertSumUpTransaction } from "../payments/transaction-store";
import { getReceipt } from "../sales/receipt-queries";
import { openReceiptWith, payCash, resetTill, writeColumns } from "../sales/testing";
import { type BoundTse, bindCloudTse, openSignableReceipt } from "../testing/tse-peers";
import { notifyReceiptTseDataChange } from "../tse/receipt-data-change";
import { onReceiptTseDataChange, retryReceiptTseFinish } from "../tse/receipt-signing";
import { ReceiptBrowser } from "./receipt-browser";

let tse: BoundTse;

beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  resetTill();
  tse = await bindCloudTse();
});
afterEach(async () => {
  await tse.close();
  vi.restoreAllMocks();
});

/**
 * Entries with empty processData are left out, so only those that carry receipt data count.
 */
const countSignatures = () => tse.signing.log.filter(({ processData }) => processData.length > 0).length;

test("a second press signs nothing twice, and the cashier may go on to another receipt meanwhile", async () => {
  const [unsigned, other] = [payCash(await openSignableReceipt()), payCash(await openSignableReceipt())];
  const browser = new ReceiptBrowser(unsigned);
  const report = vi.fn();
  // Both presses are made before anything is awaited, so the second meets the first still at work;
  // the other receipt is selected in the same moment.
  const presses = [browser.retryTse(report), browser.retryTse(report)];
  browser.select(other);
  await Promise.all(presses);
  expect(countSignatures()).toBe(1);
  expect(report).toHaveBeenCalledExactlyOnceWith(getReceipt(unsigned.id));
  expect(getReceipt(unsigned.id)?.tseFinish).toBeTruthy();
  // The late signature must not bring the first receipt back on show, nor mark the other one as
  // signed.
  expect(browser.getState()).toMatchObject({ selected: { id: other.id, tseFinish: null }, signedId: null });
});

test("a receipt on show follows its signature, whoever asked for it", async () => {
  const unsigned = payCash(await openSignableReceipt());
  const browser = new ReceiptBrowser(unsigned);
  const stop = onReceiptTseDataChange(browser.followTse);
  // The signature is asked for without the browser, which hears of it only through the listener.
  // The notice after it names a different receipt and must not count: refreshKey stays at 1.
  await retryReceiptTseFinish(unsigned.id);
  notifyReceiptTseDataChange({ startedIds: ["another one"] });
  stop();
  expect(browser.getState()).toMatchObject({ refreshKey: 1, selected: { tseFinish: expect.anything() } });
});

test("a card payment that can't be asked about leaves the receipt pending and is reported once", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { id } = await openSignableReceipt();
  writeColumns(id, { status: "pending" });
  const browser = new ReceiptBrowser(getReceipt(id));
  const report = vi.fn();
  // Two overlapping rechecks share one outcome, so the report comes once, and recheckedId is null
  // again afterwards even though the payment stayed undecided.
  await Promise.all([browser.recheck(report), browser.recheck(report)]);
  expect(report).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id, status: "pending" }));
  expect(browser.getState()).toMatchObject({ recheckedId: null, selected: { status: "pending" } });
});

test("a receipt on show follows the end of its card payment that nobody waited for", async () => {
  const { id } = await openSignableReceipt();
  writeColumns(id, { status: "pending" });
  const browser = new ReceiptBrowser(getReceipt(id));
  // The row changes after the browser has read it, so "parked" can appear only if followPayment
  // reads the receipt again.
  writeColumns(id, { status: "parked" });
  browser.followPayment({ receiptId: id, isPaid: false });
  expect(browser.getState()).toMatchObject({ refreshKey: 1, selected: { id, status: "parked" } });
});

test("an invoice shows no card that was declined before; a card payment shows the one that was charged", () => {
  const { id } = openReceiptWith({});
  // Makes the same receipt paid by the given method and opens it in a new browser, so each call
  // reads the transactions stored by then.
  const showPaid = (paymentMethod: string) => {
    writeColumns(id, { status: "paid", payment_method: paymentMethod });
    return new ReceiptBrowser(getReceipt(id)).getState().payment?.cardLast4;
  };
  const attempt = { receiptId: id, readerId: "rdr", raw: { status: "FAILED" } };
  // At first only the declined card 4242 is stored, so the invoice must show none. Once 1881 has
  // been charged, the card payment must show that one and not the earlier failure.
  insertSumUpTransaction({ ...attempt, id: "1", foreignTransactionId: "1", status: "failed", cardLast4: "4242" });
  expect(showPaid("invoice")).toBeUndefined();
  insertSumUpTransaction({ ...attempt, id: "2", foreignTransactionId: "2", status: "successful", cardLast4: "1881" });
  expect(showPaid("card")).toBe("1881");
});
