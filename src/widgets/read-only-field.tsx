/*
 * Stacks a label, a value and an optional supporting line as themed text.
 */
import { StyleSheet, View } from "react-native";
import { Text, useAppTheme } from "./kit";

export interface ReadOnlyFieldProps {
  label: string;
  /**
   * Null, empty or nothing but spaces shows as a dash; anything else appears untrimmed.
   */
  value?: string | null;
  mono?: boolean;
  numberOfLines?: number;
  supportingText?: string;
}

/** A labelled value that can be selected but not edited. */
export function ReadOnlyField({ label, value, mono = false, numberOfLines, supportingText }: ReadOnlyFieldProps) {
  const { colors } = useAppTheme();
  return (
    <View style={styles.column}>
      <Text variant="labelLarge" style={{ color: colors.onSurfaceVariant }}>
        {label}
      </Text>
      <Text
        variant="bodyLarge"
        selectable
        numberOfLines={numberOfLines}
        style={[{ color: colors.onSurface }, mono && styles.mono]}
      >
        {value?.trim() ? value : "—"}
      </Text>
      {supportingText && (
        <Text variant="bodySmall" style={{ color: colors.onSurfaceVariant }}>
          {supportingText}
        </Text>
      )}
    </View>
  );
}

/**
 * `overflowWrap` breaks long values that have no spaces. It is a web property that React Native's
 * style types lack, hence the cast.
 */
const styles = StyleSheet.create({
  column: { gap: 4 },
  mono: { fontFamily: "monospace", overflowWrap: "anywhere" } as object,
});
