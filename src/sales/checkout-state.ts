import { countParkedReceipts, getReceipt } from "./receipt-queries";
import type { Receipt } from "./types";

export interface CheckoutMark {
  receiptId: string;
}

/** The fields of the sales screen that a checkout reads or writes. */
export interface CheckoutScreenState {
  activeReceipt: Receipt | null;
  /** A checkout is being prepared or finished. */
  checkoutBusy: CheckoutMark | null;
  /** The reader has the payment. */
  checkoutInFlight: CheckoutMark | null;
  cashCheckoutDisplay: object | null;
  cardCheckoutDisplayActive: boolean;
  paidReceiptPreviewId: string | null;
  parkedCount: number;
  lastReceiptId: string | null;
  hasReceiptsSinceReconciliation: boolean;
  lastReceiptOpen: boolean;
  allReceiptsOpen: boolean;
  viewedReceipt: Receipt | null;
}

export type CheckoutStatePatch = Partial<CheckoutScreenState>;
export type SetCheckoutState = (
  change: CheckoutStatePatch | ((previous: CheckoutScreenState) => CheckoutStatePatch),
) => void;

export function paidReceiptPatch(
  previous: CheckoutScreenState,
  receiptId: string,
  paidReceipt: Receipt | null,
): CheckoutStatePatch {
  return {
    checkoutInFlight: null,
    checkoutBusy: null,
    cashCheckoutDisplay: null,
    cardCheckoutDisplayActive: false,
    paidReceiptPreviewId: receiptId,
    parkedCount: readParkedCount(previous),
    lastReceiptId: receiptId,
    hasReceiptsSinceReconciliation: true,
    lastReceiptOpen: true,
    allReceiptsOpen: false,
    viewedReceipt: paidReceipt,
  };
}

/** Shows the paid receipt; another receipt that became active meanwhile stays. */
export function applyPaidReceiptState({
  receiptId,
  setState,
  paidReceipt,
}: {
  receiptId: string;
  setState: SetCheckoutState;
  paidReceipt: Receipt | null;
}): void {
  const id = String(receiptId);
  setState((previous) => ({
    ...paidReceiptPatch(previous, id, paidReceipt),
    ...(isActive(previous, id) ? { activeReceipt: null } : {}),
  }));
}

/** The reader works on the receipt, which is pending from now on. */
export function applyPollingStart(setState: SetCheckoutState, receiptId: string): void {
  setState((previous) => ({
    checkoutBusy: null,
    checkoutInFlight: { receiptId: String(receiptId) },
    ...readReceiptsAgain(previous, receiptId),
  }));
}

/** The card payment came to nothing: the cashier gets the receipt back as it is stored. */
export function applyEndedCardRun(setState: SetCheckoutState, receiptId: string): void {
  setState((previous) => ({
    checkoutInFlight: null,
    checkoutBusy: null,
    cardCheckoutDisplayActive: false,
    ...readReceiptsAgain(previous, receiptId),
  }));
}

/** What a change of that receipt may have changed on the screen. */
function readReceiptsAgain(previous: CheckoutScreenState, receiptId: string) {
  const { activeReceipt } = previous;
  return {
    activeReceipt: isActive(previous, receiptId) ? readAgain(activeReceipt, receiptId) : activeReceipt,
    parkedCount: readParkedCount(previous),
  };
}

function isActive({ activeReceipt }: CheckoutScreenState, receiptId: string): boolean {
  return activeReceipt !== null && String(activeReceipt.id) === String(receiptId);
}

/** A count that can't be read must not keep the screen from leaving a checkout. */
export function readParkedCount({ parkedCount }: CheckoutScreenState): number {
  try {
    return countParkedReceipts();
  } catch {
    return parkedCount;
  }
}

/** The stored receipt, or what was known before when it can't be read. */
export function readAgain(known: Receipt | null, receiptId: string): Receipt | null {
  try {
    return getReceipt(String(receiptId)) ?? known;
  } catch {
    return known;
  }
}
