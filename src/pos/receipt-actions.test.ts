/*
 * Tests the receipt actions together with CheckoutRuns over one shared PosState, without a
 * controller, so no outside event reaches them unless a test plays it. Receipts are really stored,
 * and the checks compare what the screen's state says with what storage holds. Services such as
 * the TSE, the card reader and the backup are registered as fakes that hang, fail or record, which
 * lets a test act in the middle of a payment.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { receiptWriteArgs } from "../sales/line-operations";
import { parkReceipt, reopenReceiptFromCheckout, startReceiptCheckout } from "../sales/receipt-lifecycle";
import { getReceipt } from "../sales/receipt-queries";
import { registerSalesServices } from "../sales/services";
import { openReceiptWith, payCash, resetTill } from "../sales/testing";
import type { CatalogProductItem } from "../sales/types";
import { getDatabase } from "../storage/database";
import { playErrorSound } from "../widgets/error-sound";
import { CheckoutRuns } from "./checkout-runs";
import { PosState } from "./pos-state";
import { ReceiptActions } from "./receipt-actions";
import { SidePanels } from "./side-panels";

vi.mock("../widgets/error-sound", () => ({ playErrorSound: vi.fn() }));

let state: PosState;
let checkout: CheckoutRuns;
let receipts: ReceiptActions;

// The same state goes to both objects, and the actions get the very CheckoutRuns that the tests
// pay with; otherwise a running payment would not hold the receipt.
beforeEach(() => {
  resetTill();
  state = new PosState();
  checkout = new CheckoutRuns(state);
  receipts = new ReceiptActions(state, checkout);
});

/**
 * Its one addition is not mandatory, so adding the tea opens the choice, and choosing nothing is
 * still a valid answer.
 */
const TEA: CatalogProductItem = {
  type: "product",
  id: "1",
  name: "Tee",
  price: 3,
  taxRate: 7,
  sku: "",
  imageUri: null,
  variantCount: 0,
  optionslist: [{ name: "Honig", price: 0.5, tax_rate: 7, mandated: 0 }],
} as unknown as CatalogProductItem;

test("a receipt put aside while the TSE signs its cash payment can't be paid twice, and ends as paid", async () => {
  const { id } = openReceiptWith({ price: 8 });
  // Replaced by the promise's resolver once signing is asked for; calling it then lets the payment
  // finish.
  let sign = () => {};
  const finishTseTransaction = vi.fn(() => new Promise<void>((resolve) => (sign = resolve)));
  registerSalesServices({ finishTseTransaction });
  await receipts.start();
  // Not awaited: the payment hangs at the signature, and all that follows happens meanwhile.
  const paying = checkout.payCash(10);
  // Has no effect while the receipt is being paid: it stays active and busy.
  receipts.park();
  expect(state.get()).toMatchObject({ activeReceipt: { id }, checkoutBusy: { receiptId: id } });
  // Even when the receipt is dismissed and started again, it comes back with its payment still
  // marked as running.
  receipts.dismiss();
  await receipts.start();
  expect(state.get()).toMatchObject({ activeReceipt: { id }, checkoutBusy: { receiptId: id } });
  // Another part of the till has made the screen read everything again.
  state.set({ payment: null });
  // The mark on the screen is gone now, so it can't be what stops a second payment. One signature
  // in total shows that the run itself is still known.
  await checkout.payCash(8);
  expect(finishTseTransaction).toHaveBeenCalledOnce();
  sign();
  await paying;
  // The change is 10 - 8 = 2, from the first payment and not from the attempt with 8.
  expect(state.get()).toMatchObject({ activeReceipt: null, checkoutBusy: null, viewedReceipt: { id, cashChange: 2 } });
});

test("a receipt whose card payment is pending can't be cancelled, but checked again", async () => {
  const { id } = openReceiptWith({ price: 8 });
  registerSalesServices({
    checkoutReceipt: (receipt, { onPollingStart }) => {
      startReceiptCheckout(receiptWriteArgs(receipt));
      onPollingStart?.(receipt.id);
      // The reader never answers, so the receipt stays pending for the rest of the test.
      return new Promise(() => {});
    },
  });
  await receipts.start();
  void checkout.payByCard();
  // Refused while the reader has the payment, so not even the choice of additions opens.
  receipts.addProduct(TEA);
  expect(state.get().pendingOptionsProduct).toBeNull();
  // Ends the waiting but not the sale: the payment's outcome is unknown, so the receipt stays
  // pending and on the screen.
  await receipts.cancel();
  expect(state.get()).toMatchObject({
    activeReceipt: { id, status: "pending" },
    checkoutInFlight: null,
    checkoutBusy: null,
    cardCheckoutDisplayActive: false,
  });
  // Parking takes the receipt off the screen and into the parked count, while its stored status
  // remains pending.
  receipts.park();
  expect(state.get()).toMatchObject({ activeReceipt: null, parkedCount: 1 });
  expect(getReceipt(id)?.status).toBe("pending");
});

test("a product with additions is sold once they are chosen, and not when the choice is left", () => {
  receipts.addProduct(TEA);
  receipts.dismissProductOptions();
  expect(state.get()).toMatchObject({ activeReceipt: null, pendingOptionsProduct: null });
  receipts.addProduct(TEA);
  // An empty choice sells the plain tea: one line and a total of 3, without the 0.5 for honey.
  receipts.confirmProductOptions([]);
  expect(state.get()).toMatchObject({ activeReceipt: { total: 3 }, pendingOptionsProduct: null });
  expect(state.get().activeReceipt?.lines).toHaveLength(1);
});

