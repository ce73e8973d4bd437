/*
 * Holds the state and actions behind the printer settings: the stored list with its two roles, and
 * a draft of the one printer being added or edited. Field changes and device picks touch only the
 * draft; checkDraft turns it into a printer or puts errors below the fields. Every change to the
 * list goes through store, which writes printers and TSE role in one transaction, reloads the
 * state from storage and restarts the services. Device searches run beside this and fill their own
 * lists.
 */
import { callSafely } from "../../base/status-holder";
import { t } from "../../i18n";
import { describeFailure } from "../../i18n/failure-text";
import type { EpsonBleDevice, EpsonUsbDevice } from "../../platform/epson-printer";
import { runInTransaction } from "../../storage/database";
import {
  DEFAULT_EPSON_PRINT_DENSITY,
  DEFAULT_EPSON_PRINT_SPEED,
  type EpsonPrinterConfig,
  getPrinterSettings,
  type PrinterTransport,
  savePrinterSettings,
} from "../../storage/settings/printer";
import { getTseSettings, isCloudTseConfigured, isTseCapablePrinter, saveTseSettings } from "../../storage/settings/tse";
import { toReachableHost } from "../../storage/settings/values";
import { restartTseService } from "../../tse/service";
import { FormEditor, type FormState } from "../../widgets/form-state";
import {
  discoverEpsonBlePrinters,
  discoverEpsonUsbPrinters,
  isEpsonBleAvailable,
  requestEpsonUsbPermission,
} from "../epson/native-printer";
import { restartPrinterService } from "../service";
import type { TemplateTexts } from "./template-editors";

/**
 * The USB target that names no particular device. Empty targets are turned into it, so a USB
 * printer can be saved without a device being picked.
 */
const ANY_USB = "USB:";

type EntryName = "name" | "ip" | "bleTarget" | "usbTarget";
type Tuning = Pick<EpsonPrinterConfig, "printSpeed" | "printDensity">;

const EMPTY_ENTRIES: Record<EntryName, string> = { name: "", ip: "", bleTarget: "", usbTarget: ANY_USB };

/**
 * Everything that closing the editor resets. The printer list, the search results and the snackbar
 * are left out on purpose of that reset and survive it.
 */
const EMPTY_DRAFT = {
  /** Empty while the editor adds a new printer. */
  editingId: "",
  transport: "network" as PrinterTransport,
  /** The name of the device that was picked last. */
  deviceName: "",
  printSpeed: DEFAULT_EPSON_PRINT_SPEED,
  printDensity: DEFAULT_EPSON_PRINT_DENSITY,
  entries: EMPTY_ENTRIES,
  /** What the fields held when the editor opened. */
  saved: EMPTY_ENTRIES,
  entryErrors: {},
};

/**
 * Both ids are empty when no printer can take the role.
 */
interface StoredPrinters {
  printers: EpsonPrinterConfig[];
  receiptPrinterId: string;
  tsePrinterId: string;
}

export interface PrintersState extends StoredPrinters, Tuning, FormState<EntryName> {
  editingId: string;
  transport: PrinterTransport;
  deviceName: string;
  scanningBle: boolean;
  /** Undefined until a search has succeeded. */
  bleDevices: EpsonBleDevice[] | undefined;
  scanningUsb: boolean;
  /** Undefined until a search has ended. */
  usbDevices: EpsonUsbDevice[] | undefined;
  saving: boolean;
}

/** Four parts of one to three digits; leading zeros are kept as they were typed. */
export function isValidIpv4(text: string): boolean {
  // The digit test also rejects empty parts: "192.168..1" has four parts, but the third has no
  // digit. "001" counts as 1 and passes, 256 is over the limit.
  const parts = text.trim().split(".");
  return parts.length === 4 && parts.every((part) => /^\d{1,3}$/.test(part) && Number(part) <= 255);
}

/**
 * A USB printer that could serve the TSE is offered only where the native printer module is
 * available.
 */
export function isTseSelectablePrinter(printer: EpsonPrinterConfig | null | undefined): boolean {
  return isTseCapablePrinter(printer) && (printer?.transport !== "usb" || isEpsonBleAvailable());
}

