import { use, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { formatMoney } from "../i18n";
import { LocaleContext } from "../i18n/providers";
import { onUiRefresh } from "../i18n/ui-refresh";
import { buildOpenPeriodMetrics } from "../sales/reconciliation";
import type { OpenPeriodMetrics } from "../sales/types";
import { onStatusDialogOpen } from "../shell/links/status-dialogs";
import { Text, useAppTheme } from "../shell/widgets/kit";
import { PosDialog } from "../shell/widgets/pos-dialog";

/** Takings since the last day closing; opens when "info" is asked for. */
export function StatusInfoDialog() {
  const { t } = use(LocaleContext);
  const [isOpen, setIsOpen] = useState(false);
  const [metrics, setMetrics] = useState<OpenPeriodMetrics | null>(null);

  useEffect(() => {
    let isMounted = true;
    const load = async () => {
      try {
        const loaded = await buildOpenPeriodMetrics();
        if (isMounted) setMetrics(loaded);
      } catch {
        // The figures that are shown are the last ones known.
      }
    };
    void load();
    const unsubscribes = [
      onUiRefresh(load),
      onStatusDialogOpen((name) => {
        if (name !== "info") return;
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
  const { colors } = useAppTheme();
  const rows: [label: string, amount: number | undefined, isEmphasised?: true][] = [
    [t("recon.grossTotal"), metrics?.grossTotal, true],
    [t("recon.paymentCash"), metrics?.paymentTotals.cash],
    [t("recon.paymentCard"), metrics?.paymentTotals.card],
    [t("recon.metricDeposits", { count: metrics?.depositsCount ?? 0 }), metrics?.deposits],
    [t("recon.metricWithdrawals", { count: metrics?.withdrawalsCount ?? 0 }), metrics?.withdrawals],
    [t("recon.cashBalance"), metrics?.cashBalance, true],
  ];
  return (
    <View style={[styles.panel, { backgroundColor: colors.surfaceContainerHigh }]}>
      {rows.map(([label, amount, isEmphasised]) => {
        const variant = isEmphasised ? "titleSmall" : "bodyMedium";
        return (
          <View key={label} style={styles.row}>
            <Text
              variant={variant}
              style={[styles.label, { color: isEmphasised ? colors.onSurface : colors.onSurfaceVariant }]}
            >
              {label}
            </Text>
            <Text variant={variant} numberOfLines={1} style={styles.amount}>
              {formatMoney(amount ?? 0, { currency: metrics?.currency }).replace(/\s/g, "\u00a0")}
            </Text>
          </View>
        );
      })}
    </View>
  );
}

const styles = StyleSheet.create({
  panel: { width: "100%", borderRadius: 12, padding: 16, gap: 8 },
  row: { flexDirection: "row", gap: 12 },
  label: { flex: 1, minWidth: 0 },
  amount: { flexShrink: 0, textAlign: "right" },
});
