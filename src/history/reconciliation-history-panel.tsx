import { use } from "react";
import { LocaleContext } from "../i18n/providers";
import { PanelFrame, type SidePanelProps } from "./panel-frame";

export interface ReconciliationHistoryPanelProps extends SidePanelProps {
  refreshKey: number;
  selectedId: string | null;
  historyMonthsAgo: number;
  historyYearsAgo: number;
  onHistoryLookbackChange: (lookback: { months: number; years: number }) => void;
  onSelect: (item: { id: number }) => void;
}

export function ReconciliationHistoryPanel(props: ReconciliationHistoryPanelProps) {
  const { t } = use(LocaleContext);
  return <PanelFrame {...props} title={t("recon.previousReports")} testID="panel-reconciliation-history" />;
}
