/*
 * Draws the tiles that change a line's numbers: a single tile, a value between two tiles, and a
 * row of tiles with one chosen. A press only calls the owner, and the new number comes back as a
 * prop, so nothing here can drift from the receipt. Limits are the owner's concern as well: the
 * stepper disables the side it is told to and never works out the next value. The single tile
 * underlies the other two.
 */
import { use } from "react";
import { StyleSheet, View } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { STANDARD_TAX_RATES_PCT } from "../sales/tax-rates";
import { PressArea } from "../tiles/press-area";
import { tileSurface, unselectableText } from "../tiles/tile-button";
import { Icon, type IconName, Text, useAppTheme } from "../widgets/kit";

export interface ReceiptLineControlTileProps {
  icon: IconName;
  label: string;
  /**
   * Spoken instead of `label`, for tiles whose short text doesn't tell what they change.
   */
  accessibilityLabel?: string;
  onPress: () => void;
  disabled?: boolean;
  /**
   * Stronger colours for the main action; `selected` wins over it.
   */
  primary?: boolean;
  /** One of several choices: this is the present one. */
  selected?: boolean;
  /** Shares the width of its row with its neighbours. */
  fill?: boolean;
}

/**
 * `selected` has three states: left out, the tile is a plain button; true or false makes it a
 * radio with a checked state. Passing false to an ordinary button would therefore change its role
 * for screen readers.
 */
export function ReceiptLineControlTile(props: ReceiptLineControlTileProps) {
  const { icon, label, accessibilityLabel = label, onPress, disabled = false, primary, selected, fill } = props;
  const { colors } = useAppTheme();
  const [backgroundColor, color] = selected
    ? [colors.primary, colors.onPrimary]
    : primary
      ? [colors.primaryContainer, colors.onPrimaryContainer]
      : [colors.surfaceContainerLow, colors.onSurface];
  // The order of the opacities matters: a disabled tile stays at 0.38 under the pointer, and a
  // pressed one shows 0.72 although it is hovered too.
  return (
    <PressArea
      accessibilityLabel={accessibilityLabel}
      accessibilityRole={selected === undefined ? "button" : "radio"}
      accessibilityState={selected === undefined ? undefined : { checked: selected }}
      onPress={onPress}
      disabled={disabled}
      style={({ pressed, hovered }) => [
        tileSurface,
        styles.tile,
        fill && styles.fill,
        { backgroundColor, opacity: disabled ? 0.38 : pressed ? 0.72 : hovered ? 0.88 : 1 },
      ]}
    >
      <Icon name={icon} size={28} color={color} />
      <Text variant="labelMedium" numberOfLines={2} style={[styles.tileLabel, unselectableText, { color }]}>
        {label}
      </Text>
    </PressArea>
  );
}

export interface ReceiptLineStepperControlProps {
  label: string;
  value: number;
  /** Shown instead of the value. */
  valueLabel?: string;
  valueColor?: string;
  /**
   * Called without a step; the owner decides how far one press goes.
   */
  onDecrease: () => void;
  onIncrease: () => void;
  /**
   * Set by the owner at its limit, as `value` is compared with nothing here.
   */
  decreaseDisabled?: boolean;
  increaseDisabled?: boolean;
  decreaseLabel?: string;
  increaseLabel?: string;
}

export function ReceiptLineStepperControl(props: ReceiptLineStepperControlProps) {
  const { label, value, valueLabel = String(value), valueColor } = props;
  const { t, locale } = use(LocaleContext);
  const { colors } = useAppTheme();
  // These defaults are read apart from the other props because they need `t`.
  const { decreaseLabel = t("receipt.less", "Less"), increaseLabel = t("receipt.more", "More") } = props;
  // Within a sentence, German keeps the capital of a noun.
  const named = { label: locale === "en" ? label.toLowerCase() : label };
  // "Less" alone doesn't say which number it changes, so the spoken label names the field, as in
  // "Decrease quantity". Replacing `decreaseLabel` or `increaseLabel` changes only the drawn text.
  return (
    <View style={styles.row}>
      <ReceiptLineControlTile
        icon="minus"
        label={decreaseLabel}
        accessibilityLabel={t("receipt.decreaseLabel", "Decrease {{label}}", named)}
        onPress={props.onDecrease}
        disabled={props.decreaseDisabled}
        fill
      />
      <View style={styles.value}>
        <Text variant="labelLarge" style={{ color: colors.onSurfaceVariant }}>
          {label}
        </Text>
        <Text variant="headlineSmall" style={{ color: valueColor ?? colors.onSurface }}>
          {valueLabel}
        </Text>
      </View>
      <ReceiptLineControlTile
        icon="plus"
        label={increaseLabel}
        accessibilityLabel={t("receipt.increaseLabel", "Increase {{label}}", named)}
        onPress={props.onIncrease}
        disabled={props.increaseDisabled}
        primary
        fill
      />
    </View>
  );
}

export interface ReceiptLineTaxRateControlProps {
  value: number;
  /** Only shows the rate. */
  fixed?: boolean;
  /**
   * Also called when the chosen rate is pressed again, even with `fixed`, so the owner must cope
   * with an unchanged rate.
   */
  onChange: (rate: number) => void;
}

/**
 * `fixed` disables the other rates and leaves the present one at full strength, so it stays easy
 * to read. A `value` outside the standard rates selects no tile, and with `fixed` it disables the
 * whole row.
 */
export function ReceiptLineTaxRateControl({ value, fixed = false, onChange }: ReceiptLineTaxRateControlProps) {
  const { t } = use(LocaleContext);
  return (
    <View role="radiogroup" aria-label={t("receipt.taxRate", "Tax rate")} style={styles.row}>
      {STANDARD_TAX_RATES_PCT.map((rate) => (
        <ReceiptLineControlTile
          key={rate}
          icon="percent"
          label={`${rate}%`}
          accessibilityLabel={t("receipt.percentTax", "{{rate}} percent tax", { rate })}
          selected={value === rate}
          disabled={fixed && value !== rate}
          onPress={() => onChange(rate)}
          fill
        />
      ))}
    </View>
  );
}

/**
 * A basis of 0 with no minimum gives filling tiles equal widths whatever their labels. The value
 * between them doesn't shrink, and up to a width of 72 its digits don't move the tiles.
 */
const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center", gap: 8 },
  tile: { height: 72, alignItems: "center", justifyContent: "center", gap: 2, paddingHorizontal: 4 },
  fill: { flexGrow: 1, flexShrink: 1, flexBasis: 0, minWidth: 0 },
  tileLabel: { textAlign: "center" },
  value: { minWidth: 72, flexShrink: 0, alignItems: "center" },
});
