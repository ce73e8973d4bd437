/*
 * Runs three phases, idle, arming and armed, on top of the drawing that BottomTile does. Pressing
 * in starts the hold, letting go too early cancels it, and a press confirms only when armed; reset
 * is the one way back to idle. The phase is kept twice, as a field that the handlers test and as
 * state from which label, colours and bar are drawn, so changes have to go through setPhase.
 */
import type { ReactNode } from "react";
import { Dimensions, StyleSheet, View, type ViewStyle } from "react-native";
import { t } from "../i18n";
import { withTheme } from "../widgets/kit";
import { BottomTile, type BottomTileProps, type BottomTileState } from "./footer-tiles";
import type { PressHandler } from "./press-area";
import { type ExtraPressProps, TILE_RADIUS, type TileColors } from "./tile-button";

/**
 * Both durations also drive the bar's animations in the styles below, so that bar and timer end
 * together.
 */
const ARMING_MS = 1000;
const ARMED_MS = 5000;

export interface ArmedHoldTileProps extends BottomTileProps {
  idleLabel: string;
  armedLabel: string;
  /**
   * Called when the tile is already back in idle.
   */
  onConfirm: () => void;
  /** A change disarms: the tile now stands for something else. */
  resetKey?: unknown;
}

type Phase = "idle" | "arming" | "armed";

interface ArmedHoldTileState extends BottomTileState {
  phase: Phase;
}

/** For what can't be undone: held for a second it arms, then a tap within five seconds confirms. */
class ArmedHoldTileBase extends BottomTile<ArmedHoldTileProps, ArmedHoldTileState> {
  static readonly defaultProps = { disableRipple: true };

  /**
   * Replaces the state of BottomTile as a whole, so pressed and window have to be set again.
   */
  override state: ArmedHoldTileState = { pressed: false, window: Dimensions.get("window"), phase: "idle" };
  /** Ahead of the state: a press may come before the next render. */
  private phase: Phase = "idle";
  private isHeld = false;
  /** The release of the hold that armed is no confirmation. */
  private skipNextPress = false;
  /**
   * One field is enough: arming starts only from idle, where no timer runs, and the second timer
   * is set when the first has fired.
   */
  private timer: ReturnType<typeof setTimeout> | undefined;

  override componentDidUpdate(previous: ArmedHoldTileProps): void {
    // Compared by identity, so an object built anew at each render would disarm at each update.
    // The state change made by reset doesn't loop, as the props are then the same.
    if (previous.resetKey !== this.props.resetKey) this.reset();
  }

  override componentWillUnmount(): void {
    // Otherwise a pending timer would set the state of a tile that is gone.
    clearTimeout(this.timer);
    super.componentWillUnmount();
  }

  private setPhase(phase: Phase): void {
    this.phase = phase;
    this.setState({ phase });
  }

  private reset = (): void => {
    clearTimeout(this.timer);
    this.skipNextPress = false;
    this.isHeld = false;
    this.setPhase("idle");
  };

  private startArming = (): void => {
    // The press that confirms also begins with a press-in; while armed, it must not start another
    // hold.
    if (this.phase !== "idle") return;
    this.isHeld = true;
    this.setPhase("arming");
    this.timer = setTimeout(this.becomeArmed, ARMING_MS);
  };

  private stopArming = (): void => {
    this.isHeld = false;
    // Letting go once armed leaves the tile armed, with its time-out running.
    if (this.phase === "arming") this.reset();
  };

  private becomeArmed = (): void => {
    if (!this.isHeld) {
      this.reset();
      return;
    }
    // Pressed at 0 ms, the tile arms at 1000. The press reported for a release at 1400 is skipped,
    // a tap at 3000 confirms, and without one the tile is idle again at 6000.
    this.skipNextPress = true;
    this.setPhase("armed");
    this.timer = setTimeout(this.reset, ARMED_MS);
  };

