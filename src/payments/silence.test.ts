/*
 * Runs card payments against a simulated shop whose look-ups can hide a finished payment for a
 * while, and checks what becomes of receipt, reader and money meanwhile. A test opens the shop
 * with its own options, starts a checkout and lets the customer pay or not; startSumUpService then
 * settles what was left behind, and its outcomes gather in the settled list. The shop's ledger
 * shows what was really charged, the receipt's status what the till believes. The shared setup
 * opens no shop, so open has to run before a test touches shop.cards.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { SumUpOptions } from "../../peers/sumup";
import { completeCashReceipt, unparkReceipt } from "../sales/receipt-lifecycle";
import { getReceipt } from "../sales/receipt-queries";
import { registerSalesServices } from "../sales/services";
import { openReceiptWith, resetTill } from "../sales/testing";
import { DATABASE_HELD, exchangeDatabase } from "../storage/database-replaced";
import { type CardShop, openCardShop } from "../testing/card-shop";
import { inTime, pass, until } from "../testing/shop-clock";
import type { LeftPaymentSettled } from "./left-payments";
import { deleteReader } from "./readers";
import {
  checkoutReceipt,
  getSumUpStatus,
  getSumUpTransactionForReceipt,
  onLeftPaymentSettled,
  startSumUpService,
} from "./service";
import { dismissSurplusCharge } from "./surplus-charges";
import { cardTiming } from "./timing";

/*
 * The card service gives no record of its own of a checkout, so that only its look-up tells whether the customer has
 * paid, and that knows nothing of finished payments for a while.
 */

let shop: CardShop;
let settled: LeftPaymentSettled[];
/**
 * Lives as long as the module, so its calls are cleared before each test; otherwise the counts
 * below would include earlier sales.
 */
const signed = vi.fn(async () => {});

/**
 * The options are spread last, so a test can still ask for checkout ids with hasCheckoutIds: true.
 */
async function open(options: SumUpOptions = {}): Promise<void> {
  shop = await openCardShop({ hasCheckoutIds: false, ...options });
}

// Vitest runs the returned function after the test. That takes the listener off again, so a late
// event can't land in the next test's list.
beforeEach(() => {
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  resetTill();
  signed.mockClear();
  registerSalesServices({ finishTseTransaction: signed });
  settled = [];
  const stop = onLeftPaymentSettled((event) => settled.push(event));
  return stop;
});
afterEach(async () => {
  await shop.close();
  vi.restoreAllMocks();
});

const statusOf = (id: string) => getReceipt(id)?.status;
const untilAsked = () => until(() => shop.cards.readers.get(shop.readerId)?.payment?.stage === "waiting");
/** The till has seen that the reader asks for it. */
async function tap(): Promise<void> {
  await untilAsked();
  // The reader may already be waiting while the till hasn't polled it yet. Two poll intervals let
  // the till see that state before the card comes.
  await pass(2 * cardTiming.pollMs);
  expect(shop.cards.present()).toBe(true);
}
/**
 * Waits for the exact number: with one event too many the condition no longer holds, and the wait
 * doesn't end.
 */
const untilSettled = (count = 1) => until(() => settled.length === count);

/** The customer has paid, nobody waits, and the till takes the payment for none. */
async function payUnheard(hidesEndedForMs: number): Promise<string> {
  // With no webhook, only the look-up can bring word of the payment, and it stays silent for the
  // given time. A value of 0 hides nothing.
  shop.cards.setMishaps({ hidesEndedForMs, webhooks: "never" });
  const { id } = openReceiptWith({ price: 10 });
  const left = new AbortController();
  const payment = checkoutReceipt(getReceipt(id)!, { signal: left.signal });
  await tap();
  // At once, before the till sees that the card is being authorised.
  left.abort();
  await inTime(payment).catch(() => {});
  // The abandoned checkout has already failed by now, so the ledger is what proves that the
  // customer's card was charged after all.
  await until(() => shop.cards.ledger.length === 1);
  return id;
}

