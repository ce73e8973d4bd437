/*
 * Drives whole card sales on a reader through a simulated card shop, from the open receipt over
 * the checkout and the tap to the paid receipt, and through the ways this can break off. The tests
 * disturb the service, the disk or the till's waiting, then compare the receipt's status with the
 * shop's ledger of charges. A payment that nobody waits for leaves its receipt pending until
 * something settles it, such as the background service, a recheck or a cancellation. Each test
 * gets a freshly opened shop; those that need other habits close it first and open their own.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { setLocale } from "../i18n";
import { getPlatform } from "../platform/platform";
import { addCustomLineToReceipt } from "../sales/line-operations";
import { getReceipt } from "../sales/receipt-queries";
import { registerSalesServices } from "../sales/services";
import { openReceiptWith, resetTill } from "../sales/testing";
import { getDatabase } from "../storage/database";
import { type CardShop, openCardShop } from "../testing/card-shop";
import { spendReserve } from "../testing/full-disk";
import { inTime, pass, until } from "../testing/shop-clock";
import { beginAttempt } from "./attempt";
import {
  cancelSoloCheckoutForUpdate,
  checkoutReceipt,
  onLeftPaymentSettled,
  recheckPendingReceipt,
  refreshSumUpStatus,
  restartSumUpService,
  startSumUpService,
} from "./service";
import { cardTiming } from "./timing";
import {
  getSumUpTransactionForReceipt,
  listSumUpTransactionsForReceipt,
  updateSumUpTransaction,
} from "./transaction-store";

let shop: CardShop;

beforeEach(async () => {
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  resetTill();
  shop = await openCardShop();
});
// The locale outlives a test. The messages matched below are German, so the sale in English has to
// be undone here.
afterEach(async () => {
  await shop.close();
  setLocale("de");
  vi.restoreAllMocks();
});

const untilReaderIs = (state: string) => until(() => shop.cards.readers.get(shop.readerId)?.getState() === state);
const untilAsked = () => untilReaderIs("WAITING_FOR_CARD");
/**
 * Presents the card again and again until the reader takes it, so a test can call this right after
 * starting the checkout.
 */
const tap = () => until(() => shop.cards.present());
const statusOf = (id: string) => getReceipt(id)?.status;

/** Nobody waits for the payment any more. */
async function startAndClose(id: string): Promise<void> {
  const closed = new AbortController();
  const payment = checkoutReceipt(getReceipt(id)!, { signal: closed.signal });
  // An abort before the request goes out would stop the checkout in sendCheckout, and no payment
  // would be left behind.
  await untilAsked();
  closed.abort();
  // settleAttempt asks the reader to stop, then passes the error on without recording an outcome.
  // The receipt therefore stays pending.
  await expect(inTime(payment)).rejects.toMatchObject({ code: "CHECKOUT_SUPERSEDED" });
}

test.each([
  { locale: "de", progress: ["Wird an das Terminal gesendet…", "Beleg wird gespeichert…", "Warten auf Zahlung…"] },
  { locale: "en", progress: ["Sending to reader…", "Saving receipt…", "Waiting for payment…"] },
])("a sale in $locale: stored first, asked without detours, and paid to the cent", async ({ locale, progress }) => {
  setLocale(locale);
  const receipt = openReceiptWith({ price: 12.34 });
  // Drops the requests made while the shop was opened, so the count below begins with this sale.
  shop.cards.requests.length = 0;
  const texts: string[] = [];
  const payment = checkoutReceipt(receipt, {
    onProgress: (text) => texts.push(text),
    // beginAttempt stores the attempt before createCheckout sends it, so the receipt is pending by
    // now. A count of 2 leaves no room for a further request before the polling.
    onPollingStart: (id) => expect([statusOf(id), shop.cards.requests.length]).toEqual(["pending", 2]),
  });
  await tap();
  await expect(inTime(payment)).resolves.toMatchObject({ receiptId: receipt.id, status: "SUCCESSFUL" });
  expect(getReceipt(receipt.id)).toMatchObject({ status: "paid", paymentMethod: "card", total: 12.34 });
  // The price of 12.34 must arrive as exactly 1234 minor units, and the receipt's id travels along
  // as the description.
  expect(shop.cards.ledger).toMatchObject([{ description: receipt.id, amountMinor: 1234 }]);
  expect(getSumUpTransactionForReceipt(receipt.id)).toMatchObject({ cardLast4: "4242", entryMode: "CONTACTLESS" });
  // A text may be reported repeatedly. The set keeps each one at its first place, so the order is
  // still checked.
  expect([...new Set(texts)].slice(0, 3)).toEqual(progress);
});

