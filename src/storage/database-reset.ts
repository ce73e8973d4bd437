import { errorMessage } from "../base/values";
import { getPlatform } from "../platform/platform";
import { DB_NAME, getDatabase, initDatabase, invalidateSchemaInit } from "./database";
import { announceDatabaseReplaced, exchangeDatabase } from "./database-replaced";
import { createSchema } from "./schema";
import { runTransactionOn } from "./transaction";

/** Each table before the ones it references. */
export const DROP_TABLES_SQL = [
  "s3_backup_queue",
  "s3_backup_pieces",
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

export const DATABASE_COPY_FAILED = "DATABASE_COPY_FAILED";

let running: Promise<string> | null = null;

/**
 * Deletes all local data, settings included, and creates an empty database. The law wants receipts kept for years, so
 * nothing is deleted before a copy lies beside it; the answer tells where. A second call joins the running one.
 */
export function resetLocalDatabase(): Promise<string> {
  running ??= exchangeDatabase(copyAndRecreate).finally(() => {
    running = null;
  });
  return running;
}

async function copyAndRecreate(): Promise<string> {
  const copy = await getPlatform()
    .sqlite.copyFile(DB_NAME)
    .catch((error) => {
      throw Object.assign(new Error(errorMessage(error), { cause: error }), { code: DATABASE_COPY_FAILED });
    });
  recreateTables();
  return copy;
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