test.each(["once", "never"] as const)(
  "a look-up that is silent for 15 s charges nobody twice; webhooks: %s",
  async (webhooks) => {
    await open({ habits: { authorises: [400, 400] } });
    shop.cards.setMishaps({ hidesEndedForMs: 15_000, webhooks });
    const payment = checkoutReceipt(openReceiptWith({}));
    await tap();
    await expect(inTime(payment)).resolves.toMatchObject({ status: "SUCCESSFUL" });
    // Success alone would not be enough: a second charge after the first was taken for none would
    // also end as SUCCESSFUL.
    expect(shop.cards.ledger).toHaveLength(1);
  },
);

test("after the service's message, silence frees the receipt only after ten minutes, and somebody is told", async () => {
  await open({ habits: { authorises: [400, 400] } });
  // Hidden for good, the payment can't end the wait. Only the till's own limit does, and
  // settleAttempt answers a doubtful verdict with lookIntoSumUp instead of a plain cancellation.
  shop.cards.setMishaps({ hidesEndedForMs: Number.POSITIVE_INFINITY });
  const { id } = openReceiptWith({});
  const startedAt = performance.now();
  const payment = checkoutReceipt(getReceipt(id)!);
  await tap();
  await expect(inTime(payment)).rejects.toMatchObject({ key: "checkout.lookIntoSumUp" });
  expect(performance.now() - startedAt).toBeGreaterThan(cardTiming.doubtMs);
  expect(statusOf(id)).toBe("open");
});

test("the database isn't exchanged while nobody has heard yet whether the card was charged", async () => {
  await open();
  const id = await payUnheard(0);
  // The receipt's attempt is still open here. Exchanging the database now would lose the only
  // record by which the charge can be matched to its receipt.
  await expect(exchangeDatabase(() => {})).rejects.toMatchObject({ code: DATABASE_HELD });
  startSumUpService();
  await untilSettled();
  expect(statusOf(id)).toBe("paid");
  // Resolves now that the attempt is settled; a hold that outlived the payment would fail the test
  // here.
  await exchangeDatabase(() => {});
});

describe("a customer who doesn't pay doesn't block the reader", () => {
  // No card is presented: the checkout is given up as soon as the reader asks. The attempt stays
  // open and its receipt pending, which is where each of these tests starts.
  async function leaveUnpaid(): Promise<string> {
    const { id } = openReceiptWith({});
    const left = new AbortController();
    const payment = checkoutReceipt(getReceipt(id)!, { signal: left.signal });
    await untilAsked();
    left.abort();
    await expect(inTime(payment)).rejects.toThrow();
    return id;
  }

  test("that doesn't tell what it does", async () => {
    await open({ hasReaderStates: false });
    const id = await leaveUnpaid();
    startSumUpService();
    await pass(2 * cardTiming.appearanceMs);
    // Exactly one event, and the receipt is parked: settled in the background, it doesn't come
    // back as the open receipt.
    expect([settled, statusOf(id)]).toEqual([[{ receiptId: id, isPaid: false }], "parked"]);
  });

  test("unless that reader was never told to stop: he may still pay", async () => {
    await open({ hasReaderStates: false, habits: { patienceMs: 10 * 60_000 } });
    // The till's request to stop the reader fails, so the reader goes on asking for the card.
    shop.cards.setFaults({ failStatus: 500, pathEnd: "/terminate" });
    const id = await leaveUnpaid();
    startSumUpService();
    await pass(2 * cardTiming.appearanceMs);
    // The same wait that parks the receipt in the test before must leave it pending here. Freed
    // now, it could be paid a second time.
    expect(statusOf(id)).toBe("pending");
    shop.cards.present();
    await untilSettled();
    expect(statusOf(id)).toBe("paid");
  });

  test.each([true, false])("that was removed; checkout ids: %s", async (hasCheckoutIds) => {
    await open({ hasCheckoutIds });
    const id = await leaveUnpaid();
    // Removed while its attempt is still open, so that the attempt has to be settled without the
    // reader it was sent to.
    await deleteReader(shop.readerId);
    startSumUpService();
    await untilSettled();
    expect(statusOf(id)).toBe("parked");
  });

  test("after its minute, though its receipt is still pending", async () => {
    await open({ hasReaderStates: false });
    const id = await leaveUnpaid();
    const next = openReceiptWith({});
    // The refusal names the receipt that holds the reader, hence the match on the first id.
    await expect(inTime(checkoutReceipt(next))).rejects.toThrow(id);
    await pass(cardTiming.appearanceMs);
    const payment = checkoutReceipt(next);
    await tap();
    await inTime(payment);
    // Only the reader has become free. The first receipt is still unsettled, as startSumUpService
    // isn't called here.
    expect([statusOf(id), statusOf(next.id)]).toEqual(["pending", "paid"]);
  });
});

