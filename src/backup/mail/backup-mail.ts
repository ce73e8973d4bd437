import { formatDateTime, getLocale, t } from "../../i18n";
import { describeFailure } from "../../i18n/failure-text";
import type { SlimDatabaseExport } from "../../platform/database-backup";
import type { EmailAttachment } from "../../platform/smtp-mail";
import { getEmailSettings } from "../../storage/settings/email";
import { isS3BackupConfigured } from "../../storage/settings/s3-backup";
import { isTseConfigured } from "../../storage/settings/tse";
import { exportActiveTseTar, type TseTarExport } from "../../tse/service";
import { enqueueTseTarS3Backup } from "../service";
import { requireDatabaseBackup } from "../transfer/database-transfer";
import { isBackupEmailConfigured, sendEmail, smtpConfigFromSettings, textAttachment } from "./delivery";

/** Many servers refuse mails beyond 20 MB, and on its way an attachment grows by more than a third. */
const MAX_ATTACHED_BYTES = 14_000_000;

export interface BackupMailOptions {
  reconciliationId?: number | string | null;
  /** Left out: the archive is exported here. Null: there is none. */
  tseTarExport?: TseTarExport | null;
}

export interface BackupMailResult extends SlimDatabaseExport {
  tseTarExport: TseTarExport | null;
}

export async function sendDatabaseBackupEmail(options: BackupMailOptions = {}): Promise<BackupMailResult> {
  if (!isBackupEmailConfigured()) throw new Error(t("email.backupNotConfigured"));
  const database = await requireDatabaseBackup().exportSlimDatabase(MAX_ATTACHED_BYTES);
  const settings = getEmailSettings();
  const createdAt = formatDateTime(new Date(), getLocale());
  const { tseTarExport = await exportArchive(options.reconciliationId) } = options;

  const { fileName, byteLength, bytes } = database;
  const isTooLarge = byteLength > 0 && bytes.length === 0;
  const tooLargeText = t("email.databaseTooLarge", { fileName, megabytes: Math.ceil(byteLength / 1e6) });
  const archive = attachArchive(tseTarExport, MAX_ATTACHED_BYTES - bytes.length);
  await sendEmail({
    smtp: smtpConfigFromSettings(settings),
    to: settings.backupEmailReceiver.trim(),
    subject: t("email.backupSubject"),
    text: (isTooLarge ? tooLargeText : t("email.backupBody", { fileName, byteLength, createdAt })) + archive.text,
    attachments: [
      ...(isTooLarge ? [] : [{ filename: fileName, mimeType: mimeTypeOf(fileName), content: bytes }]),
      ...archive.attachments,
    ],
  });
  // The receiver knows from the mail; whoever pressed the button has to know as well.
  if (isTooLarge) throw new Error(tooLargeText);
  return { ...database, tseTarExport };
}

const mimeTypeOf = (fileName: string) => (fileName.endsWith(".gz") ? "application/gzip" : "application/x-sqlite3");

type FailureListener = (error: unknown) => void;

const logFailure: FailureListener = (error) => console.error("[Backup] TSE archive:", error);

/** For the bucket, and for a mail, which without it is better than none. */
async function exportArchive(
  reconciliationId?: number | string | null,
  onFailure = logFailure,
): Promise<TseTarExport | null> {
  if (!isTseConfigured()) return null;
  try {
    const archive = await exportActiveTseTar({ reconciliationId });
    // What the bucket doesn't get can still go by mail.
    await enqueueTseTarS3Backup(archive).catch(onFailure);
    return archive;
  } catch (error) {
    onFailure(error);
    return null;
  }
}

function attachArchive(archive: TseTarExport | null, room: number): { text: string; attachments: EmailAttachment[] } {
  if (!archive) return { text: "", attachments: [] };
  const { fileName, bytes, byteLength, metaFileName, metaBody } = archive;
  const description = textAttachment(metaFileName, metaBody);
  const names = [`TSE TAR: ${fileName} (${byteLength} bytes)`, `Metadata: ${metaFileName}`, "", metaBody];
  if (byteLength > room - metaBody.length) {
    return { text: `\n\n${[t("email.archiveLeftOut"), ...names].join("\n")}`, attachments: [description] };
  }
  return {
    text: `\n\n${names.join("\n")}`,
    attachments: [{ filename: fileName, mimeType: "application/x-tar", content: bytes }, description],
  };
}

export interface PostClosingBackups {
  tseTarExport: TseTarExport | null;
  /** For people: without them, a shop would believe that it has backups. */
  failures: string[];
}

/** After a closing, whose own copy is queued already: one export of the TSE for bucket and mail. Never fails. */
export async function runPostReconciliationBackups(reconciliationId: number): Promise<PostClosingBackups> {
  const failures: string[] = [];
  const keepFailure = (key: string) => (error: unknown) => {
    console.error(`[Backup] After closing ${reconciliationId}:`, error);
    failures.push(t(key, { message: describeFailure(error) }));
  };
  const isMailed = isBackupEmailConfigured();
  const tseTarExport =
    isMailed || isS3BackupConfigured()
      ? await exportArchive(reconciliationId, keepFailure("recon.tseExportFailed"))
      : null;
  if (isMailed) {
    await sendDatabaseBackupEmail({ reconciliationId, tseTarExport }).catch(keepFailure("recon.backupMailFailed"));
  }
  return { tseTarExport, failures };
}
