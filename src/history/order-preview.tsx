/*
 * Draws one order's lines, their total and two buttons, so that the cashier sees the goods before
 * opening anything. Lines, total and currency come from a single readOrderGoods call, and each
 * amount is formatted in that currency. Nothing is stored or changed here: onOpen and onBack leave
 * both decisions to the parent.
 */
import { use, useMemo } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { trimmedText } from "../base/values";
import { formatMoney } from "../i18n";
import { LocaleContext } from "../i18n/providers";
import { receiptLineTotal } from "../sales/money";
import { findReceiptForOrder } from "../sales/receipt-queries";
import type { SyncOrder } from "../sales/types";
import { BottomButton, BottomButtonBar } from "../tiles/footer-tiles";
import { Text, useAppTheme } from "../widgets/kit";
import { orderNumberOf, readOrderGoods } from "./order-search";

export interface OrderPreviewProps {
  order: SyncOrder;
  documentScroll: boolean;
  onOpen: () => void;
  onBack: () => void;
}

/** An order's goods, before it becomes a receipt. */
export function OrderPreview({ order, documentScroll, onOpen, onBack }: OrderPreviewProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Reading turns the order's items into receipt lines, so it is repeated only for another order
  // object and not at each redraw.
  const { lines, total, currency } = useMemo(() => readOrderGoods(order), [order]);
  const money = (amount: number) => formatMoney(amount, { currency });
  // A missing or blank number becomes "", which leaves out the customer line below.
  const customerNumber = trimmedText(order.customerNumber);
  const divider = { borderTopColor: colors.outlineVariant };
  const goods = (
    <>
      {lines.map((line) => (
        <View key={line.id} style={[styles.line, divider]}>
          <Text numberOfLines={2} style={styles.name}>{`${line.qty} × ${line.name}`}</Text>
          <Text>{money(receiptLineTotal(line))}</Text>
        </View>
      ))}
      <View style={[styles.line, divider]}>
        <Text variant="titleMedium" style={styles.name}>
          {t("receipt.orderTotal", "Total")}
        </Text>
        <Text variant="titleMedium">{money(total)}</Text>
      </View>
    </>
  );
  // With documentScroll the goods take their full length and the page scrolls. Otherwise this view
  // fills its parent and only the goods scroll, so the header and buttons stay in sight. The first
  // button's label tells whether a receipt for the order was found at this drawing.
  return (
    <View style={!documentScroll && styles.fill} testID="order-preview">
      <View style={styles.header}>
        <Text variant="titleMedium" style={styles.name}>
          {orderNumberOf(order) || t("receipt.orderSearchUnknown", "Unknown order")}
        </Text>
        <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
          {trimmedText(order.creationDate)}
        </Text>
      </View>
      {customerNumber !== "" && (
        <Text style={styles.customer}>
          {t("receipt.orderCustomerNo", "Customer no. {{number}}", { number: customerNumber })}
        </Text>
      )}
      {documentScroll ? goods : <ScrollView style={styles.fill}>{goods}</ScrollView>}
      <BottomButtonBar style={styles.bar}>
        <BottomButton
          icon="receipt"
          label={
            findReceiptForOrder(order)
              ? t("receipt.openReceipt", "Open receipt")
              : t("receipt.orderOpenReceipt", "Open as new receipt")
          }
          tone="primary"
          onPress={onOpen}
          testID="order-open"
        />
        <BottomButton icon="arrow-left" label={t("common.back", "Back")} onPress={onBack} testID="order-back" />
      </BottomButtonBar>
    </View>
  );
}

/**
 * The zero minimums let a flex child shrink below its content: without them a long list could push
 * the buttons out, and a long name could push out the amount beside it.
 */
const styles = StyleSheet.create({
  fill: { flex: 1, minHeight: 0 },
  header: { flexDirection: "row", alignItems: "baseline", gap: 12, paddingVertical: 4 },
  customer: { paddingBottom: 8 },
  line: { flexDirection: "row", gap: 12, paddingVertical: 10, borderTopWidth: StyleSheet.hairlineWidth },
  name: { flex: 1, minWidth: 0 },
  bar: { paddingTop: 8 },
});
