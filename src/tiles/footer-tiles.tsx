/*
 * Draws the tiles of the bottom bar and sets them in rows. BottomTile keeps the window size in its
 * state and derives from it one of three looks, which fixes padding, heights, icon and text size.
 * Its render asks for the colours first, then builds the content, puts the shell around it and
 * lays any extras on top; subclasses fill in these steps. BottomButton is the general kind,
 * coloured by its tone, while the bars merely place what they are given.
 */
import { Children, Component, isValidElement, type ReactNode } from "react";
import { Dimensions, type StyleProp, StyleSheet, type TextStyle, View, type ViewStyle } from "react-native";
import { t } from "../i18n";
import type { WindowSize } from "../widgets/dialog-layout";
import { ActivityIndicator, type AppTheme, Icon, type IconName, Text, withTheme } from "../widgets/kit";
import {
  BOTTOM_BUTTON_ICON_SIZE,
  BOTTOM_BUTTON_MIN_HEIGHT,
  BOTTOM_BUTTON_MIN_HEIGHT_COMPACT,
  BOTTOM_BUTTON_MIN_HEIGHT_SMALL,
  BOTTOM_BUTTON_PADDING,
  isCompactBottomButtonLayout,
  isSmallLandscapeBottomLayout,
  subscribeBottomButtonLayout,
} from "../widgets/window-layout";
import {
  type ExtraPressProps,
  PressableTileButton,
  type PressableTileProps,
  type PressableTileState,
  type TileColors,
  unselectableText,
} from "./tile-button";

export interface BottomTileLayout {
  small: boolean;
  /**
   * True for the small look as well: small sets both flags, compact only this one, stacked
   * neither.
   */
  compact: boolean;
  pad: { horizontal: number; vertical: number; gap: number };
  minHeight: number;
  iconSize: number;
}

/**
 * The keys of the padding table name the looks. The other tables are indexed by them too, so a new
 * look needs an entry in each.
 */
type Look = keyof typeof BOTTOM_BUTTON_PADDING;

const MIN_HEIGHT: Record<Look, number> = {
  stacked: BOTTOM_BUTTON_MIN_HEIGHT,
  compact: BOTTOM_BUTTON_MIN_HEIGHT_COMPACT,
  small: BOTTOM_BUTTON_MIN_HEIGHT_SMALL,
};

/** The boxes hold two lines, so that tiles in a row are of one height. */
const LABEL_LOOK: Record<Look, { boxHeight: number; text?: TextStyle }> = {
  stacked: { boxHeight: 32, text: { letterSpacing: 0 } },
  compact: { boxHeight: 26, text: { fontSize: 11, lineHeight: 13 } },
  small: { boxHeight: 24, text: { fontSize: 10.5, lineHeight: 12 } },
};

export interface BottomTileProps extends PressableTileProps {
  icon?: IconName;
  style?: StyleProp<ViewStyle>;
  theme: AppTheme;
}

export interface BottomTileState extends PressableTileState {
  window: WindowSize;
}

/** An icon over a label, in three sizes by the window. Its kinds say how it is coloured and pressed. */
export class BottomTile<
  Props extends BottomTileProps = BottomTileProps,
  State extends BottomTileState = BottomTileState,
