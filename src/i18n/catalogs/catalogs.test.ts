/*
 * Holds the German and the English catalog against each other, so a key, its position or a
 * placeholder changed in one of them has to be changed in the other.
 */
import { describe, expect, it } from "vitest";
import { englishCatalog, germanCatalog, type TranslationCatalog } from "./index";

function collectTexts(group: TranslationCatalog, prefix = ""): [key: string, text: string][] {
  return Object.entries(group).flatMap(([name, value]): [string, string][] =>
    typeof value === "string" ? [[prefix + name, value]] : collectTexts(value, `${prefix}${name}.`),
  );
}

/**
 * A text "No. {{id}}" under a.b becomes "a.b {{id}}". Sorting allows each language its own word
 * order, and the set ignores repeats.
 */
function placeholdersByKey(catalog: TranslationCatalog): string[] {
  return collectTexts(catalog).map(([key, text]) => {
    const names = new Set(text.match(/\{\{\w+\}\}/g));
    return [key, ...[...names].sort()].join(" ");
  });
}

describe("built-in catalogs", () => {
  it("hold the same keys in the same order with the same placeholders", () => {
    expect(placeholdersByKey(germanCatalog)).toEqual(placeholdersByKey(englishCatalog));
  });

  it("have no empty text", () => {
    const texts = [englishCatalog, germanCatalog].flatMap((catalog) => collectTexts(catalog));
    expect(texts.filter(([, text]) => text.trim() === "")).toEqual([]);
  });
});
