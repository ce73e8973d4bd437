import { t } from "../../i18n";
import {
  type DatabaseBackupModule,
  type DatabaseExportResult,
  DB_IMPORT_FOREIGN,
} from "../../platform/database-backup";
import { getPlatform, nativeModule } from "../../platform/platform";
import { skipReceiptNumbers } from "../../sales/receipt-id";
import { closeDatabase, DB_NAME, initDatabase } from "../../storage/database";
import { announceDatabaseReplaced, exchangeDatabase } from "../../storage/database-replaced";
import { type DatabaseTrouble, findDatabaseTrouble } from "../../storage/database-trouble";
import { getBaseInfoSettings } from "../../storage/settings/base-info";

/** What is wrong with a chosen file, where people can do something about it. */
const REFUSALS: Partial<Record<DatabaseTrouble, string>> = { corrupt: "importDamaged", newer: "importNewer" };

export function requireDatabaseBackup(): DatabaseBackupModule {
  const module = nativeModule("DatabaseBackup");
  if (!module) throw new Error(t("importExport.nativeModuleUnavailable"));
  return module;
}

/** The till goes on selling meanwhile. */
export async function exportSqliteDatabase(): Promise<DatabaseExportResult> {
  return requireDatabaseBackup().exportDatabase();
}

let importing: Promise<string> | null = null;

/**
 * Lets the user choose a database and works with it from then on. Nothing stops before the file is known to be sound.
 * Answers where the former one lies. A second call joins the running one.
 */
export function importSqliteDatabase(): Promise<string> {
  importing ??= pickAndExchange().finally(() => {
    importing = null;
  });
  return importing;
}

async function pickAndExchange(): Promise<string> {
  await requireDatabaseBackup().pickDatabase().catch(explainRefusal);
  return exchangeDatabase(async () => {
    const given = getBaseInfoSettings();
    closeDatabase();
    const former = await getPlatform().sqlite.replaceFile(DB_NAME);
    announceDatabaseReplaced();
    initDatabase();
    skipReceiptNumbers(given);
    return former;
  });
}

function explainRefusal(error: unknown): never {
  const trouble = findDatabaseTrouble(error);
  const isForeign = (error as { code?: unknown }).code === DB_IMPORT_FOREIGN;
  const key = isForeign ? "importForeign" : trouble && REFUSALS[trouble];
  throw key ? new Error(t(`importExport.${key}`), { cause: error }) : error;
}
