import { memo, type ReactNode, useEffect, useRef, useState } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { useAppTheme } from "../shell/widgets/kit";
import { isNarrowPortraitBottomLayout, subscribeBottomButtonLayout } from "../shell/widgets/window-layout";
import { CatalogStage, type FogHandlers } from "./tiles/catalog-stage";

export interface MainViewProps extends FogHandlers {
  receiptSide?: ReactNode;
  catalog?: ReactNode;
  /** The catalog is dimmed. */
  fog?: boolean;
  /** Shown above the fog. */
  overFog?: ReactNode;
}

/** Receipt and catalog side by side; on a narrow upright window one above the other, on one scrolling page. */
export const MainView = memo(function MainView({ receiptSide, ...stage }: MainViewProps) {
  const stacked = useStackedLayout();
  const page = useRef<View>(null);
  const { fog = false } = stage;
  // What dims the catalog stands above it: after a long receipt the change to give would be out of sight.
  useEffect(() => {
    if (fog) (page.current as unknown as HTMLElement).scrollTop = 0;
  }, [fog]);
  // One tree for both layouts: a rotation would close the receipt's open dialogs with what was typed into them.
  return (
    <View ref={page} testID="main-view" style={stacked ? styles.page : styles.row}>
      <ReceiptSide stacked={stacked}>{receiptSide}</ReceiptSide>
      <CatalogStage {...stage} stacked={stacked} />
    </View>
  );
});

/** Renders again only when the layout flips, not for each size in between. */
export function useStackedLayout(): boolean {
  const [stacked, setStacked] = useState(() => isNarrowPortraitBottomLayout());
  useEffect(() => subscribeBottomButtonLayout((window) => setStacked(isNarrowPortraitBottomLayout(window))), []);
  return stacked;
}

export interface ReceiptSideProps {
  children?: ReactNode;
  stacked?: boolean;
}

export function ReceiptSide({ children, stacked = false }: ReceiptSideProps) {
  const { colors } = useAppTheme();
  return (
    <View
      testID="receipt-side"
      style={[stacked ? styles.receiptAbove : styles.receiptBeside, { backgroundColor: colors.surfaceContainer }]}
    >
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flex: 1, flexDirection: "row", minHeight: 0 },
  page: { flex: 1, minHeight: 0, overflowY: "auto" } as ViewStyle,
  receiptBeside: { flexGrow: 1, flexShrink: 1, flexBasis: 0, minWidth: 0, overflow: "hidden" },
  receiptAbove: {
    width: "100%",
    flexShrink: 0,
    borderBottomWidth: StyleSheet.hairlineWidth,
    borderBottomColor: "rgba(77, 106, 110, 0.5)",
  } as ViewStyle,
});
