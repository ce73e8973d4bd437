/*
 * Reads the number, label and goods of an order for display, and holds the state of an order
 * search. A search goes from canSearch through the pairing check to fetchOrders, and ends with
 * either results or an error text. The views draw this state and call search and reset.
 */
import { StateHolder } from "../base/state-holder";
import { errorMessage, trimmedText } from "../base/values";
import { t } from "../i18n";
import { receiptTotal } from "../sales/money";
import { orderItemsToReceiptLines } from "../sales/order-import";
import type { ReceiptLine, SyncOrder } from "../sales/types";
import { getSyncSettings, isSyncConfigured } from "../storage/settings/sync";
import { buildBaseUrl, fetchOrders } from "../sync/service";

/**
 * The external number wins, but a blank one counts as missing: " " with "B-1" gives "B-1".
 */
export const orderNumberOf = ({ externalOrderNumber, orderNumber }: SyncOrder): string =>
  trimmedText(externalOrderNumber) || trimmedText(orderNumber);

export function orderLabel(order: SyncOrder): string {
  // Empty parts are dropped before joining, so a missing customer number leaves no double
  // separator.
  const parts = [orderNumberOf(order), trimmedText(order.customerNumber), trimmedText(order.creationDate)];
  return parts.filter(Boolean).join(" · ") || t("receipt.orderSearchUnknown", "Unknown order");
}

export function readOrderGoods(order: SyncOrder): { lines: ReceiptLine[]; total: number; currency: string } {
  // The total is added up from the converted lines and not read from the order, so it belongs to
  // the lines shown.
  const lines = orderItemsToReceiptLines(order);
  return { lines, total: receiptTotal({ lines }), currency: trimmedText(order.currencyIso) || "EUR" };
}

interface OrderSearchState {
  orderQuery: string;
  customerQuery: string;
  /** Null: nothing has been searched for yet. */
  results: SyncOrder[] | null;
  isLoading: boolean;
  error: string;
  /** The error is the server's own text. */
  isServerError: boolean;
  /** The order whose goods are shown. */
  selected: SyncOrder | null;
}

const NO_ERROR = { error: "", isServerError: false };

/** Finds orders of the shop on its server. */
export class OrderSearch extends StateHolder<OrderSearchState> {
  constructor() {
    super({ orderQuery: "", customerQuery: "", results: null, isLoading: false, ...NO_ERROR, selected: null });
  }

  canSearch(): boolean {
    const { orderQuery, customerQuery, isLoading } = this.getState();
    // One filled field is enough, and spaces alone don't count. While a search runs the answer is
    // no, which stops a second press.
    return !isLoading && (orderQuery + customerQuery).trim() !== "";
  }

  readonly search = async (): Promise<void> => {
    if (!this.canSearch()) return;
    const { orderQuery: search, customerQuery: searchCustomer } = this.getState();
    const settings = getSyncSettings();
    if (!isSyncConfigured(settings)) {
      this.setState({ error: t("receipt.orderSearchNotPaired", "Not paired to a sync server."), isServerError: false });
      return;
    }
    // This must come before the first await: isLoading is what makes canSearch refuse another
    // call. Earlier results stay in the state and survive a failure.
    this.setState({ isLoading: true, ...NO_ERROR, selected: null });
    try {
      const baseUrl = buildBaseUrl(settings.synchost, settings.syncport);
      const results = await fetchOrders({ baseUrl, search, searchCustomer });
      this.setState({ isLoading: false, results });
    } catch (error) {
      const text = errorMessage(error, t("receipt.orderSearchFailed", "Order search failed"));
      this.setState({ isLoading: false, error: text, isServerError: true });
    }
  };

  /**
   * The typed terms stay, so they can be corrected and searched again.
   */
  readonly reset = (): void => this.setState({ results: null, ...NO_ERROR });
}
