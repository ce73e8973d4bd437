import { EMAIL_KEYS, getSetting, saveSettings } from "../settings-store";
import type { Given } from "./values";

export type EmailSettings = Record<keyof typeof EMAIL_KEYS, string>;

const FIELDS = Object.keys(EMAIL_KEYS) as (keyof EmailSettings)[];

export function getEmailSettings(): EmailSettings {
  return Object.fromEntries(FIELDS.map((field) => [field, getSetting(EMAIL_KEYS[field])])) as EmailSettings;
}

/** Writes all seven values every time: one that is left out is emptied. */
export function saveEmailSettings(settings: Given<EmailSettings>): void {
  saveSettings(
    "email",
    FIELDS.map((field) => [EMAIL_KEYS[field], settings[field] ?? ""]),
  );
}
