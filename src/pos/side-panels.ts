import { printWithMessages } from "../printing/print-with-messages";
import type { ReceiptRenderResult } from "../printing/receipt-render";
import { printBitmap } from "../printing/service";
import { countParkedReceipts, getReceipt, loadLastPaidReceipt } from "../sales/receipt-queries";
import type { Receipt } from "../sales/types";
import { LentAction } from "../tiles/panel-actions";
import { isPanelOpen, panelBehind } from "./panel-fields";
import type { PosBodyState, PosState } from "./pos-state";

/** Which panel stands beside the catalog while no receipt is being sold. */
export class SidePanels {
  readonly back = new LentAction();
  readonly print = new LentAction();
  /** A second press would print the report twice. */
  private isPrintingReport = false;

  constructor(private readonly state: PosState) {}

  readonly openParked = (): void => {
    if (countParkedReceipts() > 0) this.state.set({ panel: { name: "parked" } });
  };

  readonly openAllReceipts = (): void => this.state.set({ panel: { name: "allReceipts" } });

  readonly openOrderSearch = (): void => this.state.set({ panel: { name: "orderSearch" } });

  readonly openLastReceipt = (): void => {
    // The latest by the clock is another one where that was set back meanwhile.
    const last = getReceipt(this.state.get().lastReceiptId) ?? loadLastPaidReceipt();
    if (last) this.state.set({ panel: { name: "lastReceipt" }, lastReceiptId: last.id });
  };

  /** The open receipt stays open in the store and comes back with the next start. */
  readonly openReconciliationHistory = ({ returnToAllReceipts = false } = {}): void =>
    this.state.set({
      panel: { name: "reconciliations", returnToAllReceipts },
      activeReceipt: null,
      parkedCount: countParkedReceipts(),
      reconHistoryKey: this.state.get().reconHistoryKey + 1,
    });

  readonly selectReconciliation = ({ id }: { id?: number | string | null }): void => {
    const { reconciliationsReturnToAllReceipts: returnToAllReceipts } = this.state.get();
    if (id) this.state.set({ panel: { name: "reconciliations", selectedId: String(id), returnToAllReceipts } });
  };

  readonly changeLookback = ({ months, years }: { months?: unknown; years?: unknown }): void =>
    this.state.set({
      historyMonthsAgo: Math.max(0, Number(months) || 0),
      historyYearsAgo: Math.max(0, Number(years) || 0),
    });

  readonly viewReceipt = (receipt: Receipt | null): void => {
    if (receipt !== this.state.get().viewedReceipt) this.state.set({ viewedReceipt: receipt });
  };

  readonly showReport = (image: ReceiptRenderResult | null): void =>
    this.state.set({ reconReportImage: image, ...(image && { viewedReceipt: null }) });

  /** Back to where the panel was opened from. */
  readonly close = (): void =>
    this.state.set({ panel: panelBehind(this.state.get()), parkedCount: countParkedReceipts() });

  /** A search that has just opened a receipt is told to close, too: the receipt's panel stays. */
  readonly closeOrderSearch = (): void => {
    if (!this.state.get().singleReceiptOpen) this.close();
  };

  readonly goBack = (): void => {
    if (this.back.isBound) this.back.press();
    else this.close();
  };

  readonly printReport = async (): Promise<void> => {
    const { reconReportImage } = this.state.get();
    if (!reconReportImage?.dataUrl || this.isPrintingReport) return;
    this.isPrintingReport = true;
    await printWithMessages(() => printBitmap(reconReportImage), this.state.showMessage, this.state.showLastingMessage);
    this.isPrintingReport = false;
  };
}

export const isPaidReceiptViewed = ({ viewedReceipt }: PosBodyState): boolean => viewedReceipt?.status === "paid";

export const isReportShown = ({ reconReportImage, viewedReceipt }: PosBodyState): boolean =>
  Boolean(reconReportImage?.dataUrl) && !viewedReceipt;

export function isCatalogFogged(state: PosBodyState): boolean {
  return isPanelOpen(state) || isPaidReceiptViewed(state) || isReportShown(state);
}
