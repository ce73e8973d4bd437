/*
 * Reads and saves the look of the screen through the settings store, turning stored or given text
 * into a known preset. Reading and saving use the same two checks, so an unknown value falls back
 * to the default on either path. The number of columns isn't stored but derived from the tile size
 * at each reading.
 */
import { getSetting, saveSettings, UI_KEYS } from "../settings-store";
import type { Given } from "./values";

/** Tile size → columns of the catalog grid. */
export const TILE_SIZE_PRESETS = { small: 10, medium: 8, large: 6, xlarge: 4 } as const;
export type TileSize = keyof typeof TILE_SIZE_PRESETS;
export const DEFAULT_TILE_SIZE: TileSize = "large";

/** The palette that the user has loaded or edited. */
export const CUSTOM_THEME = "custom";
export const THEME_MODES = ["dark", "gruvbox", "light", CUSTOM_THEME] as const;
export type ThemeMode = (typeof THEME_MODES)[number];
export const DEFAULT_THEME_MODE: ThemeMode = "light";

export interface UiSettings {
  tileSize: TileSize;
  tileColumns: number;
  themeMode: ThemeMode;
}

export function getUiSettings(): UiSettings {
  const tileSize = toTileSize(getSetting(UI_KEYS.tileSize));
  return { tileSize, tileColumns: TILE_SIZE_PRESETS[tileSize], themeMode: toThemeMode(getSetting(UI_KEYS.themeMode)) };
}

export function saveUiSettings({ tileSize, themeMode }: Given<{ tileSize: string; themeMode: string }>): void {
  saveSettings("ui", [
    [UI_KEYS.tileSize, tileSize === undefined ? undefined : toTileSize(tileSize)],
    [UI_KEYS.themeMode, themeMode === undefined ? undefined : toThemeMode(themeMode)],
  ]);
}

function toTileSize(value: string | null): TileSize {
  // Object.hasOwn keeps inherited names such as toString from passing as a size. Null, as given to
  // empty the field, leads to "large" and so to 6 columns.
  return value !== null && Object.hasOwn(TILE_SIZE_PRESETS, value) ? (value as TileSize) : DEFAULT_TILE_SIZE;
}

/** Only the exact spelling counts. */
export function toThemeMode(value: unknown): ThemeMode {
  return THEME_MODES.find((mode) => mode === value) ?? DEFAULT_THEME_MODE;
}
