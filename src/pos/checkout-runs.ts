import { t } from "../i18n";
import { cancelSoloCheckoutForUpdate, prepareReceiptForSmoothUpdate } from "../payments/service";
import { errorMessage } from "../platform/values";
import type { CashCheckoutDisplayState } from "../receipt/cash-checkout-dialog";
import {
  applyPaidReceiptState,
  checkoutActiveReceipt,
  checkoutCashActiveReceipt,
  checkoutInvoiceActiveReceipt,
  executeRecheckActiveReceipt,
} from "../sales/checkout";
import { applyEndedCardRun, type SetCheckoutState } from "../sales/checkout-state";
import { getReceipt } from "../sales/receipt-queries";
import {
  addCoinSmoothTotal,
  addCoinSmoothTotalOnReceipt,
  resetSmoothTotal,
  resetSmoothTotalOnReceipt,
  roundUpSmoothTotal,
  roundUpSmoothTotalOnReceipt,
} from "../sales/smoothing";
import type { Receipt } from "../sales/types";
import type { PosState } from "./pos-state";

/** The reader is asked once for several changes of the total in a row. */
const CARD_RESTART_DELAY_MS = 300;

type Smooth = (receipt: Receipt, amount?: number) => Receipt | null;

/** By the names that the customer's display sends. `preview` stores nothing. */
const SMOOTHINGS = new Map<string, { preview: Smooth; apply: Smooth }>([
  ["smooth_total_round_up", { preview: roundUpSmoothTotal, apply: roundUpSmoothTotalOnReceipt }],
  ["smooth_total_add_coin", { preview: addCoinSmoothTotal, apply: addCoinSmoothTotalOnReceipt }],
  ["smooth_total_reset", { preview: resetSmoothTotal, apply: resetSmoothTotalOnReceipt }],
]);

interface CardRun {
  signal: AbortSignal;
  isCurrentRun: () => boolean;
  setState: SetCheckoutState;
  showMessage: (text: string) => void;
}

/** Payments of the active receipt. Of several card payments only the latest may change the screen. */
export class CheckoutRuns {
  private currentRun: AbortController | null = null;
  private restartTimer: ReturnType<typeof setTimeout> | undefined;
  /** Tells a restart that waits for the reader whether it is still wanted. */
  private restartGeneration = 0;

  constructor(private readonly state: PosState) {}

  private get setState(): SetCheckoutState {
    return this.state.set as SetCheckoutState;
  }

  readonly payByCard = (): Promise<void> => this.runCardCheckout(this.state.get().activeReceipt, false);

  readonly payCash = (amountGiven: number): Promise<void> =>
    checkoutCashActiveReceipt({
      ...this.state.get(),
      amountGiven,
      setState: this.setState,
      showMessage: this.state.showMessage,
    });

  readonly deliverOnInvoice = (): Promise<void> =>
    checkoutInvoiceActiveReceipt({
      ...this.state.get(),
      setState: this.setState,
      showMessage: this.state.showMessage,
    });

  /** Asks the card service what became of a payment that is still pending. */
  readonly recheck = async (): Promise<void> => {
    const { activeReceipt, checkoutBusy, checkoutInFlight } = this.state.get();
    if (!activeReceipt || checkoutBusy || checkoutInFlight) return;
    const receiptId = activeReceipt.id;
    await this.runOnReader(receiptId, (run) => {
      this.state.set({ cardCheckoutDisplayActive: true, checkoutBusy: { receiptId } });
      return executeRecheckActiveReceipt({ ...run, receiptId, getState: this.state.get });
    });
  };

  readonly showCashFigures = (dialog: CashCheckoutDisplayState): void => {
    if (dialog.visible) {
      const { total, amountGiven, change } = dialog;
      this.state.set({ cashCheckoutDisplay: { total, amountGiven, change } });
    } else if (this.state.get().cashCheckoutDisplay) {
      this.state.set({ cashCheckoutDisplay: null });
    }
  };

  /** For whatever takes the receipt off the screen: no card payment goes on without it. Cash and invoice end by themselves. */
  abort(): void {
    this.restartGeneration++;
    clearTimeout(this.restartTimer);
    this.abortCurrentRun();
    const { activeReceipt, cardCheckoutDisplayActive } = this.state.get();
    if (cardCheckoutDisplayActive) this.giveBack(activeReceipt?.id ?? "");
  }

  private abortCurrentRun(): void {
    this.currentRun?.abort();
    this.currentRun = null;
  }

  private async runCardCheckout(receipt: Receipt | null, replaceReaderCheckout: boolean): Promise<void> {
    const { checkoutInFlight, checkoutBusy } = this.state.get();
    if (!receipt || (!replaceReaderCheckout && (checkoutInFlight || checkoutBusy))) return;
    await this.runOnReader(receipt.id, (run) =>
      checkoutActiveReceipt({ ...run, activeReceipt: receipt, replaceReaderCheckout }),
    );
  }

