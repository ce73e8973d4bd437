/*
 * Checks text lookup, locale changes and number formats through the folder's index, against the
 * real German and English catalogs. The current locale is shared by all tests here, so German is
 * set again after each of them.
 */
import { afterEach, expect, test, vi } from "vitest";
import { setCustomLanguage } from "../storage/settings/custom";
import {
  currencySymbol,
  decimalSeparator,
  formatMoney,
  formatNumber,
  refreshCustomLocale,
  setLocale,
  subscribeLocale,
  t,
  tFor,
} from ".";

/**
 * The catalog is stored first, because selecting "custom" is what loads it.
 */
function useCustomCatalog(catalog: unknown): void {
  setCustomLanguage(catalog);
  setLocale("custom");
}

afterEach(() => {
  setLocale("de");
});

test("a text comes from the locale's catalog, then English, the fallback, the key", () => {
  expect(t("common.save")).toBe("Speichern");
  expect(tFor(" EN ", "common.save")).toBe("Save");
  // " EN " is trimmed and lowercased to a known code, while "en-US" is not one and ends up at
  // German.
  expect(tFor("en-US", "common.save")).toBe("Speichern");
  expect(t("common.noSuchText", "Load more")).toBe("Load more");
  // A group of texts, inherited properties and the length of a text are no texts, so the key
  // itself comes back.
  for (const key of ["common.noSuchText", "settings.sections", "constructor.name", "common.save.length", ""]) {
    expect(t(key), key).toBe(key);
  }
});

test("a custom catalog falls back to English, never to German, and may hold empty texts", () => {
  // A flat "common.save" is not found by its path, so English answers; the empty "close" counts as
  // a text.
  useCustomCatalog({ common: { close: "" }, "common.save": "flat" });
  expect([t("common.close"), t("common.save"), formatMoney(12.5)]).toEqual(["", "Save", "€12.50"]);
});

test("placeholders take the given values once and stay without them", () => {
  setLocale("en");
  expect(t("customSettings.downloaded", { name: "{{name}} 2.5" })).toBe("{{name}} 2.5 downloaded");
  expect(t("customSettings.downloaded", { other: 1 })).toBe("{{name}} downloaded");
  expect(t("customSettings.downloaded", { name: undefined })).toBe(" downloaded");
  expect(t("x.y", "{{ n }}{{n}}", { n: 2.5 })).toBe("{{ n }}2.5");
});

test("listeners hear of real changes and of a reloaded custom catalog", () => {
  const listener = vi.fn();
  const unsubscribe = subscribeLocale(listener);
  expect([setLocale(" EN "), setLocale("en"), setLocale("custom"), setLocale("custom")]).toEqual([
    "en",
    "en",
    "custom",
    "custom",
  ]);
  // Four calls, but only two changes: the repeated "en" and "custom" stay silent.
  expect(listener.mock.calls).toEqual([["en"], ["custom"]]);
  refreshCustomLocale();
  unsubscribe();
  setLocale("de");
  expect(listener.mock.calls).toEqual([["en"], ["custom"], ["custom"]]);
});

test("German and English amounts", () => {
  // "1,50" is no number and becomes 0. For -0.001 the sign is taken before rounding, so the minus
  // stays in front of 0,00.
  const amounts = [12.5, 1234.5, -3, -0.001, "1,50", "2.5", Number.NaN];
  expect(amounts.map((amount) => formatMoney(amount))).toEqual([
    "12,50 €",
    "1.234,50 €",
    "−3,00 €",
    "−0,00 €",
    "0,00 €",
    "2,50 €",
    "0,00 €",
  ]);
  expect([
    formatMoney(5, { currency: "USD" }),
    formatMoney(5, { currency: " EUR " }),
    currencySymbol({ currency: "CHF" }),
  ]).toEqual(["5,00 USD", "5,00 €", "CHF"]);
  expect([formatNumber(0.125), formatNumber(2.345, { minimumFractionDigits: 0, maximumFractionDigits: 4 })]).toEqual([
    "0,13",
    "2,345",
  ]);
  // A minimum above the maximum makes Intl throw, and toFixed(1) answers with a dot even in
  // German.
  expect(formatNumber(1234.5, { minimumFractionDigits: 3, maximumFractionDigits: 1 })).toBe("1234.5");
  setLocale("en");
  expect([formatMoney(-3), formatMoney(5, { currency: "USD" }), currencySymbol()]).toEqual(["−€3.00", "USD 5.00", "€"]);
});

test("unusable number texts of a custom catalog do no harm", () => {
  // The underscore makes the locale tag invalid, the blank separator falls back to a dot, and a
  // money text without the amount yields no symbol, so "€" is used.
  useCustomCatalog({ format: { numberLocale: "de_DE", decimal: " ", money: "gratis" } });
  expect([formatNumber(1234.5), decimalSeparator(), currencySymbol()]).toEqual(["1234.50", ".", "€"]);
});
