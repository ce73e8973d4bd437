/*
 * Holds the entries of the e-mail form and carries out its three actions: saving, and sending a
 * test of each kind of mail. All three pass through act, which refuses a second action, checks
 * host and port, and turns an error into the failure text. The tests save the form before they
 * send, because the send functions take no settings as arguments.
 */
import { t } from "../../i18n";
import { describeFailure } from "../../i18n/failure-text";
import { type EmailSettings, getEmailSettings, saveEmailSettings } from "../../storage/settings/email";
import { FormEditor, type FormState, isValidHost, isValidPort } from "../../widgets/form-state";
import { sendDatabaseBackupEmail } from "../mail/backup-mail";
import { sendLastReconciliationEmail } from "../mail/closing-mail";
import { isBackupEmailConfigured, isReconciliationEmailConfigured } from "../mail/delivery";

/**
 * The keys of the stored settings serve as field names, so the form and the storage cannot drift
 * apart.
 */
export type EmailEntryName = keyof EmailSettings;
/**
 * Each name is also a boolean flag in the state; isBusy has to list them all.
 */
type Action = "saving" | "sendingBackup" | "sendingReconciliation";

export type EmailEditorState = FormState<EmailEntryName> &
  Record<Action, boolean> & {
    /** Of the last action; it explains what to do, so it stays. */
    failure: string;
  };

/** What the e-mail section knows and does. */
export class EmailSettingsEditor extends FormEditor<EmailEntryName, EmailEditorState> {
  /**
   * Entries and saved start as the same values, so no field counts as changed at first.
   */
  constructor() {
    const entries = getEmailSettings();
    super({
      entries,
      saved: entries,
      entryErrors: {},
      snackbar: "",
      saving: false,
      sendingBackup: false,
      sendingReconciliation: false,
      failure: "",
    });
  }

  readonly isBusy = (): boolean => {
    const { saving, sendingBackup, sendingReconciliation } = this.getState();
    return saving || sendingBackup || sendingReconciliation;
  };

  /**
   * Judged by what stands in the fields, trimmed as it would be saved, and not by what is stored.
   */
  readonly canTestBackup = (): boolean => this.hasRightPort() && isBackupEmailConfigured(this.readTrimmed());
  readonly canTestReconciliation = (): boolean =>
    this.hasRightPort() && isReconciliationEmailConfigured(this.readTrimmed());

  /** Apart from the password, to which blanks may belong. */
  private readTrimmed(): EmailSettings {
    const { entries } = this.getState();
    const trimmed = Object.entries(entries).map(([name, text]) => [name, text.trim()]);
    // The password comes last to overwrite its trimmed copy: a port " 25 " becomes "25", but a
    // password " x " keeps its blanks.
    return { ...Object.fromEntries(trimmed), smtpPassword: entries.smtpPassword };
  }

  private hasRightPort(): boolean {
    const port = this.getState().entries.smtpPort.trim();
    // An empty port passes, also one of blanks only.
    return port === "" || isValidPort(port);
  }

  private async act(action: Action, failureKey: string, work: () => Promise<string>): Promise<void> {
    if (this.isBusy()) return;
    // A text key marks a field as wrong, false marks it as right.
    const isRight = this.check({
      smtpHost: !isValidHost(this.getState().entries.smtpHost) && "common.hostError",
      smtpPort: !this.hasRightPort() && "email.portError",
    });
    if (!isRight) return;
    // Cleared only after the check has passed, so wrong entries leave the former failure text
    // standing.
    this.setState({ failure: "" });
    await this.run(
      action,
      async () => this.setState({ snackbar: await work() }),
      (error) => this.setState({ failure: describeFailure(error, t(failureKey)) }),
    );
  }

  private saveChanges(): void {
    const settings = this.readTrimmed();
    const { saved } = this.getState();
    const names = Object.keys(settings) as EmailEntryName[];
    // Writes only on a real difference. If "host" is saved and "host " entered, nothing is
    // written, yet takeStored still receives the trimmed values.
    if (names.some((name) => settings[name] !== saved[name])) saveEmailSettings(settings);
    this.takeStored(settings);
  }

  readonly onSave = (): Promise<void> =>
    this.act("saving", "email.saveFailed", async () => {
      this.saveChanges();
      return t("common.saved");
    });

  /** Both tests send with what stands in the fields. */
  readonly onTestBackup = (): Promise<void> =>
    this.act("sendingBackup", "importExport.emailBackupFailed", async () => {
      // Has to come before sending. The changes therefore stay saved even if the sending fails.
      this.saveChanges();
      const { fileName } = await sendDatabaseBackupEmail();
      return t("importExport.emailBackupSent", { fileName });
    });

  readonly onTestReconciliation = (): Promise<void> =>
    this.act("sendingReconciliation", "email.reconciliationSendFailed", async () => {
      this.saveChanges();
      await sendLastReconciliationEmail();
      return t("email.reconciliationSent");
    });
}
