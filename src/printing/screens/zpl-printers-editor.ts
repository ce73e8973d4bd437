/*
 * Keeps the list of label printers and the form for adding one, for network, Bluetooth and USB
 * connections. Searches and selections only fill the form; onAdd checks it and builds a
 * configuration. Adding, toggling and removing all go through store, which saves the list, reports
 * the outcome and restarts the label printer service. Live status arrives separately, through the
 * subscription that show opens.
 */
import { errorMessage } from "../../base/values";
import { t } from "../../i18n";
import { describeFailure } from "../../i18n/failure-text";
import type { ZplBleDevice, ZplUsbDevice } from "../../platform/zpl-printer";
import type { ZplPrinterStatus } from "../../storage/app-state";
import {
  DEFAULT_ZPL_TCP_PORT,
  getZplPrinters,
  saveZplPrinters,
  ZEBRA_USB_VENDOR_ID,
  type ZplPrinterConfig,
} from "../../storage/settings/zpl-printer";
import { FormEditor, type FormState, isValidHost } from "../../widgets/form-state";
import {
  getZplPrintersStatus,
  onZplPrintersStatusChange,
  printZplTestLabel,
  refreshZplPrintersStatus,
  restartZplPrinterService,
} from "../service";
import { listUsbPrinters, requestUsbPermission, scanBlePrinters } from "../zpl/transport";

type EntryName = "name" | "host" | "port" | "bleAddress";
type UsbChoice = Pick<ZplPrinterConfig, "usbDeviceName" | "usbVendorId" | "usbProductId">;

const EMPTY_ENTRIES = { name: "", host: "", port: String(DEFAULT_ZPL_TCP_PORT), bleAddress: "" };
/**
 * Stands for no particular device: a blank name and product 0, with only the vendor set. Printers
 * on other transports carry these values too.
 */
const ANY_ZEBRA: UsbChoice = { usbDeviceName: "", usbVendorId: ZEBRA_USB_VENDOR_ID, usbProductId: 0 };

/**
 * The USB choice lies beside the entries because it is picked, not typed. A blank testingId means
 * that no test is running.
 */
export interface ZplPrintersState extends FormState<EntryName>, UsbChoice {
  printers: ZplPrinterConfig[];
  statuses: ZplPrinterStatus[];
  transport: ZplPrinterConfig["transport"];
  bleName: string;
  scanningBle: boolean;
  /** Both undefined until a search has ended. */
  bleDevices: ZplBleDevice[] | undefined;
  usbDevices: ZplUsbDevice[] | undefined;
  loadingUsb: boolean;
  /** The printer that a test label is on its way to. */
  testingId: string;
  refreshing: boolean;
}

function isValidPort(text: string): boolean {
  // Blank text becomes 0 and so falls below the range. "80.5" fails the integer test, and "abc"
  // becomes NaN and fails it as well.
  const port = text.trim() === "" ? 0 : Number(text);
  return Number.isInteger(port) && port >= 1 && port <= 65535;
}

/** The label printers of the settings form. Every change is stored at once. */
export class ZplPrintersEditor extends FormEditor<EntryName, ZplPrintersState> {
  constructor(private readonly onMessage: (message: string) => void) {
    super({
      printers: getZplPrinters(),
      statuses: getZplPrintersStatus(),
      transport: "ble",
      entries: EMPTY_ENTRIES,
      saved: EMPTY_ENTRIES,
      entryErrors: {},
      snackbar: "",
      bleName: "",
      ...ANY_ZEBRA,
      scanningBle: false,
      bleDevices: undefined,
      usbDevices: undefined,
      loadingUsb: false,
      testingId: "",
      refreshing: false,
    });
  }

  /** Follows the printers' status until the answer is called. */
  readonly show = (): (() => void) => onZplPrintersStatusChange((statuses) => this.setState({ statuses }));

  readonly onChangeTransport = (transport: ZplPrinterConfig["transport"]): void => {
    // Errors belong to the fields of the transport being left, so they go. USB devices are listed
    // straight away, while a Bluetooth scan waits for onScanBle.
    this.setState({ transport, entryErrors: {} });
    if (transport === "usb") void this.onListUsb();
  };

  readonly onScanBle = async (): Promise<void> => {
    this.setState({ entryErrors: {} });
    await this.run(
      "scanningBle",
      async () => this.setState({ bleDevices: await scanBlePrinters({ durationMs: 3500 }) }),
      (error) => {
        const bleAddress = errorMessage(error, t("printer.zplNoBleFound"));
        // A failed scan keeps the devices found earlier. Without any, the list becomes empty
        // instead of undefined, which marks the search as ended.
        this.setState({ bleDevices: this.getState().bleDevices ?? [], entryErrors: { bleAddress } });
      },
    );
  };

  readonly onSelectBleDevice = ({ address, name }: ZplBleDevice): void => {
    if (!address) return;
    const { entries } = this.getState();
    // A name already typed is kept; only a blank one is replaced by the device's.
    this.setState({
      entries: { ...entries, bleAddress: address, name: entries.name.trim() ? entries.name : name },
      entryErrors: {},
      bleName: name,
    });
  };

