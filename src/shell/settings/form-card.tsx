/*
 * Draws its children in a rounded box of the theme's container colour, 12 apart.
 */
import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { useAppTheme } from "../widgets/kit";

/** A group of fields that belong together. */
export function FormCard({ children, testID }: { children: ReactNode; testID?: string }) {
  const { colors } = useAppTheme();
  return (
    <View style={[styles.card, { backgroundColor: colors.surfaceContainer }]} testID={testID}>
      {children}
    </View>
  );
}

/**
 * paddingTop overrides padding at the top: 4 above the fields, 16 on the other sides.
 */
const styles = StyleSheet.create({
  card: { gap: 12, padding: 16, paddingTop: 4, borderRadius: 12 },
});
