import { type ReactNode, type RefObject, useEffect, useRef } from "react";
import { StyleSheet, View } from "react-native";
import { useAppTheme } from "../widgets/kit";
import { useVisibleRows } from "./use-visible-rows";

export interface VirtualRowsProps<Item extends object> {
  items: readonly Item[];
  rowHeight: number;
  /** Which list is shown; a new one is shown from its top. */
  place: string;
  renderRow: (item: Item) => ReactNode;
  /** Each time the last row comes near sight. */
  onEndNear?: () => void;
}

/** A list that may have thousands of rows, all of one height: only those about the visible ones exist. */
export function VirtualRows<Item extends object>(props: VirtualRowsProps<Item>) {
  const { items, rowHeight, place, renderRow, onEndNear } = props;
  const { colors } = useAppTheme();
  const list = useRef<View>(null);
  const rows = useVisibleRows(list as unknown as RefObject<HTMLElement | null>, {
    rowCount: items.length,
    rowHeight,
    place,
  });
  const isEndNear = rows.end >= items.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a page that doesn't reach beyond sight asks for the next
  useEffect(() => {
    if (isEndNear) onEndNear?.();
  }, [isEndNear, items, onEndNear]);
  return (
    <View ref={list} style={{ height: items.length * rowHeight }}>
      {items.slice(rows.first, rows.end).map((item, offset) => {
        const index = rows.first + offset;
        const borderTopColor = index > 0 ? colors.outlineVariant : "transparent";
        return (
          <View
            key={"id" in item ? String(item.id) : index}
            style={[styles.row, { top: index * rowHeight, height: rowHeight, borderTopColor }]}
          >
            {renderRow(item)}
          </View>
        );
      })}
    </View>
  );
}

const styles = StyleSheet.create({
  row: { position: "absolute", left: 0, right: 0, borderTopWidth: StyleSheet.hairlineWidth },
});
