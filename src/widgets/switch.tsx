/*
 * Draws on/off controls that keep no state of their own: a press reports the opposite of the
 * current value, and the picture changes only once the parent passes the new value back. The bare
 * switch and the form row share one drawn track, which handles no presses itself. The pressable
 * around it carries the role, the checked state and the disabled look.
 */
import { Pressable, StyleSheet, View } from "react-native";
import { Text, useAppTheme } from "./kit";

export interface SwitchProps {
  value: boolean;
  onValueChange: (value: boolean) => void;
  /**
   * The bare switch shows no text, so this is the name that screen readers get.
   */
  accessibilityLabel: string;
  disabled?: boolean;
  testID?: string;
}

export function Switch({ value, onValueChange, accessibilityLabel, disabled, testID }: SwitchProps) {
  return (
    <Pressable
      role="switch"
      aria-checked={value}
      aria-label={accessibilityLabel}
      disabled={disabled}
      onPress={() => onValueChange(!value)}
      testID={testID}
      style={disabled && styles.disabled}
    >
      <SwitchTrack value={value} />
    </Pressable>
  );
}

/**
 * Needs no separate accessible name, since the visible label and hint lie inside the pressable
 * that has the role.
 */
export interface SwitchRowProps extends Omit<SwitchProps, "accessibilityLabel"> {
  label: string;
  hint?: string;
}

/** A line of a form that is one switch as a whole: a press anywhere on it flips it. */
export function SwitchRow({ label, hint, value, onValueChange, disabled, testID }: SwitchRowProps) {
  const { colors } = useAppTheme();
  return (
    <Pressable
      role="switch"
      aria-checked={value}
      disabled={disabled}
      onPress={() => onValueChange(!value)}
      testID={testID}
      style={[styles.row, disabled && styles.disabled]}
    >
      <View style={styles.label}>
        <Text variant="bodyLarge">{label}</Text>
        {hint && (
          <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
            {hint}
          </Text>
        )}
      </View>
      <SwitchTrack value={value} />
    </Pressable>
  );
}

/** The kit's own draws the platform's switch, which differs from all other controls. */
function SwitchTrack({ value }: { value: boolean }) {
  const { colors } = useAppTheme();
  // Offsets count from inside the 2 px border, where 48 of the track's 52 px remain: on, 22 + 24
  // leaves 2 px at the right; off, the thumb covers 6 to 22.
  const thumb = value
    ? { width: 24, height: 24, left: 22, backgroundColor: colors.onPrimary }
    : { width: 16, height: 16, left: 6, backgroundColor: colors.outline };
  return (
    <View
      style={[
        styles.track,
        { backgroundColor: value ? colors.primary : colors.surfaceContainerHighest },
        { borderColor: value ? colors.primary : colors.outline },
      ]}
    >
      <View style={[styles.thumb, thumb]} />
    </View>
  );
}

/**
 * Only the thumb's left offset is animated; its size and colour change at once.
 */
const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center", gap: 16, minHeight: 48 },
  label: { flexGrow: 1, flexShrink: 1, flexBasis: 0 },
  track: { width: 52, height: 32, borderRadius: 16, borderWidth: 2, justifyContent: "center", flexShrink: 0 },
  thumb: { position: "absolute", borderRadius: 12, transitionProperty: "left", transitionDuration: "100ms" } as object,
  disabled: { opacity: 0.38 },
});
