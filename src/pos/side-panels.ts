import { t } from "../i18n";
import { errorMessage } from "../platform/values";
import type { ReceiptRenderResult } from "../printing/receipt-render";
import { isPrinterConfigured, printBitmap } from "../printing/service";
import { countParkedReceipts, loadLastPaidReceipt } from "../sales/receipt-queries";
import type { Receipt } from "../sales/types";
import { openStatusDialog } from "../shell/links/status-dialogs";
import type { PosBodyState, PosState } from "./pos-state";
import { LentAction } from "./tiles/panel-actions";

const NO_SELECTION = { selectedReconciliationId: null, reconReportImage: null, viewedReceipt: null };
const NO_HISTORY = { reconciliationsOpen: false, reconReceiptsOpen: false };

/** Which panel stands beside the catalog while no receipt is being sold. */
export class SidePanels {
  readonly back = new LentAction();
  readonly print = new LentAction();

  constructor(private readonly state: PosState) {}

  readonly openParked = (): void => {
    if (countParkedReceipts() > 0) this.state.set({ parkedOpen: true });
  };

  readonly openAllReceipts = (): void =>
    this.state.set({
      ...NO_HISTORY,
      allReceiptsOpen: true,
      parkedOpen: false,
      reconReportImage: null,
      selectedReconciliationId: null,
    });

  readonly openOrderSearch = (): void => this.state.set({ orderSearchOpen: true });
  readonly closeOrderSearch = (): void => this.state.set({ orderSearchOpen: false });

  readonly openLastReceipt = (): void => {
    const last = loadLastPaidReceipt();
    if (!last) return;
    this.state.set({
      ...NO_HISTORY,
      ...NO_SELECTION,
      lastReceiptOpen: true,
      lastReceiptId: last.id,
      hasReceiptsSinceReconciliation: true,
      allReceiptsOpen: false,
      parkedOpen: false,
    });
  };

  /** The open receipt stays open in the store and comes back with the next start. */
  readonly openReconciliationHistory = ({ returnToAllReceipts = false } = {}): void =>
    this.state.set(({ reconHistoryKey }) => ({
      ...NO_SELECTION,
      activeReceipt: null,
      reconciliationsOpen: true,
      reconReceiptsOpen: false,
      allReceiptsOpen: false,
      parkedOpen: false,
      lastReceiptOpen: false,
      reconciliationsReturnToAllReceipts: returnToAllReceipts,
      parkedCount: countParkedReceipts(),
      reconHistoryKey: reconHistoryKey + 1,
    }));

  readonly closeReconciliationHistory = (): void => {
    const { reconciliationsReturnToAllReceipts } = this.state.get();
    this.closeReceiptView();
    if (reconciliationsReturnToAllReceipts) this.state.set({ allReceiptsOpen: true });
  };

  readonly selectReconciliation = ({ id }: { id?: number | string | null }): void => {
    if (id) this.state.set({ ...NO_SELECTION, selectedReconciliationId: String(id), reconReceiptsOpen: true });
  };

  readonly closeReconciliationReceipts = (): void => this.state.set({ ...NO_SELECTION, reconReceiptsOpen: false });

  readonly changeLookback = ({ months, years }: { months?: unknown; years?: unknown }): void =>
    this.state.set({
      historyMonthsAgo: Math.max(0, Number(months) || 0),
      historyYearsAgo: Math.max(0, Number(years) || 0),
    });

  readonly viewReceipt = (receipt: Receipt | null): void => this.state.set({ viewedReceipt: receipt });

  readonly showReport = (image: ReceiptRenderResult | null): void =>
    this.state.set({ reconReportImage: image, ...(image && { viewedReceipt: null }) });

  readonly closeReceiptView = (): void =>
    this.state.set({
      ...NO_HISTORY,
      ...NO_SELECTION,
      singleReceiptOpen: false,
      singleReceiptId: null,
      lastReceiptOpen: false,
      allReceiptsOpen: false,
      parkedOpen: false,
      reconciliationsReturnToAllReceipts: false,
      paidReceiptPreviewId: null,
      parkedCount: countParkedReceipts(),
    });

  readonly goBack = (): void => {
    if (this.back.isBound) this.back.press();
    else this.closeReceiptView();
  };

  readonly printReport = async (): Promise<void> => {
    const { reconReportImage } = this.state.get();
    if (!reconReportImage?.dataUrl) return;
    if (!isPrinterConfigured()) {
      this.state.showMessage(t("printer.notConfigured", "Configure printer IP in Printer settings"));
      return;
    }
    try {
      await printBitmap(reconReportImage);
      this.state.showMessage(t("receipt.printed", "Receipt sent to printer"));
    } catch (error) {
      const message = errorMessage(error, "Error");
      this.state.showMessage(t("receipt.printFailed", "Printing failed: {{message}}", { message }));
    }
  };

  /** The most pressing trouble first. */
  readonly openStatus = (): void => {
    const { tseError, syncError, reconOverdue } = this.state.get();
    openStatusDialog(tseError ? "tse" : syncError ? "sync" : reconOverdue ? "recon" : "info");
  };
}

export const isPaidReceiptViewed = ({ viewedReceipt }: PosBodyState): boolean => viewedReceipt?.status === "paid";

export const isReportShown = ({ reconReportImage, viewedReceipt }: PosBodyState): boolean =>
  Boolean(reconReportImage?.dataUrl) && !viewedReceipt;

export function isCatalogFogged(state: PosBodyState): boolean {
  return (
    state.allReceiptsOpen ||
    state.parkedOpen ||
    state.lastReceiptOpen ||
    state.singleReceiptOpen ||
    state.reconciliationsOpen ||
    state.orderSearchOpen ||
    isPaidReceiptViewed(state) ||
    isReportShown(state)
  );
}
