import { getDatabase, initDatabase, invalidateSchemaInit } from "./database";
import { announceDatabaseReplaced, exchangeDatabase } from "./database-replaced";
import { createSchema } from "./schema";
import { runTransactionOn } from "./transaction";

/** Each table before the ones it references. */
export const DROP_TABLES_SQL = [
  "s3_backup_queue",
  "sumup_transactions",
  "receipts",
  "reconciliations",
  "pictures",
  "products",
  "categories",
  "customer",
  "ledger",
  "settings",
].map((table) => `DROP TABLE IF EXISTS ${table}`);

let running: Promise<void> | null = null;

/** Deletes all local data, settings included, and creates an empty database. A second call joins the running one. */
export function resetLocalDatabase(): Promise<void> {
  running ??= exchangeDatabase(recreateTables).finally(() => {
    running = null;
  });
  return running;
}

function recreateTables(): void {
  // Not through `initDatabase`: it refuses the very files that a reset is to repair.
  const connection = getDatabase();
  try {
    runTransactionOn(connection, () => {
      for (const sql of DROP_TABLES_SQL) connection.execute(sql);
      createSchema(connection);
    });
  } finally {
    invalidateSchemaInit();
    announceDatabaseReplaced();
  }
  initDatabase();
}
