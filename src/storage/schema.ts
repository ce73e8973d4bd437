import type { DatabaseConnection } from "../platform/sqlite";
import { dropForeignParts } from "./foreign-rules";
import {
  ADDED_COLUMNS,
  CATALOG_INDEXES,
  COLUMN_FILLS,
  CORE_TABLES,
  createTableSql,
  SALES_INDEXES,
  TABLES,
  type TableLayout,
  type TableName,
} from "./schema-layout";
import { refuseNewerDatabase, runDatabaseUpgrades } from "./schema-upgrades";
import { runTransactionOn } from "./transaction";

/** Each attempt already waits the connection's busy timeout. */
const BUSY_ATTEMPTS = 3;

/**
 * Brings the file to the current layout. Every statement may run again on a file that already has its result. Answers
 * the tables that a file in use had lost: they are there again, but empty.
 */
export function createSchema(connection: DatabaseConnection): TableName[] {
  refuseNewerDatabase(connection);
  retryWhileBusy(() => dropForeignParts(connection));
  const lost = findLostTables(connection);
  removeStrayPieces(connection);
  retryWhileBusy(() => {
    createTables(connection, Object.keys(TABLES) as TableName[]);
    addMissingColumns(connection);
  });
  retryWhileBusy(() => runDatabaseUpgrades(connection));
  // Last: an index may stand on a column that an upgrade brings.
  retryWhileBusy(() => createIndexes(connection, [...CATALOG_INDEXES, ...SALES_INDEXES]));
  return lost;
}

/**
 * Parts of uploads that a till left behind which ended while it wrote or deleted them. They go before anything needs
 * room, and one by one: each deletion has to find room in SQLite's log.
 */
function removeStrayPieces(connection: DatabaseConnection): void {
  try {
    const { rows } = connection.execute(
      "SELECT id FROM s3_backup_pieces WHERE object_key NOT IN (SELECT object_key FROM s3_backup_queue)",
    );
    for (const { id } of rows._array) connection.execute("DELETE FROM s3_backup_pieces WHERE id = ?", [id!]);
  } catch (error) {
    // The file may still lack the table, or be full for another reason, which whoever writes next will tell.
    if (!/no such table/.test((error as Error).message)) console.error("[Database] Stray pieces not removed:", error);
  }
}

function findLostTables(connection: DatabaseConnection): TableName[] {
  const { rows } = connection.execute("SELECT name FROM sqlite_master WHERE type = 'table'");
  const present = new Set(rows._array.map(({ name }) => name));
  const lost = CORE_TABLES.filter((table) => !present.has(table));
  return lost.length < CORE_TABLES.length ? lost : [];
}

/** Dropped in the order of their references: pictures point to products and categories. */
export function recreateCatalogSchema(connection: DatabaseConnection): void {
  runTransactionOn(connection, () => {
    for (const table of ["pictures", "products", "categories"]) connection.execute(`DROP TABLE IF EXISTS ${table}`);
    createTables(connection, ["categories", "products", "pictures"]);
    createIndexes(connection, CATALOG_INDEXES);
  });
}

/** The columns of those tables that exist. One question for all of them: each start waits for the answer. */
export function readColumns(
  connection: DatabaseConnection,
  tables: readonly TableName[],
): ReadonlyMap<TableName, ReadonlySet<string>> {
  const { rows } = connection.execute(
    `SELECT existing.name AS "table", info.name AS "column"
     FROM sqlite_master existing JOIN pragma_table_info(existing.name) info
     WHERE existing.type = 'table' AND existing.name IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(tables)],
  );
  const columns = new Map<TableName, Set<string>>();
  for (const row of rows._array) {
    const table = row.table as TableName;
    columns.set(table, (columns.get(table) ?? new Set()).add(String(row.column)));
  }
  return columns;
}

function addMissingColumns(connection: DatabaseConnection): void {
  const present = readColumns(connection, Object.keys(ADDED_COLUMNS) as TableName[]);
  for (const [table, added] of Object.entries(ADDED_COLUMNS) as [TableName, readonly string[]][]) {
    const { columns }: TableLayout = TABLES[table];
    const missing = added.filter((column) => !present.get(table)?.has(column));
    if (missing.length === 0) continue;
    runTransactionOn(connection, () => {
      const areAdded = missing.map((column) =>
        migrateAddColumnIfMissing(connection, table, column, columns[column] ?? ""),
      );
      const fill = COLUMN_FILLS[table];
      if (fill && !areAdded.includes(false)) connection.execute(fill);
    });
  }
}

/** Answers whether the column was added. One that can't be added stays missing; the layout check then names it. */
export function migrateAddColumnIfMissing(
  connection: DatabaseConnection,
  table: TableName,
  column: string,
  declaration: string,
): boolean {
  try {
    connection.execute(`ALTER TABLE ${table} ADD COLUMN ${column} ${declaration}`);
    return true;
  } catch (error) {
    // It may be there already.
    if (isBusyError(error)) throw error;
    return false;
  }
}

function createTables(connection: DatabaseConnection, tables: readonly TableName[]): void {
  connection.executeBatch(tables.map((table) => ({ sql: createTableSql(table) })));
}

/** One on a missing column can't be made; the layout check then names the column. */
function createIndexes(connection: DatabaseConnection, indexes: readonly string[]): void {
  const statements = indexes.map((index) => `CREATE INDEX IF NOT EXISTS ${index}`);
  try {
    // Each start waits for them, and one trip to the database takes as long as all of them.
    connection.executeBatch(statements.map((sql) => ({ sql })));
    return;
  } catch (error) {
    if (!isMissingColumnError(error)) throw error;
  }
  for (const sql of statements) {
    try {
      connection.execute(sql);
    } catch (error) {
      if (!isMissingColumnError(error)) throw error;
    }
  }
}

const isMissingColumnError = (error: unknown) => /no such column/.test((error as Error).message);

function retryWhileBusy(run: () => void): void {
  for (let attempt = 1; ; attempt++) {
    try {
      run();
      return;
    } catch (error) {
      if (attempt === BUSY_ATTEMPTS || !isBusyError(error)) throw error;
    }
  }
}

function isBusyError(error: unknown): boolean {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  return /SQLITE_(BUSY|LOCKED)|database (table )?is locked/.test(`${code} ${message}`);
}
