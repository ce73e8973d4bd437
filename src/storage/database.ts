import { getPlatform } from "../platform/platform";
import type { DatabaseConnection } from "../platform/sqlite";
import { createSchema, recreateCatalogSchema } from "./schema";
import { DB_NAME, type TableName } from "./schema-layout";
import { invalidateSettingsCache } from "./settings-cache";
import { wrapDatabaseForSqlLogging } from "./sql-log";
import { runTransactionOn } from "./transaction";

export { isDatabaseLockedError } from "./database-locked-error";
export { DB_NAME, ROOT_CATEGORY_PARENT_ID, ROOT_PRODUCT_CATEGORY_ID } from "./schema-layout";

let connection: DatabaseConnection | null = null;
/** The connection whose schema is complete. */
let initialized: DatabaseConnection | null = null;
let lostTables: readonly TableName[] = [];

export function getDatabase(): DatabaseConnection {
  if (connection) return connection;
  // The engine opens every connection with foreign keys, write-ahead logging and a busy timeout.
  connection = wrapDatabaseForSqlLogging(getPlatform().sqlite.open(DB_NAME));
  return connection;
}

/** Never throws: whatever fails, the next `getDatabase` opens the file anew. */
export function closeDatabase(): void {
  if (!connection) return;
  const closing = connection;
  connection = null;
  for (const step of [() => closing.execute("PRAGMA wal_checkpoint(FULL);"), () => closing.close()]) {
    try {
      step();
    } catch {
      // The file is about to be copied or replaced; there is nobody who could do more.
    }
  }
  invalidateSchemaInit();
  invalidateSettingsCache();
}

/** Every store calls this before its statements; after the first time it costs one comparison. */
export function initDatabase(): DatabaseConnection {
  const current = getDatabase();
  if (initialized !== current) {
    lostTables = createSchema(current);
    initialized = current;
  }
  return current;
}

/** Those that were missing when the file was opened, and are empty now. */
export const getLostTables = (): readonly TableName[] => lostTables;

export function invalidateSchemaInit(): void {
  initialized = null;
}

/** All statements of `run` or none. `run` must not wait for anything; nested calls join the outer transaction. */
export function runInTransaction<Result>(run: () => Result): Result {
  return runTransactionOn(initDatabase(), run);
}

/** Empties the catalog: every picture, product and category is gone afterwards. */
export function recreateCatalogTables(on: DatabaseConnection = getDatabase()): void {
  recreateCatalogSchema(on);
}
