/*
 * Gives settings forms a scrolling column that is centred and capped in width.
 */
import type { ReactNode } from "react";
import { ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";

export interface SettingsFormScrollProps {
  children?: ReactNode;
  contentStyle?: StyleProp<ViewStyle>;
  maxWidth?: number;
}

/** The scrolling, centred column that every settings section is. */
export function SettingsFormScroll({ children, contentStyle, maxWidth = 560 }: SettingsFormScrollProps) {
  // In a pane 1000 wide, the side padding of 32 leaves 936 and the column takes 560 in the middle;
  // at 400 it takes all 336.
  return (
    <ScrollView
      style={styles.fill}
      contentContainerStyle={[styles.content, contentStyle]}
      keyboardShouldPersistTaps="handled"
    >
      <View style={[styles.column, { maxWidth }]}>{children}</View>
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  content: { flexGrow: 1, paddingVertical: 16, paddingHorizontal: 32, alignItems: "center" },
  column: { width: "100%", gap: 12 },
});
