/*
 * Reads the figures of the open period and lays them out in a dialog. A read starts on mount, with
 * a UI refresh and when the dialog is asked for by name; its result goes through one state to the
 * table of amounts. So the dialog opens at once with the figures last known, and newer ones
 * replace them when the read ends.
 */
import { use, useEffect, useState } from "react";
import { LocaleContext } from "../i18n/providers";
import { onUiRefresh } from "../i18n/ui-refresh";
import { buildOpenPeriodMetrics } from "../sales/reconciliation";
import type { OpenPeriodMetrics } from "../sales/types";
import { AmountPanel } from "../widgets/amount-panel";
import { PosDialog } from "../widgets/pos-dialog";
import { onStatusDialogOpen } from "../widgets/status-dialogs";

/** Takings since the last day closing; opens when "info" is asked for. */
export function StatusInfoDialog() {
  const { t } = use(LocaleContext);
  const [isOpen, setIsOpen] = useState(false);
  const [metrics, setMetrics] = useState<OpenPeriodMetrics | null>(null);

  useEffect(() => {
    // A read may end after unmounting; the cleanup turns this off, so that its result is dropped.
    let isMounted = true;
    const load = async () => {
      try {
        const loaded = await buildOpenPeriodMetrics();
        if (isMounted) setMetrics(loaded);
      } catch (error) {
        // The figures that are shown are the last ones known.
        console.error("[StatusInfo] figures not read:", error);
      }
    };
    void load();
    const unsubscribes = [
      onUiRefresh(load),
      onStatusDialogOpen((name) => {
        if (name !== "info") return;
        // Opened first, without waiting for the read, which may take a while or fail.
        setIsOpen(true);
        void load();
      }),
    ];
    return () => {
      isMounted = false;
      for (const unsubscribe of unsubscribes) unsubscribe();
    };
  }, []);

  const body = <Figures metrics={metrics} />;
  return (
    <PosDialog
      visible={isOpen}
      onDismiss={() => setIsOpen(false)}
      title={t("receipt.statusInfo", "Info")}
      titleIcon="information-outline"
      testID="dialog-status-info"
      maxWidth={({ portrait }) => (portrait ? 420 : 560)}
    >
      {body}
    </PosDialog>
  );
}

function Figures({ metrics }: { metrics: OpenPeriodMetrics | null }) {
  const { t } = use(LocaleContext);
  // Until a first read has succeeded, metrics is null: the amounts are undefined then, not 0,
  // while the counts in the labels fall back to 0.
  const rows: [label: string, amount: number | undefined, isEmphasised?: boolean][] = [
    [t("recon.grossTotal"), metrics?.grossTotal, true],
    [t("recon.paymentCash"), metrics?.paymentTotals.cash],
    [t("recon.paymentCard"), metrics?.paymentTotals.card],
    [t("recon.metricDeposits", { count: metrics?.depositsCount ?? 0 }), metrics?.deposits],
    [t("recon.metricWithdrawals", { count: metrics?.withdrawalsCount ?? 0 }), metrics?.withdrawals],
    [t("recon.cashBalance"), metrics?.cashBalance, true],
  ];
  return <AmountPanel currency={metrics?.currency} rows={rows} />;
}
