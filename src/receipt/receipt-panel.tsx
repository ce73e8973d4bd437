/*
 * Puts together the view of one receipt: heading, lines, summary, footer buttons and the three
 * dialogs for a line, a cash payment and the customer. Line edits and checkouts leave through
 * callbacks, but a customer change is written to the store from here and the stored receipt is
 * passed on to `onReceiptUpdated`. Local state is limited to the selected line's id and two open
 * flags, which are combined with the receipt on each render to decide what is visible. A pending
 * receipt hides the cash and customer dialogs whatever their flags say.
 */
import { use, useState } from "react";
import { StyleSheet, View } from "react-native";
import { CurrencyContext } from "../i18n/currency-context";
import { LocaleContext } from "../i18n/providers";
import type { LineEditOpening } from "../sales/line-operations";
import { receiptTotal } from "../sales/money";
import { dropReceiptCustomer, setReceiptCustomer } from "../sales/receipt-lifecycle";
import type { Receipt } from "../sales/types";
import { AssignCustomerDialog } from "./assign-customer-dialog";
import { canCheckoutByCard, useSumUpReaderReady } from "./card-readiness";
import { CashCheckoutDialog, type CashCheckoutDisplayState } from "./cash-checkout-dialog";
import type { ReceiptLinePatch } from "./line-draft";
import { ReceiptLineEditDialog } from "./line-edit-dialog";
import { ReceiptFoot } from "./receipt-foot";
import { ReceiptFooterActions } from "./receipt-footer-actions";
import { ReceiptLines } from "./receipt-lines";
import { ReceiptHeading, ReceiptSummary } from "./receipt-summary";

export interface ReceiptPanelProps {
  receipt: Receipt;
  /** `opening` goes on to the sales core: what else hangs on the line follows from there. False: it was refused. */
  onUpdateLine: (lineId: string, patch: ReceiptLinePatch, opening: LineEditOpening) => boolean;
  /**
   * Gives no result back, unlike `onUpdateLine`: the line dialog is closed once this returns,
   * whether or not the line is gone.
   */
  onDeleteLine: (lineId: string, opening: LineEditOpening) => void;
  onPark?: () => void;
  onCancel?: () => void;
  /** Leaves the receipt as it is. */
  onDismiss?: () => void;
  onCheckout?: () => void;
  onRecheck?: () => void;
  /**
   * Called when the cash dialog is completed, not when the cash button in the footer is pressed.
   */
  onCheckoutCash?: (amountGiven: number) => void;
  onCheckoutInvoice?: () => void;
  /** The customer was changed in the store; this is the receipt as stored. */
  onReceiptUpdated?: (receipt: Receipt) => void;
  /** The store refused the customer. */
  onAssignError?: () => void;
  onSmoothTotal?: () => void;
  onCashCheckoutChange?: (state: CashCheckoutDisplayState) => void;
  /** A checkout of this receipt is running. */
  paymentInProgress?: boolean;
  /** Of that checkout. */
  isPaymentByCard?: boolean;
  /** A checkout of any receipt is running. */
  checkoutBlocked?: boolean;
  /** As high as its content, on a page that scrolls. */
  intrinsicHeight?: boolean;
}

