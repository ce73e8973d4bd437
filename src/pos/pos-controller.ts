import { onCustomerDisplayPosAction } from "../customer-display/service";
import { onUiRefresh } from "../i18n/ui-refresh";
import { onLeftPaymentSettled } from "../payments/service";
import { reopenFailedCheckoutReceipts } from "../sales/receipt-lifecycle";
import { countParkedReceipts, getReceipt, loadLastPaidReceipt, loadOpenReceipt } from "../sales/receipt-queries";
import { refreshReportDue } from "../sales/reconciliation";
import { isTseBound, onReceiptTseDataChange, onTseStatusChange } from "../tse/service";
import type { ScreenNavigation } from "../widgets/navigation";
import { isNarrowPortraitBottomLayout, subscribeBottomButtonLayout } from "../widgets/window-layout";
import { CheckoutRuns } from "./checkout-runs";
import { CustomerDisplayPublishing } from "./customer-display-publishing";
import { KeyCapture } from "./key-capture";
import { isScanRefused, PosState } from "./pos-state";
import { ReceiptActions } from "./receipt-actions";
import { SidePanels } from "./side-panels";

const RECONCILIATION_CHECK_MS = 60_000;

/** What the app bar may ask of the sales screen. */
export interface PosBodyApi {
  openReconciliationHistory: SidePanels["openReconciliationHistory"];
  startCashDeposit: () => void;
  startCashWithdrawal: () => void;
}

/** The screen around the sales screen. */
export interface PosHost {
  navigation: Pick<ScreenNavigation, "addListener" | "isFocused">;
  /** Called with null when the sales screen goes. */
  onBodyApi: (api: PosBodyApi | null) => void;
  /** The card reader has a payment. */
  onPaymentActiveChange: (isActive: boolean) => void;
}

/** The sales screen without its looks: one state, the actions over it, and everything it listens to. */
export class PosController {
  readonly state = new PosState();
  readonly panels = new SidePanels(this.state);
  readonly checkout = new CheckoutRuns(this.state);
  readonly receipts = new ReceiptActions(this.state, this.checkout);
  readonly keys = new KeyCapture(this.state);
  private readonly display = new CustomerDisplayPublishing(this.state, this.checkout, this.panels.close);
  /** Their TSE transaction has started, which the screen does not show yet. */
  private readonly startedReceiptIds = new Set<string>();
  /** When the screen was left. */
  private latestByClock = "";

  /** The answer ends it. */
  start({ navigation, onBodyApi, onPaymentActiveChange }: PosHost): () => void {
    const { state, keys } = this;
    const unfollow = [
      state.follow(this.display.publishChange),
      state.follow((before) => {
        const { checkoutInFlight } = state.get();
        if (checkoutInFlight !== before.checkoutInFlight) onPaymentActiveChange(checkoutInFlight !== null);
      }),
      state.follow(() => {
        if (isScanRefused(state.get())) keys.forgetDigits();
      }),
      state.follow(() => {
        if (!state.get().activeReceipt?.tseStart?.logTime) this.showTseStart();
      }),
    ];
    this.restore();
    this.checkout.resumeCardPayment();
    // After a power cut the display still shows the customer of then.
    this.display.publishSoon();
    // A check that fails is made up for by the next one.
    const checkReconciliation = () => void refreshReportDue().catch(() => {});
    const timer = setInterval(checkReconciliation, RECONCILIATION_CHECK_MS);
    const unsubscribes = [
      navigation.addListener("focus", () => {
        this.refresh();
        keys.attach();
      }),
      navigation.addListener("blur", () => {
        this.latestByClock = countReceipts().lastReceiptId;
        keys.detach();
        this.receipts.takeBackTseMissing();
      }),
      onTseStatusChange(() => {
        if (isTseBound()) this.receipts.takeBackTseMissing();
      }),
      onUiRefresh(() => this.restore()),
      onLeftPaymentSettled(this.receipts.takeSettled),
      onReceiptTseDataChange(({ startedIds }) => {
        for (const id of startedIds) this.startedReceiptIds.add(String(id));
        this.showTseStart();
      }),
      onCustomerDisplayPosAction(this.display.handleAction),
      keys.listenToShowroom(navigation.isFocused),
      subscribeBottomButtonLayout((window) => {
        const stackedLayout = isNarrowPortraitBottomLayout(window);
        if (stackedLayout !== state.get().stackedLayout) state.set({ stackedLayout });
      }),
    ];
    checkReconciliation();
    keys.attach();
    onPaymentActiveChange(false);
    onBodyApi({
      openReconciliationHistory: (options) => {
        this.checkout.abort();
        this.panels.openReconciliationHistory(options);
      },
      startCashDeposit: () => this.receipts.startCashMovement("deposit"),
      startCashWithdrawal: () => this.receipts.startCashMovement("withdrawal"),
    });
    return () => {
      for (const stop of unfollow) stop();
      this.checkout.abort();
      onBodyApi(null);
      for (const unsubscribe of unsubscribes) unsubscribe();
      clearInterval(timer);
      keys.detach();
    };
  }

  /** After a change from outside, such as a day closing or another database: what was open on the screen is gone. */
  private restore(): void {
    this.checkout.abort();
    reopenFailedCheckoutReceipts();
    this.state.set({ panel: { name: "none" }, activeReceipt: loadOpenReceipt(), ...countReceipts() });
  }

  /** Back from another screen: everything stays open, the receipt is shown as it is stored by now. */
  private refresh(): void {
    const { activeReceipt, lastReceiptId } = this.state.get();
    const counts = countReceipts();
    // The clock may have been set back since an earlier sale; what was paid on the other screen is newer in any case.
    const isKnown = lastReceiptId && counts.lastReceiptId === this.latestByClock;
    this.state.set({
      activeReceipt: activeReceipt ? getReceipt(activeReceipt.id) : loadOpenReceipt(),
      ...counts,
      ...(isKnown && { lastReceiptId }),
    });
  }

  private showTseStart(): void {
    const { activeReceipt } = this.state.get();
    if (!activeReceipt || !this.startedReceiptIds.has(activeReceipt.id)) return;
    const stored = getReceipt(activeReceipt.id);
    if (!stored?.tseStart?.logTime && !stored?.tseTransactionNumber) return;
    this.startedReceiptIds.delete(activeReceipt.id);
    const isShown =
      stored.tseStart?.logTime === activeReceipt.tseStart?.logTime &&
      stored.tseTransactionNumber === activeReceipt.tseTransactionNumber;
    if (!isShown) this.state.set({ activeReceipt: stored });
  }
}

function countReceipts() {
  return {
    parkedCount: countParkedReceipts(),
    lastReceiptId: loadLastPaidReceipt()?.id ?? "",
  };
}
