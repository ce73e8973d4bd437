import { createListenerSet } from "../base/listeners";
import { StateHolder } from "../base/state-holder";
import type { CatalogProductItem, Receipt } from "../sales/types";
import { isNarrowPortraitBottomLayout } from "../widgets/window-layout";
import { isPanelOpen, type Panel, type PanelFields, type PanelPaper, panelFields } from "./panel-fields";
import { type PaymentFields, paymentFields } from "./payment-fields";

/** What changes by itself, independent of which panel is open and which payment runs. */
interface OwnFields {
  activeReceipt: Receipt | null;
  /** Receipts with a pending card payment count, too. */
  parkedCount: number;
  /** Empty: nothing has been paid since the last day closing. */
  lastReceiptId: string;
  catalogSearchOpen: boolean;
  customLineDialogOpen: boolean;
  /** Its options are being chosen. */
  pendingOptionsProduct: CatalogProductItem | null;
  /** Empty: no message. */
  snackbar: string;
  /** Tells a message from the same one before it, which may be about to go. */
  snackbarCount: number;
  /** It doesn't go by itself, but with the next thing that is done. */
  snackbarStays: boolean;
  /** Each opening of the history counts it up, so that the history reads its list again. */
  reconHistoryKey: number;
  historyMonthsAgo: number;
  historyYearsAgo: number;
  /** Receipt above catalog on one scrolling page. */
  stackedLayout: boolean;
}

/** Everything the sales screen shows. */
export interface PosBodyState extends OwnFields, PanelFields, PaymentFields {}

/** Panels and payments change as a whole, so that no flag of the one before is left over. */
export interface PosStateChange extends Partial<OwnFields>, Partial<PanelPaper> {
  panel?: Panel;
  payment?: Parameters<typeof paymentFields>[0];
}

/** The state of the sales screen. A change applies at once. */
export class PosState {
  private readonly holder = new StateHolder<PosBodyState>({
    ...panelFields({ name: "none" }),
    ...paymentFields(null),
    activeReceipt: null,
    parkedCount: 0,
    lastReceiptId: "",
    catalogSearchOpen: false,
    customLineDialogOpen: false,
    pendingOptionsProduct: null,
    snackbar: "",
    snackbarCount: 0,
    snackbarStays: false,
    reconHistoryKey: 0,
    historyMonthsAgo: 0,
    historyYearsAgo: 0,
    stackedLayout: isNarrowPortraitBottomLayout(),
  });

  private readonly followers = createListenerSet<PosBodyState>((error) => console.error(error));

  readonly get = this.holder.getState;
  readonly subscribe = this.holder.subscribe;
  /** Told after every change, once the screen knows it, and given the state before. */
  readonly follow = this.followers.add;

  readonly set = ({ panel, payment, ...change }: PosStateChange): void => {
    const before = this.get();
    const isNextStep = payment || panel || isOtherSale(before.activeReceipt, change.activeReceipt);
    this.holder.setState({
      ...(panel && panelFields(panel)),
      ...(payment !== undefined && paymentFields(payment)),
      ...(before.snackbarStays && isNextStep && { snackbar: "", snackbarStays: false }),
      ...change,
    });
    this.followers.notify(before);
  };

  readonly showMessage = (text: string): void =>
    this.set({ snackbar: text, snackbarCount: this.get().snackbarCount + 1, snackbarStays: false });

  readonly showLastingMessage = (text: string): void => {
    this.showMessage(text);
    this.set({ snackbarStays: true });
  };
}

/** Not when the same receipt is only read again. */
function isOtherSale(before: Receipt | null, next: Receipt | null | undefined): boolean {
  return next !== undefined && (next?.id !== before?.id || next?.total !== before?.total);
}

/** Something takes the cashier's choice: nothing may be sold beneath it. */
function isChoiceOpen(state: PosBodyState): boolean {
  return Boolean(state.customLineDialogOpen || state.pendingOptionsProduct || state.checkoutInFlight);
}

/** With a queue at the counter, the next customer's goods are scanned while the receipt just paid still shows. */
export function isOnlyPaidReceiptOpen(state: PosBodyState): boolean {
  return state.paidReceiptPreviewId !== null && !isChoiceOpen(state);
}

/** What is scanned would be sold unseen, or into somebody else's receipt. */
export function isScanRefused(state: PosBodyState): boolean {
  const isCatalogCovered = state.viewedReceipt !== null || isPanelOpen(state);
  return isChoiceOpen(state) || (isCatalogCovered && state.paidReceiptPreviewId === null);
}
