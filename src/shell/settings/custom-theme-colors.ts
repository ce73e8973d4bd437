import { isRecord } from "../../base/values";
import { deleteByPath, getByPath, setByPath } from "../../i18n/custom-files";
import { BUILT_IN_THEME_PALETTES } from "../../theme/themes";

/** Any subset of the colour roles, and roles that no built-in palette has. */
export type CustomPalette = Record<string, unknown>;

/** The custom theme lies over the light one. */
const BUILT_IN_COLORS: CustomPalette = BUILT_IN_THEME_PALETTES.light;

const listRoles = (palette: CustomPalette): string[] =>
  Object.keys(palette).filter((key) => key !== "elevation" && typeof palette[key] === "string");

/** What the editor starts from: a palette without any colour gives the built-in ones. */
export function getEditablePalette(palette: CustomPalette): CustomPalette {
  return listRoles(palette).length > 0 ? palette : BUILT_IN_COLORS;
}

export function listPaletteKeys(palette: CustomPalette): string[] {
  const levels = isRecord(palette.elevation) ? Object.keys(palette.elevation) : [];
  return [...listRoles(palette), ...levels.map((level) => `elevation.${level}`)];
}

/** A role that no built-in palette has leaves the custom one, and the theme's own colour shows again. */
export function resetPaletteColor(palette: CustomPalette, key: string): CustomPalette {
  const builtIn = getByPath(BUILT_IN_COLORS, key);
  return builtIn === undefined ? deleteByPath(palette, key) : setByPath(palette, key, builtIn);
}

export const resetPalette = (): CustomPalette => BUILT_IN_COLORS;

/** Every colour of the built-in palettes once. */
export const BUILT_IN_SWATCHES: readonly string[] = [
  ...new Set(
    Object.values(BUILT_IN_THEME_PALETTES).flatMap(({ elevation: _levels, ...roles }) =>
      Object.values(roles).map((color) => color.toUpperCase()),
    ),
  ),
];