> extends PressableTileButton<Props, State> {
  /**
   * The cast hides members that a subclass adds to the state; such a subclass has to set the whole
   * state itself.
   */
  override state = { pressed: false, window: Dimensions.get("window") as WindowSize } as State;
  private unsubscribe: (() => void) | undefined;

  override componentDidMount(): void {
    // The size read at construction serves the first drawing; later changes arrive here and draw
    // the tile again.
    this.unsubscribe = subscribeBottomButtonLayout((window) => this.setState({ window }));
  }

  /**
   * A subclass that overrides this must call super, or the subscription outlives the tile.
   */
  override componentWillUnmount(): void {
    this.unsubscribe?.();
  }

  private getLook(): Look {
    const { window } = this.state;
    // Asked first, so small wins for a window that passes both tests.
    if (isSmallLandscapeBottomLayout(window)) return "small";
    return isCompactBottomButtonLayout(window) ? "compact" : "stacked";
  }

  getLayout(): BottomTileLayout {
    const look = this.getLook();
    return {
      small: look === "small",
      compact: look !== "stacked",
      pad: BOTTOM_BUTTON_PADDING[look],
      minHeight: MIN_HEIGHT[look],
      iconSize: BOTTOM_BUTTON_ICON_SIZE[look],
    };
  }

  override renderContent(colors: TileColors): ReactNode {
    const { pad, minHeight, iconSize, compact } = this.getLayout();
    // The box height goes with the line height: 2 x 13 = 26 in the compact look, 2 x 12 = 24 in
    // the small one. Change them together.
    const label = LABEL_LOOK[this.getLook()];
    // The same minHeight is set on the press area by the subclasses, so content and pressable
    // surface agree.
    const padding = { paddingHorizontal: pad.horizontal, paddingVertical: pad.vertical, gap: pad.gap, minHeight };
    return (
      <View pointerEvents="none" style={[styles.content, padding]}>
        {this.renderIcon(iconSize, colors.iconColor ?? colors.contentColor)}
        <View style={[styles.labelBox, { height: label.boxHeight }]}>
          <Text
            variant={compact ? "labelSmall" : "labelMedium"}
            numberOfLines={2}
            style={[styles.label, unselectableText, label.text, { color: colors.contentColor }]}
          >
            {colors.label}
          </Text>
        </View>
      </View>
    );
  }

  /**
   * Without an icon nothing is drawn in its place, and the label stands alone.
   */
  renderIcon(size: number, color?: string): ReactNode {
    return this.props.icon && <Icon name={this.props.icon} size={size} color={color} />;
  }

  override render(): ReactNode {
    const colors = this.resolveColors();
    const shell = this.renderShell(this.renderContent(colors), colors);
    const extras = this.renderExtras();
    // Without extras the shell stands bare and has to apply the style prop itself; with them the
    // wrapper applies it. A change between the two moves the shell in the tree and mounts it anew,
    // so a tile whose extras come and go should return something truthy throughout.
    if (!extras) return shell;
    return (
      <View style={[styles.fill, this.props.style]}>
        {shell}
        {extras}
      </View>
    );
  }

  /**
   * The first step of render, so a kind that lacks it fails at its first drawing.
   */
  override resolveColors(): TileColors {
    throw new Error("BottomTile subclasses must implement resolveColors()");
  }

  renderShell(_content: ReactNode, _colors: TileColors): ReactNode {
    throw new Error("BottomTile subclasses must implement renderShell()");
  }

  /** Drawings over the tile. */
  renderExtras(): ReactNode {
    return null;
  }
}

export interface BottomButtonProps extends BottomTileProps {
  label?: string;
  /**
   * Neutral has no branch of its own and looks the same as no tone.
   */
  tone?: "neutral" | "primary" | "danger" | "error";
  /** Drawn as held, while the user holds a control that belongs to it. */
  active?: boolean;
  /** Faded, but it still works. */
  muted?: boolean;
  /**
   * Puts a spinner in place of the icon and reports the tile as busy, but doesn't disable it.
   */
  loading?: boolean;
  backgroundColor?: string;
  contentColor?: string;
  iconColor?: string;
  rippleColor?: string;
}

class BottomButtonTile extends BottomTile<BottomButtonProps> {
  override resolveColors(): TileColors {
    const { props } = this;
    // Missing or undefined entries fall back to the content colour. A disabled neutral tile, for
    // example, returns undefined for the icon to reach the fourth place: its icon gets
    // onSurfaceVariant, its ripple onSurface.
    const [backgroundColor, contentColor, iconColor = contentColor, rippleColor = contentColor] = this.getToneColors();
    return {
      label: props.label,
      backgroundColor,
      contentColor,
      iconColor: props.iconColor ?? iconColor,
      rippleColor: props.rippleColor ?? rippleColor,
    };
  }

