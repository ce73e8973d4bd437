/*
 * Runs a started PosController against the till's stored receipts and settings, with a hand-made
 * navigation whose focus and blur the tests fire themselves. Most steps call the controller's
 * actions and then read its state, so what is checked is how panels, payments, receipts and
 * outside events work together. The till is emptied and a new controller started before each test,
 * and it is stopped afterwards.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { publishMainDisplayState } from "../customer-display/service";
import { requestUiRefresh } from "../i18n/ui-refresh";
import { receiptWriteArgs } from "../sales/line-operations";
import { startReceiptCheckout } from "../sales/receipt-lifecycle";
import { getReceipt } from "../sales/receipt-queries";
import { registerSalesServices } from "../sales/services";
import { openReceiptWith, payCash, resetTill } from "../sales/testing";
import { setSetting, TSE_KEYS } from "../storage/settings-store";
import { notifyStatusListeners } from "../tse/status";
import { PosController } from "./pos-controller";
import { isCatalogFogged } from "./side-panels";

// Replaces the one function whose calls are checked; the rest of the service stays real, as the
// controller subscribes to it on start.
vi.mock("../customer-display/service", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  publishMainDisplayState: vi.fn(),
}));

let pos: PosController;
/**
 * Listeners by event name. One per event is enough, since start adds a single one for focus and
 * one for blur.
 */
let navigate: Record<string, () => void>;

beforeEach(() => {
  vi.stubGlobal("window", { addEventListener() {}, removeEventListener() {} });
  // Before the controller starts, because start loads any open receipt it finds in storage.
  resetTill();
  pos = new PosController();
  navigate = {};
  const addListener = (event: string, listener: () => void) => {
    navigate[event] = listener;
    return () => {};
  };
  const navigation = { addListener, isFocused: () => true };
  const stop = pos.start({ navigation, onBodyApi: () => {}, onPaymentActiveChange: () => {} });
  // Vitest runs the returned function after the test. The controller stops first, while the
  // stubbed window is still in place.
  return () => {
    stop();
    vi.unstubAllGlobals();
  };
});

test("a till that starts takes the customer of before a power cut off the display", async () => {
  // Start publishes with a delay, hence the waiting; the test itself changes nothing.
  const nobody = { receipt: null, checkout: null, paidReceipt: null };
  await vi.waitFor(() => expect(publishMainDisplayState).toHaveBeenCalledWith(nobody));
});

test("after a refresh from outside, the reader's receipt is let go of: the next one is not sent to the reader", async () => {
  // Stands for a reader that takes the payment and never answers: the receipt becomes pending and
  // the promise stays open.
  const checkoutReceipt = vi.fn((receipt, { onPollingStart }) => {
    startReceiptCheckout(receiptWriteArgs(receipt));
    onPollingStart(receipt.id);
    return new Promise<never>(() => {});
  });
  registerSalesServices({ checkoutReceipt });
  const { id } = openReceiptWith({ price: 8 });
  await pos.receipts.start();
  void pos.checkout.payByCard();
  // Leads to the controller's restore, which aborts the run and loads the open receipt. A pending
  // one isn't open, so none is active, yet it counts as parked.
  requestUiRefresh();
  expect(pos.state.get()).toMatchObject({ activeReceipt: null, parkedCount: 1, cardCheckoutDisplayActive: false });

  pos.receipts.addCustomLine({ name: "Milch", price: 1.2, qty: 1, rebatePct: 0, taxRate: 7 });
  // The new sale of 1.20 is rounded up to 2. Were the old payment still held, this sale would be
  // marked busy or go to the reader.
  pos.checkout.roundUpTotal();
  expect(pos.state.get()).toMatchObject({ activeReceipt: { total: 2, status: "open" }, checkoutBusy: null });
  expect(checkoutReceipt).toHaveBeenCalledOnce();
  expect(getReceipt(id)?.status).toBe("pending");
});

test("a receipt found by search closes back to the search, and what begins there frees the catalog", () => {
  const { panels, receipts, state } = pos;
  const sold = payCash(openReceiptWith({ price: 8 }));
  panels.openOrderSearch();
  receipts.openOrder(sold);
  // Closing the search after a receipt was opened from it must leave that receipt open.
  panels.closeOrderSearch();
  expect(state.get()).toMatchObject({ singleReceiptOpen: true, singleReceiptId: sold.id });
  panels.close();
  expect(state.get()).toMatchObject({ singleReceiptOpen: false, orderSearchOpen: true });

  receipts.openOrder(sold);
  // Closes the found receipt and the search behind it in one go, not step by step as close does.
  receipts.startReturn(sold);
  expect(state.get().activeReceipt?.returnOf).toBe(sold.id);
  expect(isCatalogFogged(state.get())).toBe(false);
});

test("the last receipt is the last one paid, on whichever screen and whatever the clock says", () => {
  const { state, receipts } = pos;
  // The first sale is stamped an hour ahead, so by the clock it stays the latest although another
  // one follows.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3_600_000 });
  receipts.takeUpdated(payCash(openReceiptWith({})));
  vi.useRealTimers();
  const sold = payCash(openReceiptWith({}));
  receipts.takeUpdated(sold);
  // Blur notes the latest receipt by the clock. Focus finds the same one, so nothing was paid
  // elsewhere and the receipt known to the state is kept.
  navigate.blur!();
  navigate.focus!();
  expect(state.get().lastReceiptId).toBe(sold.id);

  // This sale is made while the screen is left and isn't reported to it. Its stamp, two hours
  // ahead, changes the latest by the clock, so focus takes it over.
  navigate.blur!();
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 7_200_000 });
  const signedInSettings = payCash(openReceiptWith({}));
  vi.useRealTimers();
  navigate.focus!();
  expect(state.get().lastReceiptId).toBe(signedInSettings.id);
});

test("the history of day closings leads back step by step to the receipts it was opened from", () => {
  const { panels, state } = pos;
  panels.openAllReceipts();
  panels.openReconciliationHistory({ returnToAllReceipts: true });
  // The number 7 is kept in the state as the string "7".
  panels.selectReconciliation({ id: 7 });
  expect(state.get()).toMatchObject({ reconReceiptsOpen: true, selectedReconciliationId: "7" });
  panels.close();
  expect(state.get()).toMatchObject({ reconciliationsOpen: true, reconReceiptsOpen: false });
  panels.close();
  expect(state.get()).toMatchObject({ reconciliationsOpen: false, allReceiptsOpen: true });
  panels.close();
  expect(isCatalogFogged(state.get())).toBe(false);
});

test("the message that no TSE is connected goes with the screen or with a TSE; other lasting ones stay", async () => {
  const { state, receipts } = pos;
  // Saving the host alone doesn't reach the controller; the notification makes it check for a TSE
  // again.
  const connectTse = (host: string) => {
    setSetting(TSE_KEYS.serverHost, host);
    notifyStatusListeners();
  };
  const leave = () => navigate.blur!();
  // Each way of ending gets its own warning, so the second isn't helped by the first.
  for (const end of [leave, () => connectTse("1")]) {
    connectTse("");
    await receipts.start();
    expect(state.get().snackbar).toContain("Keine TSE verbunden");
    end();
    expect(state.get().snackbar).toBe("");
  }
  // Neither event may clear it: only the message about the missing TSE is taken back.
  state.showLastingMessage("Die Karte wurde vielleicht belastet.");
  connectTse("1");
  leave();
  expect(state.get().snackbar).toContain("Karte");
});
