/*
 * Keeps the user's catalog and palette as JSON text under one setting each, with a shared helper
 * for reading and another for writing.
 */
import { isRecord, parseJson } from "../../base/values";
import { CUSTOM_LANGUAGE_KEY, CUSTOM_THEME_KEY, getSetting, saveSettings } from "../settings-store";

/** The user's own translation catalog; null when none is stored. */
export function getCustomLanguage(): Record<string, unknown> | null {
  return readObject(CUSTOM_LANGUAGE_KEY);
}

export function setCustomLanguage(catalog: unknown): void {
  saveSettings("customlanguage", [[CUSTOM_LANGUAGE_KEY, toObjectText(catalog)]]);
}

/** The user's own palette; null when none is stored. */
export function getCustomTheme(): Record<string, unknown> | null {
  return readObject(CUSTOM_THEME_KEY);
}

export function setCustomTheme(palette: unknown): void {
  saveSettings("customtheme", [[CUSTOM_THEME_KEY, toObjectText(palette)]]);
}

/**
 * Broken JSON, a bare number or an array counts as nothing stored, so callers get an object or
 * null.
 */
function readObject(key: string): Record<string, unknown> | null {
  const parsed = parseJson(getSetting(key));
  return isRecord(parsed) ? parsed : null;
}

/**
 * Empty text stands for none, so passing null removes what was stored.
 */
function toObjectText(value: unknown): string {
  return typeof value === "object" && value !== null ? JSON.stringify(value) : "";
}