test("the first sale after a start doesn't wait for the list of readers", async () => {
  // Nothing is awaited between the restart and the checkout, so the sale starts before any answer
  // can have come in.
  restartSumUpService();
  const payment = checkoutReceipt(openReceiptWith({}));
  await tap();
  await expect(inTime(payment)).resolves.toMatchObject({ status: "SUCCESSFUL" });
});

// The fields have the wrong type in different ways. An object whose toString is a number throws a
// TypeError when it is turned into a string, so careless formatting would break the sale.
test.each<[pathEnd: string, fields: Record<string, unknown>]>([
  ["/status", { status: 87 }],
  ["/status", { state: { toString: 1 }, firmware_version: 3, battery_level: {} }],
  ["/transactions", { amount: null, entry_mode: [], card: 87 }],
  ["/transactions", { amount: "3,90 €", card: { type: { toString: 1 } } }],
])("a malformed answer keeps nobody from paying, and charges nobody again: %s %o", async (pathEnd, fields) => {
  shop.cards.setMishaps({ garbled: { pathEnd, fields } });
  // Reading the status may fail on such an answer. That is allowed, as long as the sale after it
  // works.
  await refreshSumUpStatus().catch(() => {});
  const receipt = openReceiptWith({ price: 3.9 });
  const payment = checkoutReceipt(receipt);
  await tap();
  await expect(inTime(payment)).resolves.toMatchObject({ status: "SUCCESSFUL" });
  // The total stays the receipt's own 3.9, even where the service answers null or a text for the
  // amount.
  expect([getReceipt(receipt.id)?.total, shop.cards.ledger.length]).toEqual([3.9, 1]);
});

test("keys appear in no log line", async () => {
  const payment = checkoutReceipt(openReceiptWith({}));
  await tap();
  await inTime(payment);
  const logged = JSON.stringify([vi.mocked(console.log).mock.calls, vi.mocked(console.warn).mock.calls]);
  // Makes the next check meaningful: if nothing had been logged, the keys would be absent for the
  // wrong reason.
  expect(logged).toContain("/checkout");
  expect(logged).not.toMatch(/sup_sk_demo|sup_afk_0123456789/);
});

test.each<[name: string, spoil: () => void, message: RegExp]>([
  ["the reader is off", () => shop.cards.readers.get(shop.readerId)!.setOnline(false), /Terminal ist offline/],
  ["there is no network", () => shop.cards.setFaults({ drop: true }), /nicht erreichbar/],
  ["the card service is out of order", () => shop.cards.setFaults({ failStatus: 503 }), /nicht erreichbar/],
  ["the key was withdrawn", () => shop.cards.setFaults({ failStatus: 401 }), /API Error/],
  ["the disk is full", spendReserve, /no space/],
])("refused while %s: the receipt stays open and without an attempt", async (_name, spoil, message) => {
  const receipt = openReceiptWith({});
  // Comes after the receipt is stored, so the trouble meets the checkout and not the preparation.
  spoil();
  await expect(inTime(checkoutReceipt(receipt))).rejects.toThrow(message);
  // The empty list also shows how early the till gave up. A 503 or a lost connection on the
  // checkout itself is no refusal, and would have left an attempt behind.
  expect([statusOf(receipt.id), listSumUpTransactionsForReceipt(receipt.id)]).toEqual(["open", []]);
});

test("a disk that gets full while the reader is asked costs the reserve, not the payment", async () => {
  const database = getDatabase();
  // Taken before the spy replaces it; the spy calls it with the database as its this, as a normal
  // call would.
  const { execute } = database;
  let isFull = true;
  // The disk has room again only when the till gives up its reserve, so merely repeating the
  // update would not help.
  vi.spyOn(getPlatform().sqlite, "giveUpReserve").mockImplementation(() => {
    isFull = false;
  });
  vi.spyOn(database, "execute").mockImplementation((sql, params) => {
    // Only updates of tables whose names begin with sumup fail. One of them stores the answer to
    // the checkout, when the reader is already asking and the payment can't be taken back.
    if (isFull && sql.startsWith("UPDATE sumup")) throw Object.assign(new Error("full"), { code: "SQLITE_FULL" });
    return execute.call(database, sql, params);
  });
  const payment = checkoutReceipt(openReceiptWith({}));
  await tap();
  await expect(inTime(payment)).resolves.toMatchObject({ status: "SUCCESSFUL" });
});

