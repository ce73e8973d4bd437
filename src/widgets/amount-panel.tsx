/*
 * Draws a panel of labelled money amounts under an optional heading. Each row is formatted with
 * the panel's one currency, and emphasis changes both its letters and its label colour. It keeps
 * no state.
 */
import { StyleSheet, View } from "react-native";
import { formatMoney } from "../i18n/format";
import { Text, useAppTheme } from "./kit";

export interface AmountPanelProps {
  title?: string;
  currency?: string;
  /**
   * Labels also serve as React keys, so they must differ within a panel. An undefined amount is
   * shown as zero.
   */
  rows: readonly [label: string, amount: number | undefined, isEmphasised?: boolean][];
}

/** Sums, one below the other. */
export function AmountPanel({ title, currency, rows }: AmountPanelProps) {
  const { colors } = useAppTheme();
  return (
    <View style={[styles.panel, { backgroundColor: colors.surfaceContainerHigh }]}>
      {title !== undefined && (
        <Text variant="titleSmall" role="heading" {...{ "aria-level": 3 }}>
          {title}
        </Text>
      )}
      {rows.map(([label, amount, isEmphasised]) => {
        const variant = isEmphasised ? "titleSmall" : "bodyMedium";
        // Blanks in the formatted amount become no-break spaces, which keeps number and currency
        // together.
        return (
          <View key={label} style={styles.row}>
            <Text
              variant={variant}
              style={[styles.label, { color: isEmphasised ? colors.onSurface : colors.onSurfaceVariant }]}
            >
              {label}
            </Text>
            <Text variant={variant} numberOfLines={1} style={styles.amount}>
              {formatMoney(amount ?? 0, { currency }).replace(/\s/g, "\u00a0")}
            </Text>
          </View>
        );
      })}
    </View>
  );
}

/**
 * The label takes the free width and may shrink, while the amount keeps its full width.
 */
const styles = StyleSheet.create({
  panel: { width: "100%", borderRadius: 12, padding: 16, gap: 8 },
  row: { flexDirection: "row", gap: 12 },
  label: { flex: 1, minWidth: 0 },
  amount: { flexShrink: 0, textAlign: "right" },
});
