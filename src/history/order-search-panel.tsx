import { use } from "react";
import { LocaleContext } from "../i18n/providers";
import type { Receipt, SyncOrder } from "../sales/types";
import { PanelFrame, type SidePanelProps } from "./panel-frame";

export interface OrderSearchPanelProps extends SidePanelProps {
  /** A receipt that exists already, or an order to make into one. */
  onOpenReceipt: (found: Receipt | SyncOrder) => void;
}

export function OrderSearchPanel(props: OrderSearchPanelProps) {
  const { t } = use(LocaleContext);
  return <PanelFrame {...props} title={t("receipt.orderSearchTitle")} testID="panel-order-search" />;
}
