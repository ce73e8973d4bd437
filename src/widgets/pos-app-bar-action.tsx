/*
 * Draws a round, pressable icon for the app bar. Other press properties pass straight to
 * `Pressable`, while the button role is set after them and cannot be replaced. The caller's style
 * comes last, so it wins over the box and the press colours.
 */
import {
  Pressable,
  type PressableProps,
  type PressableStateCallbackType,
  type StyleProp,
  StyleSheet,
  type ViewStyle,
} from "react-native";
import { Icon, type IconName, useAppTheme } from "./kit";

/**
 * Half of it, 24, is the corner radius, which makes the full box a circle.
 */
export const POS_ICON_ACTION_BOX = 48;
export const posIconActionStyle = { width: POS_ICON_ACTION_BOX, height: POS_ICON_ACTION_BOX, margin: 0 } as const;

/**
 * React Native's own type knows no hover; on the web the state carries it.
 */
type PressState = PressableStateCallbackType & { hovered?: boolean };

export interface PosAppBarActionProps extends Omit<PressableProps, "style" | "children" | "accessibilityLabel"> {
  /**
   * An icon has no text to read out, so the label, optional in `Pressable`, is required below.
   */
  icon: IconName;
  accessibilityLabel: string;
  color?: string;
  size?: number;
  style?: StyleProp<ViewStyle> | ((state: PressState) => StyleProp<ViewStyle>);
}

export function PosAppBarAction({ icon, color, size = 24, style, ...rest }: PosAppBarActionProps) {
  const { colors } = useAppTheme();
  return (
    <Pressable
      {...rest}
      role="button"
      style={(state: PressState) => [
        posIconActionStyle,
        styles.action,
        state.pressed ? styles.pressed : state.hovered && styles.hovered,
        typeof style === "function" ? style(state) : style,
      ]}
    >
      <Icon name={icon} size={size} color={color ?? colors.onSurface} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  // On a phone, the app bar is narrower than its nine boxes.
  action: { flexShrink: 1, borderRadius: POS_ICON_ACTION_BOX / 2, alignItems: "center", justifyContent: "center" },
  pressed: { backgroundColor: "rgba(128, 128, 128, 0.40)", opacity: 0.7 },
  hovered: { backgroundColor: "rgba(128, 128, 128, 0.18)" },
});
