/*
 * Tests how CheckoutRuns and ReceiptActions bring card payments, cash payments and changes of the
 * total together on one PosState. The receipt functions are the real ones, while the card reader,
 * the cancelling of a payment and the error sound are played by the test. Time is faked: advancing
 * by 0 lets settled promises run on, and advancing by a second lets a delayed restart of the
 * reader happen. The tests then compare what the till shows, what is stored and which totals
 * reached the reader.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { cancelSoloCheckoutForUpdate } from "../payments/service";
import { receiptWriteArgs } from "../sales/line-operations";
import { receiptTotal } from "../sales/money";
import { finalizeReceipt, reopenReceiptFromCheckout, startReceiptCheckout } from "../sales/receipt-lifecycle";
import { getReceipt } from "../sales/receipt-queries";
import { type CardCheckoutControl, registerSalesServices } from "../sales/services";
import { openReceiptWith, resetTill } from "../sales/testing";
import type { Receipt } from "../sales/types";
import { playErrorSound } from "../widgets/error-sound";
import { CheckoutRuns } from "./checkout-runs";
import { PosState } from "./pos-state";
import { ReceiptActions } from "./receipt-actions";

// Vitest lifts these calls above the imports, so the modules under test already receive the mocked
// functions.
vi.mock("../payments/service", () => ({ cancelSoloCheckoutForUpdate: vi.fn() }));
vi.mock("../widgets/error-sound", () => ({ playErrorSound: vi.fn() }));

/** A card reader: each payment it was given, with the total that it showed. */
let payments: { total: number; pay(): void }[];
let state: PosState;
let runs: CheckoutRuns;
let receipts: ReceiptActions;

/**
 * Cancels as the payment service would. The status is read first: a paid receipt is left alone and
 * reported as paid, while a pending one is reopened so that its total may change again.
 */
async function stopPayment(id: string) {
  const alreadyPaid = getReceipt(id)?.status === "paid";
  if (getReceipt(id)?.status === "pending") reopenReceiptFromCheckout(id);
  return { alreadyPaid, cancelled: !alreadyPaid };
}

/**
 * Starts the checkout, reports the polling and then waits until the test calls pay, which
 * finalizes the receipt. The total is noted at the start, so each restart adds an entry with the
 * total valid at that time.
 */
function takePayment(receipt: Receipt, { onPollingStart }: CardCheckoutControl) {
  startReceiptCheckout(receiptWriteArgs(receipt));
  onPollingStart?.(receipt.id);
  return new Promise<{ receiptId: string }>((resolve) => {
    const pay = () => resolve({ receiptId: finalizeReceipt({ id: receipt.id }).id });
    payments.push({ total: receiptWriteArgs(receipt).total, pay });
  });
}

// Runs anew for each test, since several of them replace the service or the cancelling. The fake
// clock comes first, before anything can set a timer, and Vitest calls the returned function after
// the test.
beforeEach(() => {
  vi.useFakeTimers();
  resetTill();
  payments = [];
  registerSalesServices({ checkoutReceipt: async (receipt, options) => takePayment(receipt, options) });
  vi.mocked(cancelSoloCheckoutForUpdate).mockImplementation(stopPayment);
  state = new PosState();
  runs = new CheckoutRuns(state);
  receipts = new ReceiptActions(state, runs);
  vi.mocked(playErrorSound).mockClear();
  return () => vi.useRealTimers();
});

async function startCardPayment(price = 10.4): Promise<string> {
  const receipt = openReceiptWith({ price });
  state.set({ activeReceipt: receipt });
  // Not awaited, because the payment stays open until pay is called. Advancing by 0 is enough for
  // the run to reach the reader.
  void runs.payByCard();
  await vi.advanceTimersByTimeAsync(0);
  expect(state.get()).toMatchObject({ checkoutInFlight: { receiptId: receipt.id }, cardCheckoutDisplayActive: true });
  return receipt.id;
}

/**
 * What the state must show once no checkout is running. Spread into the expectations, it catches a
 * till that stays locked.
 */
const IDLE = { checkoutInFlight: null, checkoutBusy: null, cardCheckoutDisplayActive: false };