/** Each role falls to the first printer that can have it when the chosen one is gone. */
function resolveRoles({ printers, receiptPrinterId, tsePrinterId }: StoredPrinters): StoredPrinters {
  // With a BLE printer A and network printers B and C, removing B moves its receipt role to A and
  // its TSE role to C. No candidates give an empty id.
  const pick = (candidates: EpsonPrinterConfig[], id: string) =>
    (candidates.find((printer) => printer.id === id) ?? candidates[0])?.id ?? "";
  return {
    printers,
    receiptPrinterId: pick(printers, receiptPrinterId),
    tsePrinterId: pick(printers.filter(isTseSelectablePrinter), tsePrinterId),
  };
}

/**
 * A stored id may name a printer that is gone or can't have the role, so roles are resolved on
 * reading too. The result is only shown here; nothing is written back.
 */
function readStored(): StoredPrinters {
  const { printers, receiptPrinterId } = getPrinterSettings();
  return resolveRoles({ printers, receiptPrinterId, tsePrinterId: getTseSettings().epsonPrinterId.trim() });
}

/** The receipt printers of the settings form: their list, whose changes are stored at once, and the one being edited. */
export class PrintersEditor extends FormEditor<EntryName, PrintersState> {
  constructor() {
    super({
      ...readStored(),
      ...EMPTY_DRAFT,
      snackbar: "",
      scanningBle: false,
      bleDevices: undefined,
      scanningUsb: false,
      usbDevices: undefined,
      saving: false,
    });
  }

  /**
   * Also handed to other sections of the form, so that they share one snackbar.
   */
  readonly showMessage = (snackbar: string): void => this.setState({ snackbar });

  readonly onSelectReceiptPrinter = (receiptPrinterId: string): void => {
    this.storeList({ receiptPrinterId });
  };

  /**
   * An id that can't have the role is not stored: the first selectable printer takes its place.
   */
  readonly onSelectTsePrinter = (tsePrinterId: string): void => {
    this.storeList({ tsePrinterId });
  };

  /**
   * Changes a printer in the list and stores it at once, unlike onChangeTuning, which changes the
   * draft.
   */
  readonly onUpdatePrinterTuning = (id: string, tuning: Partial<Tuning>): void => {
    const { printers, editingId } = this.getState();
    const isStored = this.storeList({
      printers: printers.map((printer) => (printer.id === id ? { ...printer, ...tuning } : printer)),
    });
    // The open draft must follow, or saving it later would write the old tuning back.
    if (isStored && editingId === id) this.setState(tuning);
  };

  readonly onRemovePrinter = (id: string): void => {
    const { printers, editingId } = this.getState();
    const isRemoved = this.storeList(
      { printers: printers.filter((printer) => printer.id !== id) },
      t("printer.printerRemoved"),
    );
    // A draft left open would carry an id that no printer has, and replaceEdited would then drop
    // it without a word.
    if (isRemoved && editingId === id) this.onCancelEdit();
  };

  readonly onEditPrinter = (printer: EpsonPrinterConfig): void => {
    const { transport, name, ip, bleTarget, usbTarget, bleName, printSpeed, printDensity } = printer;
    // The same object becomes entries and saved, so a printer that was just opened has no changed
    // fields.
    const entries = { name, ip, bleTarget, usbTarget: usbTarget || ANY_USB };
    // A showroom printer opens as a network printer and is stored as one when the draft is saved.
    this.setState({
      editingId: printer.id,
      transport: transport === "showroom" ? "network" : transport,
      deviceName: bleName,
      printSpeed,
      printDensity,
      entries,
      saved: entries,
      entryErrors: {},
    });
    if (transport === "usb" && isEpsonBleAvailable()) void this.onScanUsb();
  };

  /**
   * Leaves the snackbar alone, so a message set by the store before it stays visible.
   */
  readonly onCancelEdit = (): void => this.setState(EMPTY_DRAFT);

  /**
   * Entries of the other transports are kept while the user switches back and forth; checkDraft
   * later stores only those of the chosen one.
   */
  readonly onChangeTransport = (transport: PrinterTransport): void => {
    this.setState({ transport, entryErrors: {} });
    if (transport === "usb") void this.onScanUsb();
  };

  readonly onChangeTuning = (tuning: Partial<Tuning>): void => this.setState(tuning);

