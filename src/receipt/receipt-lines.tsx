import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { ScrollView, StyleSheet } from "react-native";
import { trimmedText } from "../base/values";
import { readProductUris } from "../sales/catalog/picture-uris";
import type { Receipt, ReceiptLine } from "../sales/types";
import { Text, useAppTheme } from "../widgets/kit";
import { scrollToCentre, scrollToEnd } from "../widgets/smooth-scroll";
import { detectReceiptLineFlash, type ReceiptLineFlash } from "./line-flash";
import { ReceiptLineItem } from "./receipt-line-item";
import { RowGroup, USUAL_ROW_HEIGHT_PX } from "./row-group";

const ROWS_IN_GROUP = 10;
/** At least so much of the window's height belongs to app bar, heading and tiles. */
const OTHER_HEIGHT_PX = 250;

export interface ReceiptLinesProps {
  receipt: Receipt;
  /** Must stay the same function: a new one redraws every row. Left out, the rows take no presses. */
  onLinePress?: (lineId: string) => void;
  heading: ReactNode;
  summary: ReactNode;
  /** In place of the lines while there are none. */
  emptyText: string;
  /** Off where the whole page scrolls. */
  scrolls: boolean;
}

/** The receipt's lines between heading and summary. Highlights what the last change touched, and brings it into sight. */
export function ReceiptLines({ receipt, onLinePress, heading, summary, emptyText, scrolls }: ReceiptLinesProps) {
  const { colors } = useAppTheme();
  const [flash, setFlash] = useState<Partial<ReceiptLineFlash> & { token: number }>({ token: 0 });
  const shownReceipt = useRef(receipt);
  const scrollView = useRef<ScrollView>(null);
  const isEndWanted = useRef(false);
  // Here, not in the rows: one trip to the database for all of them.
  useState(() => preloadPictures(receipt.lines));

  // A row flashes on the redraw after the one that brought it.
  useLayoutEffect(() => {
    const { lines: oldLines } = shownReceipt.current;
    if (shownReceipt.current === receipt) return;
    shownReceipt.current = receipt;
    const { lines } = receipt;
    const change = detectReceiptLineFlash(oldLines, lines);
    const index = lines.findIndex((line) => line.id === change?.lineId);
    if (change?.kind === "bump" && index < lines.length - 1) {
      isEndWanted.current = false;
      if (scrolls) {
        const area = getArea(scrollView);
        // With the frame, which lays out the rows anyway; the flash has brought the row there by then.
        requestAnimationFrame(() => {
          const row = area.querySelector(`[data-testid="${CSS.escape(`receipt-line-${change.lineId}`)}"]`);
          if (row) scrollToCentre(area, row);
        });
      }
    } else if (change || lines.length > oldLines.length) isEndWanted.current = true;
    if (change) setFlash(({ token }) => ({ ...change, token: token + 1 }));
    else if (lines.length === 0) setFlash(({ token }) => ({ token }));
  }, [receipt, scrolls]);

  const content = (
    <>
      {heading}
      {groupsOf(receipt.lines).map((lines, group) => (
        <RowGroup
          // biome-ignore lint/suspicious/noArrayIndexKey: a group is a stretch of the list, whatever it holds
          key={group}
          rowCount={lines.length}
          isNeeded={isAtTop(group) || lines.some(({ id }) => id === flash.lineId)}
        >
          {() =>
            lines.map((line, index) => {
              const isFlashing = line.id === flash.lineId;
              return (
                <ReceiptLineItem
                  key={line.id}
                  line={line}
                  index={group * ROWS_IN_GROUP + index}
                  flashKind={isFlashing ? flash.kind : null}
                  flashToken={isFlashing ? flash.token : null}
                  onPress={onLinePress}
                />
              );
            })
          }
        </RowGroup>
      ))}
      {receipt.lines.length === 0 && (
        <Text variant="bodyLarge" style={[styles.empty, { color: colors.onSurfaceVariant }]}>
          {emptyText}
        </Text>
      )}
      {summary}
    </>
  );
  if (!scrolls) return content;
  return (
    <ScrollView
      ref={scrollView}
      style={styles.scroll}
      keyboardShouldPersistTaps="handled"
      onContentSizeChange={() => {
        const area = getArea(scrollView);
        if (isEndWanted.current) scrollToEnd(area);
        isEndWanted.current = false;
      }}
    >
      {content}
    </ScrollView>
  );
}

/** In sight before any scrolling, and so drawn with the first frame. */
function isAtTop(group: number): boolean {
  return group === 0 || group * ROWS_IN_GROUP * USUAL_ROW_HEIGHT_PX < innerHeight - OTHER_HEIGHT_PX;
}

function groupsOf(lines: readonly ReceiptLine[]): ReceiptLine[][] {
  const starts = Array.from({ length: Math.ceil(lines.length / ROWS_IN_GROUP) }, (_, group) => group * ROWS_IN_GROUP);
  return starts.map((start) => lines.slice(start, start + ROWS_IN_GROUP));
}

function preloadPictures(lines: readonly ReceiptLine[]): void {
  const wishes = lines.filter(({ imageUri, productId, imghash }) => !imageUri && (productId || imghash));
  if (wishes.length === 0) return;
  try {
    readProductUris(
      wishes.map(({ productId, imghash }) => ({ productId: trimmedText(productId), imghash: trimmedText(imghash) })),
    );
  } catch (error) {
    console.warn("[Receipt] pictures not read:", error);
  }
}

const getArea = (view: RefObject<ScrollView | null>) => view.current!.getScrollableNode() as HTMLElement;

const styles = StyleSheet.create({
  scroll: { flex: 1 },
  empty: { paddingHorizontal: 16, paddingVertical: 24, textAlign: "center" },
});