test("without an answer to the checkout, the payment is found by the till's own id", async () => {
  shop.cards.setMishaps({ unansweredCheckouts: 1 });
  const told: string[] = [];
  const payment = checkoutReceipt(openReceiptWith({ price: 5 }), {
    onPollingStart: () => told.push("started"),
    onUncertain: () => told.push("uncertain"),
  });
  await tap();
  await expect(inTime(payment)).resolves.toMatchObject({ status: "SUCCESSFUL" });
  // Without an answer there is no clientTransactionId, which is what makes checkoutReceiptSolo
  // report the uncertainty, and only after the start.
  expect(told).toEqual(["started", "uncertain"]);
  expect(shop.cards.ledger).toHaveLength(1);
});

test("a customer who paid while the till was offline isn't charged again, though the service knows it a little later", async () => {
  await shop.close();
  // The payment has to outlast the time without network: the till is cut off for doubtMs, and the
  // patience is twice that.
  const habits = { appears: [15_000, 15_000], patienceMs: 2 * cardTiming.doubtMs } as const;
  shop = await openCardShop({ habits, hasCheckoutIds: false });
  const receipt = openReceiptWith({});
  const payment = checkoutReceipt(receipt);
  const countLookups = () => shop.cards.requests.filter(({ path }) => path.includes("foreign_transaction_id")).length;
  // Several look-ups by the till's own id have gone out before the network fails, so the cut comes
  // in the middle of the polling.
  await until(() => countLookups() > 2);
  shop.cards.setFaults({ drop: true });
  await untilAsked();
  await pass(cardTiming.doubtMs);
  shop.cards.setMishaps({ hidesEndedForMs: 4_500 });
  await tap();
  // The charge falls into the time without network, which returns only afterwards. The till can't
  // have seen it happen.
  await until(() => shop.cards.ledger.length === 1);
  shop.cards.setFaults({});
  await expect(inTime(payment)).resolves.toMatchObject({ status: "SUCCESSFUL" });
});

test("a checkout that the service lost holds up neither the next payment nor the proof for longer than its minute", async () => {
  const receipt = openReceiptWith({});
  // A 503 is no refusal in isRefusal, so the till has to follow the payment as if the reader might
  // ask. No clientTransactionId ever came, hence cardNotCharged at the end. With times: 1, the
  // second checkout gets through.
  shop.cards.setFaults({ failStatus: 503, pathEnd: "/checkout", times: 1 });
  await expect(inTime(checkoutReceipt(receipt))).rejects.toMatchObject({ key: "checkout.cardNotCharged" });
  const second = checkoutReceipt(getReceipt(receipt.id)!);
  await untilAsked();
  await tap();
  await expect(inTime(second)).resolves.toMatchObject({ status: "SUCCESSFUL" });
});

test.each([true, false])("a payment left behind is settled by itself: paid %s", async (isPaid) => {
  const { id } = openReceiptWith({});
  await startAndClose(id);
  const next = openReceiptWith({});
  // Listens before the service starts, since an event sent earlier would go unheard and the
  // promise would never resolve.
  const settled = new Promise((resolve) => onLeftPaymentSettled(resolve));
  // Before the reader hears that it should stop.
  if (isPaid) shop.cards.present();
  startSumUpService();
  await expect(inTime(settled)).resolves.toEqual({ receiptId: id, isPaid });
  // The other receipt stays open in both cases: settling touches only the receipt that the payment
  // belongs to.
  expect([statusOf(id), statusOf(next.id)]).toEqual([isPaid ? "paid" : "parked", "open"]);
});

