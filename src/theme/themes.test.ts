/*
 * Checks how getAppTheme picks a theme by mode and how a stored custom palette is merged over the
 * light one.
 */
import { expect, test } from "vitest";
import { setCustomTheme } from "../storage/settings/custom";
import { BUILT_IN_THEME_PALETTES, getAppTheme } from "./themes";

test("a custom palette lies on the light theme, and a colour that can't be drawn gives way to the one below", () => {
  // Has to run before setCustomTheme: with no palette stored, nothing covers the light theme.
  expect(getAppTheme("custom")).toEqual(getAppTheme("light"));
  setCustomTheme({
    primary: "#123456",
    surface: "RED",
    outline: "foo",
    error: "#ABCDEF",
    elevation: { level1: "#111111", level2: "" },
  });
  const { colors, dark } = getAppTheme("custom");
  const light = BUILT_IN_THEME_PALETTES.light;
  expect(dark).toBe(false);
  expect(colors).toMatchObject({
    primary: "#123456",
    surface: light.surface,
    outline: light.outline,
    error: "#ABCDEF",
  });
  // Compares the whole group: a partial elevation keeps the other levels, and the empty level2
  // falls back to the light one.
  expect(colors.elevation).toEqual({ ...light.elevation, level1: "#111111" });
});

test("a mode that is no known one, in its exact spelling, is light", () => {
  expect([
    getAppTheme("Dark").dark,
    getAppTheme(" dark").dark,
    getAppTheme().dark,
    getAppTheme("gruvbox").dark,
  ]).toEqual([false, false, false, true]);
});
