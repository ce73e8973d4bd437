/*
 * Draws the keypad for amounts and reports its presses; the amount itself belongs to the caller. A
 * table of keys is built on each render, so handlers and translated names are current, and is then
 * drawn row by row with one size for keys and empty cells. That size is either in pixels, computed
 * from the keypad's width, or a share of the width at hand. Each key's tone settles its colours in
 * the tile class.
 */
import type { ReactNode } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { decimalSeparator, t } from "../i18n";
import { keySurface, PressableTileButton, type PressableTileProps, type TileColors } from "../tiles/tile-button";
import { type AppTheme, Text, withTheme } from "../widgets/kit";
import {
  POS_KEY_ASPECT,
  POS_KEY_ASPECT_LARGE,
  POS_KEYPAD_GAP,
  POS_KEYPAD_GAP_LARGE,
  POS_KEYPAD_SIZING_COLS,
} from "./pos-keypad-layout";

export interface KeypadSizing {
  /** Fixed sizes, when both are given. The height that is drawn follows the width. */
  keyWidth?: number;
  /**
   * Needed to switch to fixed sizes, but its number isn't used for drawing.
   */
  keyHeight?: number;
  /**
   * With fixed sizes the keys are computed from this; `keyWidth` counts only when it is missing or
   * 0.
   */
  keypadWidth?: number;
  keypadMinHeight?: number;
}

export interface PosKeypadProps extends KeypadSizing {
  large?: boolean;
  /**
   * Padding on each side, so it is taken off the width twice.
   */
  shadowPad?: number;
  /**
   * Gets the key's text, which can be two characters at once: "00".
   */
  onDigit: (text: string) => void;
  onBackspace: () => void;
  onClear: () => void;
  onDecimal: () => void;
  style?: StyleProp<ViewStyle>;
  testID?: string;
}

interface Key {
  label: string;
  onPress: () => void;
  tone?: Tone;
  /**
   * Spoken instead of the label where that is a mere sign, such as ⌫.
   */
  name?: string;
}

export function PosKeypad(props: PosKeypadProps) {
  const { large = false, shadowPad = 3, keypadMinHeight, style, testID, onDigit } = props;
  const gap = large ? POS_KEYPAD_GAP_LARGE : POS_KEYPAD_GAP;
  const keySize = getKeySize(props, gap, shadowPad);
  const digit = (label: string, tone: Tone = "secondary"): Key => ({ label, tone, onPress: () => onDigit(label) });
  // The two nulls become empty cells. Rows are centred, so without them "00" and "0" would slide
  // to the middle instead of standing under 1 and 2.
  const rows: (Key | null)[][] = [
    [
      digit("7"),
      digit("8"),
      digit("9"),
      { label: "⌫", name: t("priceEditor.backspace", "Backspace"), onPress: props.onBackspace },
    ],
    [
      digit("4"),
      digit("5"),
      digit("6"),
      { label: "C", name: t("priceEditor.clearPrice", "Clear price"), tone: "danger", onPress: props.onClear },
    ],
    [
      digit("1"),
      digit("2"),
      digit("3"),
      {
        label: decimalSeparator(),
        name: t("priceEditor.decimalPoint", "Decimal point"),
        onPress: props.onDecimal,
      },
    ],
    [digit("00"), digit("0", "primary"), null, null],
  ];
  const width: ViewStyle = hasFixedKeys(props)
    ? { width: props.keypadWidth ?? "100%", alignSelf: "center" }
    : styles.flexible;
  // A row is keyed by the label of its first key, so a row must not begin with null, and no two
  // may begin alike.
  return (
    <View testID={testID} style={[{ gap, padding: shadowPad, minHeight: keypadMinHeight }, width, style]}>
      {rows.map((row) => (
        <View key={row[0]!.label} style={[styles.row, { gap }]}>
          {row.map((key, column) =>
            key ? (
              <KeypadKey
                key={key.label}
                label={key.label}
                tone={key.tone}
                large={large}
                accessibilityLabel={key.name ?? key.label}
                onPress={key.onPress}
                style={[styles.key, keySize]}
              />
            ) : (
              // biome-ignore lint/suspicious/noArrayIndexKey: the grid is fixed
              <View key={column} style={[styles.gap, keySize]} />
            ),
          )}
        </View>
      ))}
    </View>
  );
}

