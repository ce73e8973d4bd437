import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { useAppTheme } from "./kit";

export interface FormCardProps {
  children: ReactNode;
  /** The card doesn't begin with a heading, which brings its own space. */
  isHeadless?: boolean;
  testID?: string;
}

/** A group of fields that belong together. */
export function FormCard({ children, isHeadless = false, testID }: FormCardProps) {
  const { colors } = useAppTheme();
  return (
    <View
      style={[styles.card, isHeadless && styles.headless, { backgroundColor: colors.surfaceContainer }]}
      testID={testID}
    >
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { gap: 12, padding: 16, paddingTop: 4, borderRadius: 12 },
  headless: { paddingTop: 16 },
});