describe("a payment that nobody waits for", () => {
  test("gives the reader back to the next customer as soon as it has certainly ended", async () => {
    const { id } = openReceiptWith({});
    await startAndClose(id);
    await untilReaderIs("IDLE");
    const next = checkoutReceipt(openReceiptWith({}));
    await tap();
    await inTime(next);
    // The single charge is the second customer's; the first receipt was parked without one.
    expect([statusOf(id), shop.cards.ledger.length]).toEqual(["parked", 1]);
  });

  test("keeps its receipt pending and the reader from other receipts, until a recheck gives both back", async () => {
    await shop.close();
    // The same steps as in the test before, but without checkout ids an idle reader is no proof
    // that the payment has ended.
    shop = await openCardShop({ hasCheckoutIds: false });
    const { id } = openReceiptWith({});
    await startAndClose(id);
    expect(statusOf(id)).toBe("pending");
    await untilReaderIs("IDLE");
    await expect(inTime(checkoutReceipt(openReceiptWith({})))).rejects.toThrow(id);
    // After this time a payment would have appeared, so the recheck can settle the attempt instead
    // of calling it still pending.
    await pass(cardTiming.appearanceMs);
    await expect(inTime(recheckPendingReceipt(id))).rejects.toMatchObject({ key: "checkout.paymentCancelled" });
    expect(statusOf(id)).toBe("open");
  });

  test("pays the receipt when the customer was faster than the terminate", async () => {
    const { id } = openReceiptWith({});
    const closed = new AbortController();
    const payment = checkoutReceipt(getReceipt(id)!, { signal: closed.signal });
    await tap();
    closed.abort();
    await expect(inTime(payment)).rejects.toMatchObject({ code: "CHECKOUT_SUPERSEDED" });
    // The customer has tapped before the abort, so the cancellation comes too late. It must report
    // the payment and complete the receipt, not free it for a second charge.
    await expect(inTime(cancelSoloCheckoutForUpdate(id))).resolves.toEqual({ alreadyPaid: true, cancelled: false });
    expect(statusOf(id)).toBe("paid");
  });

  test("stays open while the card is being authorised, and while nobody can be asked", async () => {
    await shop.close();
    // Authorising takes far longer than the steps of this test, so the first recheck falls into
    // it.
    shop = await openCardShop({ habits: { authorises: [60_000, 60_000] }, hasCheckoutIds: false });
    const { id } = openReceiptWith({});
    await startAndClose(id);
    expect(shop.cards.present()).toBe(true);
    await expect(inTime(recheckPendingReceipt(id))).rejects.toMatchObject({ key: "checkout.paymentStillPending" });
    shop.cards.setFaults({ drop: true });
    // Having no answer is not the same as having no payment: the key differs from the one before,
    // but the receipt stays pending either way.
    await expect(inTime(recheckPendingReceipt(id))).rejects.toMatchObject({ key: "checkout.serviceUnreachable" });
    expect(statusOf(id)).toBe("pending");
  });

  test("was stored, but never sent: open again once it had its time to appear", async () => {
    const receipt = openReceiptWith({});
    // Stores the attempt without sending a checkout, as if the till had stopped between these two
    // steps of sendCheckout.
    beginAttempt(receipt, { id: "sumup-1", readerId: shop.readerId });
    await expect(inTime(recheckPendingReceipt(receipt.id))).rejects.toMatchObject({
      key: "checkout.paymentStillPending",
    });
    await pass(cardTiming.appearanceMs);
    // Not paymentCancelled: the attempt has no clientTransactionId, so there was nothing that
    // anybody could have cancelled.
    await expect(inTime(recheckPendingReceipt(receipt.id))).rejects.toMatchObject({ key: "checkout.cardNotCharged" });
    expect(statusOf(receipt.id)).toBe("open");
  });
});

test("a paid attempt stays paid when completing its receipt fails, and the recheck makes up for it", async () => {
  const receipt = openReceiptWith({});
  registerSalesServices({
    finishTseTransaction: async () => {
      // Set up only while the sale is being signed, so the failure hits the next statement after
      // that. It fails once, and later statements work again.
      vi.spyOn(getDatabase(), "execute").mockImplementationOnce(() => {
        throw new Error("database is locked");
      });
    },
  });
  const payment = checkoutReceipt(receipt);
  await tap();
  await expect(inTime(payment)).rejects.toThrow("database is locked");
  // The attempt was recorded as successful before its receipt failed, so the money is not
  // forgotten. For an attempt already charged, settleAttempt completes the receipt without polling
  // again.
  expect([statusOf(receipt.id), getSumUpTransactionForReceipt(receipt.id)?.status]).toEqual(["pending", "successful"]);
  registerSalesServices({ finishTseTransaction: async () => {} });
  await inTime(recheckPendingReceipt(receipt.id));
  expect([statusOf(receipt.id), shop.cards.ledger.length]).toEqual(["paid", 1]);
});

test("an earlier payment of another amount neither pays the receipt nor is followed by a second one", async () => {
  const receipt = openReceiptWith({ price: 10 });
  const payment = checkoutReceipt(receipt);
  await tap();
  const { transactionId } = await inTime(payment);
  // As a lookup that wrongly knew nothing of the payment would have left it.
  getDatabase().execute("UPDATE receipts SET status = 'open', completed_at = NULL WHERE id = ?", [receipt.id]);
  // Leaves the till's record without a payment, while the shop's ledger still holds the charge of
  // 10.
  updateSumUpTransaction(transactionId, { status: "cancelled", raw: null });
  // Adds 2 to the 10 already paid. The message has to name both sums, 10,00 and 12,00.
  const changed = addCustomLineToReceipt(getReceipt(receipt.id)!, { ...receipt.lines[0]!, name: "Brot", price: 2 });
  await expect(inTime(checkoutReceipt(changed))).rejects.toThrow(/10,00.*12,00/);
  // The earlier payment is found before a checkout is sent. It doesn't fit the new total, so the
  // receipt stays open, and the ledger still shows one charge.
  expect([statusOf(receipt.id), shop.cards.ledger.length]).toEqual(["open", 1]);
});
