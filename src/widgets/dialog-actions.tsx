import type { ReactNode } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";

export interface DialogActionsProps {
  children?: ReactNode;
  style?: ViewStyle;
  testID?: string;
}

/** The row of buttons at the foot of a dialog. `AppDialog` appends its Close button to it. */
export function DialogActions({ children, style, testID }: DialogActionsProps) {
  return (
    <View style={[styles.bar, style]} testID={testID}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  bar: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    justifyContent: "flex-end",
    gap: 8,
    paddingHorizontal: 24,
    paddingBottom: 24,
    paddingTop: 16,
  },
});
