/*
 * Holds the state of the TSE settings form and carries out its actions, for a cloud TSE and for
 * one in an Epson printer. Typed values live in `entries` and stored ones in `saved`;
 * loadSavedSettings fills both and works out which mode and printer to show. Pairing, probing,
 * activating, disconnecting, time sync and TAR export go through the inherited `run` with a busy
 * flag and a failure handler. A change of mode or printer is instead stored at once by `store`,
 * which then restarts the TSE service.
 */
import { enqueueTseTarS3Backup } from "../../backup/service";
import { errorMessage, toRecord } from "../../base/values";
import { t } from "../../i18n";
import { downloadBytesFile } from "../../i18n/custom-files";
import { describeFailure } from "../../i18n/failure-text";
import { getDeployment } from "../../platform/deployment";
import { FILE_SAVE_CANCELLED } from "../../platform/settings-file";
import { type EpsonPrinterConfig, getPrinterSettings, isUsbTarget } from "../../storage/settings/printer";
import {
  getTsePrinterHost,
  getTseSettings,
  isTseCapablePrinter,
  saveTseSettings,
  type TseSettings,
  toTseHost,
} from "../../storage/settings/tse";
import { FormEditor, type FormState, isValidHost, isValidPort } from "../../widgets/form-state";
import type { TseArchive } from "../archive-reader";
import { isValidTseBindPin, pairWithTseServer } from "../cloud/cloud-binding";
import { formatBytes } from "../display-texts";
import { explainTseFailure } from "../failure-texts";
import {
  activateEpsonTse,
  disconnectEpsonTse,
  exportEpsonTseTar,
  getTseStatus,
  onTseStatusChange,
  probePrinterTse,
  refreshTseStatus,
  restartTseService,
  syncEpsonTseTime,
} from "../service";
import type { TseStatus } from "../status";

/**
 * Each name must also be a key of TseSettings with a string value, since readEntries looks the
 * settings up by it and trimAll trims the result. TseEntryName is derived from this list, so a
 * name added here becomes part of the type, the form's entries and both of those functions.
 */
const ENTRY_NAMES = [
  "serverHost",
  "serverPort",
  "bindPin",
  "cashRegisterId",
  "epsonPort",
  "epsonSecretKey",
  "epsonPuk",
  "epsonAdminPin",
  "epsonTimeAdminPin",
] as const;
/**
 * What onSave stores. Epson fields typed meanwhile stay unsaved, because they are not in this
 * list.
 */
const CLOUD_ENTRIES: readonly TseEntryName[] = ["serverHost", "serverPort", "bindPin", "cashRegisterId"];

export type TseEntryName = (typeof ENTRY_NAMES)[number];
export type TseEntries = Record<TseEntryName, string>;

/**
 * Each name is both a boolean field of the state and what `run` is told to mark as busy; onUnpair
 * sets its flag by hand.
 */
type BusyFlag =
  | "saving"
  | "unpairing"
  | "epsonProbing"
  | "epsonActivating"
  | "epsonDisconnecting"
  | "epsonSyncingTime"
  | "epsonExportingTar";

/**
 * `entries` may be ahead of `saved` while somebody types. Whatever decides if a TSE is in use has
 * to read `saved`, as isEpsonTseActive does.
 */
export interface TseEditorState extends FormState<TseEntryName>, Record<BusyFlag, boolean> {
  tseMode: TseSettings["tseMode"];
  /** The printers that can hold a TSE. */
  networkPrinters: EpsonPrinterConfig[];
  /**
   * Empty when no listed printer matches the stored settings, even if printerIp holds an address.
   */
  epsonPrinterId: string;
  /** Address of that printer; a USB printer's begins with "USB:". */
  printerIp: string;
  authToken: string;
  epsonEnabled: boolean;
  pairError: string;
  epsonError: string;
  tseStatus: TseStatus;
  /**
   * File name of the last export, with "Downloads/" before it if it went to the public downloads;
   * empty until an export succeeds.
   */
  lastTarExportLocation: string;
}

function readEntries(settings: TseSettings): TseEntries {
  return Object.fromEntries(ENTRY_NAMES.map((name) => [name, settings[name]])) as TseEntries;
}

function trimAll(entries: TseEntries): TseEntries {
  return Object.fromEntries(ENTRY_NAMES.map((name) => [name, entries[name].trim()])) as TseEntries;
}

/** A till that is bound with a semicolon in its id stays so; only its QR codes can't be read. */
function checkCashRegisterId({ cashRegisterId }: TseEntries): string | false {
  // Answers with a text key or false, the form that `check` takes for a field. "  " gives the id
  // error, "KASSE;1" the semicolon error and "KASSE-1" false.
  if (!cashRegisterId.trim()) return "tse.cashRegisterIdError";
  return cashRegisterId.includes(";") && "tse.semicolonError";
}

