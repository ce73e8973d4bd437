import type { DatabaseConnection } from "../platform/sqlite";
import { getDatabase, getLostTables, initDatabase } from "./database";
import { TABLES, type TableName } from "./schema-layout";

export const REQUIRED_TABLES = Object.keys(TABLES) as TableName[];
/** Nothing writes them: rows there mean that something else has used the file. */
export const EMPTY_TABLES: readonly TableName[] = ["ledger"];

export interface DatabaseLayoutCheckResult {
  ok: boolean;
  /** In the order found; shown to people as they are. */
  errors: string[];
  /** The file can be read and is damaged: the user is to be offered a reset, which deletes all data. */
  reset: boolean;
  /** Nothing is missing that the screens read and write. Rows where none belong don't keep the shop from selling. */
  isUsable: boolean;
}

/** Creates or completes the schema, then compares the file with the layout that the app needs. */
export function verifyDatabaseOnStartup(): DatabaseLayoutCheckResult {
  try {
    initDatabase();
  } catch (error) {
    return {
      ok: false,
      errors: [`unable to initialize schema: ${describeError(error)}`],
      reset: false,
      isUsable: false,
    };
  }
  const result = checkDatabaseLayout(getDatabase());
  const lost = getLostTables().map((table) => `missing table: ${table}`);
  // They have been created anew, so the shop can sell on; but whoever opens it has to know what is gone.
  return lost.length > 0 ? { ...result, ok: false, errors: [...lost, ...result.errors], reset: true } : result;
}

/** Extra tables and columns are fine. */
export function checkDatabaseLayout(connection: DatabaseConnection): DatabaseLayoutCheckResult {
  let present: Set<string>;
  try {
    present = new Set(listTables(connection));
  } catch (error) {
    return { ok: false, errors: [`unable to read schema: ${describeError(error)}`], reset: false, isUsable: false };
  }
  const existing = REQUIRED_TABLES.filter((table) => present.has(table));
  const gaps = [
    ...REQUIRED_TABLES.filter((table) => !present.has(table)).map((table) => `missing table: ${table}`),
    ...existing.flatMap((table) => findMissingColumns(connection, table)),
  ];
  const strangeRows = existing
    .filter((table) => EMPTY_TABLES.includes(table))
    .flatMap((table) => findUnexpectedRows(connection, table));
  const errors = [...gaps, ...strangeRows];
  return { ok: errors.length === 0, errors, reset: errors.length > 0, isUsable: gaps.length === 0 };
}

export function listTables(connection: DatabaseConnection): string[] {
  const { rows } = connection.execute(
    "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY name",
  );
  return rows._array.map(({ name }) => String(name));
}

export function listColumns(connection: DatabaseConnection, table: TableName): string[] {
  return connection.execute(`PRAGMA table_info(${table})`).rows._array.map(({ name }) => String(name));
}

function findMissingColumns(connection: DatabaseConnection, table: TableName): string[] {
  try {
    const present = new Set(listColumns(connection, table));
    return Object.keys(TABLES[table].columns)
      .filter((column) => !present.has(column))
      .map((column) => `missing column: ${table}.${column}`);
  } catch (error) {
    return [`unable to inspect table ${table}: ${describeError(error)}`];
  }
}

function findUnexpectedRows(connection: DatabaseConnection, table: TableName): string[] {
  try {
    const count = Number(connection.execute(`SELECT COUNT(*) AS c FROM ${table}`).rows.item(0)?.c ?? 0);
    return count > 0 ? [`unexpected rows in ${table}: ${count}`] : [];
  } catch (error) {
    return [`unable to inspect ${table}: ${describeError(error)}`];
  }
}

function describeError(error: unknown): string {
  return error instanceof Error && error.message ? error.message : String(error);
}
