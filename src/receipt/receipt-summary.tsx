/*
 * Draws the two ends of a receipt: a heading that says when its TSE transaction started and what
 * kind of receipt it is, and a summary with total, savings and VAT. Both work out their texts from
 * the receipt on each render and keep no state. The sums come from the sales modules, while the
 * formatter from `useFormatMoney` supplies the currency, since it is not handed the receipt.
 * Actions go straight to the callbacks, and a missing callback takes its control away.
 */
import { type ReactNode, use } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { formatNumber } from "../i18n";
import { useFormatMoney } from "../i18n/currency-context";
import { LocaleContext } from "../i18n/providers";
import { cashMovementOf } from "../sales/cash-movement-lines";
import { receiptRebatePct, receiptRebateSaved, receiptTaxRows, receiptTotal, roundToCents } from "../sales/money";
import { hasSmoothTotalLine, smoothRoundUpDeltaCents } from "../sales/smoothing";
import type { Receipt } from "../sales/types";
import { PressArea } from "../tiles/press-area";
import { formatTseLogTime } from "../tse/display-texts";
import { IconButton, Text, useAppTheme } from "../widgets/kit";

export interface ReceiptHeadingProps {
  receipt: Receipt;
  onAssignCustomer: () => void;
  /** Given while a card payment may hold the receipt: the cashier can leave it. */
  onClose?: () => void;
  /** A card payment is running: closing ends that first. */
  isPaidByCard?: boolean;
}

/**
 * `onClose` decides whether there is a close button at all; `isPaidByCard` changes nothing but its
 * label.
 */
export function ReceiptHeading({ receipt, onAssignCustomer, onClose, isPaidByCard }: ReceiptHeadingProps) {
  const { t, locale } = use(LocaleContext);
  const { colors } = useAppTheme();
  // Empty as long as the receipt has no TSE start time; the waiting text then takes its place in
  // the paler colour.
  const startedAt = formatTseLogTime(receipt.tseStart?.logTime, locale);
  const customer = receipt.customerNumber?.trim();
  // Found by looking at the lines, so a receipt without lines is neither a deposit nor a
  // withdrawal.
  const movement = cashMovementOf(receipt);
  // Each entry is either a text or something falsy, and `filter(Boolean)` below drops the falsy
  // ones while keeping this order. A customer number of spaces is trimmed to an empty string and
  // so gets no row.
  const rows: ReactNode[] = [
    receipt.id,
    customer && t("customer.assignedTo", "Customer {{number}}", { number: customer }),
    receipt.externalOrderNumber && t("receipt.orderNo", "Order {{number}}", { number: receipt.externalOrderNumber }),
    receipt.returnOf && t("receipt.returnOf", "Return of #{{id}}", { id: receipt.returnOf }),
    movement === "deposit" && t("receipt.cashDeposit", "Cash deposit"),
    movement === "withdrawal" && t("receipt.cashWithdrawal", "Cash withdrawal"),
  ];
  return (
    <View style={styles.heading}>
      <View style={styles.headingTexts}>
        <Text variant="titleMedium" style={{ color: startedAt ? colors.onSurface : colors.onSurfaceVariant }}>
          {startedAt || t("receipt.tsePending", "Waiting for TSE…")}
        </Text>
        {rows.filter(Boolean).map((row, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: plain texts, and two may be alike
          <Text key={index} variant="bodyMedium" style={{ color: colors.onSurfaceVariant }}>
            {row}
          </Text>
        ))}
      </View>
      <IconButton
        icon="account-circle-outline"
        accessibilityLabel={t("customer.assign", "Assign customer")}
        onPress={onAssignCustomer}
        testID="receipt-assign-customer"
      />
      {onClose && (
        <IconButton
          icon="close"
          accessibilityLabel={
            isPaidByCard
              ? t("receipt.endCardPayment", "Cancel card payment")
              : t("receipt.closeReceipt", "Close receipt")
          }
          onPress={onClose}
          testID="receipt-close"
        />
      )}
    </View>
  );
}

