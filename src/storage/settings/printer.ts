import { parseJson } from "../../base/values";
import { getSetting, PRINTER_KEYS, type SettingEntry, saveSettings } from "../settings-store";
import { isInShowroomScene } from "../showroom";
import { isCustomerDisplayMode } from "./customer-display";
import {
  createShowroomVirtualPrinter,
  DEFAULT_EPSON_PRINT_DENSITY,
  DEFAULT_EPSON_PRINT_SPEED,
  type EpsonPrintDensity,
  type EpsonPrinterConfig,
  type EpsonPrintSpeed,
  normalizeEpsonPrinterConfig,
  normalizePrinterTransport,
  toUsbTarget,
} from "./epson-printer";
import { type Given, isBlank, toReachableHost, toTrimmedText } from "./values";

export * from "./epson-printer";
export * from "./zpl-printer";

export interface PrinterSettings {
  printers: EpsonPrinterConfig[];
  receiptPrinterId: string;
  /** These five describe the receipt printer; the printer engine connects to them. */
  printerip: string;
  printertransport: EpsonPrinterConfig["transport"];
  printerbletarget: string;
  printerusbtarget: string;
  printerblename: string;
  printSpeed: EpsonPrintSpeed;
  printDensity: EpsonPrintDensity;
  /** An empty template stands for the built-in one. */
  receiptTemplate: string;
  returnReceiptTemplate: string;
  reconciliationTemplate: string;
}

type ReceiptPrinterFields = Pick<
  PrinterSettings,
  "printertransport" | "printerip" | "printerbletarget" | "printerusbtarget" | "printerblename"
>;

export function getEpsonPrinters(): EpsonPrinterConfig[] {
  const listed = normalizeList(parseJson(getSetting(PRINTER_KEYS.printers)));
  if (listed.length > 0) return listed;
  const single = readSinglePrinter();
  if (single) return [single];
  return isInShowroomScene() && !isCustomerDisplayMode() ? [createShowroomVirtualPrinter()] : [];
}

export function getPrinterSettings(): PrinterSettings {
  const printers = getEpsonPrinters();
  const storedId = getSetting(PRINTER_KEYS.receiptPrinterId).trim();
  const receiptPrinter = findReceiptPrinter(printers, storedId);
  return {
    printers,
    receiptPrinterId: receiptPrinter?.id ?? storedId,
    ...(receiptPrinter
      ? describeReceiptPrinter(receiptPrinter)
      : {
          printerip: getSetting(PRINTER_KEYS.ip),
          printertransport: normalizePrinterTransport(getSetting(PRINTER_KEYS.transport)),
          printerbletarget: getSetting(PRINTER_KEYS.bleTarget),
          printerusbtarget: getSetting(PRINTER_KEYS.usbTarget),
          printerblename: getSetting(PRINTER_KEYS.bleName),
        }),
    printSpeed: receiptPrinter?.printSpeed ?? DEFAULT_EPSON_PRINT_SPEED,
    printDensity: receiptPrinter?.printDensity ?? DEFAULT_EPSON_PRINT_DENSITY,
    receiptTemplate: getSetting(PRINTER_KEYS.receiptTemplate),
    returnReceiptTemplate: getSetting(PRINTER_KEYS.returnReceiptTemplate),
    reconciliationTemplate: getSetting(PRINTER_KEYS.reconciliationTemplate),
  };
}

/** With a list, the receipt printer's fields follow from it; without one, single fields are stored as given. */
export function savePrinterSettings(
  fields: Given<
    Omit<PrinterSettings, "printSpeed" | "printDensity" | "printertransport"> & { printertransport: string }
  >,
): void {
  saveSettings("printer", [
    ...(Array.isArray(fields.printers)
      ? toListEntries(fields.printers, fields.receiptPrinterId)
      : toSingleFieldEntries(fields)),
    [PRINTER_KEYS.receiptTemplate, fields.receiptTemplate],
    [PRINTER_KEYS.returnReceiptTemplate, fields.returnReceiptTemplate],
    [PRINTER_KEYS.reconciliationTemplate, fields.reconciliationTemplate],
  ]);
}

