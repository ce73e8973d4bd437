import { runtimeSingleton } from "../../base/runtime-singleton";
import { StateHolder } from "../../base/state-holder";
import { t } from "../../i18n";
import { describeFailure, describeResetFailure } from "../../i18n/failure-text";
import { DB_IMPORT_CANCELLED, type MissingReceipts } from "../../platform/database-backup";
import { resetLocalDatabase } from "../../storage/database-reset";
import { getDbVersion } from "../../storage/settings-store";
import { sendDatabaseBackupEmail } from "../mail/backup-mail";
import { exportSqliteDatabase, importSqliteDatabase } from "../transfer/database-transfer";
import { SETTINGS_QR_GROUP_IDS } from "../transfer/qr-groups";
import { describeOwnSettings } from "../transfer/qr-import-draft";

type Action = "export" | "mail" | "import" | "reset";

export interface DatabaseEditorState {
  /** Null: nothing runs. */
  running: Action | null;
  snackbar: string;
  /** Of the last action; it explains what to do, so it stays. */
  failure: string;
  /** Of this visit's last export; empty: none. */
  exportPath: string;
  /** Where the data lie that an import or a reset has replaced, as a text for the user. */
  formerData: string;
  dbVersion: string;
  /** What a chosen file lacks; null: nobody is asked. */
  missingReceipts: MissingReceipts | null;
}

/**
 * What the import and export section does with the whole database, one thing at a time. It outlives the section: whoever
 * leaves during a reset has to learn afterwards where the old receipts lie.
 */
export class DatabaseEditor extends StateHolder<DatabaseEditorState> {
  private resolveImport = (_isWanted: boolean): void => {};

  constructor() {
    super({
      running: null,
      snackbar: "",
      failure: "",
      exportPath: "",
      formerData: "",
      dbVersion: getDbVersion(),
      missingReceipts: null,
    });
  }

  /** What was told is forgotten, apart from the place of the former data. */
  readonly leave = (): void => {
    this.answerImport(false);
    if (!this.getState().running) this.setState({ snackbar: "", failure: "", exportPath: "" });
  };

  readonly showMessage = (snackbar: string): void => this.setState({ snackbar });
  readonly dismissSnackbar = (): void => this.showMessage("");

  private async run(
    action: Action,
    work: () => Promise<Partial<DatabaseEditorState>>,
    explain: (error: unknown) => string,
  ) {
    if (this.getState().running) return;
    this.setState({ running: action, snackbar: "", failure: "" });
    try {
      this.setState(await work());
    } catch (error) {
      const isCancelled = (error as { code?: unknown }).code === DB_IMPORT_CANCELLED;
      this.setState(isCancelled ? { snackbar: t("importExport.importCancelled") } : { failure: explain(error) });
    } finally {
      this.setState({ running: null });
    }
  }

  readonly onExport = (): Promise<void> =>
    this.run(
      "export",
      async () => {
        const { path, savedToPublicDownloads } = await exportSqliteDatabase();
        const publicNote = savedToPublicDownloads ? t("importExport.publicNote") : "";
        return { exportPath: path, snackbar: t("importExport.exported", { publicNote }) };
      },
      (error) => describeFailure(error, t("importExport.exportFailed")),
    );

  readonly onMail = (): Promise<void> =>
    this.run(
      "mail",
      async () => {
        const { fileName } = await sendDatabaseBackupEmail();
        return { snackbar: t("importExport.emailBackupSent", { fileName }) };
      },
      (error) => describeFailure(error, t("importExport.emailBackupFailed")),
    );

  readonly onImport = (): Promise<void> =>
    this.run(
      "import",
      async () => {
        const { formerPlace: place, isMailedCopy } = await importSqliteDatabase(this.askForImport);
        return {
          dbVersion: getDbVersion(),
          formerData: [
            t("databaseReset.copyKept", { place }),
            isMailedCopy && t("importExport.importedMailedCopy"),
            describeOwnSettings(SETTINGS_QR_GROUP_IDS, "importOwnSettings"),
          ]
            .filter(Boolean)
            .join("\n\n"),
          snackbar: t("importExport.imported"),
        };
      },
      (error) => describeFailure(error, t("importExport.importFailed")),
    );

  private readonly askForImport = (missingReceipts: MissingReceipts): Promise<boolean> => {
    this.setState({ missingReceipts });
    return new Promise((resolve) => {
      this.resolveImport = resolve;
    });
  };

  readonly answerImport = (isWanted: boolean): void => {
    this.setState({ missingReceipts: null });
    this.resolveImport(isWanted);
  };

  readonly onReset = (): Promise<void> =>
    this.run(
      "reset",
      async () => {
        const place = await resetLocalDatabase();
        return {
          dbVersion: getDbVersion(),
          exportPath: "",
          formerData: `${t("databaseReset.copyKept", { place })}\n\n${t("databaseReset.setUpAgain")}`,
          snackbar: t("importExport.resetDatabaseDone"),
        };
      },
      describeResetFailure,
    );
}

export const getDatabaseEditor = () => runtimeSingleton("databaseEditor", () => new DatabaseEditor());
