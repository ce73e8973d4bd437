import type { DatabaseConnection } from "../platform/sqlite";
import { dropForeignPrograms } from "./foreign-rules";
import {
  ADDED_COLUMNS,
  CATALOG_INDEXES,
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
  retryWhileBusy(() => dropForeignPrograms(connection));
  const lost = findLostTables(connection);
  removeStrayPieces(connection);
  retryWhileBusy(() =>
    runTransactionOn(connection, () => {
      connection.execute(createTableSql("settings"));
      createCatalogSchema(connection);
      createSalesSchema(connection);
    }),
  );
  retryWhileBusy(() => runDatabaseUpgrades(connection));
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

export function createCatalogSchema(connection: DatabaseConnection): void {
  createTables(connection, ["categories", "products", "pictures"]);
  addMissingColumns(connection, "products");
  createIndexes(connection, CATALOG_INDEXES);
}

export function createSalesSchema(connection: DatabaseConnection): void {
  createTables(connection, ["reconciliations", "customer", "receipts"]);
  addMissingColumns(connection, "receipts");
  addMissingColumns(connection, "reconciliations");
  createTables(connection, ["sumup_transactions", "ledger", "s3_backup_queue", "s3_backup_pieces"]);
  addMissingColumns(connection, "s3_backup_queue");
  createIndexes(connection, SALES_INDEXES);
}

/** Dropped in the order of their references: pictures point to products and categories. */
export function recreateCatalogSchema(connection: DatabaseConnection): void {
  runTransactionOn(connection, () => {
    for (const table of ["pictures", "products", "categories"]) connection.execute(`DROP TABLE IF EXISTS ${table}`);
    createCatalogSchema(connection);
  });
}

/** Answers whether the column was added. One that can't be added stays missing; the layout check then names it. */
export function migrateAddColumnIfMissing(
  connection: DatabaseConnection,
  table: TableName,
  column: string,
  declaration: string,
): boolean {
  const columns = connection.execute(`PRAGMA table_info(${table})`).rows._array;
  if (columns.some(({ name }) => name === column)) return false;
  try {
    connection.execute(`ALTER TABLE ${table} ADD COLUMN ${column} ${declaration}`);
    return true;
  } catch (error) {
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

function addMissingColumns(connection: DatabaseConnection, table: keyof typeof ADDED_COLUMNS): void {
  const { columns }: TableLayout = TABLES[table];
  for (const column of ADDED_COLUMNS[table]) {
    migrateAddColumnIfMissing(connection, table, column, columns[column] ?? "");
  }
}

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