/** The active receipt. It holds no sales state: the screen hands a new receipt after every change. */
export function ReceiptPanel({ receipt, ...props }: ReceiptPanelProps) {
  const { paymentInProgress = false, isPaymentByCard, checkoutBlocked = false, intrinsicHeight = false } = props;
  const { t } = use(LocaleContext);
  const [selectedLineId, setSelectedLineId] = useState<string | null>(null);
  const [isCustomerDialogOpen, setIsCustomerDialogOpen] = useState(false);
  const [isCashCheckoutOpen, setIsCashCheckoutOpen] = useState(false);
  const isReaderReady = useSumUpReaderReady();

  const isPending = receipt.status === "pending";
  // Blocks card and cash alike. The footer still gets both flags separately, because only
  // `paymentInProgress` is about this receipt.
  const isBusy = paymentInProgress || checkoutBlocked;
  // Looked up by id on each render, so the dialog gets the line as it is after an update. If the
  // line has left the receipt the result is null and the dialog disappears, even though the id is
  // still in state.
  const selectedLine = receipt.lines.find((line) => line.id === selectedLineId) ?? null;

  // Takes a function rather than a receipt, so that the store call runs inside the `try` and a
  // throw becomes `onAssignError`. The dialog stays open after success and failure alike.
  const changeCustomer = (change: () => Receipt) => {
    let changed: Receipt;
    try {
      changed = change();
    } catch {
      props.onAssignError?.();
      return;
    }
    // Outside the `try`: an error thrown by the screen's own handler must not be reported as a
    // refused customer.
    props.onReceiptUpdated?.(changed);
  };

  // The cash button merely opens the dialog here. Card payment also needs `canCheckoutByCard` to
  // agree, and cash needs at least one line.
  const footer = (
    <ReceiptFooterActions
      receiptId={receipt.id}
      receiptPending={isPending}
      onCancel={props.onCancel}
      onPark={props.onPark}
      onCheckout={props.onCheckout}
      onRecheck={props.onRecheck}
      onCheckoutCash={() => setIsCashCheckoutOpen(true)}
      sumUpCheckoutDisabled={isBusy || !canCheckoutByCard(receipt, isReaderReady)}
      cashCheckoutDisabled={isBusy || receipt.lines.length === 0}
      paymentInProgress={paymentInProgress}
      isPaymentByCard={isPaymentByCard}
      checkoutBlocked={checkoutBlocked}
    />
  );

  // One element for two places: the foot gets it in both layouts, the lines get it when the panel
  // scrolls by itself and `false` when the page does.
  const summary = <ReceiptSummary receipt={receipt} onSmoothTotal={props.onSmoothTotal} />;

  // The provider sits around the dialogs too, so money formatted from this context follows the
  // receipt's currency and not that of the screen. A hook called in this component itself would
  // still see the outer value.
  return (
    <CurrencyContext value={receipt.currency}>
      <View testID="receipt-panel" style={!intrinsicHeight && styles.panel}>
        <ReceiptLines
          receipt={receipt}
          onLinePress={setSelectedLineId}
          scrolls={!intrinsicHeight}
          heading={
            <ReceiptHeading
              receipt={receipt}
              onAssignCustomer={() => setIsCustomerDialogOpen(true)}
              isPaidByCard={paymentInProgress && isPaymentByCard}
              onClose={isPending || paymentInProgress ? () => props.onDismiss?.() : undefined}
            />
          }
          emptyText={t("receipt.emptyLines", "Tap products to add lines.")}
          summary={!intrinsicHeight && summary}
        />
        <ReceiptFoot documentScroll={intrinsicHeight} summary={summary}>
          {footer}
        </ReceiptFoot>
        <CashCheckoutDialog
          visible={isCashCheckoutOpen && !isPending}
          total={receiptTotal(receipt)}
          onStateChange={props.onCashCheckoutChange}
          onDismiss={() => setIsCashCheckoutOpen(false)}
          onComplete={(amountGiven) => {
            // Closed first, so the dialog goes away even when no `onCheckoutCash` is given or the
            // handler throws.
            setIsCashCheckoutOpen(false);
            props.onCheckoutCash?.(amountGiven);
          }}
        />
        <ReceiptLineEditDialog
          visible={selectedLine !== null}
          line={selectedLine}
          lines={receipt.lines}
          onDismiss={() => setSelectedLineId(null)}
          onChange={props.onUpdateLine}
          onDelete={(lineId, opening) => {
            // The selection is cleared after the callback; if that throws, the dialog stays open
            // on the line.
            props.onDeleteLine(lineId, opening);
            setSelectedLineId(null);
          }}
        />
        <AssignCustomerDialog
          visible={isCustomerDialogOpen && !isPending}
          assignedNumber={receipt.customerNumber}
          onAssign={(number) => changeCustomer(() => setReceiptCustomer(receipt.id, number))}
          onDrop={() => changeCustomer(() => dropReceiptCustomer(receipt.id))}
          onDeliverOnInvoice={() => {
            setIsCustomerDialogOpen(false);
            props.onCheckoutInvoice?.();
          }}
          onDismiss={() => setIsCustomerDialogOpen(false)}
        />
      </View>
    </CurrencyContext>
  );
}

const styles = StyleSheet.create({
  panel: { flex: 1, minHeight: 0 },
});
