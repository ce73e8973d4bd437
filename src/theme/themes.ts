/*
 * Builds a theme in layers: the kit's light or dark base, the built-in palette of the mode, and
 * for the custom mode the stored palette on top. A layer replaces just those roles for which it
 * has a colour that the kit can parse.
 */
import { isRecord } from "../base/values";
import { getCustomTheme } from "../storage/settings/custom";
import { CUSTOM_THEME, DEFAULT_THEME_MODE, toThemeMode } from "../storage/settings/ui";
import { type AppTheme, BASE_DARK_THEME, BASE_LIGHT_THEME, isKitColor, type ThemeColors } from "./kit-theme";
import { BUILT_IN_THEME_PALETTES } from "./palettes";

export { DEFAULT_THEME_MODE, THEME_MODES, type ThemeMode } from "../storage/settings/ui";
export { BUILT_IN_THEME_PALETTES } from "./palettes";

export function getAppTheme(mode: unknown = DEFAULT_THEME_MODE): AppTheme {
  const themeMode = toThemeMode(mode);
  const palette = BUILT_IN_THEME_PALETTES[themeMode === CUSTOM_THEME ? "light" : themeMode];
  // Another dark palette has to be named here too, or it would lie on the light base and report
  // dark as false.
  const base = themeMode === "dark" || themeMode === "gruvbox" ? BASE_DARK_THEME : BASE_LIGHT_THEME;
  const colors = mergeColors(base.colors, palette);
  return { ...base, colors: themeMode === CUSTOM_THEME ? mergeColors(colors, getCustomTheme()) : colors } as AppTheme;
}

/** A colour that the kit can't parse would fail every screen at every start, so the one below it stays. */
function mergeColors(bottom: object, top: unknown): ThemeColors {
  const merged: Record<string, unknown> = { ...bottom };
  for (const [role, color] of Object.entries(isRecord(top) ? top : {})) {
    // The one nested group, merged level by level. A value that is no record changes nothing in
    // it.
    if (role === "elevation") merged.elevation = mergeColors(merged.elevation as object, color);
    else if (isKitColor(color)) merged[role] = color;
  }
  return merged as unknown as ThemeColors;
}