test("coins added in quick succession restart the reader once, with the new total", async () => {
  const id = await startCardPayment();
  runs.roundUpTotal();
  for (let coin = 0; coin < 3; coin++) runs.smoothTotal("smooth_total_add_coin", 0.5);
  // 10.4 is rounded up to 11, and three coins of 0.5 make 12.5. The screen has the new total at
  // once, while the stored receipt keeps 10.4 until the running payment is stopped.
  expect([receiptTotal(state.get().activeReceipt!), getReceipt(id)?.total]).toEqual([12.5, 10.4]);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(payments.map(({ total }) => total)).toEqual([10.4, 12.5]);
  payments[1]!.pay();
  await vi.advanceTimersByTimeAsync(0);
  expect(state.get()).toMatchObject({
    ...IDLE,
    activeReceipt: null,
    viewedReceipt: { id, status: "paid", total: 12.5 },
  });
});

// Each case breaks the restart at another point: the cancelling finds the receipt paid, the
// cancelling fails, or the second checkout is declined. A failed cancelling leaves the receipt
// pending with its old total, since a charge can't be ruled out. After a decline it is open again
// with the rounded 11.
test.each<[name: string, interfere: (id: string) => void, shown: object]>([
  [
    "the customer was faster",
    () => vi.mocked(cancelSoloCheckoutForUpdate).mockImplementation((id) => stopPayment(finalizeReceipt({ id }).id)),
    { activeReceipt: null, viewedReceipt: { status: "paid", total: 10.4 }, snackbar: "Zahlung erfolgreich" },
  ],
  [
    "nobody knows what became of the first payment",
    () => vi.mocked(cancelSoloCheckoutForUpdate).mockRejectedValue(new Error("offline")),
    { activeReceipt: { status: "pending", total: 10.4 }, snackbar: "offline" },
  ],
  [
    "the new payment fails",
    () => registerSalesServices({ checkoutReceipt: () => Promise.reject(new Error("declined")) }),
    { activeReceipt: { status: "open", total: 11 }, snackbar: "declined" },
  ],
])("a total smoothed during a card payment never locks the receipt: %s", async (_name, interfere, shown) => {
  const id = await startCardPayment();
  // Comes after the start, so that the first payment still runs undisturbed.
  interfere(id);
  runs.roundUpTotal();
  await vi.advanceTimersByTimeAsync(1_000);
  if (payments.length > 1) {
    payments[1]!.pay();
    await vi.advanceTimersByTimeAsync(0);
  }
  expect(state.get()).toMatchObject({ ...IDLE, ...shown });
});

describe("a customer who pays in cash after all", () => {
  test("gets the receipt back as soon as the card was certainly not charged", async () => {
    const id = await startCardPayment();
    let prove = () => {};
    // Holds the answer back until the test calls prove, which stretches the time in which nobody
    // knows whether the card was charged.
    vi.mocked(cancelSoloCheckoutForUpdate).mockImplementation(async () => {
      await new Promise<void>((resolve) => (prove = resolve));
      return stopPayment(id);
    });
    // Two calls with no time between them, like a double tap, must not give up the waiting. In the
    // last test of this group the second call comes after two seconds and does leave the receipt.
    receipts.close();
    receipts.close();
    // The customer's display still offers to round up.
    runs.roundUpTotal();
    await vi.advanceTimersByTimeAsync(5_000);
    expect(state.get()).toMatchObject({ activeReceipt: { id, status: "pending" }, checkoutBusy: { receiptId: id } });
    prove();
    await vi.advanceTimersByTimeAsync(0);
    expect(state.get()).toMatchObject({ ...IDLE, activeReceipt: { id, status: "open", total: 10.4 } });
    registerSalesServices({ finishTseTransaction: async () => {} });
    await runs.payCash(20);
    // The one payment is the original: neither the closing nor the rounding during the wait
    // started the reader again.
    expect([getReceipt(id)?.paymentMethod, payments.length]).toEqual(["cash", 1]);
  });

  test("pays nothing more when the card was faster", async () => {
    const id = await startCardPayment();
    // Finalizes the receipt at once, but the waiting run has not continued yet. The closing
    // therefore meets a receipt that is already paid while the till still believes in a running
    // payment.
    payments[0]!.pay();
    receipts.close();
    await vi.advanceTimersByTimeAsync(0);
    expect(state.get()).toMatchObject({ ...IDLE, activeReceipt: null, viewedReceipt: { id, paymentMethod: "card" } });
  });

  test("can be left for the next one, and the cashier knows what is still to do", async () => {
    const id = await startCardPayment();
    // A promise that never settles: the outcome stays unknown. The receipt is parked, and the
    // message that stays names it by its id.
    vi.mocked(cancelSoloCheckoutForUpdate).mockReturnValue(new Promise(() => {}));
    receipts.close();
    await vi.advanceTimersByTimeAsync(2_000);
    receipts.close();
    expect(state.get()).toMatchObject({ ...IDLE, activeReceipt: null, parkedCount: 1, snackbarStays: true });
    expect(state.get().snackbar).toContain(id);
  });
});

