/*
 * Joins the receipt list, the detail and the screen around them. The panel owns a ReceiptBrowser
 * whose selection decides what is shown, and feeds it with the initial receipt, TSE data changes,
 * settled card payments and the rows that are pressed. Effects tell the host which receipt is in
 * view and hand it the report of a day closing. The back and print actions are lent to the host
 * and follow the selection.
 */
import { useEffect } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { errorMessage } from "../base/values";
import { t } from "../i18n";
import { onLeftPaymentSettled } from "../payments/service";
import type { ReceiptRenderResult } from "../printing/receipt-render";
import { getReceipt } from "../sales/receipt-queries";
import { hasStatus } from "../sales/receipt-state";
import type { Receipt, ReceiptListRow } from "../sales/types";
import type { BindPanelAction } from "../tiles/panel-actions";
import { onReceiptTseDataChange } from "../tse/receipt-data-change";
import { useStateHolder } from "../widgets/use-state-holder";
import { renderClosingReport } from "./day-closing";
import type { SidePanelProps } from "./panel-frame";
import { isPaid, ReceiptBrowser } from "./receipt-browser";
import { ReceiptDetail } from "./receipt-detail";
import { ReceiptList } from "./receipt-list";
import { useLentAction } from "./use-lent-action";

export interface ReceiptListPanelProps extends SidePanelProps {
  /** Receipts of one day closing, and its report over the catalog. */
  reconciliationId?: string | null;
  parkedOnly?: boolean;
  initialReceipt?: Receipt | null;
  /** Only `initialReceipt`; going back leaves the panel. */
  singleReceiptMode?: boolean;
  /** `initialReceipt` was paid a moment ago. */
  isJustPaid?: boolean;
  historyMonthsAgo?: number;
  historyYearsAgo?: number;
  onBindPrint: BindPanelAction;
  /** Prints the day closing's report. */
  onPrint?: () => void;
  /**
   * Also called with null when the panel goes away.
   */
  onViewingReceiptChange: (receipt: Receipt | null) => void;
  onReconciliationReport?: (image: ReceiptRenderResult | null) => void;
  onReportError: (text: string) => void;
  /** Stays until it is read. */
  onPrintFailure: (text: string) => void;
  /** Goes on selling a parked or open receipt. */
  onOpenReceipt?: (receipt: Receipt) => void;
  onOpenPrevious?: () => void;
  onReceiptUpdated: (receipt: Receipt | null) => void;
  onReturn: (receipt: Receipt) => void;
}

