import { t } from "../i18n";
import { describeFailure } from "../i18n/failure-text";
import { cancelSoloCheckoutForUpdate } from "../payments/service";
import type { CashCheckoutDisplayState } from "../receipt/cash-checkout-dialog";
import {
  checkoutActiveReceipt,
  checkoutCashActiveReceipt,
  checkoutInvoiceActiveReceipt,
  executeRecheckActiveReceipt,
} from "../sales/checkout";
import type { CheckoutScreen } from "../sales/checkout-state";
import { persistOpenReceipt } from "../sales/line-operations";
import { countParkedReceipts, getReceipt, listPendingReceiptIds } from "../sales/receipt-queries";
import {
  addCoinSmoothTotal,
  addCoinSmoothTotalOnReceipt,
  resetSmoothTotal,
  resetSmoothTotalOnReceipt,
  roundUpSmoothTotal,
  roundUpSmoothTotalOnReceipt,
} from "../sales/smoothing";
import type { Receipt } from "../sales/types";
import { playErrorSound } from "../widgets/error-sound";
import { findPayingReceiptId } from "./payment-fields";
import type { PosState, PosStateChange } from "./pos-state";

/** The reader is asked once for several changes of the total in a row. */
const CARD_RESTART_DELAY_MS = 300;
/** A second tap so soon after the first was meant as one. */
const DOUBLE_TAP_MS = 1_000;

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
  /** With the total that the reader is to ask for next. Until the payment of the old one has ended, it is only shown. */
  private changed: Receipt | null = null;
  /** The customer doesn't pay by card after all; null: that isn't being settled. */
  private givenUpAtMs: number | null = null;

  constructor(private readonly state: PosState) {}

  private readonly screen: CheckoutScreen = {
    showMessage: (text) => this.state.showMessage(text),
    showFailure: (text) => {
      this.state.showLastingMessage(text);
      void playErrorSound();
    },
    showPayment: (payment) => {
      const isReceiptChanged = !payment || payment.isOnReader;
      this.state.set({ payment, ...(isReceiptChanged && this.readReceiptsAgain()) });
    },
    showPaid: (id, receipt) => {
      if (this.state.get().activeReceipt?.id === id) this.state.set({ activeReceipt: null });
      this.state.set({
        // With no receipt open, what is parked is counted when the cashier leaves the paid one.
        ...(this.state.get().activeReceipt && this.readReceiptsAgain()),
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

  readonly payByCard = async (): Promise<void> => {
    const { activeReceipt } = this.state.get();
    if (activeReceipt && !this.isPaying) {
      await this.runOnReader((run) => checkoutActiveReceipt({ ...run, activeReceipt }));
    }
  };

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
    this.abortCurrentRun();
    if (this.state.get().cardCheckoutDisplayActive) this.screen.showPayment(null);
  }

  private abortCurrentRun(): void {
    clearTimeout(this.restartTimer);
    this.changed = null;
    this.givenUpAtMs = null;
    this.currentRun?.abort();
    this.currentRun = null;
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
    const { showMessage, showFailure, showPayment, showPaid, showReceiptOnReader } = this.screen;
    const screen = {
      showMessage: ifCurrent(showMessage),
      showFailure: ifCurrent(showFailure),
      showPayment: ifCurrent(showPayment),
      showPaid: ifCurrent(showPaid),
      showReceiptOnReader: ifCurrent(showReceiptOnReader),
    };
    await pay({ signal: controller.signal, isCurrentRun, screen }).catch((error) =>
      console.error("Card payment failed:", error),
    );
    if (!isCurrentRun()) return;
    this.currentRun = null;
    this.givenUpAtMs = null;
    // A refused payment leaves the marks that a restart had set, and they would lock the receipt for good.
    if (this.isPaying) this.screen.showPayment(null);
  }

  readonly roundUpTotal = (): void => this.smoothTotal("smooth_total_round_up");

  /** During a card payment the reader starts again with the new total. */
  readonly smoothTotal = (action: string, amount?: number): void => {
    const smoothing = SMOOTHINGS.get(action);
    const { activeReceipt, cardCheckoutDisplayActive } = this.state.get();
    const shown = this.changed ?? activeReceipt;
    const stored = shown && getReceipt(shown.id);
    if (!smoothing || !stored || this.givenUpAtMs !== null || stored.status === "paid") return;
    const changed = smoothing.preview(shown, amount);
    if (!changed) return;
    if (cardCheckoutDisplayActive || stored.status === "pending") {
      this.abortCurrentRun();
      this.changed = changed;
      this.state.set({ activeReceipt: changed, payment: { by: "card", receiptId: changed.id } });
      this.restartTimer = setTimeout(() => this.restartCardPayment(changed), CARD_RESTART_DELAY_MS);
      return;
    }
    try {
      this.state.set({ activeReceipt: smoothing.apply(shown, amount) });
    } catch (error) {
      this.state.showMessage(describeFailure(error, t("pos.cannotModifyReceipt", "Cannot modify receipt")));
    }
  };

  private restartCardPayment(changed: Receipt): Promise<void> {
    return this.endCardPayment(changed.id, changed, async (run) => {
      const activeReceipt = persistOpenReceipt(changed);
      this.state.set({ activeReceipt });
      await checkoutActiveReceipt({ ...run, activeReceipt, replaceReaderCheckout: true });
    });
  }

  /**
   * For a customer who pays otherwise: the reader stops, and the receipt opens by itself. False: there is no card
   * payment to end, or the cashier won't wait until its end is certain.
   */
  giveUpCardPayment(): boolean {
    const { activeReceipt, cardCheckoutDisplayActive } = this.state.get();
    if (!activeReceipt || !cardCheckoutDisplayActive) return false;
    if (this.givenUpAtMs !== null) return Date.now() - this.givenUpAtMs < DOUBLE_TAP_MS;
    void this.endCardPayment(activeReceipt.id, null, ({ screen }) => {
      screen.showPayment(null);
      screen.showMessage(t("checkout.cardNotCharged", "The card was not charged. The receipt is open again."));
    });
    this.givenUpAtMs = Date.now();
    this.screen.showPayment({ by: "card", receiptId: activeReceipt.id });
    this.state.showLastingMessage(
      t(
        "checkout.endingCardPayment",
        "Card payment is being cancelled. The receipt opens once it is certain that the card was not charged.",
      ),
    );
    return true;
  }

  /** The customer may have been faster: only a payment that certainly came to nothing makes room for what comes next. */
  private endCardPayment(
    receiptId: string,
    changed: Receipt | null,
    goOn: (run: CardRun) => void | Promise<void>,
  ): Promise<void> {
    return this.runOnReader(async (run) => {
      const { screen, signal, isCurrentRun } = run;
      this.changed = changed;
      try {
        const { alreadyPaid, cancelled } = await cancelSoloCheckoutForUpdate(receiptId, { signal });
        if (!isCurrentRun()) return;
        this.changed = null;
        if (alreadyPaid) {
          screen.showPaid(receiptId, getReceipt(receiptId));
          screen.showMessage(t("checkout.paymentSuccessful", "Payment successful"));
        } else if (cancelled) await goOn(run);
        else {
          screen.showPayment(null);
          screen.showFailure(t("checkout.paymentStillPending", "Payment still pending on SumUp"));
        }
      } catch (error) {
        if (!isCurrentRun()) return;
        this.changed = null;
        screen.showPayment(null);
        screen.showFailure(describeFailure(error, t("checkout.checkoutFailed", "Checkout failed")));
      }
    });
  }

  /** A payment that the end of the till cut off goes on, with its receipt on the screen. */
  resumeCardPayment(): void {
    const [pendingId] = listPendingReceiptIds();
    if (!pendingId) return;
    if (this.state.get().activeReceipt) {
      this.tellPending(pendingId);
      return;
    }
    this.state.set({ activeReceipt: getReceipt(pendingId) });
    // The receipt's tiles ask the reader what it waits for only if they were there before.
    this.restartTimer = setTimeout(this.recheck);
  }

  /** Its receipt is not on the screen, where somebody might take the customer's money again. */
  tellPending(receiptId: string): void {
    this.state.showLastingMessage(
      t(
        "checkout.pendingLeft",
        'It is not yet certain whether receipt {{receiptId}} was paid by card. Before the customer pays again: tap "Open parked" and check it.',
        { receiptId },
      ),
    );
  }
}
