/*
 * Feeds typed keys and pasted texts to the amount functions and checks the shown text, in the
 * first table also the number read back from it. That table sets the language, starts from a value
 * and passes the keys one by one; the second hands a whole string over in a single call.
 */
import { afterEach, expect, test } from "vitest";
import { setLocale } from "../i18n";
import { EMPTY_ENTRY, enterCharacters, getEntryValue, removeLastCharacter, startPriceEntry } from "./price-entry";

// The language outlives a test. The pasted amounts set none themselves and expect a comma, so it
// has to be German again by then.
afterEach(() => setLocale("de"));

/** "<" is the backspace key, "C" the clear key. */
function type(value: number, keys: string) {
  // From 12.5, "<7" runs "12,50", "12,5", "12,57": deleting ends the fresh state, so the 7 is
  // appended instead of starting anew.
  return [...keys].reduce((entry, key) => {
    if (key === "<") return removeLastCharacter(entry);
    return key === "C" ? EMPTY_ENTRY : enterCharacters(entry, key);
  }, startPriceEntry(value));
}

test.each([
  ["de", 12.5, "", "12,50", 12.5],
  ["de", 12.5, "7", "7", 7],
  ["de", 12.5, "7,259", "7,25", 7.25],
  ["de", 12.5, "7.2,5", "7,25", 7.25],
  ["de", 12.5, "<7", "12,57", 12.57],
  ["de", 1234.5, "<", "1234,5", 1234.5],
  ["de", 1_234_567.89, "", "1234567,89", 1_234_567.89],
  ["de", 0, "05", "5", 5],
  ["de", 0, "00", "0", 0],
  ["de", 0, "500", "500", 500],
  ["de", 0, "5<3", "3", 3],
  ["de", 0, "4006381333931", "4006381", 4_006_381],
  ["de", 0, "12345678,90", "1234567,90", 1_234_567.9],
  ["de", 0, ",<7", "7", 7],
  ["de", 9, "x- ", "9,00", 9],
  ["de", 9, "Cx", "0", 0],
  ["de", -4, "", "0,00", 0],
  ["de", Number.NaN, "", "0,00", 0],
  ["en", 1234.5, "", "1234.50", 1234.5],
  ["en", 3, ",5", "0.5", 0.5],
])("%s, %d, then the keys %j: %s", (locale, value, keys, text, reported) => {
  setLocale(locale);
  const entry = type(value, keys);
  expect(entry.text).toBe(text);
  expect(getEntryValue(entry)).toBe(reported);
});

test.each([
  ["1.000,50", "1000,50"],
  ["1,000.50 €", "1000,50"],
  ["1.234.567", "1234567"],
  ["12,34", "12,34"],
  ["0,125", "0,12"],
])("an amount pasted as %j: %s", (pasted, text) => {
  expect(enterCharacters(EMPTY_ENTRY, pasted).text).toBe(text);
});
