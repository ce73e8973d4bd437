/*
 * Keeps the current locale and finds the text for a dotted key in it. Selecting a locale
 * normalizes the code, loads the stored catalog if it is the custom one, and tells the listeners
 * when the locale really changed. Lookups read only what is in memory, so a custom catalog that
 * was stored later shows up after the next selection or refresh.
 */
import {
  CUSTOM_LANGUAGE,
  DEFAULT_LANGUAGE,
  type Language,
  LOCALES,
  normalizeLanguage,
} from "../storage/settings/base-info";
import { getCustomLanguage } from "../storage/settings/custom";
import { getByPath } from "./catalog-path";
import { englishCatalog, germanCatalog, type TranslationCatalog } from "./catalogs";

export { CUSTOM_LANGUAGE as CUSTOM_LOCALE, DEFAULT_LANGUAGE as DEFAULT_LOCALE, LOCALES };
export type Locale = Language;
export type TranslationParams = Readonly<Record<string, unknown>>;

export const BUILT_IN_LANGUAGE_CATALOGS = { en: englishCatalog, de: germanCatalog } satisfies Record<
  (typeof LOCALES)[number],
  TranslationCatalog
>;

let currentLocale: Locale = DEFAULT_LANGUAGE;
/**
 * Filled by setLocale and refreshCustomLocale alone; tFor does not load it and works with what was
 * loaded last.
 */
let customCatalog: TranslationCatalog | undefined;
const listeners = new Set<(locale: Locale) => void>();

export const normalizeLocale = (code: unknown): Locale => normalizeLanguage(String(code ?? ""));

export const getLocale = (): Locale => currentLocale;
export const isCustomLocaleActive = (): boolean => currentLocale === CUSTOM_LANGUAGE;

export function setLocale(code: unknown): Locale {
  const locale = normalizeLocale(code);
  // Loaded before the comparison: selecting "custom" again takes in new texts, and listeners that
  // hear of a change already find them.
  if (locale === CUSTOM_LANGUAGE) loadCustomCatalog();
  if (locale !== currentLocale) {
    currentLocale = locale;
    notifyListeners();
  }
  return locale;
}

/** To be called by whoever stores a new custom catalog: selecting "custom" again tells no listener. */
export function refreshCustomLocale(): void {
  loadCustomCatalog();
  if (isCustomLocaleActive()) notifyListeners();
}

export function subscribeLocale(listener: (locale: Locale) => void): () => void {
  // A set holds the same function once, so subscribing it twice still means one call and one
  // removal.
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** The text of a dotted key in the current locale. Without one: English, then the given fallback, then the key. */
export function t(key: string, english: string, params?: TranslationParams): string;
export function t(key: string, params?: TranslationParams): string;
export function t(key: string, second?: string | TranslationParams, third?: TranslationParams): string {
  return translate(currentLocale, key, second, third);
}

export function tFor(locale: unknown, key: string, english: string, params?: TranslationParams): string;
export function tFor(locale: unknown, key: string, params?: TranslationParams): string;
export function tFor(
  locale: unknown,
  key: string,
  second?: string | TranslationParams,
  third?: TranslationParams,
): string {
  return translate(normalizeLocale(locale), key, second, third);
}

function loadCustomCatalog(): void {
  customCatalog = (getCustomLanguage() as TranslationCatalog | null | undefined) ?? undefined;
}

function notifyListeners(): void {
  // Runs over a copy, so listeners may subscribe or unsubscribe during the round without altering
  // it.
  for (const listener of [...listeners]) listener(currentLocale);
}

function translate(
  locale: Locale,
  key: string,
  second: string | TranslationParams | undefined,
  third: TranslationParams | undefined,
): string {
  // A string in second place is the fallback and the parameters follow it; otherwise second place
  // holds the parameters.
  const [fallback, params] = typeof second === "string" ? [second, third] : [undefined, second];
  const primary = locale === CUSTOM_LANGUAGE ? customCatalog : BUILT_IN_LANGUAGE_CATALOGS[locale];
  // Only a missing text moves on to the next source: an empty one is kept. For "en" the English
  // lookup is skipped, as it would repeat the first.
  const text =
    getByPath(primary, key) ?? (locale === "en" ? undefined : getByPath(englishCatalog, key)) ?? fallback ?? key;
  return params ? fillPlaceholders(text, params) : text;
}

function fillPlaceholders(text: string, params: TranslationParams): string {
  // Names that were not passed keep their placeholder, while null and undefined become empty. The
  // replacement is a function, so "$&" in a value stays literal, and inserted values are not
  // searched again.
  return text.replace(/\{\{([A-Za-z0-9_]+)\}\}/g, (placeholder, name: string) =>
    Object.hasOwn(params, name) ? String(params[name] ?? "") : placeholder,
  );
}
