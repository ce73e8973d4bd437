import { Dimensions } from "react-native";
import { isPortraitWindow, type WindowSize } from "../../widgets/dialog-layout";

/** Between neighbouring tiles, and above the grid. */
export const GAP = 6;
/** Beside and below the grid. */
export const OUTER_GAP = 18;
export const CATALOG_TOP_CHROME_HEIGHT = 44;
export const CATALOG_TOP_CHROME_INNER_HEIGHT = 32;
export const CATALOG_TOP_CHROME_PADDING_V = 6;

/** The setting counts the columns of a wide window; an upright one has half as many. */
export function effectiveCatalogColumns(columns: unknown, window: WindowSize = Dimensions.get("window")): number {
  const count = Math.max(1, Math.trunc(Number(columns)) || 1);
  return isPortraitWindow(window) ? Math.max(2, Math.ceil(count / 2)) : count;
}

/** 0 until the width is known. */
export function catalogTileSize(width: number, columns: number): number {
  return width > 0 && columns > 0 ? Math.floor((width - 2 * OUTER_GAP - GAP * columns) / columns) : 0;
}

/** How many tiles of the size stand side by side. */
export function countTilesPerRow(width: number, tileSize: number): number {
  return Math.max(1, Math.floor((width - 2 * OUTER_GAP) / (tileSize + GAP)));
}
