/*
 * Gives tiles and keys their common surface, colours and press feedback on top of PressArea. Each
 * render resolves the colours once, builds the content with them and wraps both in a press area,
 * where a subclass can add its own properties. The pressed flag is kept here as well as in
 * PressArea, because the colour layer is drawn among the children, out of reach of the style
 * callback.
 */
import { Component, type ReactNode } from "react";
import { type StyleProp, StyleSheet, type TextStyle, View, type ViewStyle } from "react-native";
import {
  PressArea,
  type PressAreaProps,
  type PressEvent,
  type PressHandler,
  type PressState,
  type PressStyle,
} from "./press-area";

export const TILE_RADIUS = 12;
export const KEY_RADIUS = 10;

const RAISED = { boxShadow: "0 1px 3px rgba(0, 0, 0, 0.28), 0 3px 8px rgba(0, 0, 0, 0.16)" } as ViewStyle;
export const { tileSurface, keySurface } = StyleSheet.create({
  tileSurface: { borderRadius: TILE_RADIUS, ...RAISED },
  keySurface: { borderRadius: KEY_RADIUS, ...RAISED },
});
export const unselectableText = { userSelect: "none" } as TextStyle;

/**
 * The base class reads backgroundColor, opacity, rippleColor and, in place of a missing
 * rippleColor, contentColor. The others only matter to subclasses that use them.
 */
export interface TileColors {
  label?: string;
  backgroundColor?: string;
  contentColor?: string;
  iconColor?: string;
  /** Of the layer over the tile while it is pressed. */
  rippleColor?: string;
  opacity?: number;
}

export interface PressableTileProps extends Omit<PressAreaProps, "hidden"> {
  /** Neither rounded nor raised. */
  flat?: boolean;
  disableShadow?: boolean;
  disableRipple?: boolean;
}

/** What a kind of tile adds to its press area; each goes before the tile's own property of that name. */
export interface ExtraPressProps extends Omit<PressAreaProps, "children"> {
  disableShadow?: boolean;
  pressedStyle?: StyleProp<ViewStyle>;
  disabledStyle?: StyleProp<ViewStyle>;
}

export interface PressableTileState {
  pressed?: boolean;
}

/** The one press behaviour and look of tiles and keys. Kinds of tiles override the first three methods. */
export class PressableTileButton<
  Props extends PressableTileProps = PressableTileProps,
  State extends PressableTileState = PressableTileState,
  Colors extends TileColors = TileColors,
> extends Component<Props, State> {
  override state = { pressed: false } as State;

  /**
   * Held in a field, so it can be passed on without binding and reads the props at the time of the
   * press. A subclass must replace it with a field too, since this one would hide a method on the
   * prototype.
   */
  handlePress: PressHandler = (event: PressEvent) => this.props.onPress?.(event);

  /**
   * The cast hides missing fields: a subclass whose Colors has required ones must override this.
   */
  resolveColors(): Colors {
    return {} as Colors;
  }

  renderContent(_colors: Colors): ReactNode {
    return this.props.children;
  }

  getPressableProps(_colors: Colors): ExtraPressProps {
    return {};
  }

  renderPressable(content: ReactNode, colors: Colors): ReactNode {
    const { flat, disableRipple, testID, accessibilityLabel, accessibilityRole, accessibilityState } = this.props;
    const extra = this.getPressableProps(colors);
    // Only undefined brings the default pressed style; null turns it off.
    const { disableShadow, pressedStyle = styles.pressed, disabledStyle, style: extraStyle, ...pressProps } = extra;
    // A false from the subclass counts as an answer too, and enables a tile whose own property
    // says disabled.
    const disabled = extra.disabled ?? this.props.disabled ?? false;
    // Any one of the three flattens the tile, so a subclass can't raise one that was asked to be
    // flat.
    const isFlat = flat || disableShadow || this.props.disableShadow;
    const isPressed = this.state.pressed ?? false;
    const overlayColor = colors.rippleColor ?? colors.contentColor;

    // Later entries win, and opacities replace each other: a tile at 0.9 goes to 0.6 while
    // pressed, not to 0.54. The subclass's style comes last and overrides the tile's own.
    const getStyle = (state: PressState): StyleProp<ViewStyle> => [
      !isFlat && tileSurface,
      styles.area,
      colors.backgroundColor !== undefined && { backgroundColor: colors.backgroundColor },
      colors.opacity !== undefined && { opacity: colors.opacity },
      state.pressed || isPressed ? pressedStyle : state.hovered && styles.hovered,
      disabled && disabledStyle,
      resolveStyle(this.props.style, state),
      resolveStyle(extraStyle, state),
    ];

    return (
      <PressArea
        testID={testID}
        accessibilityLabel={accessibilityLabel}
        accessibilityRole={accessibilityRole}
        accessibilityState={accessibilityState}
        {...pressProps}
        disabled={disabled}
        onPress={extra.onPress ?? this.handlePress}
        onPressIn={(event) => {
          this.setState({ pressed: true } as State);
          // The subclass's handler replaces the tile's own; they are not both called.
          (extra.onPressIn ?? this.props.onPressIn)?.(event);
        }}
        onPressOut={(event) => {
          // PressArea calls this before onPress, and also when the press slides off or the focus
          // is lost, so it doesn't mean that the tile was pressed.
          this.setState({ pressed: false } as State);
          (extra.onPressOut ?? this.props.onPressOut)?.(event);
        }}
        style={getStyle}
      >
        {content}
        {isPressed && !disabled && !disableRipple && overlayColor !== undefined && (
          <View pointerEvents="none" style={[styles.overlay, { backgroundColor: overlayColor }]} />
        )}
      </PressArea>
    );
  }

  override render(): ReactNode {
    const colors = this.resolveColors();
    return this.renderPressable(this.renderContent(colors), colors);
  }
}

/**
 * PressArea supplies the state, in which pressed and hovered are both false while it is disabled.
 */
function resolveStyle(style: PressStyle, state: PressState): StyleProp<ViewStyle> {
  return typeof style === "function" ? style(state) : style;
}

/**
 * The overlay lies inside the tile, so the pressed opacity dims it too: 0.35 times 0.6 leaves
 * 0.21.
 */
const styles = StyleSheet.create({
  area: { position: "relative" },
  pressed: { opacity: 0.6, transform: [{ scale: 0.98 }] },
  hovered: { opacity: 0.88 },
  overlay: { position: "absolute", inset: 0, borderRadius: TILE_RADIUS, opacity: 0.35, zIndex: 10 } as ViewStyle,
});
