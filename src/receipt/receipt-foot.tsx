import { type ReactNode, use } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { KeptInSight } from "../tiles/kept-in-sight";
import { useAppTheme } from "../widgets/kit";

export interface ReceiptFootProps {
  /** The whole page scrolls: summary and tiles stay in sight on it. Else the lines scroll, with the summary at their end. */
  documentScroll: boolean;
  summary: ReactNode;
  /** The tiles. */
  children: ReactNode;
}

export function ReceiptFoot({ documentScroll, summary, children }: ReceiptFootProps) {
  const { colors } = useAppTheme();
  return (
    <View
      ref={use(KeptInSight)}
      style={documentScroll && [styles.inSight, { backgroundColor: colors.surfaceContainer }]}
    >
      {documentScroll && summary}
      <View style={styles.tiles}>{children}</View>
    </View>
  );
}

const styles = StyleSheet.create({
  inSight: { position: "sticky", bottom: 0 } as unknown as ViewStyle,
  tiles: { padding: 8, gap: 8 },
});
