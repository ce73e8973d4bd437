/*
 * Keeps the customer's display in step with the till and carries its presses back. A change of
 * state enters by `publishChange`, waits for a short timer, and `publish` then builds one message
 * from the state as it is at that moment. Presses enter by `handleAction`, which either closes the
 * view of the paid receipt or passes a change of the total on to the checkout. The render request
 * of the last paid receipt is kept between messages.
 */
import { type CustomerDisplayPosAction, publishMainDisplayState } from "../customer-display/service";
import { buildReceiptRenderRequest, type ReceiptRenderRequest } from "../printing/receipt-render";
import { receiptTotal, toNumber } from "../sales/money";
import { SMOOTH_COIN_AMOUNTS } from "../sales/smoothing";
import type { Receipt } from "../sales/types";
import type { CustomerDisplayCheckoutState, CustomerDisplayPaidReceiptState } from "../storage/app-state";
import type { CheckoutRuns } from "./checkout-runs";
import type { PosBodyState, PosState } from "./pos-state";

/** After the frame that the cashier waits for; several changes in a row are one, told after the last. */
const PUBLISH_DELAY_MS = 50;

/**
 * These are the fields that `publish` reads. One that it reads but that is missing here could
 * change without the display being told.
 */
const PUBLISHED_FIELDS = [
  "activeReceipt",
  "cashCheckoutDisplay",
  "cardCheckoutDisplayActive",
  "checkoutInFlight",
  "viewedReceipt",
  "paidReceiptPreviewId",
] as const satisfies (keyof PosBodyState)[];

/** Tells the customer's display what to show, and does what the customer presses there. */
export class CustomerDisplayPublishing {
  /** Building one reads the database, and every key of the cash dialog publishes. */
  private lastPaid: { key: string; request: ReceiptRenderRequest | null } = { key: "", request: null };

  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly state: PosState,
    private readonly checkout: CheckoutRuns,
    private readonly closeReceiptView: () => void,
  ) {}

  /**
   * Compares by identity, so a new copy of a receipt counts as a change.
   */
  readonly publishChange = (before: PosBodyState): void => {
    const state = this.state.get();
    if (PUBLISHED_FIELDS.some((field) => state[field] !== before[field])) this.publishSoon();
  };

  publishSoon(): void {
    // Each change starts the wait anew: changes at 0, 30 and 60 ms give one message at 110 ms.
    clearTimeout(this.timer);
    this.timer = setTimeout(this.publish, PUBLISH_DELAY_MS);
  }

  private readonly publish = (): void => {
    const state = this.state.get();
    publishMainDisplayState({
      receipt: state.activeReceipt,
      checkout: describeCheckout(state),
      paidReceipt: this.describePaidReceipt(state),
    });
  };

  /** Only the receipt that was just paid here: others are nobody's business at the till. */
  private describePaidReceipt(state: PosBodyState): CustomerDisplayPaidReceiptState | null {
    const { viewedReceipt: receipt, paidReceiptPreviewId } = state;
    // No viewed receipt fails the first check too, as `undefined` is not "paid".
    if (receipt?.status !== "paid" || receipt.id !== paidReceiptPreviewId) return null;
    const renderRequest = this.getRenderRequest(receipt);
    // Without a render request there is no paid receipt to show, and the whole entry is null.
    return renderRequest && { receiptId: receipt.id, paymentMethod: receipt.paymentMethod ?? "", renderRequest };
  }

  private getRenderRequest(receipt: Receipt): ReceiptRenderRequest | null {
    const { id, tseFinish, tseStart, paymentMethod } = receipt;
    // Of the two tse fields only their presence counts, as in "R-00001|1|1|cash". Any other change
    // of the receipt keeps the request already built. The initial empty key matches no receipt,
    // since a built key contains the separators.
    const key = [id, tseFinish ? 1 : 0, tseStart ? 1 : 0, paymentMethod ?? ""].join("|");
    // A failed build is kept as null under its key, so it is not repeated with each message.
    if (key !== this.lastPaid.key) this.lastPaid = { key, request: tryToBuildRequest(receipt) };
    return this.lastPaid.request;
  }

  readonly handleAction = ({ action, receiptId, amount }: CustomerDisplayPosAction): void => {
    const state = this.state.get();
    if (action === "dismiss_paid_receipt") {
      // The last receipt's id counts only while its view is open.
      const lastId = state.lastReceiptOpen ? state.lastReceiptId : null;
      const shownIds = [state.paidReceiptPreviewId, state.viewedReceipt?.id, lastId];
      const hasPaidView = Boolean(
        state.paidReceiptPreviewId || lastId || (state.lastReceiptOpen && state.viewedReceipt),
      );
      // An empty id closes whichever paid receipt is open; any other must be one of those shown,
      // so a late press for an earlier receipt does nothing.
      if (hasPaidView && (!receiptId || shownIds.includes(receiptId))) this.closeReceiptView();
      return;
    }
    // The network must not raise a total by more than a display offers.
    if (action === "smooth_total_add_coin" && !SMOOTH_COIN_AMOUNTS.some((coin) => coin === amount)) return;
    // While cash is counted the total stays fixed. A card payment doesn't stop it here:
    // `smoothTotal` restarts the reader with the new total, and ignores names it doesn't know.
    if (!state.cashCheckoutDisplay && state.activeReceipt && [state.activeReceipt.id, ""].includes(receiptId)) {
      this.checkout.smoothTotal(action, amount);
    }
  };
}

function tryToBuildRequest(receipt: Receipt): ReceiptRenderRequest | null {
  // Runs while the message is being put together: an error thrown here would also keep the receipt
  // and the checkout from the display.
  try {
    return buildReceiptRenderRequest({ receipt });
  } catch {
    return null;
  }
}

function describeCheckout(state: PosBodyState): CustomerDisplayCheckoutState | null {
  const { activeReceipt, cashCheckoutDisplay, cardCheckoutDisplayActive, checkoutInFlight } = state;
  if (!activeReceipt) return null;
  const receipt = { receiptId: activeReceipt.id, currency: activeReceipt.currency || "EUR" };
  // Cash goes first, should a card flag be set as well. `change` is passed on as it is, null
  // included, as with 5 given for 7.25.
  if (cashCheckoutDisplay) {
    const { total, amountGiven, change } = cashCheckoutDisplay;
    return { mode: "cash", ...receipt, total: toNumber(total), amountGiven: toNumber(amountGiven), change };
  }
  // Either flag is enough to show the card payment.
  if (!cardCheckoutDisplayActive && !checkoutInFlight) return null;
  return { mode: "card", ...receipt, total: receiptTotal(activeReceipt), canModifyTotal: true, processing: true };
}
