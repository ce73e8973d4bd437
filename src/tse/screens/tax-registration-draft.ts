/*
 * Holds the entries of one tax registration dialog and turns them into a sheet that is printed or
 * shared as a PNG. Edits pass through change, which cleans the device count and clears old
 * feedback. Printing and sharing each build the sheet afresh from the current state and the
 * subject passed in, so neither works with outdated entries. Both run through one wrapper that
 * lets a single output work at a time and writes its outcome into the feedback fields.
 */
import { StateHolder } from "../../base/state-holder";
import { errorMessage } from "../../base/values";
import { t } from "../../i18n";
import { sharePng } from "../../platform/share-png";
import { printBitmap } from "../../printing/service";
import type { TseStatus } from "../status";
import { buildTseTaxRegistrationBitmap, type TseTaxRegistrationBitmap } from "./registration/registration-bitmap";
import { buildTseTaxRegistrationText } from "./registration/registration-sheet";
import {
  collectTseTaxRegistrationData,
  getEarliestReceiptDate,
  type TseTaxRegistrationData,
} from "./registration/tax-registration-data";

const FILE_NAME = "kassenmeldung-146a-ao.png";
const MAX_DEVICE_COUNT_DIGITS = 4;

export interface TaxRegistrationEntries {
  filingType: "registration" | "deregistration";
  deviceCount: string;
  acquisitionDate: string;
  commissioningDate: string;
  decommissioningDate: string;
  decommissioningReason: string;
  bsiCertIdOverride: string;
}

export interface TaxRegistrationState extends TaxRegistrationEntries {
  printing: boolean;
  sharing: boolean;
  feedbackError: string;
  feedbackSuccess: string;
}

/** What the opener knows. */
export interface TaxRegistrationSubject {
  /** Possibly not saved yet. */
  cashRegisterId: string;
  tseStatus?: TseStatus;
}

export interface TaxRegistrationSheet {
  data: TseTaxRegistrationData;
  /**
   * Drawn from the same data object, so picture and shared text agree.
   */
  bitmap: TseTaxRegistrationBitmap;
}

/** One opening of the dialog. Nothing of it is stored. */
export class TaxRegistrationDraft extends StateHolder<TaxRegistrationState> {
  constructor() {
    super({
      filingType: "registration",
      deviceCount: "1",
      acquisitionDate: "",
      commissioningDate: getEarliestReceiptDate(),
      decommissioningDate: "",
      decommissioningReason: "",
      bsiCertIdOverride: "",
      printing: false,
      sharing: false,
      feedbackError: "",
      feedbackSuccess: "",
    });
  }

  readonly change = (entries: Partial<TaxRegistrationEntries>): void => {
    const { deviceCount } = entries;
    // Drops all but digits and then cuts to four, so "12a345" becomes "1234". Without a
    // deviceCount in the entries this stays undefined, and the spread below leaves the stored
    // count alone.
    const digits = deviceCount?.replace(/\D/g, "").slice(0, MAX_DEVICE_COUNT_DIGITS);
    this.setState({
      ...entries,
      ...(digits !== undefined && { deviceCount: digits }),
      feedbackError: "",
      feedbackSuccess: "",
    });
  };

  buildSheetPayload({ cashRegisterId, tseStatus }: TaxRegistrationSubject): TaxRegistrationSheet {
    const { bsiCertIdOverride, ...entries } = this.getState();
    // An empty cash register id and a blank certificate override go in as undefined, not as empty
    // text.
    const data = collectTseTaxRegistrationData({
      tseStatus,
      overrides: {
        ...entries,
        cashRegisterId: cashRegisterId || undefined,
        bsiCertId: bsiCertIdOverride.trim() || undefined,
      },
    });
    return { data, bitmap: buildTseTaxRegistrationBitmap(data) };
  }

  onPrint(subject: TaxRegistrationSubject, isPrinterAvailable: boolean): Promise<void> {
    return this.run("printing", "tse.taxRegPrintFailed", async () => {
      // Thrown inside the work, so that run turns it into feedbackError and resets the flag. No
      // bitmap is built in this case.
      if (!isPrinterAvailable) throw new Error(t("tse.taxRegNoPrinter"));
      await printBitmap(this.buildSheetPayload(subject).bitmap);
      return t("tse.taxRegPrintSuccess");
    });
  }

  onShareOrSave(subject: TaxRegistrationSubject): Promise<void> {
    return this.run("sharing", "tse.taxRegShareFailed", async () => {
      const { data, bitmap } = this.buildSheetPayload(subject);
      const places = await sharePng(bitmap.dataUrl, buildTseTaxRegistrationText(data), FILE_NAME);
      // A missing result counts as failure, whereas an empty list is a success without a message.
      if (!places) throw new Error(t("tse.taxRegShareFailed"));
      return places.length > 0 ? `${t("tse.taxRegSavedPng")}: ${places.join(", ")}` : "";
    });
  }

  /** The work answers the message of its success. */
  private async run(flag: "printing" | "sharing", failureKey: string, work: () => Promise<string>): Promise<void> {
    const { printing, sharing } = this.getState();
    // No await lies between this check and setting the flag, so two quick taps can't both get
    // through. The second call returns without feedback.
    if (printing || sharing) return;
    this.setState({ [flag]: true, feedbackError: "", feedbackSuccess: "" });
    try {
      this.setState({ feedbackSuccess: await work() });
    } catch (error) {
      this.setState({ feedbackError: errorMessage(error, t(failureKey)) });
    } finally {
      // Needed after failure as well: a flag left on would block both outputs for good.
      this.setState({ [flag]: false });
    }
  }
}