test("reopening a receipt parks the one on the screen", () => {
  // Parked directly in storage, without the state hearing of it.
  const first = parkReceipt(receiptWriteArgs(openReceiptWith({ name: "Brot" })));
  receipts.addCustomLine({ name: "Milch", price: 1, qty: 1, rebatePct: 0, taxRate: 7 });
  const second = state.get().activeReceipt!;
  // The two receipts change places: the first leaves the parked ones as the second joins them, so
  // the count ends at 1.
  receipts.reopen(first.id);
  expect(state.get()).toMatchObject({ activeReceipt: { id: first.id, status: "open" }, parkedCount: 1 });
  expect(getReceipt(second.id)).toMatchObject({ status: "parked", lines: [{ name: "Milch" }] });
});

test("a cancelled receipt stays cancelled and is backed up although the TSE fails", async () => {
  const { id } = openReceiptWith({});
  const enqueueReceiptS3Backup = vi.fn();
  registerSalesServices({ finishTseTransaction: () => Promise.reject(new Error("no TSE")), enqueueReceiptS3Backup });
  // Swallows the one logged error this test expects.
  vi.spyOn(console, "error").mockImplementationOnce(() => {});
  await receipts.start();
  await receipts.cancel();
  // The backup gets the receipt in its final status, so the failed signature neither undoes the
  // cancelling nor skips what comes after it.
  expect(enqueueReceiptS3Backup).toHaveBeenCalledWith(expect.objectContaining({ id, status: "cancelled" }));
  expect(state.get()).toMatchObject({ activeReceipt: null, snackbar: "TSE-Fehler" });
});

test("goods come back and cash moves only while nothing is being sold, and the screen ends on the receipt just paid", async () => {
  const sold = payCash(openReceiptWith({ price: 8 }));
  receipts.addCustomLine({ name: "Milch", price: 1, qty: 1, rebatePct: 0, taxRate: 7 });
  const selling = state.get().activeReceipt;
  receipts.startReturn(sold);
  receipts.startCashMovement("deposit");
  // Compares identity, not content: both refused actions left the receipt object itself untouched.
  expect(state.get().activeReceipt).toBe(selling);
  receipts.park();

  // Found by the order search, whose receipts open one at a time.
  receipts.openOrder(sold);
  expect(state.get()).toMatchObject({ singleReceiptOpen: true, singleReceiptId: sold.id });
  receipts.startCashMovement("deposit");
  const deposit = state.get().activeReceipt!;
  // The deposit starts with a line of its own, and the amount is entered as that line's price.
  receipts.updateLine(deposit.lines[0]!.id, { price: 50 });
  await checkout.payCash(50);
  expect(state.get()).toMatchObject({ singleReceiptOpen: false, lastReceiptOpen: true, lastReceiptId: deposit.id });

  // A second SidePanels will do, because which panel is open is held in the shared state.
  new SidePanels(state).close();
  receipts.startReturn(sold);
  // Nothing is handed over for a total of -8, so the change is 0 - (-8) = 8, the money given back.
  await checkout.payCash(0);
  expect(state.get().viewedReceipt).toMatchObject({ total: -8, cashChange: 8, returnOf: sold.id });
  // The goods have all come back already, so no receipt is begun and only the message appears.
  receipts.startReturn(sold);
  expect(state.get()).toMatchObject({ activeReceipt: null, snackbar: "Es ist nichts mehr zu retournieren." });
});

test("a card payment that comes to nothing in the background doesn't take the sale from the cashier's hands", () => {
  const unpaid = openReceiptWith({ price: 8 });
  // Made pending in storage only, as if left over from an earlier payment; no run in this
  // CheckoutRuns belongs to it.
  startReceiptCheckout(receiptWriteArgs(unpaid));
  receipts.addCustomLine({ name: "Brot", price: 2, qty: 1, rebatePct: 0, taxRate: 7 });
  // The failed payment's receipt is open again, but the bread is being sold, so it must be parked
  // and not shown.
  receipts.takeUpdated(reopenReceiptFromCheckout(unpaid.id));
  // Joins the bread: 2 + 1 = 3 proves that the sale in hand was still the active one.
  receipts.addCustomLine({ name: "Brezel", price: 1, qty: 1, rebatePct: 0, taxRate: 7 });
  expect(state.get()).toMatchObject({ activeReceipt: { total: 3 }, parkedCount: 1 });
  expect([getReceipt(state.get().activeReceipt!.id)?.status, getReceipt(unpaid.id)?.status]).toEqual([
    "open",
    "parked",
  ]);
});

test("goods that a full disk keeps off the receipt are heard by whoever scans", () => {
  openReceiptWith({});
  // Earlier tests may have played the sound, and the count below is for this one alone.
  vi.mocked(playErrorSound).mockClear();
  const full = Object.assign(new Error("full"), { code: "SQLITE_FULL" });
  const writing = vi.spyOn(getDatabase(), "execute").mockImplementation(() => {
    throw full;
  });
  // Without additions no choice opens, so the product goes straight to the write that fails.
  receipts.addProduct({ ...TEA, optionslist: [] });
  // Restored before the checks, so that a failing one can't leave the database throwing for later
  // tests.
  writing.mockRestore();
  expect(state.get().snackbar).toContain("Speicherplatz ist voll");
  expect(playErrorSound).toHaveBeenCalledOnce();
});
