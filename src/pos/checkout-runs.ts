import { t } from "../i18n";
import { cancelSoloCheckoutForUpdate, prepareReceiptForSmoothUpdate } from "../payments/service";
import { errorMessage } from "../platform/values";
import type { CashCheckoutDisplayState } from "../receipt/cash-checkout-dialog";
import {
  checkoutActiveReceipt,
  checkoutCashActiveReceipt,
  checkoutInvoiceActiveReceipt,
  executeRecheckActiveReceipt,
} from "../sales/checkout";
import type { CheckoutScreen } from "../sales/checkout-state";
import { countParkedReceipts, getReceipt } from "../sales/receipt-queries";
import {
  addCoinSmoothTotal,
  addCoinSmoothTotalOnReceipt,
  resetSmoothTotal,
  resetSmoothTotalOnReceipt,
  roundUpSmoothTotal,
  roundUpSmoothTotalOnReceipt,
} from "../sales/smoothing";
import type { Receipt } from "../sales/types";
import { findPayingReceiptId } from "./payment-fields";
import type { PosState, PosStateChange } from "./pos-state";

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
  screen: CheckoutScreen;
}

/** Payments of the active receipt. Of several card payments only the latest may change the screen. */
export class CheckoutRuns {
  private currentRun: AbortController | null = null;
  private restartTimer: ReturnType<typeof setTimeout> | undefined;
  /** Tells a restart that waits for the reader whether it is still wanted. */
  private restartGeneration = 0;

  constructor(private readonly state: PosState) {}

  private readonly screen: CheckoutScreen = {
    showMessage: (text) => this.state.showMessage(text),
    showPayment: (payment) => {
      const isReceiptChanged = !payment || payment.isOnReader;
      this.state.set({ payment, ...(isReceiptChanged && this.readReceiptsAgain()) });
    },
    showPaid: (id, receipt) => {
      if (this.state.get().activeReceipt?.id === id) this.state.set({ activeReceipt: null });
      this.state.set({
        ...this.readReceiptsAgain(),
        payment: null,
        panel: { name: "paidReceipt", id, receipt },
        lastReceiptId: id,
      });
    },
    showReceiptOnReader: (receipt) =>
      this.state.set({
        ...this.readReceiptsAgain(),
        payment: { by: "card", receiptId: receipt.id },
        panel: { name: "none" },
        activeReceipt: receipt,
      }),
  };

  /** A database that doesn't answer must not keep the screen from leaving a payment: it shows what it knew. */
  private readReceiptsAgain(): PosStateChange {
    const { activeReceipt } = this.state.get();
    try {
      return {
        parkedCount: countParkedReceipts(),
        activeReceipt: activeReceipt && (getReceipt(activeReceipt.id) ?? activeReceipt),
      };
    } catch {
      return {};
    }
  }

  private get isPaying(): boolean {
    return findPayingReceiptId(this.state.get()) !== undefined;
  }

  readonly payByCard = (): Promise<void> => this.runCardCheckout(false);

  readonly payCash = async (amountGiven: number): Promise<void> => {
    const { activeReceipt } = this.state.get();
    if (!this.isPaying) await checkoutCashActiveReceipt({ activeReceipt, amountGiven, screen: this.screen });
  };

  readonly deliverOnInvoice = async (): Promise<void> => {
    const { activeReceipt } = this.state.get();
    if (!this.isPaying) await checkoutInvoiceActiveReceipt({ activeReceipt, screen: this.screen });
  };

  /** Asks the card service what became of a payment that is still pending. */
  readonly recheck = async (): Promise<void> => {
    const receiptId = this.state.get().activeReceipt?.id;
    if (!receiptId || this.isPaying) return;
    await this.runOnReader((run) => executeRecheckActiveReceipt({ ...run, receiptId }));
  };

  readonly showCashFigures = (dialog: CashCheckoutDisplayState): void => {
    if (dialog.visible) {
      const { total, amountGiven, change } = dialog;
      this.state.set({ payment: { counting: { total, amountGiven, change } } });
    } else if (this.state.get().cashCheckoutDisplay) this.state.set({ payment: null });
  };

  readonly showPaid = (receipt: Receipt): void => this.screen.showPaid(receipt.id, receipt);

  /** For whatever takes the receipt off the screen: no card payment goes on without it. Cash and invoice end by themselves. */
  abort(): void {
    this.restartGeneration++;
    clearTimeout(this.restartTimer);
    this.abortCurrentRun();
    if (this.state.get().cardCheckoutDisplayActive) this.screen.showPayment(null);
  }

  private abortCurrentRun(): void {
    this.currentRun?.abort();
    this.currentRun = null;
  }

  private async runCardCheckout(replaceReaderCheckout: boolean): Promise<void> {
    const { activeReceipt } = this.state.get();
    if (!activeReceipt || (this.isPaying && !replaceReaderCheckout)) return;
    await this.runOnReader((run) => checkoutActiveReceipt({ ...run, activeReceipt, replaceReaderCheckout }));
  }

  private async runOnReader(pay: (run: CardRun) => Promise<unknown>): Promise<void> {
    this.abortCurrentRun();
    const controller = new AbortController();
    this.currentRun = controller;
    const isCurrentRun = () => this.currentRun === controller;
    const ifCurrent =
      <Args extends unknown[]>(show: (...args: Args) => void) =>
      (...args: Args) => {
        if (isCurrentRun()) show(...args);
      };
    const { showMessage, showPayment, showPaid, showReceiptOnReader } = this.screen;
    const screen = {
      showMessage: ifCurrent(showMessage),
      showPayment: ifCurrent(showPayment),
      showPaid: ifCurrent(showPaid),
      showReceiptOnReader: ifCurrent(showReceiptOnReader),
    };
    await pay({ signal: controller.signal, isCurrentRun, screen }).catch((error) =>
      console.error("Card payment failed:", error),
    );
    if (!isCurrentRun()) return;
    this.currentRun = null;
    // A refused payment leaves the marks that a restart had set, and they would lock the receipt for good.
    if (this.isPaying) this.screen.showPayment(null);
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

    if (!this.state.get().cardCheckoutDisplayActive && stored.status !== "pending") {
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
        this.showPaidAfterAll(receiptId);
        return;
      }
      const changed = smoothing.apply({ ...activeReceipt, status: receipt?.status ?? activeReceipt.status }, amount);
      if (changed) this.state.set({ activeReceipt: changed });
    } catch (error) {
      this.showRefusal(error);
    }
    // After a refusal too: the payment that was aborted above must go on, or end.
    this.state.set({ payment: { by: "card", receiptId } });
    this.scheduleCardRestart(receiptId);
  };

  private showRefusal(error: unknown): void {
    this.state.showMessage(errorMessage(error, t("pos.cannotModifyReceipt", "Cannot modify receipt")));
  }

  /** The reader was faster than the change of the total. */
  private showPaidAfterAll(receiptId: string): void {
    this.screen.showPaid(receiptId, getReceipt(receiptId));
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
        this.showPaidAfterAll(receiptId);
        return;
      }
      if (this.state.get().activeReceipt?.id === receiptId) await this.runCardCheckout(true);
      else this.screen.showPayment(null);
    } catch (error) {
      if (!isWanted()) return;
      this.screen.showPayment(null);
      this.state.showMessage(errorMessage(error, t("checkout.checkoutFailed", "Checkout failed")));
    }
  }
}
