/*
 * Holds the state of the sync server form and carries out saving, pairing and unpairing for it.
 * Each of these passes a busy flag's name, the work and a failure handler to run. The work writes
 * the stored settings first, then the form's state, and restarts the sync service last. Saving
 * keeps the address without needing a token, while pairing trades the same address and a PIN for
 * one. The stored token, not the entries, decides whether the form counts as paired.
 */
import { repairPem } from "../../base/pem";
import { trimmedText } from "../../base/values";
import { t } from "../../i18n";
import { describeFailure } from "../../i18n/failure-text";
import { getSyncSettings, saveSyncSettings } from "../../storage/settings/sync";
import { FormEditor, type FormState, isValidHost, isValidPort } from "../../widgets/form-state";
import { isAcceptableCertificate, isValidSyncPin, pairWithSyncServer } from "../pairing";
import { restartSyncService } from "../service";

const PIN_LENGTH = 6;

export type SyncEntryName = "synchost" | "syncport" | "synccert";
export type SyncEntries = Record<SyncEntryName, string>;

export interface SyncEditorState extends FormState<SyncEntryName> {
  /** Not blank: the till is paired. */
  syncauthtoken: string;
  saving: boolean;
  pairing: boolean;
  unpairing: boolean;
  /**
   * Belongs to the form itself; pairPinError belongs to the dialog, so a failed attempt is told
   * beside the PIN.
   */
  pairError: string;
  pairDialogOpen: boolean;
  pairPin: string;
  pairPinError: string;
}

function readEntries(): SyncEntries {
  const { synchost, syncport, synccert } = getSyncSettings();
  return { synchost, syncport, synccert };
}

/**
 * Used wherever entries leave the form, so the service gets " 443 " as "443"; the certificate goes
 * through repairPem instead of a plain trim.
 */
function trimAll({ synchost, syncport, synccert }: SyncEntries): SyncEntries {
  return { synchost: synchost.trim(), syncport: syncport.trim(), synccert: repairPem(synccert) };
}

/** What the form of the sync server knows and does. */
export class SyncSettingsEditor extends FormEditor<SyncEntryName, SyncEditorState> {
  constructor() {
    const entries = readEntries();
    // Entries and saved start out as the same texts, so no field looks changed at first.
    super({
      entries,
      saved: entries,
      entryErrors: {},
      snackbar: "",
      syncauthtoken: getSyncSettings().syncauthtoken,
      saving: false,
      pairing: false,
      unpairing: false,
      pairError: "",
      pairDialogOpen: false,
      pairPin: "",
      pairPinError: "",
    });
  }

  protected override clearFormError(): void {
    // Writes only when there is an error to remove, which spares a state change on each call
    // without one.
    if (this.getState().pairError) this.setState({ pairError: "" });
  }

  /** Checked alike before saving and before pairing. */
  private checkEntries(): boolean {
    const { synchost, syncport, synccert } = this.getState().entries;
    // A rule that yields false means no error. A blank port passes here, so an unfinished address
    // can be saved; openPairDialog is stricter.
    return this.check({
      synchost: !isValidHost(synchost) && "common.hostError",
      syncport: syncport.trim() !== "" && !isValidPort(syncport) && "sync.portError",
      synccert: !isAcceptableCertificate(synccert) && "sync.certificateError",
    });
  }

  readonly onSave = async (): Promise<void> => {
    if (!this.checkEntries()) return;
    await this.run(
      "saving",
      async () => {
        const entries = trimAll(this.getState().entries);
        saveSyncSettings(entries);
        // Takes over the trimmed texts, the ones just stored, rather than what was typed.
        this.takeStored(entries);
        this.setState({ pairError: "", snackbar: t("sync.saved") });
        // Comes after the save, so that a restarted service can find the new settings.
        restartSyncService();
      },
      (error) => this.setState({ snackbar: describeFailure(error, t("sync.saveFailed")) }),
    );
  };

  readonly openPairDialog = (): void => {
    const { synchost, syncport } = trimAll(this.getState().entries);
    // Names one gap at a time, the host before the port. With both blank, people read about the
    // host first.
    const missing = (!synchost && "sync.hostRequired") || (!syncport && "sync.portRequired");
    this.setState({ pairError: missing ? t(missing) : "" });
    if (missing || !this.checkEntries()) return;
    this.setState({ pairDialogOpen: true, pairPin: "", pairPinError: "" });
  };

  readonly closePairDialog = (): void => {
    // Stays open while pairing runs, because a failure is written to the dialog's own error text.
    if (!this.getState().pairing) this.setState({ pairDialogOpen: false, pairPin: "", pairPinError: "" });
  };

  /**
   * Letters and blanks go before the cut, so they use up no places: "123 456" becomes "123456".
   * Cutting first would leave "12345".
   */
  readonly changePairPin = (text: string): void =>
    this.setState({ pairPin: text.replace(/[^0-9]/g, "").slice(0, PIN_LENGTH), pairPinError: "" });

  readonly onPerformPair = async (): Promise<void> => {
    const { pairPin } = this.getState();
    if (!isValidSyncPin(pairPin)) {
      this.setState({ pairPinError: t("sync.pinMustBe6Digits") });
      return;
    }
    this.setState({ pairPinError: "" });
    await this.run(
      "pairing",
      async () => {
        const entries = trimAll(this.getState().entries);
        // Nothing is stored until the server has answered, so a refused PIN leaves the previous
        // settings as they were.
        const { authToken, client } = await pairWithSyncServer({ ...entries, syncpin: pairPin });
        // Address and token are saved in one call, so the token belongs to the server it came
        // from. A blank mandant id is handed on as undefined, not as empty text.
        saveSyncSettings({
          ...entries,
          syncauthtoken: authToken,
          syncmandantid: trimmedText(client.mandantId) || undefined,
        });
        this.takeStored(entries);
        this.setState({
          syncauthtoken: authToken,
          pairDialogOpen: false,
          pairPin: "",
          snackbar: t("sync.paired"),
        });
        restartSyncService();
      },
      (error) => this.setState({ pairPinError: describeFailure(error, t("sync.pairingFailed")) }),
    );
  };

  /** Where the server is stays: with it the till can be paired again. */
  readonly onUnpair = (): Promise<void> =>
    this.run(
      "unpairing",
      async () => {
        // Only the token and the mandant id are blanked; the address is not part of this call.
        saveSyncSettings({ syncauthtoken: "", syncmandantid: "" });
        this.setState({ syncauthtoken: "", pairError: "" });
        restartSyncService();
      },
      (error) => this.setState({ snackbar: describeFailure(error, t("sync.unpairFailed")) }),
    );
}
