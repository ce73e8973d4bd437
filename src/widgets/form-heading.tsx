/*
 * Draws a title with an optional description under it. For a group it uses smaller type, extra
 * padding and heading level 3 instead of 2, so that screen readers find the group below its
 * section.
 */
import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { Text, useAppTheme } from "./kit";

export interface FormHeadingProps {
  title: string;
  /**
   * It is placed inside a Text, which gives plain strings their type and colour.
   */
  description?: ReactNode;
  /** Heads a group of fields instead of the whole section. */
  isGroup?: boolean;
}

export function FormHeading({ title, description, isGroup = false }: FormHeadingProps) {
  const { colors } = useAppTheme();
  return (
    <View style={[styles.heading, isGroup && styles.group]}>
      <Text
        variant={isGroup ? "titleMedium" : "headlineSmall"}
        role="heading"
        {...{ "aria-level": isGroup ? 3 : 2 }}
        style={{ color: colors.onSurface }}
      >
        {title}
      </Text>
      {description && (
        <Text variant="bodyMedium" style={{ color: colors.onSurfaceVariant }}>
          {description}
        </Text>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  heading: { gap: 4 },
  group: { paddingTop: 12, paddingBottom: 4 },
});
