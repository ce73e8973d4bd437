import { use, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { formatDateTime, formatMoney } from "../i18n";
import { LocaleContext } from "../i18n/providers";
import { ArmedHoldTile } from "../pos/tiles/armed-hold-tile";
import type { BindPanelAction } from "../pos/tiles/panel-actions";
import { PressArea } from "../pos/tiles/press-area";
import type { ReceiptRenderResult } from "../printing/receipt-render";
import { getReceipt, listParkedReceipts, listReceiptsSinceLastReconciliation } from "../sales/receipt-queries";
import { canStartReturn } from "../sales/returns";
import type { PaymentMethod, Receipt, ReceiptStatus } from "../sales/types";
import { Text, useAppTheme } from "../shell/widgets/kit";
import { onReceiptTseDataChange } from "../tse/service";
import { PanelFrame, type SidePanelProps } from "./panel-frame";
import { ReceiptPrintTile } from "./receipt-print-tile";

export interface ReceiptListPanelProps extends SidePanelProps {
  /** Receipts of one day closing. */
  reconciliationId?: string | null;
  parkedOnly?: boolean;
  initialReceipt?: Receipt | null;
  /** Only `initialReceipt`; going back leaves the panel. */
  singleReceiptMode?: boolean;
  historyMonthsAgo?: number;
  historyYearsAgo?: number;
  onBindPrint: BindPanelAction;
  onPrint?: () => void;
  onViewingReceiptChange: (receipt: Receipt | null) => void;
  onReconciliationReport?: (image: ReceiptRenderResult | null) => void;
  onReportError: (text: string) => void;
  /** Goes on selling a parked or open receipt. */
  onOpenReceipt?: (receipt: Receipt) => void;
  onOpenPrevious?: () => void;
  onReceiptUpdated: (receipt: Receipt | null) => void;
  onReturn: (receipt: Receipt) => void;
}

const STATUS_KEYS: Partial<Record<ReceiptStatus, string>> = {
  open: "receipt.statusOpen",
  parked: "receipt.statusParked",
  pending: "receipt.statusPending",
  paid: "receipt.statusPaid",
  cancelled: "receipt.statusCancelled",
};

const PAYMENT_KEYS: Record<PaymentMethod, string> = {
  cash: "receipt.paymentCash",
  card: "receipt.paymentCard",
  invoice: "receipt.paymentInvoice",
};

/** Receipts with what a sale needs of them: to go on with a parked one, see the change, take goods back. */
export function ReceiptListPanel(props: ReceiptListPanelProps) {
  const { initialReceipt = null, singleReceiptMode = false, parkedOnly = false, onViewingReceiptChange } = props;
  const { t } = use(LocaleContext);
  const [selected, setSelected] = useState(initialReceipt);
  const [receipts] = useState(() =>
    singleReceiptMode ? [] : parkedOnly ? listParkedReceipts() : listReceiptsSinceLastReconciliation(),
  );

  if (singleReceiptMode && initialReceipt?.id !== selected?.id) setSelected(initialReceipt);
  useEffect(() => onViewingReceiptChange(selected), [selected, onViewingReceiptChange]);
  useEffect(() => () => onViewingReceiptChange(null), [onViewingReceiptChange]);
  useEffect(() => onReceiptTseDataChange(() => setSelected((shown) => shown && getReceipt(shown.id))), []);

  const open = (receipt: Receipt) => {
    if (receipt.status === "parked" || receipt.status === "open") props.onOpenReceipt?.(receipt);
    else setSelected(receipt);
  };
  if (selected) {
    const back = singleReceiptMode ? props.onClose : () => setSelected(null);
    return <ReceiptDetail {...props} receipt={selected} onClose={back} />;
  }
  return (
    <PanelFrame
      {...props}
      title={t(parkedOnly ? "receipt.parkedTitle" : "receipt.allReceiptsTitle")}
      testID={parkedOnly ? "panel-parked-receipts" : "panel-receipts"}
    >
      {receipts.map((receipt) => (
        <ReceiptRow key={receipt.id} receipt={receipt} onPress={() => open(receipt)} />
      ))}
    </PanelFrame>
  );
}

function ReceiptRow({ receipt, onPress }: { receipt: Receipt; onPress: () => void }) {
  const { t, locale } = use(LocaleContext);
  const { colors } = useAppTheme();
  const { id, status, total, currency, createdAt, completedAt } = receipt;
  const statusText = t(STATUS_KEYS[status] ?? "");
  const amount = formatMoney(total, { currency });
  return (
    <PressArea
      testID={`receipt-row-${id}`}
      accessibilityLabel={`${id}, ${amount}, ${statusText}`}
      onPress={onPress}
      style={({ pressed, hovered }) => [
        styles.row,
        { backgroundColor: pressed || hovered ? colors.surfaceContainerHigh : colors.surfaceContainerLow },
      ]}
    >
      <View style={styles.rowTexts}>
        <Text variant="titleSmall">{id}</Text>
        <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
          {`${formatDateTime(new Date(completedAt ?? createdAt), locale)} · ${statusText}`}
        </Text>
      </View>
      <Text variant="titleSmall">{amount}</Text>
    </PressArea>
  );
}

function ReceiptDetail({ receipt, ...props }: ReceiptListPanelProps & { receipt: Receipt }) {
  const { t } = use(LocaleContext);
  const { id, status, total, currency, paymentMethod, cashGiven, cashChange } = receipt;
  const money = (amount: number | null) => formatMoney(amount ?? 0, { currency });
  const isPaid = status === "paid";
  return (
    <PanelFrame
      {...props}
      title={`${t("receipt.heading")} ${id}`}
      testID="panel-receipt-detail"
      actions={
        isPaid && [
          <ReceiptPrintTile
            key="print"
            receipt={receipt}
            onBindPrint={props.onBindPrint}
            onMessage={props.onReportError}
          />,
          canStartReturn(receipt) && (
            <ArmedHoldTile
              key="return"
              testID="receipt-return"
              icon="keyboard-return"
              idleLabel={t("receipt.return")}
              armingLabel={t("receipt.holdToArm")}
              armedLabel={t("receipt.tapToReturn")}
              resetKey={id}
              onConfirm={() => props.onReturn(receipt)}
            />
          ),
        ]
      }
    >
      <Text variant="titleLarge">{t("receipt.total", { amount: money(total) })}</Text>
      <Text>{isPaid && paymentMethod ? t(PAYMENT_KEYS[paymentMethod]) : t(STATUS_KEYS[status] ?? "")}</Text>
      {paymentMethod === "cash" && (
        <>
          <Text>{t("receipt.cashGiven", { amount: money(cashGiven) })}</Text>
          <Text variant="headlineSmall" testID="receipt-change">
            {t("receipt.cashChange", { amount: money(cashChange) })}
          </Text>
        </>
      )}
    </PanelFrame>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center", gap: 12, padding: 12, borderRadius: 8, minHeight: 56 },
  rowTexts: { flex: 1, minWidth: 0 },
});