export function isPrinterConfigured(printer: PrinterSettings = getPrinterSettings()): boolean {
  switch (printer.printertransport) {
    case "showroom":
      return true;
    case "ble":
      return !isBlank(printer.printerbletarget);
    case "usb":
      return !isBlank(printer.printerusbtarget) || printer.printers.some(({ transport }) => transport === "usb");
    default:
      return !isBlank(printer.printerip);
  }
}

function normalizeList(entries: unknown): EpsonPrinterConfig[] {
  if (!Array.isArray(entries)) return [];
  return entries.map(normalizeEpsonPrinterConfig).filter((printer) => printer !== null);
}

/** The one printer of a till that has no list yet. */
function readSinglePrinter(): EpsonPrinterConfig | null {
  const ip = getSetting(PRINTER_KEYS.ip).trim();
  const bleTarget = getSetting(PRINTER_KEYS.bleTarget).trim();
  const name = getSetting(PRINTER_KEYS.bleName).trim();
  const transport = normalizePrinterTransport(getSetting(PRINTER_KEYS.transport));
  if (transport === "ble" && bleTarget) {
    return normalizeEpsonPrinterConfig({ transport, name, bleTarget, bleName: name });
  }
  if (transport === "usb") {
    return normalizeEpsonPrinterConfig({
      transport,
      name,
      usbTarget: getSetting(PRINTER_KEYS.usbTarget),
      bleName: name,
    });
  }
  return normalizeEpsonPrinterConfig({ transport: "network", ip });
}

function findReceiptPrinter(printers: EpsonPrinterConfig[], id: string): EpsonPrinterConfig | undefined {
  return printers.find((printer) => printer.id === id) ?? printers[0];
}

function describeReceiptPrinter(printer: EpsonPrinterConfig): ReceiptPrinterFields {
  const { transport } = printer;
  return {
    printertransport: transport,
    printerip: transport === "network" ? toReachableHost(printer.ip) : "",
    printerbletarget: transport === "ble" ? printer.bleTarget : "",
    printerusbtarget: transport === "usb" ? toUsbTarget(printer.usbTarget) : "",
    printerblename: printer.bleName || printer.name,
  };
}

function toListEntries(given: unknown[], receiptPrinterId: string | null | undefined): SettingEntry[] {
  const printers = normalizeList(given);
  const receiptPrinter = findReceiptPrinter(printers, (receiptPrinterId ?? "").trim());
  const described = receiptPrinter && describeReceiptPrinter(receiptPrinter);
  return [
    [PRINTER_KEYS.printers, printers.length > 0 ? JSON.stringify(printers) : ""],
    [PRINTER_KEYS.receiptPrinterId, receiptPrinter?.id ?? ""],
    [PRINTER_KEYS.transport, described?.printertransport ?? "network"],
    [PRINTER_KEYS.ip, described?.printerip ?? ""],
    [PRINTER_KEYS.bleTarget, described?.printerbletarget ?? ""],
    [PRINTER_KEYS.usbTarget, described?.printerusbtarget ?? ""],
    [PRINTER_KEYS.bleName, described?.printerblename ?? ""],
  ];
}

function toSingleFieldEntries(fields: Parameters<typeof savePrinterSettings>[0]): SettingEntry[] {
  const { printerip, printertransport, printerbletarget, printerusbtarget } = fields;
  const hasNewAddress = [printerip, printerbletarget, printerusbtarget].some((address) => address !== undefined);
  return [
    [PRINTER_KEYS.receiptPrinterId, toTrimmedText(fields.receiptPrinterId)],
    [PRINTER_KEYS.ip, printerip],
    [PRINTER_KEYS.transport, printertransport === undefined ? undefined : normalizePrinterTransport(printertransport)],
    [PRINTER_KEYS.bleTarget, printerbletarget],
    [PRINTER_KEYS.usbTarget, printerusbtarget],
    [PRINTER_KEYS.bleName, fields.printerblename],
    // An address given alone replaces the list by the one printer that the fields describe.
    [PRINTER_KEYS.printers, hasNewAddress ? "" : undefined],
  ];
}
