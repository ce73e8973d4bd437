/*
 * Turns the till's settings into the JSON of a QR code and such JSON back into settings. On the
 * way out, the chosen groups select stored settings, blank ones are dropped and a marker is put in
 * front. On the way in, the marker decides how the record is read: as settings by their keys, or
 * else as the credentials of a bucket. Whether the values are right isn't judged here, only their
 * form.
 */
import { isRecord, type JsonRecord, parseJson, trimmedText } from "../../base/values";
import { isBlank } from "../../storage/settings/values";
import { getSetting, S3_BACKUP_KEYS, SYNC_KEYS } from "../../storage/settings-store";
import { SETTINGS_QR_KEYS, settingsKeysForGroups } from "./qr-groups";

export const SETTINGS_QR_MARKER = "orvanesettings";
export const SETTINGS_QR_VERSION = 1;

/** Settings key to text. */
export type TransferredSettings = Record<string, string>;

export type SettingsQrError = "empty" | "invalidJson" | "invalidPayload" | "notSettingsQr" | "noSettings";
export type SettingsQrResult<Content> =
  ({ ok: true; keys: string[] } & Content) | { ok: false; error: SettingsQrError };

export interface GroupChoice {
  /** Left out: all. */
  groups?: readonly unknown[] | null;
}

/** What is blank has no place in a code that is short of room. */
export function buildSettingsQrPayload({ groups }: GroupChoice = {}): Record<string, string | number> {
  const chosen = settingsKeysForGroups(groups);
  // Filtering the full key list, not the choice, keeps the order the same however the groups were
  // given.
  const settings = SETTINGS_QR_KEYS.filter((key) => chosen.has(key))
    .map((key) => [key, compact(key, getSetting(key))] as const)
    .filter(([, value]) => !isBlank(value));
  return { [SETTINGS_QR_MARKER]: SETTINGS_QR_VERSION, ...Object.fromEntries(settings) };
}

export function encodeSettingsQrString(choice?: GroupChoice): string {
  return JSON.stringify(buildSettingsQrPayload(choice));
}

function compact(key: string, value: string): string {
  if (key !== SYNC_KEYS.cert) return value;
  const text = value.trim();
  // In JSON each line break takes two characters, so Windows breaks and empty lines are cut:
  // "a\r\n\r\nb" becomes "a\nb". Single breaks stay, as they separate the lines of the
  // certificate. A certificate without that header is only trimmed.
  return text.includes("BEGIN CERTIFICATE") ? text.replaceAll("\r\n", "\n").replace(/\n+/g, "\n") : text;
}

/** Takes the text of a code or file, or what was read from it already. Never fails. */
export function parseSettingsQrPayload(input: unknown): SettingsQrResult<{ settings: TransferredSettings }> {
  // Undefined here means that the input isn't text and is taken as already parsed.
  const text = typeof input === "string" ? input.trim() : undefined;
  if (text === "") return { ok: false, error: "empty" };
  const payload = text === undefined ? input : parseJson(text);
  if (payload === undefined) return { ok: false, error: "invalidJson" };
  if (!isRecord(payload)) return { ok: false, error: "invalidPayload" };
  const marker = payload[SETTINGS_QR_MARKER];
  // A bare `true` is accepted like version 1. A marker of 2 isn't, so that record is tried as
  // bucket credentials and normally ends as "notSettingsQr".
  const isMarked = marker === SETTINGS_QR_VERSION || marker === true;
  const settings = isMarked ? readSettings(payload) : readS3Credentials(payload);
  if (!settings) return { ok: false, error: "notSettingsQr" };
  const keys = Object.keys(settings);
  // A marked record without a single known key gets this far, since `readSettings` answers an
  // empty object and never null.
  return keys.length > 0 ? { ok: true, settings, keys } : { ok: false, error: "noSettings" };
}

function readSettings(payload: JsonRecord): TransferredSettings {
  const known = Object.entries(payload).filter(
    ([key, value]) => SETTINGS_QR_KEYS.includes(key) && value !== null && typeof value !== "object",
  );
  // Settings are stored as text, so a port given as the number 465 becomes "465". Null, lists and
  // objects were dropped above, as they have no useful text form.
  return Object.fromEntries(known.map(([key, value]) => [key, String(value)]));
}

/** The form in which the administration of a bucket hands out its keys. */
function readS3Credentials(payload: JsonRecord): TransferredSettings | null {
  const settings = {
    [S3_BACKUP_KEYS.bucket]: trimmedText(payload.bucket),
    [S3_BACKUP_KEYS.region]: trimmedText(payload.region),
    [S3_BACKUP_KEYS.accessKey]: trimmedText(payload.accessKeyId),
    [S3_BACKUP_KEYS.secretKey]: trimmedText(payload.secretAccessKey),
  };
  const hasKey = settings[S3_BACKUP_KEYS.accessKey] || settings[S3_BACKUP_KEYS.secretKey];
  // One of the two keys is enough beside the bucket; without a bucket the record isn't recognized.
  if (!settings[S3_BACKUP_KEYS.bucket] || !hasKey) return null;
  // A missing region is left out instead of passed on as "", which would overwrite the stored one.
  return Object.fromEntries(Object.entries(settings).filter(([, value]) => value !== ""));
}

export function filterSettingsByGroups(
  settings: TransferredSettings,
  groups?: readonly unknown[] | null,
): TransferredSettings {
  // Without groups, all transferable keys are let through, but unknown keys are still dropped.
  const chosen = settingsKeysForGroups(groups);
  return Object.fromEntries(Object.entries(settings).filter(([key]) => chosen.has(key)));
}