describe("a charge that appears after the till had taken it for none", () => {
  beforeEach(() => open({ habits: { authorises: [400, 400] } }));

  test("pays the receipt that waits for its money", async () => {
    const id = await payUnheard(80_000);
    startSumUpService();
    // Two events for one charge: the first when the till takes the silence for no payment, the
    // second when the look-up shows the payment after all.
    await untilSettled(2);
    expect(settled.map(({ isPaid }) => isPaid)).toEqual([false, true]);
    expect(getReceipt(id)).toMatchObject({ status: "paid", paymentMethod: "card" });
    expect(signed).toHaveBeenCalledExactlyOnceWith(id, "card");
  });

  test("is found before the card is charged again", async () => {
    const id = await payUnheard(80_000);
    startSumUpService();
    await untilSettled();
    // Ends the hiding before the next checkout. Nobody taps afterwards: settleBeforeCharge finds
    // the earlier payment and returns it, so no new checkout is sent.
    shop.cards.setMishaps({});
    await expect(inTime(checkoutReceipt(unparkReceipt(id)))).resolves.toMatchObject({ receiptId: id });
    expect(shop.cards.ledger).toHaveLength(1);
  });

  test("waits for a second payment of the receipt, and is given back when that succeeds", async () => {
    const id = await payUnheard(90_000);
    startSumUpService();
    await untilSettled();
    // The second payment is hidden from the look-up as well, but this time a webhook is sent.
    shop.cards.setMishaps({ hidesEndedForMs: 90_000, webhooks: "once" });
    const second = checkoutReceipt(unparkReceipt(id));
    await tap();
    const { transactionId } = await inTime(second);
    await untilSettled(2);
    expect(getReceipt(id)?.status).toBe("paid");
    expect(getSumUpStatus().surplusCharges).toEqual([expect.objectContaining({ receiptId: id })]);
    // The receipt keeps the payment that completed it; the older charge, though made first, must
    // not take its place.
    expect(getSumUpTransactionForReceipt(id)?.id).toBe(transactionId);
    expect(signed).toHaveBeenCalledOnce();
  });

  test("is told until somebody has given it back, when the customer has paid in cash", async () => {
    const id = await payUnheard(80_000);
    // The shop keeps this very object, so changing its amount further down changes the later
    // answers too.
    const garbled = { pathEnd: "/transactions", fields: { amount: null as unknown } };
    shop.cards.setMishaps({ hidesEndedForMs: 80_000, webhooks: "never", garbled });
    startSumUpService();
    await untilSettled();
    const { total, lines } = unparkReceipt(id);
    const paid = completeCashReceipt({ id, total, lines, cashGiven: 10 });
    await untilSettled(2);
    // The service gives no amount yet, so the warning states that of the attempt: a price of 10 is
    // 1000 minor units, shown as 10,00.
    expect(settled[1]).toEqual({ receiptId: id, isPaid: false, warning: expect.stringMatching(/10,00.*erstatten/) });
    // The late charge leaves the cash sale as it was: the receipt equals the one completed in
    // cash, and nothing is signed for a card.
    expect([getReceipt(id), signed.mock.calls]).toEqual([paid, []]);
    const [charge] = getSumUpStatus().surplusCharges;
    expect(charge).toMatchObject({ receiptId: id, amountMinor: 1000 });
    // With the tip, once the service can tell.
    garbled.fields.amount = 11;
    // An amount of 11 replaces the 1000 by 1100 minor units. The id stays the same, so the charge
    // read earlier can still be dismissed by it.
    await until(() => getSumUpStatus().surplusCharges[0]?.amountMinor === 1100);
    expect(getReceipt(id)).toEqual(paid);
    dismissSurplusCharge(charge!.id);
    expect(getSumUpStatus().surplusCharges).toEqual([]);
  });
});