  /** Adds the printer of the editor, or updates the one that was opened. */
  readonly onSavePrinterDraft = (): void => {
    const printer = this.checkDraft();
    if (!printer) return;
    const { printers, editingId, receiptPrinterId, tsePrinterId } = this.getState();
    // A new printer claims any role that is still free, and storeList takes the TSE role away
    // again if the printer can't have it. A first printer on BLE thus gets the receipts, while the
    // TSE role ends up empty.
    const isStored = this.storeList(
      {
        printers: editingId ? this.replaceEdited(printer) : [...printers, printer],
        receiptPrinterId: receiptPrinterId || printer.id,
        tsePrinterId: tsePrinterId || printer.id,
      },
      t(editingId ? "printer.printerUpdated" : "printer.printerAdded"),
    );
    // When storing fails, the draft stays open with what was typed.
    if (isStored) this.onCancelEdit();
  };

  /** All or nothing: a printer that is open and not right keeps the templates from being stored, too. */
  readonly onSave = (templates: TemplateTexts, onStored: () => void): Promise<void> =>
    this.run(
      "saving",
      async () => {
        const { editingId, printers, receiptPrinterId, tsePrinterId } = this.getState();
        // Only a printer opened from the list is checked and stored here. A new one joins the list
        // through onSavePrinterDraft.
        const printer = editingId ? this.checkDraft() : undefined;
        if (editingId && !printer) {
          // Read again because checkDraft has just set the errors. Only these two fields can fail.
          const { ip, bleTarget } = this.getState().entryErrors;
          this.showMessage(ip || bleTarget || "");
          return;
        }
        const list = printer ? this.replaceEdited(printer) : printers;
        if (!this.store({ printers: list, receiptPrinterId, tsePrinterId }, t("printer.saved"), templates)) return;
        if (printer) this.onCancelEdit();
        // Reached only once everything is stored, so the caller may reload its templates here.
        onStored();
      },
      (error) => this.showMessage(describeFailure(error, t("printer.saveFailed"))),
    );

  /**
   * Clears the last error first. When the search fails, the devices found earlier stay listed.
   */
  readonly onScanBle = async (): Promise<void> => {
    this.showError("bleTarget", "");
    await this.run(
      "scanningBle",
      async () => this.setState({ bleDevices: await discoverEpsonBlePrinters({ durationMs: 5000 }) }),
      (error) => this.showError("bleTarget", describeFailure(error, t("printer.bleScanFailed"))),
    );
  };

  readonly onSelectBleDevice = ({ target, deviceName }: EpsonBleDevice): void =>
    this.pick({ bleTarget: target }, deviceName);

  readonly onScanUsb = async (): Promise<void> => {
    this.showError("usbTarget", "");
    await this.run(
      "scanningUsb",
      async () => this.setState({ usbDevices: await discoverEpsonUsbPrinters({ durationMs: 1500 }) }),
      (error) => {
        // A failed search has ended too: undefined becomes an empty list, while devices from an
        // earlier search are kept.
        this.setState({ usbDevices: this.getState().usbDevices ?? [] });
        this.showError("usbTarget", describeFailure(error, t("printer.usbScanFailed")));
      },
    );
  };

  /** Without a device: whichever is plugged in. */
  readonly onSelectUsbDevice = async (device?: EpsonUsbDevice): Promise<void> => {
    if (!device) {
      this.changeEntry("usbTarget", ANY_USB);
      this.setState({ deviceName: "" });
      return;
    }
    // The device is chosen before permission is asked for, and it stays chosen when permission is
    // denied.
    this.pick({ usbTarget: device.target || ANY_USB }, device.deviceName || device.productName);
    if (!device.target || device.hasPermission) return;
    try {
      const isGranted = await requestEpsonUsbPermission(device.target);
      // Searches again so that the list shows the new permission. The search clears the error of
      // this field, so a denial must be reported after it, and an error of the search itself takes
      // precedence.
      await this.onScanUsb();
      if (!isGranted && !this.getState().entryErrors.usbTarget) {
        this.showError("usbTarget", t("printer.usbPermissionDenied"));
      }
    } catch (error) {
      this.showError("usbTarget", describeFailure(error, t("printer.usbPermissionDenied")));
    }
  };

