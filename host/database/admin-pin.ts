import { existsSync } from "node:fs";
import { join } from "node:path";
import { connectInProcess } from "../../src/platform/channel/statements";
import { dropForeignParts } from "../../src/storage/foreign-rules";
import { DB_NAME } from "../../src/storage/schema-layout";
import { ADMIN_KEYS } from "../../src/storage/settings-keys";
import { openSqliteFile } from "./sqlite-engine";

/** For an owner who has forgotten it. Whoever starts the till has its files anyway. No till may be running on the folder. */
export function removeAdminPin(dataFolder: string): void {
  const path = join(dataFolder, DB_NAME);
  if (!existsSync(path)) return;
  const database = connectInProcess(openSqliteFile(path));
  try {
    dropForeignParts(database);
    database.execute("DELETE FROM settings WHERE key = ?", [ADMIN_KEYS.adminPin]);
  } finally {
    database.close();
  }
}