  /**
   * The first match wins: given colours, then the tone, then disabled.
   */
  private getToneColors(): [background: string, content: string, icon?: string, ripple?: string] {
    const { theme, tone, disabled, active, backgroundColor, contentColor } = this.props;
    const { colors } = theme;
    const isHeld = active || this.state.pressed;
    // One given colour is enough to set aside tone, disabled and held; the other comes from the
    // neutral look.
    if (backgroundColor || contentColor) {
      return [backgroundColor ?? colors.tileBackground, contentColor ?? colors.onSurface];
    }
    if (tone === "primary") {
      // Ahead of the held look, so a disabled primary tile stays grey even while active.
      if (disabled) return [colors.surfaceVariant, colors.onSurfaceVariant];
      if (isHeld) return [colors.primary, colors.onPrimary];
      return [colors.primaryContainer, colors.onPrimaryContainer, colors.primary];
    }
    // Stands before the test for disabled, so a disabled error or danger tile keeps its colours
    // and shows its state by fading alone.
    if (tone === "error" || (tone === "danger" && isHeld)) return [colors.errorContainer, colors.error];
    // At rest it differs from a neutral tile only in the ripple.
    if (tone === "danger") return [colors.tileBackground, colors.onSurface, colors.onSurface, colors.error];
    if (disabled) return [colors.surfaceVariant, colors.onSurfaceVariant, undefined, colors.onSurface];
    return [colors.tileBackground, colors.onSurface];
  }

  /**
   * Muted and disabled fade alike, but only disabled is passed on to the press area. The caller's
   * style comes last and so wins over the tile's own.
   */
  override getPressableProps(_colors: TileColors): ExtraPressProps {
    const { testID, label, disabled, muted, style } = this.props;
    return {
      testID,
      accessibilityLabel: label,
      accessibilityState: { busy: this.props.loading || undefined },
      disabled,
      style: [styles.fill, { minHeight: this.getLayout().minHeight }, (muted || disabled) && styles.faded, style],
    };
  }

  override renderShell(content: ReactNode, colors: TileColors): ReactNode {
    return this.renderPressable(content, colors);
  }

  override renderIcon(size: number, color?: string): ReactNode {
    // The spinner takes the icon's size and colour, so the tile keeps its measures when loading
    // starts or ends.
    if (!this.props.loading) return super.renderIcon(size, color);
    return <ActivityIndicator size={size} color={color} accessibilityLabel={t("common.loading", "Loading")} />;
  }
}

export const BottomButton = withTheme(BottomButtonTile);

export interface BottomButtonBarProps {
  children?: ReactNode;
  style?: StyleProp<ViewStyle>;
  testID?: string;
}

/** One row of equal slots. */
export class BottomButtonBar extends Component<BottomButtonBarProps> {
  /**
   * toArray drops null, undefined and booleans, so a tile left out by a condition leaves no gap:
   * of three children with one false, two remain and share the row by halves. It also gives each
   * element a key; plain text has none and is keyed by its index.
   */
  getVisibleChildren(): ReactNode[] {
    return Children.toArray(this.props.children);
  }

  override render(): ReactNode {
    return (
      <View testID={this.props.testID} style={[styles.bar, this.props.style]}>
        {this.getVisibleChildren().map((child, index) => (
          <View key={isValidElement(child) ? child.key : index} style={styles.slot}>
            {child}
          </View>
        ))}
      </View>
    );
  }
}

/** Bars side by side; one below the other where the labels would not fit. */
export function BottomButtonBars({ children }: { children: ReactNode }) {
  // A bar needs at least 150 and the gap is 6, so two stand side by side from a width of 306,
  // three from 462. Below that the last one wraps and grows to fill its own line.
  return (
    <View style={styles.bars}>
      {Children.map(children, (bar) => (
        <View style={styles.wrappedBar}>{bar}</View>
      ))}
    </View>
  );
}

/**
 * In slot, flex 1 with minWidth 0 keeps the slots equal, however long a label is.
 */
const styles = StyleSheet.create({
  fill: { flexGrow: 1, alignSelf: "stretch", width: "100%", minWidth: 0 },
  faded: { opacity: 0.38 },
  content: { flexGrow: 1, width: "100%", alignItems: "center", justifyContent: "center" },
  // Wider than the icon's room: on a small monitor German labels need every pixel.
  labelBox: { alignSelf: "stretch", marginHorizontal: -4, justifyContent: "center" },
  label: { width: "100%", textAlign: "center" },
  bar: { flexDirection: "row", alignSelf: "stretch", alignItems: "stretch", width: "100%", gap: 6, flexShrink: 0 },
  bars: { flexDirection: "row", flexWrap: "wrap", gap: 6 },
  wrappedBar: { flexGrow: 1, flexShrink: 1, flexBasis: 0, minWidth: 150 },
  slot: { flex: 1, minWidth: 0, alignSelf: "stretch" },
});
