/*
 * Reads and saves the company data, language and receipt numbering format. Reading fills in
 * defaults for empty values, so callers get a usable prefix, length and language from a new till
 * as well. Saving goes over the key map instead of the given object, and fields that are left out
 * stay as stored.
 */
import { BASE_INFO_KEYS, getSetting, type SettingEntry, saveSettings } from "../settings-store";
import type { Given } from "./values";

export const LOCALES = ["en", "de"] as const;
export const DEFAULT_LANGUAGE = "de";
/** The catalog that the user has loaded from a file. */
export const CUSTOM_LANGUAGE = "custom";
export type Language = (typeof LOCALES)[number] | typeof CUSTOM_LANGUAGE;

export const DEFAULT_RECEIPT_PREFIX = "R-";
export const DEFAULT_RECEIPT_NUMBER_LENGTH = 5;

export interface BaseInfoSettings {
  company: string;
  locationName: string;
  address: string;
  zip: string;
  city: string;
  currency: string;
  revenueTaxId: string;
  language: Language;
  receiptPrefix: string;
  receiptNumberLength: string;
  /** Number of the last receipt id handed out. */
  receiptNextNumber: string;
}

/**
 * Checks the form alone: "EUR" passes, "eur" and " EUR" do not, and "XXZ" passes whether or not
 * such a currency exists.
 */
export const isCurrencyCode = (text: string): boolean => /^[A-Z]{3}$/.test(text);

/**
 * " EN " gives "en"; "fr", empty text and null all end at "de".
 */
export function normalizeLanguage(code: string | null | undefined): Language {
  const wanted = (code ?? "").trim().toLowerCase();
  return ([...LOCALES, CUSTOM_LANGUAGE].find((known) => known === wanted) as Language | undefined) ?? DEFAULT_LANGUAGE;
}

export function getLanguage(): Language {
  return normalizeLanguage(getSetting(BASE_INFO_KEYS.language));
}

export function getBaseInfoSettings(): BaseInfoSettings {
  return {
    company: getSetting(BASE_INFO_KEYS.company),
    locationName: getSetting(BASE_INFO_KEYS.locationName),
    address: getSetting(BASE_INFO_KEYS.address),
    zip: getSetting(BASE_INFO_KEYS.zip),
    city: getSetting(BASE_INFO_KEYS.city),
    currency: getSetting(BASE_INFO_KEYS.currency),
    revenueTaxId: getSetting(BASE_INFO_KEYS.revenueTaxId),
    language: getLanguage(),
    receiptPrefix: getSetting(BASE_INFO_KEYS.receiptPrefix) || DEFAULT_RECEIPT_PREFIX,
    receiptNumberLength: getSetting(BASE_INFO_KEYS.receiptNumberLength) || String(DEFAULT_RECEIPT_NUMBER_LENGTH),
    receiptNextNumber: getSetting(BASE_INFO_KEYS.receiptNextNumber) || "0",
  };
}

/** The receipt counter is not among the fields: only opening a receipt moves it. */
export function saveBaseInfoSettings(
  fields: Given<Omit<BaseInfoSettings, "receiptNextNumber" | "language"> & { language: string }>,
): void {
  // Taking the counter out of the key map keeps it unwritten even when a caller passes an object
  // that carries one.
  const { receiptNextNumber: _counter, ...keys } = BASE_INFO_KEYS;
  saveSettings(
    "baseinfo",
    (Object.keys(keys) as (keyof typeof keys)[]).map((field): SettingEntry => {
      const value = fields[field];
      // Undefined must stay undefined, or leaving out the language would reset it to "de". A null
      // language does become "de", while null in another field is stored as empty text.
      return [keys[field], field === "language" && value !== undefined ? normalizeLanguage(value) : value];
    }),
  );
}
