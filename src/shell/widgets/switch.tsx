/*
 * Draws a switch from a track and a thumb in the theme's colours. It keeps no state: a press
 * reports the opposite of value, and the thumb moves when the caller passes the new value in.
 */
import { Pressable, StyleSheet, View } from "react-native";
import { useAppTheme } from "./kit";

export interface SwitchProps {
  value: boolean;
  onValueChange: (value: boolean) => void;
  accessibilityLabel: string;
  disabled?: boolean;
  testID?: string;
}

/** The kit's own draws the platform's switch, which differs from all other controls. */
export function Switch({ value, onValueChange, accessibilityLabel, disabled, testID }: SwitchProps) {
  const { colors } = useAppTheme();
  // Inside its border of 2, the track of 52 by 32 leaves 48 by 28. The large thumb spans 22 to 46
  // and the small one 6 to 22, so their centres, 34 and 14, lie equally far from the middle at 24.
  const thumb = value
    ? { width: 24, height: 24, left: 22, backgroundColor: colors.onPrimary }
    : { width: 16, height: 16, left: 6, backgroundColor: colors.outline };
  return (
    <Pressable
      role="switch"
      aria-checked={value}
      aria-label={accessibilityLabel}
      disabled={disabled}
      onPress={() => onValueChange(!value)}
      testID={testID}
      style={[
        styles.track,
        { backgroundColor: value ? colors.primary : colors.surfaceContainerHighest },
        { borderColor: value ? colors.primary : colors.outline },
        disabled && styles.disabled,
      ]}
    >
      <View style={[styles.thumb, thumb]} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  track: { width: 52, height: 32, borderRadius: 16, borderWidth: 2, justifyContent: "center", flexShrink: 0 },
  thumb: { position: "absolute", borderRadius: 12, transitionProperty: "left", transitionDuration: "100ms" } as object,
  disabled: { opacity: 0.38 },
});
