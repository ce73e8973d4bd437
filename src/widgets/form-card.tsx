import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { useAppTheme } from "./kit";

export interface FormCardProps {
  children: ReactNode;
  /** The card doesn't begin with a heading, which brings its own space. */
  isHeadless?: boolean;
  /** Stands out among cards of its kind. */
  isHighlighted?: boolean;
  testID?: string;
}

/** A group of fields that belong together. */
export function FormCard({ children, isHeadless = false, isHighlighted = false, testID }: FormCardProps) {
  const { colors } = useAppTheme();
  return (
    <View
      style={[
        styles.card,
        isHeadless && styles.headless,
        { backgroundColor: colors.surfaceContainer, borderColor: isHighlighted ? colors.primary : "transparent" },
      ]}
      testID={testID}
    >
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { gap: 12, padding: 15, paddingTop: 3, borderRadius: 12, borderWidth: 1 },
  headless: { paddingTop: 15 },
});
