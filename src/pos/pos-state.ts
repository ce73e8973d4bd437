import type { ReceiptRenderResult } from "../printing/receipt-render";
import type { CashCheckoutDisplayState } from "../receipt/cash-checkout-dialog";
import type { CheckoutScreenState } from "../sales/checkout-state";
import type { CatalogProductItem } from "../sales/types";
import { isNarrowPortraitBottomLayout } from "../shell/widgets/window-layout";
import { createListenerSet } from "../storage/listeners";
import { StateHolder } from "../storage/state-holder";

/** The cash dialog's figures while it is open. */
export type CashCheckoutFigures = Omit<Extract<CashCheckoutDisplayState, { visible: true }>, "visible">;

/** Everything the sales screen shows; the checkout's own fields are explained with the checkout. */
export interface PosBodyState extends Omit<CheckoutScreenState, "cashCheckoutDisplay"> {
  cashCheckoutDisplay: CashCheckoutFigures | null;
  catalogSearchOpen: boolean;
  customLineDialogOpen: boolean;
  /** Its options are being chosen. */
  pendingOptionsProduct: CatalogProductItem | null;
  /** Empty: no message. */
  snackbar: string;
  parkedOpen: boolean;
  singleReceiptOpen: boolean;
  singleReceiptId: string | null;
  orderSearchOpen: boolean;
  /** The history of day closings. */
  reconciliationsOpen: boolean;
  /** In it, the receipts of the selected day closing. */
  reconReceiptsOpen: boolean;
  selectedReconciliationId: string | null;
  /** Its rendered report. */
  reconReportImage: ReceiptRenderResult | null;
  /** Each opening of the history counts it up, so that the history reads its list again. */
  reconHistoryKey: number;
  reconciliationsReturnToAllReceipts: boolean;
  historyMonthsAgo: number;
  historyYearsAgo: number;
  syncError: boolean;
  tseError: boolean;
  reconOverdue: boolean;
  /** Receipt above catalog on one scrolling page. */
  stackedLayout: boolean;
}

export type PosStateChange = Partial<PosBodyState> | ((latest: PosBodyState) => Partial<PosBodyState>);

/** The state of the sales screen. A change applies at once, to whatever the latest state is. */
export class PosState {
  private readonly holder = new StateHolder<PosBodyState>({
    activeReceipt: null,
    parkedCount: 0,
    parkedOpen: false,
    catalogSearchOpen: false,
    customLineDialogOpen: false,
    cashCheckoutDisplay: null,
    cardCheckoutDisplayActive: false,
    paidReceiptPreviewId: null,
    pendingOptionsProduct: null,
    snackbar: "",
    checkoutInFlight: null,
    checkoutBusy: null,
    allReceiptsOpen: false,
    lastReceiptOpen: false,
    lastReceiptId: "",
    singleReceiptOpen: false,
    singleReceiptId: null,
    orderSearchOpen: false,
    hasReceiptsSinceReconciliation: false,
    viewedReceipt: null,
    reconciliationsOpen: false,
    reconReceiptsOpen: false,
    selectedReconciliationId: null,
    reconReportImage: null,
    reconHistoryKey: 0,
    historyMonthsAgo: 0,
    historyYearsAgo: 0,
    reconciliationsReturnToAllReceipts: false,
    syncError: false,
    tseError: false,
    reconOverdue: false,
    stackedLayout: isNarrowPortraitBottomLayout(),
  });

  private readonly followers = createListenerSet<PosBodyState>((error) => console.error(error));

  readonly get = this.holder.getState;
  readonly subscribe = this.holder.subscribe;
  /** Told after every change, once the screen knows it, and given the state before. */
  readonly follow = this.followers.add;

  readonly set = (change: PosStateChange): void => {
    const before = this.get();
    this.holder.setState(typeof change === "function" ? change(before) : change);
    this.followers.notify(before);
  };

  readonly showMessage = (text: string): void => this.set({ snackbar: text });
}

/** Something covers the catalog or takes the cashier's choice: nothing may be sold beneath it. */
export function isAnyDialogOpen(state: PosBodyState): boolean {
  return Boolean(
    state.customLineDialogOpen ||
      state.pendingOptionsProduct ||
      state.viewedReceipt ||
      state.allReceiptsOpen ||
      state.lastReceiptOpen ||
      state.singleReceiptOpen ||
      state.parkedOpen ||
      state.reconciliationsOpen ||
      state.orderSearchOpen ||
      state.checkoutInFlight,
  );
}
