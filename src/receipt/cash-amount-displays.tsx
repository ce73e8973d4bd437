/*
 * Shows the amounts of a cash payment as cards: total and change side by side, and below them, if
 * provided, the amount given. Amounts come in as numbers, are formatted here and go to a card that
 * only lays out text. With a press handler, the card for the given amount becomes a press area.
 */
import { use, useId } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { useFormatMoney } from "../i18n/currency-context";
import { LocaleContext } from "../i18n/providers";
import { PressArea } from "../tiles/press-area";
import { Text, useAppTheme } from "../widgets/kit";

export interface CashAmountDisplaysProps {
  total: number;
  /** Null shows a dash. */
  change: number | null;
  /** Absent hides its card. */
  given?: number | null;
  compact?: boolean;
  /**
   * Has an effect only when `given` is there too, as there is no card to press otherwise.
   */
  onGivenPress?: () => void;
  style?: StyleProp<ViewStyle>;
  testID?: string;
}

/** What is due, what was handed over, and what goes back. */
export function CashAmountDisplays(props: CashAmountDisplaysProps) {
  const { total, change, given, compact = false, onGivenPress, style, testID } = props;
  const { t } = use(LocaleContext);
  const formatMoney = useFormatMoney();
  const gap = compact ? 8 : 10;
  // Ties the press area to the text with the amount: its label says only what the card is, and the
  // description adds the value.
  const givenId = useId();
  const givenLabel = t("cash.cashGiven", "Cash given");
  // The loose comparison catches null and undefined alike, while an amount of 0 still gets its
  // card.
  const givenCard = given != null && (
    <AmountCard label={givenLabel} value={formatMoney(given)} valueId={givenId} compact={compact} emphasised />
  );
  return (
    <View testID={testID} style={[styles.column, { gap }, style]}>
      <View style={[styles.row, { gap }]}>
        <AmountCard label={t("cash.totalDue", "Total due")} value={formatMoney(total)} compact={compact} />
        <AmountCard
          label={t("cash.change", "Change")}
          value={change === null ? "—" : formatMoney(change)}
          compact={compact}
        />
      </View>
      {givenCard && onGivenPress ? (
        <PressArea
          accessibilityLabel={givenLabel}
          describedBy={givenId}
          onPress={onGivenPress}
          style={({ pressed, hovered }) => ({ opacity: pressed ? 0.8 : hovered ? 0.9 : 1 })}
        >
          {givenCard}
        </PressArea>
      ) : (
        givenCard
      )}
    </View>
  );
}

interface AmountCardProps {
  label: string;
  value: string;
  /**
   * Set where another element refers to the value as its description.
   */
  valueId?: string;
  compact: boolean;
  emphasised?: boolean;
}

/**
 * A card that is not emphasised takes an equal share of its row; an emphasised one stands alone
 * and gets no flex. Both have a border of the same width, transparent on the plain card, so their
 * content is inset alike.
 */
function AmountCard({ label, value, valueId, compact, emphasised = false }: AmountCardProps) {
  const { colors } = useAppTheme();
  // Emphasis picks the pair of text sizes and `compact` the one within it, so an emphasised value
  // is larger than a plain one in either mode.
  const valueVariant = emphasised
    ? ({ regular: "headlineSmall", compact: "titleLarge" } as const)
    : ({ regular: "titleLarge", compact: "titleMedium" } as const);
  return (
    <View
      style={[
        styles.card,
        !emphasised && styles.shared,
        {
          minHeight: compact ? 48 : 56,
          backgroundColor: colors.surfaceContainerHigh,
          borderColor: emphasised ? colors.outlineVariant : "transparent",
        },
      ]}
    >
      <Text
        variant={compact ? "labelMedium" : "labelLarge"}
        numberOfLines={1}
        style={{ color: colors.onSurfaceVariant }}
      >
        {label}
      </Text>
      <Text id={valueId} variant={valueVariant[compact ? "compact" : "regular"]} numberOfLines={1}>
        {value}
      </Text>
    </View>
  );
}

/**
 * `minWidth: 0` lets the cards in the row shrink below the width of their text, so a long amount
 * is cut to its one line instead of widening its card.
 */
const styles = StyleSheet.create({
  column: { width: "100%" },
  row: { flexDirection: "row" },
  card: { justifyContent: "center", borderWidth: 1, borderRadius: 12, paddingHorizontal: 12, paddingVertical: 6 },
  shared: { flex: 1, minWidth: 0 },
});