export function isCloudTseBound({ authToken }: Pick<TseEditorState, "authToken">): boolean {
  return authToken.trim() !== "";
}

/** Goes by what is stored: a half-typed field neither ends nor begins the use of a TSE. */
export function isEpsonTseActive({ epsonEnabled, printerIp, saved }: TseEditorState): boolean {
  // printerIp is no typed entry: it comes from the stored settings or from a printer choice that
  // was just stored, so it can be read straight from the state.
  return epsonEnabled && [printerIp, saved.cashRegisterId, saved.epsonTimeAdminPin].every((value) => value.trim());
}

/** What the TSE settings form knows and does. */
export class TseSettingsEditor extends FormEditor<TseEntryName, TseEditorState> {
  constructor() {
    // The values given to super are only a valid start, as `this` can't be used before that call.
    // The mode, printers, address and token are put in by loadSavedSettings right after it.
    const entries = readEntries(getTseSettings());
    super({
      tseMode: "",
      networkPrinters: [],
      epsonPrinterId: "",
      printerIp: "",
      authToken: "",
      epsonEnabled: false,
      entries,
      saved: entries,
      entryErrors: {},
      pairError: "",
      epsonError: "",
      tseStatus: getTseStatus(),
      snackbar: "",
      lastTarExportLocation: "",
      saving: false,
      unpairing: false,
      epsonProbing: false,
      epsonActivating: false,
      epsonDisconnecting: false,
      epsonSyncingTime: false,
      epsonExportingTar: false,
    });
    this.loadSavedSettings();
  }

  /** Follows the TSE's status until the answer is called. */
  readonly show = (): (() => void) => {
    // Listening starts before the refresh is asked for, so that a status arriving from it finds
    // the listener in place.
    const stop = onTseStatusChange((tseStatus) => this.setState({ tseStatus }));
    const { authToken, printerIp } = this.getState();
    // Without a token and a printer address there is no TSE to ask.
    if (authToken.trim() || printerIp) this.refreshStatus();
    return stop;
  };

  readonly refreshStatus = (): void => {
    // Runs unasked when the form opens, so a failure is dropped here; onRefreshStatus is the one
    // that reports it to the user.
    refreshTseStatus().catch(() => {});
  };

  /** What is on display stays, so a failure would pass unnoticed. */
  readonly onRefreshStatus = async (): Promise<void> => {
    // The same message again gets its full time.
    this.dismissSnackbar();
    try {
      await refreshTseStatus();
    } catch (error) {
      // If explainTseFailure has no text for the message, the raw message is shown instead of an
      // empty snackbar.
      const message = errorMessage(error);
      this.setState({ snackbar: explainTseFailure(message) || message });
    }
  };

  protected override clearFormError(): void {
    // The computed key picks the error that belongs to the mode on display; the other mode's error
    // stays as it is.
    this.setState({ [this.getState().tseMode === "cloud" ? "pairError" : "epsonError"]: "" });
  }

  /**
   * Replaces `entries` and `saved` together, so whatever was typed but not stored is lost. Call it
   * only after the store has been written, or where that loss is meant.
   */
  loadSavedSettings(): void {
    const stored = getTseSettings();
    const printer = getPrinterSettings();
    const networkPrinters = printer.printers.filter(isTseCapablePrinter);
    // The engine asks the printer that the stored settings lead to, so that is the one to show.
    const printerIp = getTsePrinterHost(stored, printer);
    const chosen =
      networkPrinters.find(({ id }) => id === stored.epsonPrinterId) ??
      networkPrinters.find((each) => toTseHost(each) === printerIp);
    const entries = readEntries(stored);
    // Settings taken over from another till lack its login.
    const isCloudMeant = stored.authToken.trim() !== "" || (stored.serverHost.trim() !== "" && !stored.epsonEnabled);
    // A stored mode wins over the guess. Without one, a token means cloud, and so does a server
    // host while Epson is off; a host with Epson on, or nothing stored at all, gives "epson".
    this.setState({
      tseMode: stored.tseMode || (isCloudMeant ? "cloud" : "epson"),
      networkPrinters,
      epsonPrinterId: chosen?.id ?? "",
      printerIp,
      authToken: stored.authToken,
      epsonEnabled: stored.epsonEnabled,
      entries,
      saved: entries,
    });
  }

  /**
   * Takes effect at once and needs no save button; typed entries of either mode are left alone.
   */
  readonly onChangeTseMode = (tseMode: "cloud" | "epson"): void => {
    this.store({ tseMode }, { tseMode });
  };