  /**
   * Takes over a device that was found. Its name fills the name field only when that is empty, so
   * a name the user typed is never replaced.
   */
  private pick(target: Partial<Record<EntryName, string>>, deviceName: string): void {
    const { entries } = this.getState();
    this.setState({
      entries: { ...entries, ...target, name: entries.name || deviceName },
      entryErrors: {},
      deviceName,
    });
  }

  /**
   * Sets the error of one field and keeps the others; an empty text clears it.
   */
  private showError(name: EntryName, text: string): void {
    this.setState({ entryErrors: { ...this.getState().entryErrors, [name]: text } });
  }

  /**
   * Keeps the order of the list, which matters because a vacant role goes to the first printer
   * that fits.
   */
  private replaceEdited(printer: EpsonPrinterConfig): EpsonPrinterConfig[] {
    return this.getState().printers.map((each) => (each.id === printer.id ? printer : each));
  }

  /** The printer as the editor describes it; undefined when something is missing, which then stands below its field. */
  private checkDraft(): EpsonPrinterConfig | undefined {
    const { printers, entries, editingId, deviceName, printSpeed, printDensity, ...state } = this.getState();
    // Without the native module the draft counts as a network printer, whatever transport the
    // state holds, and so needs a valid address.
    const transport = isEpsonBleAvailable() ? state.transport : "network";
    // The number pads of German keyboards and tablets have a comma where others have the dot.
    const ip = entries.ip.trim().replaceAll(",", ".");
    const isTaken = printers.some((each) => each.id !== editingId && toReachableHost(each.ip) === toReachableHost(ip));
    // The format comes first. "192,168,1,256" gets its dots and then fails because 256 is over
    // 255. An empty entry also fails here, before it could match the empty address of a BLE or USB
    // printer.
    const ipError = (!isValidIpv4(ip) && "printer.ipError") || (isTaken && "printer.ipTaken");
    const isComplete = this.check({
      name: false,
      ip: transport === "network" && ipError,
      bleTarget: transport === "ble" && !entries.bleTarget.trim() && "printer.bleTargetError",
      usbTarget: false,
    });
    if (!isComplete) return undefined;
    // Holds the device name for USB as well as for BLE, and stands in for a name left empty.
    const bleName = transport === "network" ? "" : deviceName.trim();
    // Addresses of the other transports are emptied, so a printer has just the one it is reached
    // by. The id of an edited printer must stay, since the roles refer to it.
    return {
      id: editingId || `epson-${Date.now()}`,
      name: entries.name.trim() || bleName,
      transport,
      ip: transport === "network" ? ip : "",
      bleTarget: transport === "ble" ? entries.bleTarget.trim() : "",
      usbTarget: transport === "usb" ? entries.usbTarget.trim() || ANY_USB : "",
      bleName,
      printSpeed,
      printDensity,
    };
  }

  /**
   * Lays the changes over the current state and resolves the roles before storing, so callers can
   * remove a printer without minding who held which role.
   */
  private storeList(changes: Partial<StoredPrinters>, message = ""): boolean {
    const { printers, receiptPrinterId, tsePrinterId } = this.getState();
    return this.store(resolveRoles({ printers, receiptPrinterId, tsePrinterId, ...changes }), message);
  }

  /** Afterwards the form shows what is stored, also when storing failed. */
  private store(stored: StoredPrinters, message: string, templates?: TemplateTexts): boolean {
    try {
      // If the second write fails, the first is undone, and the TSE role can't point to a list
      // that was never stored.
      runInTransaction(() => {
        const { printers, receiptPrinterId, tsePrinterId } = stored;
        savePrinterSettings({ printers, receiptPrinterId, ...templates });
        saveTseSettings({ epsonPrinterId: tsePrinterId });
      });
    } catch (error) {
      this.showMessage(describeFailure(error, t("printer.saveFailed")));
      // With the database gone, there is nothing to reload either.
      callSafely(() => this.setState(readStored()));
      return false;
    }
    this.setState(readStored());
    if (message) this.showMessage(message);
    // Not awaited, and its failure is ignored: the result of this method speaks only of storing.
    restartPrinterService().catch(() => {});
    // The TSE may sit in the printer that has changed.
    if (!isCloudTseConfigured()) restartTseService();
    return true;
  }
}
