import { closeSync, fchmodSync, openSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import {
  checkParameters,
  connectInProcess,
  OPENING_PRAGMAS,
  type SqliteDatabase,
  type StatementResult,
  toWriteResult,
} from "../../src/platform/channel/statements";
import type { SqliteEngine, SqlValue } from "../../src/platform/sqlite";

/** Prepared statements kept per connection; the app's own SQL is a fixed set, so the cap only guards against generated SQL. */
const MAX_STATEMENTS = 500;
const MEMORY = ":memory:";

/** Whole numbers bind as BigInt: as doubles they would turn into "5.0" in a TEXT column. */
function toBinding(value: SqlValue): SqlValue {
  // 5 is bound as 5n, while 12.5 and numbers beyond the safe range stay doubles.
  return typeof value === "number" && Number.isSafeInteger(value) ? BigInt(value) : value;
}

function fromColumn(value: SqlValue): SqlValue {
  if (typeof value === "bigint") {
    const number = Number(value);
    // A BigInt that a double can't hold exactly stays one: 9007199254740993 would otherwise come
    // back as 9007199254740992.
    return Number.isSafeInteger(number) ? number : value;
  }
  return value instanceof Uint8Array ? new Uint8Array(value) : value;
}

export function openSqliteFile(path: string): SqliteDatabase {
  if (path !== MEMORY) restrictToOwner(path);
  const database = new Database(path);
  const statements = new Map<string, Database.Statement<SqlValue[]>>();

  function prepare(sql: string): Database.Statement<SqlValue[]> {
    let statement = statements.get(sql);
    if (!statement) {
      statement = database.prepare<SqlValue[]>(sql).safeIntegers();
      if (statement.reader) statement.raw();
      // The 501st different text empties the whole map and is then its only entry; a cleared
      // statement is simply prepared again when next used.
      if (statements.size >= MAX_STATEMENTS) statements.clear();
      statements.set(sql, statement);
    }
    return statement;
  }

  const readCounters = database
    .prepare("SELECT total_changes() AS total, changes() AS latest, last_insert_rowid() AS id")
    .raw();
  const counters = () => readCounters.get() as [total: number, latest: number, id: number];

  function run(sql: string, params: readonly SqlValue[]): StatementResult {
    checkParameters(params);
    const statement = prepare(sql);
    const bindings = params.map(toBinding);
    if (!statement.reader) {
      const info = statement.run(...bindings);
      return { columns: [], rows: [], ...toWriteResult(sql, info.changes, info.lastInsertRowid) };
    }
    // A statement can return rows and still write, as INSERT with RETURNING does. For these the
    // counters are read before and after.
    const totalBefore = statement.readonly ? 0 : counters()[0];
    const rows = (statement.all(...bindings) as SqlValue[][]).map((values) => values.map(fromColumn));
    const columns = statement.columns().map(({ name }) => name);
    if (statement.readonly) return { columns, rows, rowsAffected: 0 };
    const [total, latest, id] = counters();
    return { columns, rows, ...toWriteResult(sql, total === totalBefore ? 0 : latest, id) };
  }

  try {
    for (const pragma of OPENING_PRAGMAS) run(pragma, []);
  } catch (error) {
    // The caller gets no handle to close, and replaceDatabaseFile moves files right after such a
    // failure.
    database.close();
    throw error;
  }
  return { run, isInTransaction: () => database.inTransaction, close: () => database.close() };
}

/** SQLite gives its side files the mode of the database file. */
function restrictToOwner(path: string): void {
  // Mode "a" creates a missing file and leaves the content of an existing one alone. The mode
  // given here counts only for a new file, so fchmod follows for one that was there already.
  const file = openSync(path, "a", 0o600);
  fchmodSync(file, 0o600);
  closeSync(file);
}

/** Opens each name below one folder; ":memory:" serves tests. */
export function createFileEngine(folder: string): SqliteEngine {
  return {
    open: (name) => connectInProcess(openSqliteFile(folder === MEMORY ? folder : join(folder, name))),
    location: folder,
    copyFile: async (name) => name,
    setFileAside: async (name) => name,
    replaceFile: async (name) => name,
    makeReserve: () => {},
    giveUpReserve: () => {},
  };
}