  readonly onSelectTsePrinter = (printer: EpsonPrinterConfig): void => {
    // Only the id is stored. The address is worked out from the printer for display, so it can't
    // go stale in the TSE settings.
    const choice = { epsonPrinterId: printer.id };
    this.store(choice, { ...choice, printerIp: toTseHost(printer), epsonError: "" });
  };

  readonly onSave = async (): Promise<void> => {
    const { entries } = this.getState();
    // `check` gets a text key for each wrong field and false for each right one; pairing starts
    // only if all four are false.
    const isComplete = this.check({
      serverHost: !isValidHost(entries.serverHost) && "common.hostError",
      serverPort: !isValidPort(entries.serverPort) && "tse.portError",
      bindPin: !isValidTseBindPin(entries.bindPin) && "tse.bindPinError",
      cashRegisterId: checkCashRegisterId(entries),
    });
    if (!isComplete) return;
    // A blank host that got past the check stops here and is reported for the whole form, not at
    // its field.
    if (!entries.serverHost.trim()) {
      this.setState({ pairError: t("tse.serverHostRequired") });
      return;
    }
    this.setState({ pairError: "" });
    await this.run(
      "saving",
      async () => {
        // Pairing comes before any storing: if the server refuses, the code below is skipped and
        // the earlier binding and token remain stored.
        const { authToken } = await pairWithTseServer(entries);
        const trimmed = trimAll(entries);
        const binding = Object.fromEntries(CLOUD_ENTRIES.map((name) => [name, trimmed[name]]));
        // Token and binding are written in one call, so the token is not stored apart from the
        // host and register id it was issued for.
        saveTseSettings({ ...binding, authToken });
        this.takeStored(binding);
        this.setState({ authToken, pairError: "" });
        // Comes after the save, so that the service restarts with the new binding in the store.
        restartTseService();
      },
      (error) => this.setState({ pairError: describeFailure(error, t("tse.bindFailed")), snackbar: "" }),
    );
  };

  /** Only the token goes; with the rest the till can be bound again. */
  readonly onUnpair = (): void => {
    // All steps here are synchronous, so it does without `run`. The flag is cleared after the
    // catch, which covers success and failure alike.
    this.setState({ unpairing: true });
    try {
      saveTseSettings({ authToken: "" });
      restartTseService();
      this.loadSavedSettings();
      // Without a token, a till that never stored its choice would jump to the printer's TSE.
      this.setState({ tseMode: "cloud", pairError: "" });
    } catch (error) {
      this.setState({ snackbar: describeFailure(error, t("tse.unbindFailed")) });
    }
    this.setState({ unpairing: false });
  };

  readonly onProbePrinterTse = async (): Promise<void> => {
    const { printerIp, entries, saved } = this.getState();
    const epsonPort = entries.epsonPort.trim();
    // A blank port is let through here, while onActivateEpsonTse asks for a valid one unless the
    // printer is on USB.
    if (!printerIp || !this.check({ epsonPort: epsonPort !== "" && !isValidPort(epsonPort) && "tse.portError" }))
      return;
    this.setState({ epsonError: "" });
    await this.run(
      "epsonProbing",
      async () => {
        // The status that follows is asked at the stored port.
        if (epsonPort !== saved.epsonPort) saveTseSettings({ epsonPort });
        this.takeStored({ epsonPort });
        // The answer is not used here; only a rejection matters, which ends as epsonError.
        await probePrinterTse({ host: printerIp, port: epsonPort });
      },
      (error) => this.showEpsonError(error, ""),
    );
  };

  readonly onActivateEpsonTse = async (): Promise<void> => {
    const { entries, epsonPrinterId, printerIp, tseStatus } = this.getState();
    // Goes by the last status received. Only a TSE reported as UNINITIALIZED makes the admin PIN
    // and PUK mandatory; otherwise they are handed over as typed, even if blank.
    const needsSetUp = tseStatus.tseInitializationState === "UNINITIALIZED";
    const trimmed = trimAll(entries);
    this.setState({ epsonError: "" });
    // For a network printer whose TSE is already set up, the port, the register id and the time
    // admin PIN are demanded. On USB the port drops out, as there is none to connect to.
    const isComplete = this.check({
      epsonPort: !isUsbTarget(printerIp) && !isValidPort(entries.epsonPort) && "tse.portError",
      cashRegisterId: checkCashRegisterId(trimmed),
      epsonTimeAdminPin: !trimmed.epsonTimeAdminPin && "tse.epsonTimeAdminPinError",
      epsonAdminPin: needsSetUp && !trimmed.epsonAdminPin && "tse.epsonAdminPinSetupError",
      epsonPuk: needsSetUp && !trimmed.epsonPuk && "tse.epsonPukSetupError",
    });
    if (!isComplete) return;
    await this.run(
      "epsonActivating",
      async () => {
        const { cashRegisterId, epsonPort, epsonSecretKey, epsonPuk, epsonAdminPin, epsonTimeAdminPin } = trimmed;
        // The editor writes no settings itself here. It hands over the trimmed values, with the
        // deployment's secret key in place of a blank one, and afterwards reads the store again so
        // that the form shows what was kept.
        await activateEpsonTse({
          epsonPrinterId,
          cashRegisterId,
          epsonPort,
          epsonSecretKey: epsonSecretKey || getDeployment().epsonTseSecretKey,
          epsonPuk,
          epsonAdminPin,
          epsonTimeAdminPin,
        });
        this.loadSavedSettings();
        this.setState({ epsonError: "", snackbar: t("tse.epsonActivated") });
      },
      (error) => this.showEpsonError(error, t("tse.epsonActivateFailed")),
    );
  };

