import Database from "better-sqlite3";
import type {
  DatabaseConnection,
  QueryResult,
  SqlCommand,
  SqliteEngine,
  SqlRow,
  SqlValue,
} from "../../src/platform/sqlite";

/** Prepared statements kept per connection; the app's own SQL is a fixed set, so the cap only guards against generated SQL. */
const MAX_STATEMENTS = 500;

/** Whole numbers bind as BigInt: as doubles they would turn into "5.0" in a TEXT column. */
function toBinding(value: SqlValue): SqlValue {
  return typeof value === "number" && Number.isSafeInteger(value) ? BigInt(value) : value;
}

export function openSqliteFile(path: string): DatabaseConnection {
  const database = new Database(path);
  const statements = new Map<string, Database.Statement>();

  function prepare(sql: string): Database.Statement {
    let statement = statements.get(sql);
    if (!statement) {
      statement = database.prepare(sql);
      if (statements.size >= MAX_STATEMENTS) statements.clear();
      statements.set(sql, statement);
    }
    return statement;
  }

  function execute(sql: string, params: readonly SqlValue[] = []): QueryResult {
    const statement = prepare(sql);
    const bindings = params.map(toBinding);
    if (statement.reader) return toResult(statement.all(...bindings) as SqlRow[], 0);
    const info = statement.run(...bindings);
    return toResult([], info.changes, Number(info.lastInsertRowid));
  }

  return {
    execute,
    executeAsync: async (sql, params) => execute(sql, params),
    executeBatch: (commands: readonly SqlCommand[]) =>
      database.transaction(() => commands.map(({ sql, params }) => execute(sql, params)))(),
    close: () => database.close(),
  };
}

function toResult(rows: SqlRow[], rowsAffected: number, insertId?: number): QueryResult {
  return { rows: { _array: rows, length: rows.length, item: (index) => rows[index] }, rowsAffected, insertId };
}

/** Opens each name below one folder; ":memory:" serves tests. */
export function createFileEngine(folder: string): SqliteEngine {
  return { open: (name) => openSqliteFile(folder === ":memory:" ? folder : `${folder}/${name}`) };
}