/** A list of receipts, and the detail of the one that was chosen. */
export function ReceiptListPanel(props: ReceiptListPanelProps) {
  const { initialReceipt = null, singleReceiptMode = false, documentScroll } = props;
  const { onViewingReceiptChange, onReconciliationReport, onReportError, onPrintFailure } = props;
  // The id arrives as text, and "12" becomes 12. From here on null means that no day closing is
  // shown, which turns off the report and its printing.
  const reconciliationId = props.reconciliationId ? Number(props.reconciliationId) : null;
  const [browser, { selected, refreshKey }] = useStateHolder(
    () => new ReceiptBrowser(initialReceipt, props.isJustPaid),
  );
  const initialId = initialReceipt?.id;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a fresh copy of the same receipt changes nothing
  useEffect(() => {
    // On the first run the browser already holds this receipt, so nothing happens. Going back to
    // the list doesn't select it again either, since the effect depends on the id and not on the
    // selection.
    if (initialReceipt && initialId !== browser.getState().selected?.id) browser.select(initialReceipt);
  }, [browser, initialId]);
  useEffect(() => onViewingReceiptChange(selected), [selected, onViewingReceiptChange]);
  // Kept apart from the effect above: as its cleanup, the null would also be sent between one
  // selected receipt and the next.
  useEffect(() => () => onViewingReceiptChange(null), [onViewingReceiptChange]);
  useEffect(() => onReceiptTseDataChange(browser.followTse), [browser]);
  useEffect(() => onLeftPaymentSettled(browser.followPayment), [browser]);

  useEffect(() => {
    if (reconciliationId === null || !onReconciliationReport) return;
    // Rendering is asynchronous. The cleanup clears this flag, so a report that finishes after a
    // change of closing or after unmounting is dropped.
    let isLatest = true;
    const show = (image: ReceiptRenderResult | null) => {
      if (!isLatest) return;
      onReconciliationReport(image);
      // The screen puts the report in place of a receipt that was opened meanwhile.
      onViewingReceiptChange(browser.getState().selected);
    };
    // A failure first clears the report through show(null) and then tells the user, both only
    // while this run is the latest.
    renderClosingReport(reconciliationId).then(show, (error) => {
      show(null);
      if (isLatest) onReportError(errorMessage(error, t("recon.previewFailed")));
    });
    // Calls the callback directly, because show() does nothing once isLatest is false.
    return () => {
      isLatest = false;
      onReconciliationReport(null);
    };
  }, [browser, reconciliationId, onReconciliationReport, onViewingReceiptChange, onReportError]);

  // Leaves the detail for the list if there is a list to return to; with nothing selected, or in
  // single receipt mode, it closes the panel.
  const goBack = () => {
    if (selected && !singleReceiptMode) browser.select(null);
    else props.onClose();
  };
  const printSelected = () => void browser.print(onReportError, onPrintFailure);
  const printReport = reconciliationId === null ? null : () => props.onPrint?.();
  const isCloseHeld = useLentAction(props.onBindBack, goBack);
  // A paid receipt in view takes the print action. Otherwise it falls to the closing's report, or
  // to null when there is no closing.
  const isPrintHeld = useLentAction(props.onBindPrint, isPaid(selected) ? printSelected : printReport);

  // Parked and open receipts go to the host, others open in the detail. If the id is no longer
  // stored, the press does nothing.
  const open = (entry: ReceiptListRow) => {
    // A card payment may have come to its end since the list was read.
    const receipt = getReceipt(entry.id);
    if (receipt && hasStatus(receipt, "parked", "open")) props.onOpenReceipt?.(receipt);
    else if (receipt) browser.select(receipt);
  };

  // The key mounts a new detail for another receipt, while an updated copy of the same one keeps
  // the detail and its state.
  const detail = selected && (
    <ReceiptDetail
      key={selected.id}
      browser={browser}
      receipt={selected}
      documentScroll={documentScroll}
      isPrintHeld={isPrintHeld}
      onPrint={printSelected}
      isCloseHeld={isCloseHeld}
      onClose={goBack}
      onReceiptUpdated={props.onReceiptUpdated}
      onReturn={props.onReturn}
    />
  );
  // Here the detail replaces the list, which is unmounted. In the layout below, the list stays
  // mounted and the detail is laid over it.
  if (detail && (documentScroll || singleReceiptMode)) return detail;
  return (
    <View style={!documentScroll && styles.panel}>
      {/* Beneath the detail it keeps its pages and how far it was scrolled. */}
      <View style={[!documentScroll && styles.panel, detail && styles.covered]}>
        <ReceiptList
          documentScroll={documentScroll}
          reconciliationId={reconciliationId}
          parkedOnly={props.parkedOnly}
          historyMonthsAgo={props.historyMonthsAgo}
          historyYearsAgo={props.historyYearsAgo}
          refreshKey={refreshKey}
          onOpenReceipt={open}
          onOpenPrevious={props.onOpenPrevious}
          onMessage={onReportError}
          onPrint={props.onPrint}
          isPrintHeld={isPrintHeld}
          onClose={goBack}
          isCloseHeld={isCloseHeld}
        />
      </View>
      {detail && <View style={styles.above}>{detail}</View>}
    </View>
  );
}

/**
 * ViewStyle has no `visibility`, hence the cast. Unlike `display: none`, it keeps the list's
 * layout, and the hidden rows can't be focused or pressed.
 */
const styles = StyleSheet.create({
  panel: { flex: 1, minHeight: 0 },
  covered: { visibility: "hidden" } as ViewStyle,
  above: { position: "absolute", top: 0, right: 0, bottom: 0, left: 0 },
});