  override handlePress: PressHandler = () => {
    if (this.phase !== "armed") return;
    if (this.skipNextPress) {
      this.skipNextPress = false;
      return;
    }
    // Reset comes first, so a second tap finds the tile idle, and it is disarmed even if onConfirm
    // throws.
    this.reset();
    this.props.onConfirm();
  };

  override resolveColors(): TileColors {
    const { theme, idleLabel, armedLabel } = this.props;
    const { colors } = theme;
    const { phase } = this.state;
    const label = { idle: idleLabel, arming: t("receipt.holdToArm", "Hold to arm..."), armed: armedLabel }[phase];
    return phase === "armed"
      ? { label, backgroundColor: colors.error, contentColor: colors.onError }
      : { label, backgroundColor: colors.tileBackground, contentColor: colors.onSurface };
  }

  override getPressableProps(colors: TileColors): ExtraPressProps {
    // An armed tile stays pressable even if it is disabled meanwhile, until it is confirmed or
    // reset.
    const disabled = Boolean(this.props.disabled) && this.state.phase !== "armed";
    return {
      testID: this.props.testID,
      accessibilityLabel: colors.label,
      disabled,
      onPressIn: this.startArming,
      onPressOut: this.stopArming,
      style: [styles.fill, { minHeight: this.getLayout().minHeight }, disabled && styles.faded],
    };
  }

  override renderShell(content: ReactNode, colors: TileColors): ReactNode {
    return this.renderPressable(content, colors);
  }

  /**
   * BottomTile.render leaves out its wrapping View when this is falsy. An empty array is truthy
   * and draws nothing, so the wrapper is there from the start.
   */
  override renderExtras(): ReactNode {
    const { colors } = this.props.theme;
    const { phase } = this.state;
    // Never null: the press area would be mounted anew around its first drawing, under the finger that holds it.
    if (phase === "idle") return [];
    return phase === "armed"
      ? this.renderProgressBar("rgba(0, 0, 0, 0.28)", colors.onError, 6)
      : this.renderProgressBar(`${colors.onSurfaceVariant}44`, colors.onSurfaceVariant, 4);
  }

  private renderProgressBar(trackColor: string, fillColor: string, height: number): ReactNode {
    // The phase is also the key of the inner View, so a change of phase mounts a new one and its
    // animation starts from the beginning.
    const fill = this.state.phase === "armed" ? styles.emptying : styles.filling;
    return (
      <View pointerEvents="none" style={[styles.track, { backgroundColor: trackColor, height }]}>
        <View key={this.state.phase} style={[fill, { backgroundColor: fillColor, height }]} />
      </View>
    );
  }
}

export const ArmedHoldTile = withTheme(ArmedHoldTileBase);

/**
 * Scaled from the left edge, the bar grows to the right while arming and shrinks back to the left
 * while armed.
 */
const EMPTY = { transform: "scaleX(0)" };
const FULL = { transform: "scaleX(1)" };

/** Drawn by the browser itself, so that it runs smoothly whatever the page does. */
function run(from: object, to: object, durationMs: number): ViewStyle {
  return {
    transformOrigin: "left",
    animationKeyframes: { from, to },
    animationDuration: `${durationMs}ms`,
    animationTimingFunction: "linear",
    animationFillMode: "both",
  } as ViewStyle;
}

const styles = StyleSheet.create({
  fill: { flexGrow: 1, alignSelf: "stretch", width: "100%", minWidth: 0 },
  faded: { opacity: 0.38 },
  track: {
    position: "absolute",
    top: 0,
    left: 0,
    right: 0,
    overflow: "hidden",
    borderTopLeftRadius: TILE_RADIUS,
    borderTopRightRadius: TILE_RADIUS,
    zIndex: 11,
  },
  filling: run(EMPTY, FULL, ARMING_MS),
  emptying: run(FULL, EMPTY, ARMED_MS),
});
