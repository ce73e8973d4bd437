/*
 * Keeps the state of the dialog that shows the till's settings as a QR code and prints or shares
 * it. Each choice of groups rebuilds payload text, keys and error together, so they always
 * describe the same choice. Printing and sharing run through one wrapper, which takes the text
 * from the state, draws a bitmap of its own size for it and turns the outcome into a message.
 */
import { StateHolder } from "../../base/state-holder";
import { errorMessage } from "../../base/values";
import { t } from "../../i18n";
import { sharePng } from "../../platform/share-png";
import { RECEIPT_BITMAP_WIDTH } from "../../printing/receipt-render";
import { printBitmap } from "../../printing/service";
import { buildSettingsQrBitmap } from "./qr-bitmap";
import {
  groupsForSettingsKeys,
  normalizeSettingsQrGroups,
  SETTINGS_QR_GROUP_IDS,
  type SettingsQrGroup,
} from "./qr-groups";
import { buildSettingsQrPayload, SETTINGS_QR_MARKER } from "./qr-payload";

const FILE_NAME = "orvane-settings-qr.png";
/**
 * Upper bounds for the code with its quiet zone, in pixels, as both uses draw at a pixel ratio of
 * 1. Modules get whole pixels: a code of 57 modules has a side of 57 + 8 = 65, which gives 7
 * pixels each and 455 in all when shared, 8 and 520 when printed. A very dense code exceeds the
 * bound, since a module keeps at least 3 pixels.
 */
const SHARED_SIDE = 512;
const PRINTED_SIDE = 520;

export interface QrExportState {
  groups: readonly SettingsQrGroup[];
  /** Empty: there is nothing to show. */
  payloadText: string;
  /** In the code. */
  keys: readonly string[];
  /** Why there is no code. */
  error: string;
  printing: boolean;
  sharing: boolean;
  actionError: string;
  actionSuccess: string;
}

const GROUP_LABELS: Record<SettingsQrGroup, string> = {
  baseinfo: "qrGroupBaseInfo",
  email: "qrGroupEmail",
  tse: "qrGroupTse",
  sync: "qrGroupSync",
  sumup: "qrGroupSumUp",
  s3backup: "qrGroupS3Backup",
  txcnt: "qrGroupTxCnt",
  customlang: "qrGroupCustomLang",
  customtheme: "qrGroupCustomTheme",
};

export const labelOfSettingsQrGroup = (group: SettingsQrGroup) => t(`importExport.${GROUP_LABELS[group]}`);

export function formatSettingsQrGroupLabels(groups: readonly SettingsQrGroup[]): string {
  // Normalizing puts the labels in the usual order and drops repeats, whatever order the groups
  // were ticked in.
  return normalizeSettingsQrGroups(groups).map(labelOfSettingsQrGroup).join(", ");
}

/** One opening of the export dialog. */
export class QrExportDraft extends StateHolder<QrExportState> {
  constructor() {
    // Settings are read while the code is built, here and at each choice of groups. What is saved
    // in between doesn't appear until the next choice.
    super({
      groups: SETTINGS_QR_GROUP_IDS,
      ...buildCode(SETTINGS_QR_GROUP_IDS),
      printing: false,
      sharing: false,
      actionError: "",
      actionSuccess: "",
    });
  }

  readonly chooseGroups = (groups: readonly SettingsQrGroup[]): void =>
    this.setState({ groups, ...buildCode(groups), actionError: "", actionSuccess: "" });

  /** Only the groups that have something in the code. */
  readonly getCaption = (): string => formatSettingsQrGroupLabels(groupsForSettingsKeys(this.getState().keys));

  readonly onPrint = (): Promise<void> =>
    this.run("printing", "qrPrintFailed", async (text, caption) => {
      await printBitmap(
        buildSettingsQrBitmap(text, {
          canvasWidth: RECEIPT_BITMAP_WIDTH,
          maxCssSize: PRINTED_SIDE,
          padTop: 16,
          padBottom: 32,
          pixelRatio: 1,
          caption,
        }),
      );
      return t("importExport.qrPrintSuccess");
    });

  readonly onShare = (): Promise<void> =>
    this.run("sharing", "qrShareFailed", async (text, caption) => {
      const { dataUrl } = buildSettingsQrBitmap(text, { maxCssSize: SHARED_SIDE, pixelRatio: 1, caption });
      const places = await sharePng(dataUrl, "", FILE_NAME);
      // No list at all counts as a failure and goes to the catch in `run`; an empty list is a
      // success without a message.
      if (!places) throw new Error(t("importExport.qrShareUnavailable"));
      return places.length > 0 ? `${t("importExport.savedPath")}: ${places.join(", ")}` : "";
    });

  /** The work answers the message of its success. */
  private async run(
    flag: "printing" | "sharing",
    failureKey: string,
    work: (text: string, caption: string) => Promise<string>,
  ): Promise<void> {
    const { payloadText, printing, sharing } = this.getState();
    // Either flag blocks both actions, so a second tap during printing or sharing does nothing.
    if (!payloadText || printing || sharing) return;
    this.setState({ [flag]: true, actionError: "", actionSuccess: "" });
    try {
      this.setState({ actionSuccess: await work(payloadText, this.getCaption()) });
    } catch (error) {
      console.error(`[SettingsQrExport] ${flag} failed:`, error);
      this.setState({ actionError: errorMessage(error, t(`importExport.${failureKey}`)) });
    } finally {
      // Runs after failures too. A flag left set would block both actions for as long as this
      // draft lives.
      this.setState({ [flag]: false });
    }
  }
}

function buildCode(groups: readonly SettingsQrGroup[]): Pick<QrExportState, "payloadText" | "keys" | "error"> {
  const nothing = (reasonKey: string) => ({ payloadText: "", keys: [], error: t(`importExport.${reasonKey}`) });
  // Needs its own check: an empty choice would otherwise give a payload with nothing but the
  // marker and be reported as having no settings.
  if (groups.length === 0) return nothing("qrNoGroupsSelected");
  const payload = buildSettingsQrPayload({ groups });
  // The marker is in every payload, so it mustn't count as content.
  const keys = Object.keys(payload).filter((key) => key !== SETTINGS_QR_MARKER);
  if (keys.length === 0) return nothing("qrExportEmpty");
  return { payloadText: JSON.stringify(payload), keys, error: "" };
}
