import {
  Component,
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  type SyntheticEvent,
} from "react";
import {
  type AccessibilityRole,
  type AccessibilityState,
  type StyleProp,
  StyleSheet,
  View,
  type ViewProps,
  type ViewStyle,
} from "react-native";
import { hasOverlapped } from "./overlapping-touches";

export type PressEvent = SyntheticEvent<HTMLElement>;
export type PressHandler = (event: PressEvent) => void;

export interface PressState {
  pressed: boolean;
  hovered: boolean;
}

export type PressStyle = StyleProp<ViewStyle> | ((state: PressState) => StyleProp<ViewStyle>);

export interface PressAreaProps {
  onPress?: PressHandler;
  onPressIn?: PressHandler;
  onPressOut?: PressHandler;
  disabled?: boolean;
  testID?: string;
  accessibilityLabel?: string;
  /** Ids of what it shows beside its name, which screen readers would leave out. */
  describedBy?: string;
  accessibilityRole?: AccessibilityRole;
  accessibilityState?: AccessibilityState;
  /** Takes presses, but neither the keyboard nor screen readers find it. */
  hidden?: boolean;
  style?: PressStyle;
  children?: ReactNode;
}

/** After a touch this long the browser sends no click any more. */
const LONG_TOUCH_MS = 400;
const LATE_CLICK_MS = 60;

/**
 * What a cashier presses. Unlike the toolkit's own press area it answers on the first touch, counts a press of any
 * length, keeps the browser's touch menu away, and leaves the focus where it is: a scanner ends its code with Enter,
 * which would press the tile that was tapped last.
 */
export class PressArea extends Component<PressAreaProps, PressState> {
  override state: PressState = { pressed: false, hovered: false };
  private isDown = false;
  /** When each finger came down that is on it now. */
  private readonly downAtMs = new Map<number, number>();
  private keyDown: string | null = null;
  private isPressCounted = false;
  private longTouchTimer: ReturnType<typeof setTimeout> | undefined;

  override componentWillUnmount() {
    clearTimeout(this.longTouchTimer);
  }

  private pressIn(event: PressEvent) {
    this.isDown = true;
    this.isPressCounted = false;
    this.setState({ pressed: true });
    this.props.onPressIn?.(event);
  }

  private pressOut = (event: PressEvent) => {
    if (!this.isDown) return;
    this.isDown = false;
    this.downAtMs.clear();
    this.keyDown = null;
    this.setState({ pressed: false });
    this.props.onPressOut?.(event);
  };

  private press(event: PressEvent) {
    clearTimeout(this.longTouchTimer);
    if (this.isPressCounted || this.props.disabled) return;
    this.isPressCounted = true;
    this.props.onPress?.(event);
  }

  private onPointerDown = (event: PointerEvent<HTMLElement>) => {
    event.stopPropagation();
    if (this.props.disabled || event.button !== 0) return;
    this.downAtMs.set(event.pointerId, event.timeStamp);
    if (!this.isDown) this.pressIn(event);
  };

  private onPointerUp = (event: PointerEvent<HTMLElement>) => {
    const downAtMs = this.downAtMs.get(event.pointerId);
    const isPress = downAtMs !== undefined && endsAsPress(event);
    const isLongTouch = isPress && event.pointerType !== "mouse" && event.timeStamp - downAtMs >= LONG_TOUCH_MS;
    this.liftPointer(event);
    if (isPress && hasOverlapped(event)) {
      this.isPressCounted = false;
      this.press(event);
    } else if (isLongTouch) this.longTouchTimer = setTimeout(() => this.press(event), LATE_CLICK_MS);
  };

  private liftPointer = (event: PointerEvent<HTMLElement>) => {
    this.downAtMs.delete(event.pointerId);
    if (this.downAtMs.size === 0) this.pressOut(event);
  };

  private onPointerEnter = (event: PointerEvent<HTMLElement>) => {
    if (event.pointerType === "mouse") this.setState({ hovered: true });
  };

  private onPointerLeave = (event: PointerEvent<HTMLElement>) => {
    if (this.state.hovered) this.setState({ hovered: false });
    this.liftPointer(event);
  };

  private onClick = (event: MouseEvent<HTMLElement>) => {
    event.stopPropagation();
    // Screen readers click without a pointer.
    if (event.detail === 0) this.isPressCounted = false;
    this.press(event);
  };

  private onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const isPressKey = event.key === "Enter" || event.key === " ";
    if (!isPressKey || event.defaultPrevented || event.target !== event.currentTarget || this.props.disabled) return;
    event.preventDefault();
    event.stopPropagation();
    if (event.repeat || this.isDown) return;
    this.pressIn(event);
    this.keyDown = event.key;
  };

  private onKeyUp = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== this.keyDown) return;
    this.pressOut(event);
    this.press(event);
  };

  override render() {
    const { disabled = false, hidden = false, style, children, accessibilityState, ...rest } = this.props;
    const state = { pressed: this.state.pressed && !disabled, hovered: this.state.hovered && !disabled };
    const domProps = {
      tabIndex: disabled || hidden ? -1 : 0,
      onPointerDown: this.onPointerDown,
      onPointerUp: this.onPointerUp,
      onPointerCancel: this.liftPointer,
      onPointerEnter: this.onPointerEnter,
      onPointerLeave: this.onPointerLeave,
      onMouseDown: keepFocus,
      onClick: this.onClick,
      onContextMenu: preventTouchMenu,
      onKeyDown: this.onKeyDown,
      onKeyUp: this.onKeyUp,
      onBlur: this.pressOut,
    } as unknown as ViewProps;
    const { testID, accessibilityLabel, describedBy, accessibilityRole = "button" } = rest;
    return (
      <View
        {...domProps}
        testID={testID}
        accessibilityLabel={accessibilityLabel}
        aria-describedby={describedBy}
        accessibilityRole={accessibilityRole}
        accessibilityState={disabled ? { ...accessibilityState, disabled: true } : accessibilityState}
        aria-hidden={hidden || undefined}
        style={[disabled ? styles.disabled : styles.enabled, typeof style === "function" ? style(state) : style]}
      >
        {children}
      </View>
    );
  }
}

function keepFocus(event: MouseEvent) {
  event.preventDefault();
  // The ring that a key has left around another control would stay there for good.
  const focused = document.activeElement;
  if (focused !== event.currentTarget && focused?.matches("[role=button]")) (focused as HTMLElement).blur();
}

function preventTouchMenu(event: MouseEvent) {
  if ((event.nativeEvent as globalThis.PointerEvent).pointerType !== "mouse") event.preventDefault();
}

/** Still on the tile, and no dialog has opened over it meanwhile, by another finger. */
function endsAsPress({ clientX, clientY, currentTarget }: PointerEvent<HTMLElement>): boolean {
  if (currentTarget.closest("[inert]")) return false;
  const { left, right, top, bottom } = currentTarget.getBoundingClientRect();
  return clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
}

const styles = StyleSheet.create({
  enabled: { cursor: "pointer", touchAction: "manipulation", userSelect: "none" } as ViewStyle,
  disabled: { userSelect: "none" } as ViewStyle,
});
