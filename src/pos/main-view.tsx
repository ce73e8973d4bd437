import { memo, type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { CatalogStage, type FogHandlers } from "../tiles/catalog-stage";
import { KeptInSight } from "../tiles/kept-in-sight";
import { useAppTheme } from "../widgets/kit";
import { keepMessagesOff } from "../widgets/overlay-layer";
import { isNarrowPortraitBottomLayout, subscribeBottomButtonLayout } from "../widgets/window-layout";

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
  const kept = useRef<View>(null);
  const { fog = false } = stage;
  useEffect(() => {
    if (stacked) return holdScrollPosition(page.current!, kept, fog);
  }, [stacked, fog]);
  // One tree for both layouts: a rotation would close the receipt's open dialogs with what was typed into them.
  return (
    <View ref={page} testID="main-view" style={stacked ? styles.page : styles.row}>
      <KeptInSight value={kept}>
        <ReceiptSide stacked={stacked}>{receiptSide}</ReceiptSide>
      </KeptInSight>
      <CatalogStage {...stage} stacked={stacked} />
    </View>
  );
});

/** For the page that scrolls as a whole. The answer ends it. */
function holdScrollPosition(page: View, kept: RefObject<View | null>, fog: boolean): () => void {
  const scroller = page as unknown as HTMLElement;
  const receiptSide = scroller.firstElementChild as HTMLElement;
  // What dims the catalog stands above it: after a long receipt the change to give would be out of sight. And after its
  // paper, the way to the next receipt.
  scroller.scrollTop = 0;
  let heightPx = receiptSide.offsetHeight;
  const observer = new ResizeObserver(() => {
    const grownPx = receiptSide.offsetHeight - heightPx;
    heightPx += grownPx;
    // The receipt grows with each tap: the tile must stay under the finger, or the next tap presses what has moved there.
    if (!fog) scroller.scrollTop += grownPx;
    // The receipt scrolls away up to its total and the tiles to pay, which stay above the goods.
    const keptPx = (kept.current as unknown as HTMLElement | null)?.offsetHeight ?? 0;
    receiptSide.style.top = `${keptPx - heightPx}px`;
    scroller.style.scrollPaddingTop = `${keptPx}px`;
  });
  observer.observe(receiptSide);
  const letMessagesDown = keepMessagesOff(() => kept.current as unknown as HTMLElement | null);
  return () => {
    letMessagesDown();
    observer.disconnect();
    receiptSide.style.top = "";
    scroller.style.scrollPaddingTop = "";
  };
}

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
  page: { flex: 1, minHeight: 0, overflowY: "auto", overflowAnchor: "none" } as ViewStyle,
  receiptBeside: { flexGrow: 1, flexShrink: 1, flexBasis: 0, minWidth: 0, overflow: "hidden" },
  receiptAbove: {
    position: "sticky",
    zIndex: 1,
    width: "100%",
    flexShrink: 0,
    borderBottomWidth: StyleSheet.hairlineWidth,
    borderBottomColor: "rgba(77, 106, 110, 0.5)",
  } as unknown as ViewStyle,
});
