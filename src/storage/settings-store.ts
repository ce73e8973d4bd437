import { createListenerSet } from "../base/listeners";
import type { SqlCommand } from "../platform/sqlite";
import { initDatabase } from "./database";
import { CURRENT_DB_VERSION } from "./schema-upgrades";
import { getSettingsCacheSnapshot, invalidateSettingsCache, setSettingsCacheSnapshot } from "./settings-cache";
import { DB_VERSION_SETTING_KEY } from "./settings-keys";

export { invalidateSettingsCache } from "./settings-cache";
export * from "./settings-keys";

/** Names the group that a save belongs to. */
export type SettingsSavedTag =
  | "baseinfo"
  | "admin"
  | "ui"
  | "customlanguage"
  | "customtheme"
  | "customerdisplay"
  | "email"
  | "s3backup"
  | "tse"
  | "printer"
  | "zplprinters"
  | "sumup"
  | "sync"
  | "qrImport"
  | "settings";

/** Key and value; a value of null is stored as the empty text, one of undefined was not given and is not written. */
export type SettingEntry = readonly [key: string, value: string | null | undefined];

const UPSERT_SQL =
  "INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value";

const savedListeners = createListenerSet<SettingsSavedTag>();

/** A failed load leaves no cache behind: an empty one would pass for a till without PIN, TSE and receipt numbers. */
function loadedSettings(): Map<string, string> {
  const present = getSettingsCacheSnapshot();
  if (present) return present;
  const { rows } = initDatabase().execute("SELECT key, value FROM settings");
  const loaded = new Map(rows._array.map(({ key, value }) => [String(key), String(value ?? "")]));
  setSettingsCacheSnapshot(loaded);
  return loaded;
}

export function getSetting(key: string): string {
  return loadedSettings().get(key) ?? "";
}

/** Writes one raw value and announces nothing. */
export function setSetting(key: string, value?: string | null): void {
  writeSettings([[key, value ?? ""]]);
}

function listGiven(entries: readonly SettingEntry[]) {
  return entries.flatMap(([key, value]) => (value === undefined ? [] : [[key, value ?? ""] as const]));
}

function takeIntoCache(given: ReturnType<typeof listGiven>): void {
  const cache = getSettingsCacheSnapshot();
  for (const [key, value] of given) cache?.set(key, value);
}

/** Writes all values or none and announces nothing. */
export function writeSettings(entries: readonly SettingEntry[]): void {
  const given = listGiven(entries);
  if (given.length === 0) return;
  const database = initDatabase();
  if (given.length === 1) database.execute(UPSERT_SQL, given[0]);
  else database.executeBatch(given.map((params) => ({ sql: UPSERT_SQL, params })));
  takeIntoCache(given);
}

/** All commands together with the settings that tell of them, or nothing; the page goes on meanwhile. */
export async function writeWithSettings(
  commands: readonly SqlCommand[],
  entries: readonly SettingEntry[],
): Promise<void> {
  const given = listGiven(entries);
  const writing = initDatabase().executeBatchAsync([
    ...commands,
    ...given.map((params) => ({ sql: UPSERT_SQL, params })),
  ]);
  // At once: a setting written while this is under way is the later one, in the database as well.
  takeIntoCache(given);
  try {
    await writing;
  } catch (error) {
    invalidateSettingsCache();
    throw error;
  }
}

/** The save of a settings group: all its values or none, then one announcement. */
export function saveSettings(tag: SettingsSavedTag, entries: readonly SettingEntry[]): void {
  writeSettings(entries);
  notifySettingsSaved(tag);
}

/** Every stored setting in ascending key order, credentials included. */
export function getAllSettingsSnapshot(): Record<string, string> {
  return Object.fromEntries([...loadedSettings()].sort(([a], [b]) => (a < b ? -1 : 1)));
}

export function onSettingsSaved(listener: (tag: SettingsSavedTag) => void): () => void {
  return savedListeners.add(listener);
}

export function notifySettingsSaved(tag: SettingsSavedTag = "settings"): void {
  savedListeners.notify(tag);
}

export function getDbVersion(): string {
  return getSetting(DB_VERSION_SETTING_KEY).trim() || String(CURRENT_DB_VERSION);
}