  readonly onListUsb = (): Promise<void> =>
    this.run(
      "loadingUsb",
      async () => this.setState({ usbDevices: await listUsbPrinters() }),
      () => this.setState({ usbDevices: [] }),
    );

  /** Without a device: any printer of the maker. */
  readonly onSelectUsbDevice = async (device?: ZplUsbDevice): Promise<void> => {
    if (!device) {
      this.setState(ANY_ZEBRA);
      return;
    }
    const { deviceName, vendorId, productId, productName, hasPermission } = device;
    const { entries } = this.getState();
    // A vendor id of 0 falls back to Zebra's, and a name already typed stays.
    this.setState({
      usbDeviceName: deviceName,
      usbVendorId: vendorId || ZEBRA_USB_VENDOR_ID,
      usbProductId: productId,
      entries: { ...entries, name: entries.name.trim() ? entries.name : productName || "Zebra USB" },
    });
    if (hasPermission || !deviceName) return;
    // A failed request counts as a refusal. The devices are listed again either way, so that
    // hasPermission shows the present state.
    await requestUsbPermission(deviceName).catch(() => false);
    await this.onListUsb();
  };

  readonly onAdd = (): void => {
    const { transport, entries, bleName, usbDeviceName, usbVendorId, usbProductId } = this.getState();
    const isTcp = transport === "tcp";
    const isBle = transport === "ble";
    const host = entries.host.trim();
    const bleAddress = entries.bleAddress.trim();
    // Checks for other transports yield false, so a bad port left from the TCP fields can't stop a
    // Bluetooth printer from being added. A blank host gets its own message, ahead of the one for
    // a malformed host.
    const isComplete = this.check({
      host: isTcp && ((!host && "printer.ipError") || (!isValidHost(host) && "common.hostError")),
      port: isTcp && !isValidPort(entries.port) && "printer.zplPortError",
      bleAddress: isBle && !bleAddress && "printer.zplBleAddressError",
      name: false,
    });
    if (!isComplete) return;
    const names = { tcp: `TCP ${host}`, ble: bleName.trim() || `BLE ${bleAddress}`, usb: usbDeviceName || "Zebra USB" };
    const usb = transport === "usb" ? { usbDeviceName, usbVendorId, usbProductId } : ANY_ZEBRA;
    // Every field is filled whatever the transport, with neutral values where it doesn't apply.
    // The id joins the time with four random characters; padEnd covers short fractions, as 0.5 is
    // "0.i" in base 36 and gives "i000".
    const printer: ZplPrinterConfig = {
      id: `zpl-${Date.now()}-${Math.random().toString(36).slice(2, 6).padEnd(4, "0")}`,
      name: entries.name.trim() || names[transport],
      transport,
      enabled: true,
      host: isTcp ? host : "",
      port: isTcp ? Number(entries.port) : DEFAULT_ZPL_TCP_PORT,
      bleAddress: isBle ? bleAddress.toUpperCase() : "",
      bleName: isBle ? bleName.trim() : "",
      ...usb,
    };
    // The form is emptied only after a successful save, so a failure leaves the entries for
    // another try.
    if (this.store([...this.getState().printers, printer], "printer.zplPrinterAdded")) {
      this.setState({ entries: EMPTY_ENTRIES, entryErrors: {}, bleName: "" });
    }
  };

  readonly onToggle = (id: string): void => {
    const { printers } = this.getState();
    this.store(
      printers.map((printer) => (printer.id === id ? { ...printer, enabled: !printer.enabled } : printer)),
      "printer.zplPrinterUpdated",
    );
  };

  readonly onRemove = (id: string): void => {
    const { printers } = this.getState();
    this.store(
      printers.filter((printer) => printer.id !== id),
      "printer.zplPrinterRemoved",
    );
  };

  readonly onPrintTestLabel = async ({ id, name }: ZplPrinterConfig): Promise<void> => {
    // One test runs at a time across all printers; further calls are ignored until testingId is
    // blank again.
    if (this.getState().testingId) return;
    this.setState({ testingId: id });
    try {
      await printZplTestLabel(id);
      this.onMessage(t("printer.zplTestPrintSent", { name: name || id }));
    } catch (error) {
      this.onMessage(t("printer.zplTestPrintFailed", { message: errorMessage(error, "Error") }));
    }
    this.setState({ testingId: "" });
  };

  readonly onRefresh = (): Promise<void> => this.run("refreshing", refreshZplPrintersStatus, () => {});

  private store(printers: ZplPrinterConfig[], messageKey: string): boolean {
    try {
      // The state takes the list that saveZplPrinters returns, not the one passed in. If saving
      // throws, the state keeps the old list and the service isn't restarted.
      this.setState({ printers: saveZplPrinters(printers) });
    } catch (error) {
      this.onMessage(describeFailure(error, t("printer.saveFailed")));
      return false;
    }
    this.onMessage(t(messageKey));
    // Comes after saving because the service reads the settings when it starts. It isn't awaited,
    // and its failure doesn't turn the result to false: the list is stored by then.
    restartZplPrinterService().catch(() => {});
    return true;
  }
}