  private async runOnReader(receiptId: string, pay: (run: CardRun) => Promise<unknown>): Promise<void> {
    this.abortCurrentRun();
    const controller = new AbortController();
    this.currentRun = controller;
    const isCurrentRun = () => this.currentRun === controller;
    await pay({
      signal: controller.signal,
      isCurrentRun,
      setState: (change) => {
        if (isCurrentRun()) this.setState(change);
      },
      showMessage: (text) => {
        if (isCurrentRun()) this.state.showMessage(text);
      },
    }).catch((error) => console.error("Card payment failed:", error));
    if (!isCurrentRun()) return;
    this.currentRun = null;
    // A refused payment leaves the marks that a restart had set, and they would lock the receipt for good.
    const { checkoutBusy, checkoutInFlight, cardCheckoutDisplayActive } = this.state.get();
    if (checkoutBusy || checkoutInFlight || cardCheckoutDisplayActive) this.giveBack(receiptId);
  }

  private giveBack(receiptId: string): void {
    applyEndedCardRun(this.setState, receiptId);
  }

  readonly roundUpTotal = (): void => this.smoothTotal("smooth_total_round_up");

  /** During a card payment the reader starts again with the new total. */
  readonly smoothTotal = (action: string, amount?: number): void => {
    const smoothing = SMOOTHINGS.get(action);
    const { activeReceipt } = this.state.get();
    const receiptId = activeReceipt?.id.trim();
    if (!smoothing || !activeReceipt || !receiptId) return;
    const stored = getReceipt(receiptId) ?? activeReceipt;
    if (activeReceipt.status === "paid" || stored.status === "paid" || !smoothing.preview(activeReceipt, amount))
      return;

    if (!this.isInCardCheckout(stored)) {
      try {
        const changed = smoothing.apply(activeReceipt, amount);
        if (changed) this.state.set({ activeReceipt: changed });
      } catch (error) {
        this.showRefusal(error);
      }
      return;
    }
    this.abortCurrentRun();
    try {
      const { alreadyPaid, receipt } = prepareReceiptForSmoothUpdate(receiptId);
      if (alreadyPaid) {
        this.showPaid(receiptId);
        return;
      }
      const changed = smoothing.apply({ ...activeReceipt, status: receipt?.status ?? activeReceipt.status }, amount);
      if (changed) this.state.set({ activeReceipt: changed });
    } catch (error) {
      this.showRefusal(error);
    }
    // After a refusal too: the payment that was aborted above must go on, or end.
    this.state.set({ cardCheckoutDisplayActive: true, checkoutInFlight: null, checkoutBusy: { receiptId } });
    this.scheduleCardRestart(receiptId);
  };

  /** `checkoutBusy` alone tells nothing: cash and invoice set it, too. */
  private isInCardCheckout({ id, status }: Receipt): boolean {
    const { cardCheckoutDisplayActive, checkoutInFlight } = this.state.get();
    return cardCheckoutDisplayActive || checkoutInFlight?.receiptId === id || status === "pending";
  }

  private showRefusal(error: unknown): void {
    this.state.showMessage(errorMessage(error, t("pos.cannotModifyReceipt", "Cannot modify receipt")));
  }

  private showPaid(receiptId: string): void {
    applyPaidReceiptState({ receiptId, setState: this.setState, paidReceipt: getReceipt(receiptId) });
    this.state.showMessage(t("checkout.paymentSuccessful", "Payment successful"));
  }

  private scheduleCardRestart(receiptId: string): void {
    clearTimeout(this.restartTimer);
    const generation = ++this.restartGeneration;
    this.restartTimer = setTimeout(() => this.restartCardPayment(receiptId, generation), CARD_RESTART_DELAY_MS);
  }

  private async restartCardPayment(receiptId: string, generation: number): Promise<void> {
    const isWanted = () => generation === this.restartGeneration;
    try {
      const { alreadyPaid } = await cancelSoloCheckoutForUpdate(receiptId);
      if (!isWanted()) return;
      if (alreadyPaid) {
        this.showPaid(receiptId);
        return;
      }
      const { activeReceipt, cardCheckoutDisplayActive } = this.state.get();
      if (cardCheckoutDisplayActive && activeReceipt?.id === receiptId) {
        await this.runCardCheckout(activeReceipt, true);
      } else this.giveBack(receiptId);
    } catch (error) {
      if (!isWanted()) return;
      this.giveBack(receiptId);
      this.state.showMessage(errorMessage(error, t("checkout.checkoutFailed", "Checkout failed")));
    }
  }
}
