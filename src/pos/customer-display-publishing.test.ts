/*
 * Checks what reaches the customer's display and what its presses do to the till. State changes go
 * through `publishChange` into a mocked `publishMainDisplayState`, and `press` sends actions the
 * other way, into `handleAction`. PosState, CheckoutRuns and SidePanels are the real ones, built
 * anew before each test. The last test needs no display and looks at the way back between panels.
 */
import { beforeEach, expect, test, vi } from "vitest";
import {
  type CustomerDisplayPosAction,
  type MainDisplayState,
  publishMainDisplayState,
} from "../customer-display/service";
import { openReceiptWith, payCash, resetTill } from "../sales/testing";
import { CheckoutRuns } from "./checkout-runs";
import { CustomerDisplayPublishing } from "./customer-display-publishing";
import { PosState } from "./pos-state";
import { SidePanels } from "./side-panels";

vi.mock("../customer-display/service", () => ({ publishMainDisplayState: vi.fn() }));
/**
 * Vitest moves `vi.mock` above the imports, so the function that its factory uses has to be
 * hoisted as well.
 */
const buildReceiptRenderRequest = vi.hoisted(() => vi.fn(() => ({ kind: "request" })));
vi.mock("../printing/receipt-render", () => ({ buildReceiptRenderRequest }));

let state: PosState;
let display: CustomerDisplayPublishing;
/**
 * Publishing waits on a timer, so the timers run first. If nothing new was due, this is still the
 * previous message.
 */
const lastPublished = () => {
  vi.runAllTimers();
  return vi.mocked(publishMainDisplayState).mock.lastCall?.[0] as MainDisplayState;
};

/**
 * Without an id the action is meant for whatever receipt is on the display.
 */
const press = (action: CustomerDisplayPosAction["action"], receiptId = "", amount = 0) =>
  display.handleAction({ action, receiptId, amount });

beforeEach(() => {
  // Before any state changes, so that the publishing delay is set on the fake clock.
  vi.useFakeTimers();
  resetTill();
  vi.clearAllMocks();
  state = new PosState();
  display = new CustomerDisplayPublishing(state, new CheckoutRuns(state), new SidePanels(state).close);
  state.follow(display.publishChange);
  // Vitest runs a function returned from `beforeEach` after the test.
  return () => vi.useRealTimers();
});

test("customers see the receipt, the cash counted, the card payment, and only their own paid receipt", () => {
  const receipt = openReceiptWith({ price: 7.25 });
  state.set({ activeReceipt: receipt });
  expect(lastPublished()).toEqual({ receipt, checkout: null, paidReceipt: null });
  state.set({ payment: { counting: { total: 7.25, amountGiven: 5, change: null } } });
  expect(lastPublished().checkout).toMatchObject({ mode: "cash", total: 7.25, amountGiven: 5, change: null });
  state.set({ payment: { by: "card", receiptId: receipt.id } });
  expect(lastPublished().checkout).toMatchObject({ mode: "card", total: 7.25, processing: true });

  const paid = payCash(receipt);
  state.set({ activeReceipt: null, payment: null, panel: { name: "paidReceipt", id: paid.id, receipt: paid } });
  expect(lastPublished().paidReceipt).toMatchObject({ receiptId: paid.id, paymentMethod: "cash" });
  // A copy is another object and is published again, but its id, payment method and marks are the
  // same, so the render request is not built twice.
  state.set({ viewedReceipt: { ...paid } });
  lastPublished();
  expect(buildReceiptRenderRequest).toHaveBeenCalledTimes(1);
  // Paid as well, but its id is not the one in `paidReceiptPreviewId`.
  state.set({ viewedReceipt: payCash(openReceiptWith({})) });
  expect(lastPublished().paidReceipt).toBeNull();

  // A message is not among the published fields, so the number of calls must stay as it is.
  const published = vi.mocked(publishMainDisplayState).mock.calls.length;
  state.showMessage("Nobody else's business");
  vi.runAllTimers();
  expect(publishMainDisplayState).toHaveBeenCalledTimes(published);
});

test("customers smooth the total of their own receipt by the coins offered, but not while cash is counted", () => {
  const receipt = openReceiptWith({ price: 7.25 });
  state.set({ activeReceipt: receipt });
  const total = () => state.get().activeReceipt?.total;
  press("smooth_total_round_up", "R-99999");
  expect(total()).toBe(7.25);
  press("smooth_total_round_up", receipt.id);
  expect(total()).toBe(8);
  // 500 is not a coin on offer and changes nothing, whereas 0.5 below takes 8 to 8.5.
  press("smooth_total_add_coin", receipt.id, 500);
  expect(total()).toBe(8);
  press("smooth_total_add_coin", receipt.id, 0.5);
  expect(total()).toBe(8.5);
  state.set({ payment: { counting: { total: 8, amountGiven: 8, change: 0 } } });
  press("smooth_total_add_coin", receipt.id, 2);
  expect(total()).toBe(8.5);
});

test("customers dismiss the paid receipt that they see, and no other", () => {
  state.set({ panel: { name: "paidReceipt", id: "R-00001", receipt: null }, lastReceiptId: "R-00001" });
  press("dismiss_paid_receipt", "R-00002");
  expect(state.get().lastReceiptOpen).toBe(true);
  // The empty id matches the open receipt, whichever it is.
  press("dismiss_paid_receipt");
  expect(state.get()).toMatchObject({ lastReceiptOpen: false, paidReceiptPreviewId: null });
});

test("a panel that closes leaves the way back of the next one alone", () => {
  const { back, goBack } = new SidePanels(state);
  const [first, second] = [vi.fn(), vi.fn()];
  back.bind(first, first);
  back.bind({ onPress: second }, second);
  // The second argument says whose handler is meant: `first` takes back its own, and that of
  // `second` stays.
  back.bind(null, first);
  goBack();
  expect(second).toHaveBeenCalledOnce();
  back.bind(null, second);
  state.set({ panel: { name: "parked" } });
  goBack();
  expect(state.get().parkedOpen).toBe(false);
});