export interface ReceiptSummaryProps {
  receipt: Receipt;
  /** Raises the total to the next whole euro. */
  onSmoothTotal?: () => void;
}

export function ReceiptSummary({ receipt, onSmoothTotal }: ReceiptSummaryProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const formatMoney = useFormatMoney();
  const { lines } = receipt;
  // Rounded before it is compared and formatted, so that the colour and the printed amount are
  // decided by the same figure.
  const total = roundToCents(receiptTotal(receipt));
  const saved = receiptRebateSaved(lines);
  // Needs a handler, no smoothing line yet and something left to add. With a delta of 60 cents the
  // total can be pressed; with 0, or once the smoothing line is there, it is plain text.
  const canSmooth = onSmoothTotal && !hasSmoothTotalLine(receipt) && smoothRoundUpDeltaCents(receipt) > 0;
  const totalText = t("receipt.total", "Total {{amount}}", { amount: formatMoney(total) });
  // The order matters: a negative total is shown in the error colour even when it can be pressed.
  const totalColor = total < 0 ? colors.error : canSmooth ? colors.primary : colors.onSurface;
  // Shared by the pressable and the plain form, which also carry the same `testID`, so a test
  // finds the total in either case.
  const totalNode = (
    <Text variant="titleLarge" style={[styles.total, { color: totalColor }]}>
      {totalText}
    </Text>
  );
  // Savings are shown above zero only. The tax rows use their rate as key, so `receiptTaxRows` has
  // to give one row per rate; a negative tax, as on a return, gets the error colour.
  return (
    <View style={[styles.summary, { backgroundColor: colors.surfaceContainer, borderTopColor: colors.outlineVariant }]}>
      <View style={styles.totalRow}>
        {canSmooth ? (
          <PressArea
            testID="receipt-total-smooth"
            accessibilityLabel={totalText}
            onPress={onSmoothTotal}
            style={({ pressed, hovered }) => ({ opacity: pressed ? 0.7 : hovered ? 0.85 : 1 })}
          >
            {totalNode}
          </PressArea>
        ) : (
          <View testID="receipt-total-smooth">{totalNode}</View>
        )}
        {saved > 0 && (
          <Text variant="bodyMedium" style={{ color: colors.primary }}>
            {t("receipt.savedWithRebate", "Saved {{amount}} (−{{pct}}%)", {
              amount: formatMoney(saved),
              pct: formatNumber(receiptRebatePct(lines), { minimumFractionDigits: 0 }),
            })}
          </Text>
        )}
      </View>
      {receiptTaxRows(lines, true).map(({ rate, tax }) => (
        <Text key={rate} variant="bodySmall" style={{ color: tax < 0 ? colors.error : colors.onSurfaceVariant }}>
          {t("receipt.vat", "VAT {{rate}}% {{amount}}", { rate, amount: formatMoney(tax) })}
        </Text>
      ))}
    </View>
  );
}

/**
 * `minWidth: 0` lets long heading texts wrap instead of pushing the buttons out. `sticky` is a CSS
 * position for the web, and the cast gets the object past `ViewStyle`.
 */
const styles = StyleSheet.create({
  heading: { flexDirection: "row", alignItems: "flex-start", paddingLeft: 16, paddingTop: 8, paddingBottom: 8 },
  headingTexts: { flex: 1, minWidth: 0, paddingVertical: 6 },
  // In sight however long the receipt is.
  summary: {
    position: "sticky",
    bottom: 0,
    paddingHorizontal: 16,
    paddingVertical: 12,
    gap: 2,
    borderTopWidth: 1,
  } as unknown as ViewStyle,
  totalRow: { flexDirection: "row", flexWrap: "wrap", alignItems: "baseline", columnGap: 16 },
  total: { fontWeight: "700" },
});
