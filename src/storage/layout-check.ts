import type { DatabaseConnection } from "../platform/sqlite";
import { getDatabase, getLostTables, initDatabase } from "./database";
import { readColumns } from "./schema";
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
  let columns: ReadonlyMap<TableName, ReadonlySet<string> | Error>;
  try {
    columns = inspectTables(connection);
  } catch (error) {
    return { ok: false, errors: [`unable to read schema: ${describeError(error)}`], reset: false, isUsable: false };
  }
  const existing = REQUIRED_TABLES.filter((table) => columns.has(table));
  const gaps = [
    ...REQUIRED_TABLES.filter((table) => !columns.has(table)).map((table) => `missing table: ${table}`),
    ...existing.flatMap((table) => findMissingColumns(table, columns.get(table)!)),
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

/** The columns of each table that exists, or why they can't be read. */
function inspectTables(connection: DatabaseConnection): ReadonlyMap<TableName, ReadonlySet<string> | Error> {
  try {
    return readColumns(connection, REQUIRED_TABLES);
  } catch {
    // Table by table, to name the one that is to blame.
    const present = new Set(listTables(connection));
    return new Map(REQUIRED_TABLES.filter((table) => present.has(table)).map((table) => [table, inspect(table)]));
  }

  function inspect(table: TableName): ReadonlySet<string> | Error {
    try {
      return readColumns(connection, [table]).get(table) ?? new Set();
    } catch (error) {
      return error as Error;
    }
  }
}

function findMissingColumns(table: TableName, present: ReadonlySet<string> | Error): string[] {
  if (!(present instanceof Set)) return [`unable to inspect table ${table}: ${describeError(present)}`];
  return Object.keys(TABLES[table].columns)
    .filter((column) => !present.has(column))
    .map((column) => `missing column: ${table}.${column}`);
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
