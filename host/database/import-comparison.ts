import Database from "better-sqlite3";
import type { DatabaseImport, MissingReceipts } from "../../src/platform/database-backup";
import { DEFAULT_RECEIPT_PREFIX } from "../../src/storage/settings/base-info";
import { BASE_INFO_KEYS, EMAIL_KEYS } from "../../src/storage/settings-keys";

/** An empty receipt is open at any time. One that was paid, or may have been, counts as missing in any other state. */
const MISSING_RECEIPTS = `
  SELECT COUNT(*) AS count, MIN(COALESCE(completed_at, created_at)) AS since FROM main.receipts AS present
  WHERE (status <> 'open' OR lines_json <> '[]') AND NOT EXISTS (
    SELECT 1 FROM other.receipts AS saved
    WHERE saved.id = present.id AND saved.created_at = present.created_at
      AND (saved.status = present.status OR present.status NOT IN ('pending', 'paid', 'cancelled')))`;

const readSetting = (database: Database.Database, key: string) =>
  String(database.prepare("SELECT value FROM settings WHERE key = ?").pluck().get(key) ?? "").trim();

/** What the shop has to know before the other database takes the present one's place. */
export function compareForImport(presentPath: string, otherPath: string): DatabaseImport {
  const other = new Database(otherPath, { readonly: true });
  try {
    // Nobody could have sent the copy without a password.
    const isMailedCopy =
      readSetting(other, EMAIL_KEYS.smtpUser) !== "" && readSetting(other, EMAIL_KEYS.smtpPassword) === "";
    return { missingReceipts: findMissingReceipts(presentPath, otherPath), isMailedCopy };
  } finally {
    other.close();
  }
}

function findMissingReceipts(presentPath: string, otherPath: string): MissingReceipts | null {
  const present = new Database(presentPath, { readonly: true });
  try {
    present.prepare("ATTACH ? AS other").run(otherPath);
    const missing = present.prepare<[], MissingReceipts>(MISSING_RECEIPTS).get()!;
    return missing.count > 0 ? missing : null;
  } catch (error) {
    // A damaged present database is a reason to import another one.
    console.error("[database] Receipts not compared:", error);
    return null;
  } finally {
    present.close();
  }
}

/** Numbers given since the other database was saved would otherwise be given again, to other receipts. */
export function keepReceiptNumbers(presentPath: string, otherPath: string): void {
  const [present, other] = [new Database(presentPath, { readonly: true }), new Database(otherPath)];
  try {
    const [given, saved] = [present, other].map((database) => ({
      prefix: readSetting(database, BASE_INFO_KEYS.receiptPrefix) || DEFAULT_RECEIPT_PREFIX,
      number: Number(readSetting(database, BASE_INFO_KEYS.receiptNextNumber)),
    }));
    if (given!.prefix !== saved!.prefix || !(given!.number > saved!.number)) return;
    other
      .prepare("INSERT INTO settings VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value")
      .run(BASE_INFO_KEYS.receiptNextNumber, String(given!.number));
  } finally {
    present.close();
    other.close();
  }
}
