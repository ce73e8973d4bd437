import type { ReceiptRenderResult } from "../printing/receipt-render";
import type { Receipt } from "../sales/types";

/** Which panel stands beside the catalog. */
interface OpenPanel {
  parkedOpen: boolean;
  /** The receipts since the last day closing. */
  allReceiptsOpen: boolean;
  lastReceiptOpen: boolean;
  singleReceiptOpen: boolean;
  singleReceiptId: string | null;
  orderSearchOpen: boolean;
  /** The history of day closings. */
  reconciliationsOpen: boolean;
  reconciliationsReturnToAllReceipts: boolean;
  /** In it, the receipts of the selected day closing. */
  reconReceiptsOpen: boolean;
  selectedReconciliationId: string | null;
  /** Of the last receipt, when it was paid just now on this screen: only its paper is the customer's business. */
  paidReceiptPreviewId: string | null;
}

/** What lies over the catalog; the open panel reports it. */
export interface PanelPaper {
  viewedReceipt: Receipt | null;
  /** The rendered report of the selected day closing. */
  reconReportImage: ReceiptRenderResult | null;
}

export type PanelFields = OpenPanel & PanelPaper;

const CLOSED: PanelFields = {
  parkedOpen: false,
  allReceiptsOpen: false,
  lastReceiptOpen: false,
  singleReceiptOpen: false,
  singleReceiptId: null,
  orderSearchOpen: false,
  reconciliationsOpen: false,
  reconciliationsReturnToAllReceipts: false,
  reconReceiptsOpen: false,
  selectedReconciliationId: null,
  paidReceiptPreviewId: null,
  viewedReceipt: null,
  reconReportImage: null,
};

export type Panel =
  | { name: "none" | "parked" | "allReceipts" | "lastReceipt" | "orderSearch" }
  | { name: "paidReceipt"; id: string; receipt: Receipt | null }
  /** Closes back to the order search. */
  | { name: "foundReceipt"; id: string }
  | { name: "reconciliations"; selectedId?: string; returnToAllReceipts: boolean };

/** All fields of a panel at once: opening it closes every other one. */
export function panelFields(panel: Panel): PanelFields {
  switch (panel.name) {
    case "none":
      return CLOSED;
    case "parked":
      return { ...CLOSED, parkedOpen: true };
    case "allReceipts":
      return { ...CLOSED, allReceiptsOpen: true };
    case "lastReceipt":
      return { ...CLOSED, lastReceiptOpen: true };
    case "paidReceipt":
      return { ...CLOSED, lastReceiptOpen: true, paidReceiptPreviewId: panel.id, viewedReceipt: panel.receipt };
    case "orderSearch":
      return { ...CLOSED, orderSearchOpen: true };
    case "foundReceipt":
      return { ...CLOSED, orderSearchOpen: true, singleReceiptOpen: true, singleReceiptId: panel.id };
    case "reconciliations":
      return {
        ...CLOSED,
        reconciliationsOpen: true,
        reconciliationsReturnToAllReceipts: panel.returnToAllReceipts,
        reconReceiptsOpen: panel.selectedId !== undefined,
        selectedReconciliationId: panel.selectedId ?? null,
      };
  }
}

/** Where closing the panel on show leads. */
export function panelBehind(open: PanelFields): Panel {
  if (open.reconReceiptsOpen) {
    return { name: "reconciliations", returnToAllReceipts: open.reconciliationsReturnToAllReceipts };
  }
  if (open.reconciliationsReturnToAllReceipts) return { name: "allReceipts" };
  return { name: open.singleReceiptOpen ? "orderSearch" : "none" };
}

export function isPanelOpen(fields: PanelFields): boolean {
  const { parkedOpen, allReceiptsOpen, lastReceiptOpen, singleReceiptOpen, orderSearchOpen } = fields;
  return (
    parkedOpen ||
    allReceiptsOpen ||
    lastReceiptOpen ||
    singleReceiptOpen ||
    orderSearchOpen ||
    fields.reconciliationsOpen
  );
}
