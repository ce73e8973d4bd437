/*
 * Carries a database file from the layout version stored in table `settings` to the one this app
 * knows. `createSchema` calls `refuseNewerDatabase` before its first write and
 * `runDatabaseUpgrades` once the tables exist, since the version is read from one of them. The
 * stored version decides which steps run, and it moves on in the same transaction as the step it
 * stands for.
 */
import type { DatabaseConnection } from "../platform/sqlite";
import { invalidateSettingsCache } from "./settings-cache";
import { DB_VERSION_SETTING_KEY } from "./settings-keys";
import { runTransactionOn } from "./transaction";

/**
 * Raise it together with a step in `DB_MIGRATIONS`: without one, files of the previous version
 * stop at "Missing database upgrade step".
 */
export const CURRENT_DB_VERSION = 2;

export interface DatabaseUpgradeStep {
  from: number;
  to: number;
  name: string;
  description: string;
  sql: readonly string[];
  /**
   * Runs after `sql`, inside the step's transaction, and has to finish synchronously: nothing
   * waits for a promise.
   */
  up?: (connection: DatabaseConnection) => void;
}

export const DB_MIGRATIONS: readonly DatabaseUpgradeStep[] = [
  {
    from: 1,
    to: 2,
    name: "sql_up_1_to_2",
    description: "Add optionslist and articlelist columns to products table",
    sql: [
      "ALTER TABLE products ADD COLUMN optionslist_id TEXT",
      "ALTER TABLE products ADD COLUMN options_count INTEGER DEFAULT 0",
      "ALTER TABLE products ADD COLUMN optionslist TEXT DEFAULT '[]'",
      "ALTER TABLE products ADD COLUMN articlelist_id TEXT",
      "ALTER TABLE products ADD COLUMN articlelist_count INTEGER DEFAULT 0",
      "ALTER TABLE products ADD COLUMN articlelist TEXT DEFAULT '[]'",
    ],
  },
];

export interface DatabaseUpgradeResult {
  fromVersion: number | null;
  toVersion: number;
  applied: string[];
  initialized: boolean;
}

export function readDbVersion(connection: DatabaseConnection): number | null {
  const { rows } = connection.execute("SELECT value FROM settings WHERE key = ?", [DB_VERSION_SETTING_KEY]);
  const stored = String(rows.item(0)?.value ?? "").trim();
  if (stored === "") return null;
  // " 2 " is read as 2 and a blank value as no version, but "2a" throws instead of passing for a
  // new file.
  if (!/^\d+$/.test(stored)) throw new Error(`Invalid database version in settings.dbversion: "${stored}"`);
  return Number(stored);
}

export function writeDbVersion(connection: DatabaseConnection, version: number): void {
  connection.execute(
    "INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value",
    [DB_VERSION_SETTING_KEY, String(version)],
  );
  // The row was written past the settings store, whose copy would still hold the old version.
  invalidateSettingsCache();
}

/** A newer app may have changed what this one would write wrongly, so such a file is refused before any write. */
export function refuseNewerDatabase(connection: DatabaseConnection): void {
  // In a file without `settings`, `readDbVersion` would fail on the missing table.
  const hasSettings = connection.execute("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'settings'");
  if (hasSettings.rows.length === 0) return;
  const version = readDbVersion(connection);
  if (version !== null && version > CURRENT_DB_VERSION) {
    const message =
      `the database has layout version ${version}, this app knows versions up to ${CURRENT_DB_VERSION}. ` +
      "Please update the app; the data was not changed";
    throw Object.assign(new Error(message), { code: "DATABASE_NEWER" });
  }
}

export function runDatabaseUpgrades(
  connection: DatabaseConnection,
  { targetVersion = CURRENT_DB_VERSION, migrations = DB_MIGRATIONS } = {},
): DatabaseUpgradeResult {
  const fromVersion = readDbVersion(connection) ?? (isFromBeforeVersions(connection) ? 1 : null);
  // Neither a version nor an old `products` table: `createSchema` has just made the tables in the
  // current layout, so the steps' ALTER statements would fail on columns that exist.
  if (fromVersion === null) {
    writeDbVersion(connection, targetVersion);
    return { fromVersion, toVersion: targetVersion, applied: [], initialized: true };
  }

  const applied: string[] = [];
  let version = fromVersion;
  for (; version < targetVersion; version++) {
    const next = version + 1;
    const name = `sql_up_${version}_to_${next}`;
    const step = migrations.find(({ from, to }) => from === version && to === next);
    if (!step) throw new Error(`Missing database upgrade step: ${name}`);
    // One transaction for each step: if a later one fails, the file keeps the version reached, and
    // the next start goes on from there.
    runTransactionOn(connection, () => {
      for (const sql of step.sql) connection.execute(sql);
      step.up?.(connection);
      writeDbVersion(connection, next);
    });
    applied.push(step.name);
  }
  return { fromVersion, toVersion: version, applied, initialized: false };
}

/**
 * Relies on `optionslist` staying out of `ADDED_COLUMNS`. Those columns are added before the
 * upgrades, and an old file would then look like a new one.
 */
function isFromBeforeVersions(connection: DatabaseConnection): boolean {
  const columns = connection.execute("PRAGMA table_info(products)").rows._array;
  return columns.length > 0 && !columns.some(({ name }) => name === "optionslist");
}
