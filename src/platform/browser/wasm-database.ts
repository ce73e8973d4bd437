import type { Database, PreparedStatement, Sqlite3Static } from "@sqlite.org/sqlite-wasm";
import { createCodedError } from "../channel/codec";
import {
  checkParameters,
  OPENING_PRAGMAS,
  type SqliteDatabase,
  type StatementResult,
  toWriteResult,
} from "../channel/statements";
import type { SqlValue } from "../sqlite";

const MAX_STATEMENTS = 500;

/** Without shared memory between processes, WAL needs the exclusive lock first. */
const PRAGMAS = ["PRAGMA locking_mode = exclusive", "PRAGMA temp_store = MEMORY", ...OPENING_PRAGMAS];

/** Gives SQLite's wasm build the behaviour and the error texts of the device's binding. */
export function openWasmDatabase({ capi, SQLite3Error }: Sqlite3Static, database: Database): SqliteDatabase {
  const handle = database.pointer!;
  const statements = new Map<string, PreparedStatement>();

  function finalizeAll(): void {
    for (const statement of statements.values()) statement.finalize();
    statements.clear();
  }

  // Cached by the exact SQL text, so the same statement is compiled once until the cache is
  // emptied.
  function prepare(sql: string): PreparedStatement {
    const known = statements.get(sql);
    if (known) return known;
    if (isBlank(sql)) throw new RangeError("The supplied SQL string contains no statements");
    const statement = database.prepare(sql);
    // SQLite compiles only the first statement and keeps just its text. Of "SELECT 1; SELECT 2"
    // the rest is " SELECT 2", which isn't blank, so it is refused instead of being silently
    // ignored.
    if (!isBlank(sql.slice(capi.sqlite3_sql(statement.pointer!).length))) {
      statement.finalize();
      throw new RangeError("The supplied SQL string contains more than one statement");
    }
    // The new statement isn't in the map yet and survives. The others are idle, since runStatement
    // resets each one before it returns.
    if (statements.size >= MAX_STATEMENTS) finalizeAll();
    statements.set(sql, statement);
    return statement;
  }

  function bind(statement: PreparedStatement, params: readonly SqlValue[]): void {
    const missing = statement.parameterCount - params.length;
    if (missing > 0) throw new RangeError("Too few parameter values were provided");
    if (missing < 0) throw new RangeError("Too many parameter values were provided");
    if (params.length > 0) statement.bind([...params]);
  }

  function runStatement(sql: string, params: readonly SqlValue[]): StatementResult {
    const statement = prepare(sql);
    // sqlite3_changes keeps the count of the last write. After an UPDATE of 3 rows, a SELECT would
    // still report 3; the unchanged total shows that the answer is 0.
    const totalBefore = capi.sqlite3_total_changes(handle);
    const rows: SqlValue[][] = [];
    let columns: string[] = [];
    try {
      bind(statement, params);
      while (statement.step()) rows.push(statement.get([]) as SqlValue[]);
      if (statement.columnCount > 0) columns = statement.getColumnNames();
    } finally {
      // Also after a failure: the statement stays in the cache, and the next run must find it
      // rewound and without old values.
      statement.reset(true);
    }
    const hasChanged = capi.sqlite3_total_changes(handle) !== totalBefore;
    const rowsAffected = hasChanged ? capi.sqlite3_changes(handle) : 0;
    return { columns, rows, ...toWriteResult(sql, rowsAffected, capi.sqlite3_last_insert_rowid(handle)) };
  }

  function run(sql: string, params: readonly SqlValue[]): StatementResult {
    checkParameters(params);
    try {
      return runStatement(sql, params);
    } catch (error) {
      if (!(error instanceof SQLite3Error)) throw error;
      // Message and code belong to the connection's latest call, so they are read before anything
      // else uses the handle.
      const message = capi.sqlite3_errmsg(handle);
      const code = capi.sqlite3_js_rc_str(capi.sqlite3_extended_errcode(handle));
      throw createCodedError({ name: "SqliteError", message, code });
    }
  }

  function close(): void {
    finalizeAll();
    database.close();
  }

  capi.sqlite3_extended_result_codes(handle, 1);
  // "text" in double quotes is a column name on the device, never a text.
  capi.sqlite3_db_config(handle, capi.SQLITE_DBCONFIG_DQS_DML, 0, 0);
  capi.sqlite3_db_config(handle, capi.SQLITE_DBCONFIG_DQS_DDL, 0, 0);
  try {
    for (const pragma of PRAGMAS) run(pragma, []);
  } catch (error) {
    // The caller gets no object here that it could close itself.
    close();
    throw error;
  }

  return { run, isInTransaction: () => capi.sqlite3_get_autocommit(handle) === 0, close };
}

/**
 * True for spaces, semicolons and complete comments, such as "; -- done".
 */
function isBlank(sql: string): boolean {
  return /^(\s|;|--[^\n]*(\n|$)|\/\*[\s\S]*?\*\/)*$/.test(sql);
}
