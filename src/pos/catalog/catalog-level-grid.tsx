/*
 * Draws a list of tiles in rows and keeps only the rows in the page that useVisibleRows asks for.
 * The outer component chooses between the empty text, a loading sign and the tiles, and decides
 * which element scrolls. The inner one measures its own width, derives the columns from it and
 * places each cell by calculated coordinates. Tile size and place come from the caller.
 */
import { type CSSProperties, memo, useMemo, useRef } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { t } from "../../i18n";
import { useVisibleRows } from "../../tiles/use-visible-rows";
import { ActivityIndicator, Text, useAppTheme } from "../../widgets/kit";
import { useElementWidth } from "../../widgets/use-element-width";
import { isNarrowPortraitBottomLayout } from "../../widgets/window-layout";
import { countTilesPerRow, GAP, OUTER_GAP } from "./catalog-geometry";
import { ADD_LINE_TILE, type CatalogLayer, type CatalogTileItem } from "./catalog-layers";
import { CatalogTile } from "./catalog-tile";

export interface CatalogLevelGridProps {
  items?: CatalogLayer;
  /** 0 until the width is measured. */
  tileSize: number;
  onTilePress: (item: CatalogTileItem) => void;
  emptyLabel?: string;
  /** Inside a dialog, the grid scrolls by itself in every window. */
  layout?: "dialog";
  showAddTile?: boolean;
  /** Names what is shown. Each place keeps how far it was scrolled. */
  place?: string;
}

export const CatalogLevelGrid = memo(function CatalogLevelGrid(props: CatalogLevelGridProps) {
  const { items = [], tileSize, onTilePress, layout, showAddTile = false, place = "" } = props;
  const { emptyLabel = t("catalog.empty", "Catalog is empty.") } = props;
  const { colors } = useAppTheme();
  // The add tile comes last and also keeps the list from being empty, so the empty text does not
  // appear beside it. With unchanged inputs the list stays the same object.
  const tiles = useMemo(() => (showAddTile ? [...items, ADD_LINE_TILE] : items), [items, showAddTile]);
  // The natural height sets no overflow: there the grid takes the full height of its rows and
  // leaves the scrolling to what surrounds it.
  const scrollStyle = layout ? styles.dialog : isNarrowPortraitBottomLayout() ? styles.naturalHeight : styles.filling;
  return (
    <View style={scrollStyle}>
      {tiles.length === 0 ? (
        <Text variant="bodyLarge" style={[styles.empty, { color: colors.onSurfaceVariant }]}>
          {emptyLabel}
        </Text>
      ) : tileSize === 0 ? (
        <ActivityIndicator accessibilityLabel={t("common.loading", "Loading")} style={styles.empty} />
      ) : (
        <TileRows tiles={tiles} tileSize={tileSize} onTilePress={onTilePress} place={place} />
      )}
    </View>
  );
});

interface TileRowsProps {
  tiles: CatalogLayer;
  tileSize: number;
  onTilePress: (item: CatalogTileItem) => void;
  place: string;
}

function TileRows({ tiles, tileSize, onTilePress, place }: TileRowsProps) {
  const grid = useRef<HTMLDivElement>(null);
  const width = useElementWidth(grid);
  // From the start of one tile to the start of the next. With tiles of 114 it is 120, and a width
  // of 1000 holds floor(964 / 120) = 8 columns, so 20 tiles need 3 rows.
  const pitch = tileSize + GAP;
  const columns = countTilesPerRow(width, tileSize);
  const rowCount = Math.ceil(tiles.length / columns);
  const { first, end } = useVisibleRows(grid, { rowCount, rowHeight: pitch, place });
  // Before the width is measured, countTilesPerRow answers 1, which is no real layout, so no tile
  // is drawn from it.
  const shown = width > 0 ? tiles.slice(first * columns, end * columns) : [];
  // Covers all rows, drawn or not, so that the scroll range is right: 6 + 3 * 120 + 18 = 384.
  const height = GAP + rowCount * pitch + OUTER_GAP;
  const gridStyle = { position: "relative", flexShrink: 0, height, "--tile-size": `${tileSize}px` } as CSSProperties;
  return (
    <div ref={grid} style={gridStyle}>
      {shown.map((item, index) => {
        // The slice begins at the start of a row, so the index within it gives the column
        // directly. With 8 columns from row 0, index 9 lands in row 1 and column 1, at left 18 +
        // 120 + 3 = 141 and top 6 + 120 + 3 = 129.
        const row = first + Math.floor(index / columns);
        const left = OUTER_GAP + (index % columns) * pitch + GAP / 2;
        return (
          <div
            key={`${item.type}-${item.id}`}
            className="catalog-cell"
            style={{ left, top: GAP + row * pitch + GAP / 2 }}
          >
            <CatalogTile item={item} size={tileSize} onTilePress={onTilePress} />
          </div>
        );
      })}
    </div>
  );
}

/**
 * The scrollbar is hidden but scrolling still works, and reaching the end does not carry on into
 * the page behind.
 */
const SCROLLING = { overflowX: "hidden", overflowY: "auto", scrollbarWidth: "none", overscrollBehavior: "contain" };

const styles = StyleSheet.create({
  filling: { flex: 1, minHeight: 0, ...SCROLLING } as ViewStyle,
  dialog: { maxHeight: 480, ...SCROLLING } as ViewStyle,
  naturalHeight: { width: "100%" },
  empty: { textAlign: "center", padding: 32 },
});
