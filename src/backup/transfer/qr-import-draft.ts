/*
 * Keeps the state of the dialog that takes over settings from a scanned code or a picked file. A
 * read text is parsed, the groups found in it are all chosen at first, and each further choice
 * recomputes the preview and its error. Nothing is stored until `apply`, which passes the loaded
 * settings and the chosen groups on and reports a failure in the state instead of throwing.
 */
import { StateHolder } from "../../base/state-holder";
import { errorMessage } from "../../base/values";
import { t } from "../../i18n";
import { describeFailure } from "../../i18n/failure-text";
import { nativeModule } from "../../platform/platform";
import type { QrCodeScanError } from "../../platform/qr-code-scan";
import { describeWrongSetting } from "./qr-checks";
import { groupsForSettingsKeys, type SettingsQrGroup } from "./qr-groups";
import { applySettingsQrPayload } from "./qr-import";
import { filterSettingsByGroups, parseSettingsQrPayload, type TransferredSettings } from "./qr-payload";

export interface QrImportState {
  /** Null: nothing is loaded yet. */
  settings: TransferredSettings | null;
  /** Of which the settings have something. */
  availableGroups: readonly SettingsQrGroup[];
  groups: readonly SettingsQrGroup[];
  /** What would be stored. */
  previewKeys: readonly string[];
  error: string;
  /** The user is choosing or scanning. */
  busy: boolean;
}

/**
 * Spread over the state, this clears everything that came from a loaded code but leaves `error`
 * and `busy` alone.
 */
const EMPTY = { settings: null, availableGroups: [], groups: [], previewKeys: [] };

const SOURCE_ERRORS: Record<QrCodeScanError, string> = {
  QR_SCAN_CANCELLED: "qrScanCancelled",
  QR_SCAN_UNAVAILABLE: "qrScanUnavailable",
  QR_SCAN_REFUSED: "qrScanRefused",
  QR_FILE_CANCELLED: "qrFileCancelled",
  QR_FILE_NO_QR: "qrFileNoQr",
};

/** What two tills must not have in common while both sell. */
const OWN_SETTINGS: readonly [groups: readonly SettingsQrGroup[], key: string][] = [
  [["baseinfo", "txcnt"], "qrOwnPrefix"],
  [["tse"], "qrOwnSerial"],
  [["sync"], "qrOwnPairing"],
  [["sumup"], "qrOwnReader"],
];

/** Tells what to change after taking over these groups, in the text of `key`; empty: nothing. */
export function describeOwnSettings(groups: readonly SettingsQrGroup[], key = "qrOwnSettings"): string {
  // One matching group is enough, and each entry counts once: "baseinfo" with "txcnt" and "tse"
  // gives two changes, the prefix and the serial.
  const due = OWN_SETTINGS.filter(([owning]) => owning.some((group) => groups.includes(group)));
  const changes = due.map(([, change]) => t(`importExport.${change}`)).join("; ");
  // With no changes, the joined text is empty and is returned as it is, without the sentence
  // around it.
  return changes && t(`importExport.${key}`, { changes });
}

export const isQrScanAvailable = (): boolean => nativeModule("QrCodeScan") !== undefined;

/** One opening of the import dialog. */
export class QrImportDraft extends StateHolder<QrImportState> {
  constructor() {
    super({ ...EMPTY, error: "", busy: false });
  }

  readonly onScan = (): Promise<void> =>
    this.load("qrScanUnavailable", "qrScanFailed", (module) =>
      module.scan({ hint: t("importExport.qrScanCameraHint"), cancel: t("common.cancel") }),
    );

  readonly onPickFile = (): Promise<void> =>
    this.load("qrFileUnavailable", "qrFileFailed", (module) => module.pickFile());

  private async load(
    unavailableKey: string,
    failureKey: string,
    read: (module: NonNullable<ReturnType<typeof nativeModule<"QrCodeScan">>>) => Promise<string>,
  ): Promise<void> {
    const module = nativeModule("QrCodeScan");
    // One source at a time: a call during a scan or a file choice is dropped.
    if (this.getState().busy) return;
    if (!module) {
      this.setState({ error: t(`importExport.${unavailableKey}`) });
      return;
    }
    this.setState({ busy: true, error: "" });
    try {
      this.take(await read(module));
    } catch (error) {
      // The known codes, cancelling among them, have their own text and aren't logged. Another
      // error is logged and shown by its message, with the failure text of this source to fall
      // back on. Settings loaded earlier stay in place in both cases.
      const key = SOURCE_ERRORS[(error as { code?: QrCodeScanError }).code!];
      if (!key) console.error("[SettingsQrImport] Nothing read:", error);
      this.setState({ error: key ? t(`importExport.${key}`) : errorMessage(error, t(`importExport.${failureKey}`)) });
    } finally {
      this.setState({ busy: false });
    }
  }

  private take(text: string): void {
    const parsed = parseSettingsQrPayload(text);
    if (!parsed.ok) {
      // Unlike a cancelled scan, a text that was read but can't be used also drops the settings
      // loaded before it.
      this.setState({ ...EMPTY, error: t(`importExport.qrError.${parsed.error}`) });
      return;
    }
    const availableGroups = groupsForSettingsKeys(parsed.keys);
    // The settings must be in the state before `chooseGroups` runs, because it filters what it
    // finds there.
    this.setState({ settings: parsed.settings, availableGroups });
    this.chooseGroups(availableGroups);
  }

  readonly chooseGroups = (groups: readonly SettingsQrGroup[]): void => {
    const chosen = filterSettingsByGroups(this.getState().settings ?? {}, groups);
    // Checks the chosen groups alone: a wrong SMTP port stops being an error once the email group
    // is left out.
    const error = groups.length > 0 ? describeWrongSetting(chosen) : t("importExport.qrNoGroupsSelected");
    this.setState({ groups, previewKeys: Object.keys(chosen), error });
  };

  /** Answers the keys that were written; null where the dialog has to tell what went wrong. */
  readonly apply = (): string[] | null => {
    const { settings, groups } = this.getState();
    try {
      // With nothing loaded, this writes nothing and answers an empty list, not null. The settings
      // are checked once more inside, so a wrong one ends in the catch even if the dialog's error
      // was ignored.
      return applySettingsQrPayload(settings ?? {}, { groups });
    } catch (error) {
      console.error("[SettingsQrImport] Settings not applied:", error);
      this.setState({ error: describeFailure(error, t("importExport.qrFileFailed")) });
      return null;
    }
  };
}
