/*
 * Pins down which language and theme files are accepted, how single texts are changed by path, and
 * how the colour editor reads its input. The parser tests run tables of input and outcome, where
 * the outcome is "ok" or the error code. The file bridge is tested only for the case that no
 * native module is there.
 */
import { expect, test } from "vitest";
import {
  buildLanguageExport,
  deleteByPath,
  getByPath,
  isHexColor,
  parseLanguageExport,
  parseThemeExport,
  pickTextFile,
  prettifyPaletteKey,
  setByPath,
} from "./custom-files";

/**
 * The four roles a palette can't do without. The value "foo" shows that a role has to be text with
 * something in it, not a real colour.
 */
const required = { primary: "foo", background: "#fff", surface: "#fff", onSurface: "#000" };

// A number as version other than 1 leaves the whole object to be read as a bare catalog, where the
// number 2 is no text, hence "invalid". The version "1" in quotes is a text, so that object passes
// as a bare catalog with the keys orvaneLanguage and catalog.a.
test.each([
  ["", "invalidJson"],
  ["null", "invalid"],
  ["[]", "invalid"],
  ["{}", "invalid"],
  ['{"orvaneLanguage":2,"catalog":{"a":"b"}}', "invalid"],
  ['{"a":{"b":1}}', "invalid"],
  ['{"a":{}}', "invalid"],
  ['{"a":{},"b":"text"}', "ok"],
  ['{"orvaneLanguage":"1","catalog":{"a":"b"}}', "ok"],
  [JSON.stringify(buildLanguageExport({ common: { save: "Merken" } })), "ok"],
])("language file %s: %s", (text, outcome) => {
  const result = parseLanguageExport(text);
  // Folds both shapes of the result into one word to compare with the table.
  expect(result.ok ? "ok" : result.error).toBe(outcome);
});

// An empty elevation level passes while a blank role does not, and elevation itself must be a
// group.
test.each([
  [required, "ok"],
  [{ ...required, elevation: { level1: "" }, error: "red" }, "ok"],
  [{ ...required, elevation: "#fff" }, "invalid"],
  [{ ...required, primary: " " }, "invalid"],
  [{ ...required, onSurface: undefined }, "invalid"],
])("theme file %o: %s", (palette, outcome) => {
  // JSON.stringify leaves out members that are undefined, so the last row tests a file without
  // onSurface.
  const result = parseThemeExport(JSON.stringify({ orvaneTheme: 1, palette }));
  expect(result.ok ? "ok" : result.error).toBe(outcome);
});

test("single texts are set and removed by path without touching the given catalog", () => {
  // Nested two deep, with a text beside the inner group, so that a removal can show which groups
  // go and which stay.
  const catalog = { a: { x: "1", deep: { y: "2" } }, b: "3" };
  const before = structuredClone(catalog);
  // Going below an existing text replaces it with a group, and the number 5 is stored as the text
  // "5".
  expect(setByPath(catalog, "b.c", 5)).toEqual({ ...before, b: { c: "5" } });
  expect(deleteByPath(catalog, "a.deep.y")).toEqual({ a: { x: "1" }, b: "3" });
  // Groups left empty disappear all the way up: without y, deep is empty, and then so is a.
  expect(deleteByPath({ a: { deep: { y: "2" } }, b: "3" }, "a.deep.y")).toEqual({ b: "3" });
  // Removing a path that doesn't exist changes nothing.
  expect(deleteByPath(catalog, "a.none.y")).toEqual(before);
  expect(catalog).toEqual(before);
  // Only a path that ends at a text yields a value; a group and the empty path yield undefined.
  expect([getByPath(catalog, "a.deep.y"), getByPath(catalog, "a.deep"), getByPath(catalog, "")]).toEqual([
    "2",
    undefined,
    undefined,
  ]);
});

test("a __proto__ member of a file reaches no other object", () => {
  // JSON parsing creates __proto__ as an ordinary own member, which a literal in code would not
  // do, so the input has to come as text.
  const result = parseLanguageExport('{"__proto__":{"polluted":"yes"},"a":"b"}');
  const changed = setByPath(result.ok && result.catalog, "__proto__.polluted", "no");
  // A fresh object would show the member here if it had landed on the shared Object.prototype.
  expect(({} as Record<string, unknown>).polluted).toBeUndefined();
  expect((changed as Record<string, unknown>).polluted).toBeUndefined();
});

test("colours and labels of the colour editor", () => {
  // Covers trimming, upper case, a colour name, wrong lengths, a digit out of range and a value
  // that isn't text.
  const texts = ["#abc", " #A1B2C3 ", "transparent", "#abcd", "#12345g", "#11223344", 5];
  expect(texts.map(isHexColor)).toEqual([true, true, true, false, false, false, false]);
  expect([prettifyPaletteKey("surfaceContainerLowest"), prettifyPaletteKey("elevation.level2")]).toEqual([
    "surface Container Lowest",
    "elevation.level2",
  ]);
});

test("without a file module the file bridge says so", async () => {
  // The code is compared along with the message, since callers can tell failures apart by it.
  await expect(pickTextFile()).rejects.toMatchObject({
    message: "Settings file picker unavailable",
    code: "SETTINGS_FILE_PICK_UNAVAILABLE",
  });
});
