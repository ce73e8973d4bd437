import type { DatabaseConnection, QueryResult, SqlCommand, SqlValue } from "../sqlite";

/** One statement's answer in the form in which it travels; `toQueryResult` gives it the shape callers know. */
export interface StatementResult {
  columns: string[];
  rows: SqlValue[][];
  rowsAffected: number;
  insertId?: number;
}

/** What each SQLite binding offers; everything above it is shared, so that the builds can't drift apart. */
export interface SqliteDatabase {
  run(sql: string, params: readonly SqlValue[]): StatementResult;
  isInTransaction(): boolean;
  close(): void;
}

export const EMPTY_RESULT: StatementResult = { columns: [], rows: [], rowsAffected: 0 };

/** Applied to every connection at opening, so that a connection reopened behind the caller's back behaves the same. */
export const OPENING_PRAGMAS = [
  "PRAGMA foreign_keys = ON",
  "PRAGMA busy_timeout = 5000",
  "PRAGMA journal_mode = WAL",
  "PRAGMA synchronous = FULL",
];

const MAX_INTEGER = 2n ** 63n - 1n;

/** Names the type only: the value may be a password. */
export function checkParameters(params: readonly SqlValue[]): void {
  for (let index = 0; index < params.length; index++) {
    const value: unknown = params[index];
    if (typeof value === "string" || typeof value === "number" || value === null || value instanceof Uint8Array)
      continue;
    if (typeof value === "bigint") {
      if (value <= MAX_INTEGER && value >= -MAX_INTEGER - 1n) continue;
      throw new RangeError(`SQL parameter ${index + 1} is an integer of more than 64 bits`);
    }
    const type = Array.isArray(value) ? "array" : typeof value;
    throw new TypeError(
      `SQL parameter ${index + 1} is of type ${type}; only text, numbers, bytes and null can be stored`,
    );
  }
}

export function toQueryResult({ columns, rows, rowsAffected, insertId }: StatementResult): QueryResult {
  const records = rows.map((values) => {
    const record: Record<string, SqlValue> = {};
    for (let index = 0; index < columns.length; index++) record[columns[index]!] = values[index]!;
    return record;
  });
  const result: QueryResult = {
    rows: { _array: records, length: records.length, item: (index) => records[index] },
    rowsAffected,
  };
  if (insertId !== undefined) result.insertId = insertId;
  return result;
}

/** The id is given only for inserts: SQLite keeps reporting the last one after any other statement. */
export function toWriteResult(sql: string, rowsAffected: number, lastInsertId: number | bigint) {
  const isInsert = rowsAffected > 0 && /^\s*(insert|replace)\b/i.test(sql);
  return isInsert ? { rowsAffected, insertId: Number(lastInsertId) } : { rowsAffected };
}

/** All commands or none; inside a transaction of the caller, that transaction stays open in both cases. */
export function runBatch(database: SqliteDatabase, commands: readonly SqlCommand[]): StatementResult[] {
  const isNested = database.isInTransaction();
  database.run(isNested ? "SAVEPOINT batch" : "BEGIN IMMEDIATE", []);
  try {
    const results = commands.map(({ sql, params }) => database.run(sql, params ?? []));
    database.run(isNested ? "RELEASE batch" : "COMMIT", []);
    return results;
  } catch (error) {
    // After a full disk, for one, SQLite has already rolled back by itself.
    if (database.isInTransaction()) {
      database.run(isNested ? "ROLLBACK TO batch" : "ROLLBACK", []);
      if (isNested) database.run("RELEASE batch", []);
    }
    throw error;
  }
}

/** For a database that lives where its caller does, without a channel between them. */
export function connectInProcess(database: SqliteDatabase): DatabaseConnection {
  return {
    execute: (sql, params = []) => toQueryResult(database.run(sql, params)),
    executeAsync: async (sql, params = []) => toQueryResult(database.run(sql, params)),
    executeBatch: (commands) => runBatch(database, commands).map(toQueryResult),
    executeBatchAsync: async (commands) => runBatch(database, commands).map(toQueryResult),
    close: () => database.close(),
  };
}
