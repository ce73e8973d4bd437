/*
 * Holds the form state of the S3 settings together with the live status of the upload service.
 * `show` must be called once the form is on screen and its answer when it goes, as only in between
 * do status changes and settings stored elsewhere reach the state. `onSave` and `onRetry` put
 * their outcome into `snackbar`, failures included.
 */
import { t } from "../../i18n";
import { describeFailure } from "../../i18n/failure-text";
import { onDatabaseInUse } from "../../storage/database-replaced";
import { getS3BackupSettings, type S3BackupSettings, saveS3BackupSettings } from "../../storage/settings/s3-backup";
import { onSettingsSaved } from "../../storage/settings-store";
import { FormEditor, type FormState } from "../../widgets/form-state";
import {
  getS3BackupStatus,
  onS3BackupStatusChange,
  restartS3BackupService,
  retryS3BackupQueue,
  type S3BackupStatus,
} from "../service";

export type S3EntryName = keyof S3BackupSettings;

export interface S3BackupEditorState extends FormState<S3EntryName> {
  saving: boolean;
  status: S3BackupStatus;
}

/** What the S3 part of the import and export section knows and does. */
export class S3BackupEditor extends FormEditor<S3EntryName, S3BackupEditorState> {
  constructor() {
    const entries = getS3BackupSettings();
    super({ entries, saved: entries, entryErrors: {}, snackbar: "", saving: false, status: getS3BackupStatus() });
  }

  /** Follows the uploads, and settings that come from elsewhere, until the answer is called. */
  readonly show = (): (() => void) => {
    const takeSettings = () => this.takeStored(getS3BackupSettings());
    // Of all saves only those tagged `qrImport` are taken over; the others, this form's own among
    // them, mustn't replace what is being typed.
    const unsubscribes = [
      onS3BackupStatusChange((status) => this.setState({ status })),
      onDatabaseInUse(takeSettings),
      onSettingsSaved((tag) => tag === "qrImport" && takeSettings()),
    ];
    return () => {
      for (const unsubscribe of unsubscribes) unsubscribe();
    };
  };

  readonly onSave = (): Promise<void> =>
    this.run(
      "saving",
      async () => {
        // The order matters: the service is restarted after the settings are stored, so that it
        // can start with the new ones, and the status is read after the restart. Reading the
        // settings back makes the form show what was really stored.
        saveS3BackupSettings(this.getState().entries);
        restartS3BackupService();
        this.takeStored(getS3BackupSettings());
        this.setState({ status: getS3BackupStatus(), snackbar: t("importExport.s3Saved") });
      },
      (error) => this.setState({ snackbar: describeFailure(error, t("importExport.s3SaveFailed")) }),
    );

  /** Its button follows the uploads by itself. */
  readonly onRetry = async (): Promise<void> => {
    try {
      const { uploaded, failed } = await retryS3BackupQueue();
      // A single failure makes the result partial, so 3 uploaded and 1 failed never reads as done.
      // With 0 and 0 nothing is said.
      if (failed > 0) this.setState({ snackbar: t("importExport.s3QueueRetryPartial", { uploaded, failed }) });
      else if (uploaded > 0) this.setState({ snackbar: t("importExport.s3QueueRetryDone", { uploaded }) });
    } catch (error) {
      this.setState({ snackbar: describeFailure(error, t("importExport.s3QueueRetryFailed")) });
    }
  };
}