/**
 * Both must be given and not 0; one alone leaves the keys flexible.
 */
const hasFixedKeys = ({ keyWidth, keyHeight }: KeypadSizing) => Boolean(keyWidth && keyHeight);

function getKeySize(props: PosKeypadProps, gap: number, padding: number): ViewStyle {
  const aspect = props.large ? POS_KEY_ASPECT_LARGE : POS_KEY_ASPECT;
  // A sixth of the row is about 16.7 %, so four keys fill two thirds of it, gaps aside.
  // `aspectRatio` is width by height, hence the inverse of the constant, which is height by width.
  if (!hasFixedKeys(props)) {
    return { flexBasis: `${100 / POS_KEYPAD_SIZING_COLS}%`, aspectRatio: 1 / aspect, minWidth: 0 };
  }
  // With a width of 300, padding 3 and gap 6 this is 294 − 30 = 264, which gives keys of 44. Five
  // gaps are taken off because the sizing reckons with six columns, though four are drawn.
  const inner = Math.max(0, (props.keypadWidth ?? 0) - 2 * padding) - gap * (POS_KEYPAD_SIZING_COLS - 1);
  // Rounding down keeps the keys within the width. A width of 20 would leave −16 inside, so the
  // minimum of 1 prevents a negative size.
  const width = props.keypadWidth ? Math.max(1, Math.floor(inner / POS_KEYPAD_SIZING_COLS)) : props.keyWidth!;
  return { width, height: Math.max(1, Math.floor(width * aspect)) };
}

type Tone = "primary" | "secondary" | "danger";

interface KeypadKeyProps extends PressableTileProps {
  label: string;
  tone?: Tone;
  large: boolean;
  theme: AppTheme;
}

/**
 * Supplies only the colours and the label; pressing is left to the shared tile.
 */
class KeypadKeyTile extends PressableTileButton<KeypadKeyProps> {
  override resolveColors(): TileColors {
    const { tone, theme } = this.props;
    const { colors } = theme;
    // Backspace and the decimal key have no tone and so get the plain surface colours through
    // "none".
    const [backgroundColor, contentColor] = {
      primary: [colors.primaryContainer, colors.onPrimaryContainer],
      secondary: [colors.secondaryContainer, colors.onSecondaryContainer],
      danger: [colors.errorContainer, colors.onErrorContainer],
      none: [colors.surfaceContainerLow, colors.onSurface],
    }[tone ?? "none"] as [string, string];
    return { backgroundColor, contentColor, rippleColor: contentColor };
  }

  override renderContent({ contentColor }: TileColors): ReactNode {
    const { label, large } = this.props;
    return (
      <Text variant={large ? "titleLarge" : "titleMedium"} style={{ color: contentColor }}>
        {label}
      </Text>
    );
  }
}

/**
 * Hands the theme in as a prop, since a class can't call the `useAppTheme` hook.
 */
const KeypadKey = withTheme(KeypadKeyTile);

/**
 * Keys and empty cells neither grow nor shrink, which keeps the columns aligned from row to row.
 * `keySurface` is spread first, so the fields after it win.
 */
const styles = StyleSheet.create({
  // Wider keys would push what follows them out of the window; below them that is most of a form in an upright one.
  flexible: { width: "100%", maxWidth: "min(400px, max(36vh, 40vw))", alignSelf: "center" } as unknown as ViewStyle,
  row: { flexDirection: "row", justifyContent: "center" },
  gap: { flexGrow: 0, flexShrink: 0 },
  key: {
    ...keySurface,
    flexGrow: 0,
    flexShrink: 0,
    alignItems: "center",
    justifyContent: "center",
    overflow: "hidden",
  },
});
