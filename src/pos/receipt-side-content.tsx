/*
 * Decides what stands on the receipt side and connects it to the controller's actions. An active
 * receipt takes precedence over everything else; without one, SidePanel goes through the open
 * flags in a fixed order and returns the first match, ending with the navigation tiles. The
 * components keep no state of their own: they read the PosState, and the callbacks they pass on
 * change it, which leads to the next rendering.
 */
import { OrderSearchPanel } from "../history/order-search-panel";
import { ReceiptListPanel } from "../history/receipt-list-panel";
import { ReconciliationHistoryPanel } from "../history/reconciliation-history-panel";
import { t } from "../i18n";
import { ReceiptPanel } from "../receipt/receipt-panel";
import { getReceipt } from "../sales/receipt-queries";
import type { Receipt } from "../sales/types";
import { getSyncSettings, isSyncConfigured } from "../storage/settings/sync";
import type { PosController } from "./pos-controller";
import { ReceiptNavActions } from "./receipt-nav-actions";
import { usePosState } from "./use-pos-state";

/** What the receipt side shows: the first that is open. */
export function ReceiptSideContent({ pos }: { pos: PosController }) {
  // Selects the receipt alone, so other changes of the state need not render this choice again.
  const activeReceipt = usePosState(pos, (state) => state.activeReceipt);
  return activeReceipt ? <ActiveReceipt pos={pos} receipt={activeReceipt} /> : <SidePanel pos={pos} />;
}

function ActiveReceipt({ pos, receipt }: { pos: PosController; receipt: Receipt }) {
  const { state, receipts, checkout } = pos;
  const stackedLayout = usePosState(pos, (latest) => latest.stackedLayout);
  // Together with inFlightId this gives two answers below. While receipt A is being paid and B is
  // on screen, paymentInProgress is false for B, but checkoutBlocked is true, so no second
  // checkout starts beside the first.
  const busyId = usePosState(pos, ({ checkoutBusy }) => checkoutBusy?.receiptId);
  const inFlightId = usePosState(pos, ({ checkoutInFlight }) => checkoutInFlight?.receiptId);
  const isByCard = usePosState(pos, ({ cardCheckoutDisplayActive }) => cardCheckoutDisplayActive);
  return (
    <ReceiptPanel
      receipt={receipt}
      intrinsicHeight={stackedLayout}
      onUpdateLine={receipts.updateLine}
      onDeleteLine={receipts.deleteLine}
      onPark={receipts.park}
      onCancel={receipts.cancel}
      onDismiss={receipts.close}
      onRecheck={checkout.recheck}
      onCheckout={checkout.payByCard}
      onCheckoutCash={checkout.payCash}
      onCheckoutInvoice={checkout.deliverOnInvoice}
      onReceiptUpdated={receipts.takeUpdated}
      onSmoothTotal={checkout.roundUpTotal}
      onCashCheckoutChange={checkout.showCashFigures}
      onAssignError={() => state.showMessage(t("pos.cannotModifyReceipt", "Cannot modify receipt"))}
      paymentInProgress={[busyId, inFlightId].includes(receipt.id)}
      isPaymentByCard={isByCard}
      checkoutBlocked={busyId !== undefined || inFlightId !== undefined}
    />
  );
}

/** None of these is open while the cashier sells, so they may follow every change. */
function SidePanel({ pos }: { pos: PosController }) {
  const { panels, receipts } = pos;
  const state = usePosState(pos, (latest) => latest);
  const { reconciliationsOpen, reconReceiptsOpen, historyMonthsAgo, historyYearsAgo } = state;
  const documentScroll = state.stackedLayout;
  const onBindBack = panels.back.bind;
  // Shared by the receipt lists below. Each spreads it first and adds its own props after it, so a
  // prop given there wins over one from here.
  const forReceipts = {
    documentScroll,
    onBindBack,
    onBindPrint: panels.print.bind,
    onClose: panels.close,
    onViewingReceiptChange: panels.viewReceipt,
    onReportError: pos.state.showMessage,
    onPrintFailure: pos.state.showLastingMessage,
    onReceiptUpdated: receipts.takeUpdated,
    onReturn: receipts.startReturn,
  };
  // The list hands over a whole receipt, but only its id is used, so that the current state is
  // read from the store.
  const reopen = ({ id }: Receipt) => receipts.reopen(id);

  // Must stand before the next check, which is also true in this case and would show the list of
  // reconciliations instead of the receipts of the selected one.
  if (reconciliationsOpen && reconReceiptsOpen) {
    return (
      <ReceiptListPanel
        key="reconciliation"
        {...forReceipts}
        reconciliationId={state.selectedReconciliationId}
        onPrint={panels.printReport}
        onReconciliationReport={panels.showReport}
      />
    );
  }
  if (reconciliationsOpen) {
    return (
      <ReconciliationHistoryPanel
        refreshKey={state.reconHistoryKey}
        historyMonthsAgo={historyMonthsAgo}
        historyYearsAgo={historyYearsAgo}
        onHistoryLookbackChange={panels.changeLookback}
        onSelect={panels.selectReconciliation}
        onClose={panels.close}
        onBindBack={onBindBack}
        documentScroll={documentScroll}
      />
    );
  }
  // A single receipt that was asked for goes before the last one. If the chosen id is missing,
  // neither is shown and the checks below go on.
  const singleId = state.singleReceiptOpen ? state.singleReceiptId : state.lastReceiptOpen ? state.lastReceiptId : null;
  if (singleId) {
    // Read already, by whoever opened it or by the panel.
    const shown = state.viewedReceipt?.id === singleId ? state.viewedReceipt : getReceipt(singleId);
    return (
      <ReceiptListPanel
        key="single"
        {...forReceipts}
        initialReceipt={shown}
        isJustPaid={state.paidReceiptPreviewId === singleId}
        singleReceiptMode
      />
    );
  }
  // Going further back from here opens the reconciliation history, with returnToAllReceipts passed
  // along so that this list can be the way back.
  if (state.allReceiptsOpen) {
    return (
      <ReceiptListPanel
        key="all"
        {...forReceipts}
        historyMonthsAgo={historyMonthsAgo}
        historyYearsAgo={historyYearsAgo}
        onOpenReceipt={reopen}
        onOpenPrevious={() => panels.openReconciliationHistory({ returnToAllReceipts: true })}
      />
    );
  }
  // The differing keys make React mount a fresh list when the kind changes, so nothing held inside
  // one list carries over to another.
  if (state.parkedOpen) return <ReceiptListPanel key="parked" {...forReceipts} parkedOnly onOpenReceipt={reopen} />;
  if (state.orderSearchOpen) {
    // What is chosen here may be an order or a receipt; openOrder tells them apart.
    return (
      <OrderSearchPanel
        onClose={panels.closeOrderSearch}
        onBindBack={onBindBack}
        onOpenReceipt={receipts.openOrder}
        documentScroll={documentScroll}
      />
    );
  }
  // Reached when no panel applies. The sync settings are read at each rendering, so the search
  // tile follows them only when something renders this component again.
  return (
    <ReceiptNavActions
      parkedCount={state.parkedCount}
      lastReceiptId={state.lastReceiptId}
      syncPaired={isSyncConfigured(getSyncSettings())}
      onStartReceipt={receipts.start}
      onOpenParked={panels.openParked}
      onLastReceipt={panels.openLastReceipt}
      onAllReceipts={panels.openAllReceipts}
      onSearchReceipts={panels.openOrderSearch}
    />
  );
}