test("a till that starts goes on with the card payment that its end cut off", async () => {
  // Starts the checkout without going through the runs, which leaves a pending receipt that no run
  // knows about, as after a restart.
  const { id } = startReceiptCheckout(receiptWriteArgs(openReceiptWith({ price: 10.4 })));
  const recheckPendingReceipt = vi.fn(async () => ({ receiptId: finalizeReceipt({ id }).id }));
  registerSalesServices({ recheckPendingReceipt });
  const next = openReceiptWith({ price: 1 });
  state.set({ activeReceipt: next });
  runs.resumeCardPayment();
  // With another receipt on the screen the resuming holds back: nothing is rechecked, and a
  // message names the pending receipt. Once the screen is empty, the second call takes it up.
  expect([state.get().activeReceipt?.id, recheckPendingReceipt.mock.calls.length]).toEqual([next.id, 0]);
  expect(state.get().snackbar).toContain(id);
  state.set({ activeReceipt: null });
  runs.resumeCardPayment();
  expect(state.get()).toMatchObject({ activeReceipt: { id } });
  await vi.advanceTimersByTimeAsync(0);
  expect(state.get()).toMatchObject({ ...IDLE, viewedReceipt: { id, status: "paid" } });
});

test("a declined card is heard, and stays on the screen until the next step", async () => {
  state.set({ activeReceipt: openReceiptWith({}) });
  registerSalesServices({ checkoutReceipt: () => Promise.reject(new Error("declined")) });
  await runs.payByCard();
  expect(playErrorSound).toHaveBeenCalledOnce();
  expect(state.get()).toMatchObject({ snackbar: "declined", snackbarStays: true });
  // Setting the same receipt again is no next step, so the message remains. Showing the cash
  // figures is one and removes it.
  state.set({ activeReceipt: getReceipt(state.get().activeReceipt!.id) });
  expect(state.get().snackbar).toBe("declined");
  runs.showCashFigures({ visible: true, total: 1, amountGiven: 0, change: 0 });
  expect(state.get().snackbar).toBe("");
});

test("a total that has become too small for a card ends the payment", async () => {
  state.set({ activeReceipt: openReceiptWith({ price: 0.6 }) });
  // The coin lifts 0.6 to 1.1, which the reader accepts. The reset brings back 0.6, so the payment
  // is stopped and none follows it.
  runs.smoothTotal("smooth_total_add_coin", 0.5);
  void runs.payByCard();
  await vi.advanceTimersByTimeAsync(0);
  runs.smoothTotal("smooth_total_reset");
  await vi.advanceTimersByTimeAsync(1_000);
  expect(payments.map(({ total }) => total)).toEqual([1.1]);
  expect(state.get()).toMatchObject({ ...IDLE, activeReceipt: { status: "open", total: 0.6 } });
});

test("a receipt that leaves the screen takes the restart with it", async () => {
  await startCardPayment();
  runs.roundUpTotal();
  // Called before the delay of the restart is over. The second that follows shows that the planned
  // restart is gone as well.
  runs.abort();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(payments).toHaveLength(1);
});

test("during a cash payment the total stays, and no reader starts", async () => {
  const receipt = openReceiptWith({ price: 10.4 });
  state.set({ activeReceipt: receipt });
  let sign = () => {};
  // Keeps the cash payment unfinished until sign is called, so that the rounding falls into the
  // middle of it. It is refused with a message, and the change stays 20 - 10.4 = 9.6.
  registerSalesServices({ finishTseTransaction: () => new Promise<void>((resolve) => (sign = resolve)) });
  void runs.payCash(20);
  runs.roundUpTotal();
  expect(state.get().snackbar).not.toBe("");
  sign();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(payments).toEqual([]);
  expect(getReceipt(receipt.id)).toMatchObject({ status: "paid", total: 10.4, cashChange: 9.6 });
});
