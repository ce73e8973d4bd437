import { t } from "../../i18n";
import {
  type DatabaseBackupModule,
  type DatabaseExportResult,
  type DatabaseImport,
  DB_IMPORT_CANCELLED,
  DB_IMPORT_FOREIGN,
  type MissingReceipts,
} from "../../platform/database-backup";
import { getPlatform, nativeModule } from "../../platform/platform";
import { closeDatabase, DB_NAME, initDatabase } from "../../storage/database";
import { announceDatabaseReplaced, exchangeDatabase } from "../../storage/database-replaced";
import { type DatabaseTrouble, findDatabaseTrouble } from "../../storage/database-trouble";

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

export interface ImportedDatabase extends DatabaseImport {
  /** Where the former one lies. */
  formerPlace: string;
}

/** Whether the till may lose these receipts. */
export type ConfirmImport = (missing: MissingReceipts) => Promise<boolean>;

let importing: Promise<ImportedDatabase> | null = null;

/**
 * Lets the user choose a database and works with it from then on. Nothing stops before the file is known to be sound.
 * A second call joins the running one.
 */
export function importSqliteDatabase(confirm: ConfirmImport): Promise<ImportedDatabase> {
  importing ??= pickAndExchange(confirm).finally(() => {
    importing = null;
  });
  return importing;
}

async function pickAndExchange(confirm: ConfirmImport): Promise<ImportedDatabase> {
  const module = requireDatabaseBackup();
  const chosen = await module.pickDatabase().catch(explainRefusal);
  try {
    if (chosen.missingReceipts && !(await confirm(chosen.missingReceipts))) {
      throw Object.assign(new Error("The import was cancelled"), { code: DB_IMPORT_CANCELLED });
    }
    return await exchangeDatabase(async () => {
      closeDatabase();
      const formerPlace = await getPlatform().sqlite.replaceFile(DB_NAME);
      announceDatabaseReplaced();
      initDatabase();
      return { ...chosen, formerPlace };
    });
  } finally {
    // Where it hasn't become the till's own, it would only take room, and it holds passwords.
    await module.dropDatabase().catch((error) => console.error("[Database] Chosen file not removed:", error));
  }
}

function explainRefusal(error: unknown): never {
  const trouble = findDatabaseTrouble(error);
  const isForeign = (error as { code?: unknown }).code === DB_IMPORT_FOREIGN;
  const key = isForeign ? "importForeign" : trouble && REFUSALS[trouble];
  throw key ? new Error(t(`importExport.${key}`), { cause: error }) : error;
}