  readonly onDisconnectEpsonTse = async (): Promise<void> => {
    this.setState({ epsonError: "" });
    await this.run(
      "epsonDisconnecting",
      async () => {
        await disconnectEpsonTse();
        // Reading the store again brings the switch, address and entries in line with the state
        // after disconnecting.
        this.loadSavedSettings();
        // Set after the reload, which leaves the snackbar untouched.
        this.setState({ snackbar: t("tse.epsonDisconnected") });
      },
      (error) => this.setState({ snackbar: describeFailure(error, t("tse.unbindFailed")) }),
    );
  };

  readonly onSyncEpsonTime = async (): Promise<void> => {
    this.setState({ epsonError: "" });
    await this.run(
      "epsonSyncingTime",
      async () => {
        // Changes no settings of the form, so nothing is reloaded afterwards.
        await syncEpsonTseTime();
        this.setState({ snackbar: t("tse.epsonTimeSynced") });
      },
      (error) => this.showEpsonError(error, t("tse.epsonTimeSyncFailed")),
    );
  };

  readonly onExportEpsonTar = async (): Promise<void> => {
    if (!this.getState().entries.epsonAdminPin.trim()) {
      this.setState({ epsonError: t("tse.epsonTarNeedsAdminPin") });
      return;
    }
    this.setState({ epsonError: "" });
    await this.run(
      "epsonExportingTar",
      async () => {
        const archive = await exportEpsonTseTar({ deleteData: false });
        // Queued before the save dialog opens, so the backup is made even if the user then cancels
        // the dialog.
        backUpTar(archive);
        // Colons are not allowed in file names on Windows, so they and the dot become hyphens:
        // T10:20:30.123Z turns into T10-20-30-123Z.
        const proposedName = `epson-tse-export-${new Date().toISOString().replace(/[:.]/g, "-")}.tar`;
        const file = await downloadBytesFile(archive.bytes, proposedName, "application/x-tar", {
          savePicker: true,
        });
        // The name the file was really saved under goes before the proposed one, since the user
        // can change it in the picker.
        const name = file.fileName || proposedName;
        const location = file.savedToPublicDownloads ? `Downloads/${name}` : name;
        const exported = t("tse.epsonTarExported", { size: formatBytes(archive.bytes.length) });
        this.setState({ lastTarExportLocation: location, snackbar: `${exported} (${location})` });
      },
      (error) => {
        // Closing the save dialog is the user's choice, so it shows no error and logs nothing.
        if (toRecord(error).code === FILE_SAVE_CANCELLED) return;
        console.error("[TseSettingsForm] Epson TAR export failed:", error);
        this.showEpsonError(error, t("tse.epsonTarExportFailed"));
      },
    );
  };

  private showEpsonError(error: unknown, fallback: string): void {
    // An empty fallback, as the probe passes, is replaced by the error's own text, so there is
    // something to show.
    this.setState({ epsonError: describeFailure(error, fallback || String(error)) });
  }

  private store(settings: Parameters<typeof saveTseSettings>[0], changes: Partial<TseEditorState>): void {
    try {
      // The order matters: the state changes only once saving has worked, so the form doesn't show
      // a choice that was not kept. If saving throws, the service isn't restarted either, and the
      // snackbar tells why.
      saveTseSettings(settings);
      this.setState(changes);
      restartTseService();
    } catch (error) {
      this.setState({ snackbar: describeFailure(error) });
    }
  }
}

/** The user's own copy matters more: it neither waits for the backup nor fails with it. */
function backUpTar(archive: TseArchive): void {
  // Not awaited, so it needs its own catch; otherwise a failed backup would be an unhandled
  // rejection.
  enqueueTseTarS3Backup({ ...archive, source: "epson" }).catch((error) =>
    console.error("[TseSettingsForm] TSE archive not backed up:", error),
  );
}
