/*
 * Turns untyped printer entries, such as parsed JSON, into complete printer configurations. Every
 * text is trimmed, choices are matched without regard to case and fall back to a default, and an
 * entry that lacks the address its transport needs is rejected. The small helpers are exported so
 * that single values can be normalised by the same rules.
 */
import { isRecord } from "../../base/values";

export type PrinterTransport = "network" | "ble" | "usb";

export const EPSON_PRINT_SPEEDS = ["default", "slow", "medium", "fast"] as const;
export type EpsonPrintSpeed = (typeof EPSON_PRINT_SPEEDS)[number];
export const DEFAULT_EPSON_PRINT_SPEED: EpsonPrintSpeed = "default";

export const EPSON_PRINT_DENSITIES = ["low", "normal", "high", "max"] as const;
export type EpsonPrintDensity = (typeof EPSON_PRINT_DENSITIES)[number];
export const DEFAULT_EPSON_PRINT_DENSITY: EpsonPrintDensity = "normal";

/** The order of the fields is that of the stored JSON. */
export interface EpsonPrinterConfig {
  id: string;
  name: string;
  /** "showroom" only on the virtual printer, which is never stored. */
  transport: PrinterTransport | "showroom";
  ip: string;
  bleTarget: string;
  usbTarget: string;
  bleName: string;
  printSpeed: EpsonPrintSpeed;
  printDensity: EpsonPrintDensity;
  virtual?: true;
}

export const SHOWROOM_VIRTUAL_PRINTER_ID = "showroom-epson";
const SHOWROOM_PRINTER_NAME = "Epson TM-m30III (3D Showroom)";

/**
 * Has no address, and normalizeEpsonPrinterConfig would read its transport as "network" and return
 * null. It therefore has to be added after normalising, not before.
 */
export function createShowroomVirtualPrinter(): EpsonPrinterConfig {
  return {
    id: SHOWROOM_VIRTUAL_PRINTER_ID,
    name: SHOWROOM_PRINTER_NAME,
    transport: "showroom",
    ip: "",
    bleTarget: "",
    usbTarget: "",
    bleName: SHOWROOM_PRINTER_NAME,
    printSpeed: DEFAULT_EPSON_PRINT_SPEED,
    printDensity: DEFAULT_EPSON_PRINT_DENSITY,
    virtual: true,
  };
}

export function normalizeEpsonPrintSpeed(value: unknown): EpsonPrintSpeed {
  return pick(EPSON_PRINT_SPEEDS, value) ?? DEFAULT_EPSON_PRINT_SPEED;
}

export function normalizeEpsonPrintDensity(value: unknown): EpsonPrintDensity {
  return pick(EPSON_PRINT_DENSITIES, value) ?? DEFAULT_EPSON_PRINT_DENSITY;
}

/**
 * Whatever is not "ble" or "usb" becomes "network", "showroom" and missing values included.
 */
export function normalizePrinterTransport(value: unknown): PrinterTransport {
  return pick(["ble", "usb"], value) ?? "network";
}

export function isUsbTarget(address: string): boolean {
  return /^usb:/i.test(address.trim());
}

/** The printer driver's address form: "USB:" alone means whichever printer is plugged in. */
export function toUsbTarget(value: unknown): string {
  // "1/2" becomes "USB:1/2", while "usb" and empty text become "USB:". A text that already has the
  // prefix keeps its spelling.
  const target = toText(value);
  if (isUsbTarget(target)) return target;
  return /^(usb)?$/i.test(target) ? "USB:" : `USB:${target}`;
}

/** Null for what can't be a printer: no record, or no address for its transport. */
export function normalizeEpsonPrinterConfig(entry: unknown, index = 0): EpsonPrinterConfig | null {
  // The index is the entry's position in its list and serves only to name entries without an id:
  // position 2 gives "epson-3". Without it, several such entries would all be called "epson-1".
  if (!isRecord(entry)) return null;
  const transport = normalizePrinterTransport(entry.transport);
  const printer: EpsonPrinterConfig = {
    id: toText(entry.id) || `epson-${index + 1}`,
    name: toText(entry.name),
    transport,
    ip: toText(entry.ip),
    bleTarget: toText(entry.bleTarget),
    usbTarget: transport === "usb" ? toUsbTarget(entry.usbTarget) : "",
    bleName: toText(entry.bleName),
    printSpeed: normalizeEpsonPrintSpeed(entry.printSpeed),
    printDensity: normalizeEpsonPrintDensity(entry.printDensity),
  };
  // Only the address of the chosen transport counts. A USB entry always passes, as toUsbTarget
  // returns at least "USB:".
  const address = { network: printer.ip, ble: printer.bleTarget, usb: printer.usbTarget }[transport];
  return address ? printer : null;
}

/**
 * Null and undefined become empty text; String alone would make them "null" and "undefined".
 */
export function toText(value: unknown): string {
  return String(value ?? "").trim();
}

/**
 * The value is lower-cased before comparing, so the choices must be lower case themselves or they
 * would never match.
 */
export function pick<Choice extends string>(choices: readonly Choice[], value: unknown): Choice | undefined {
  const wanted = toText(value).toLowerCase();
  return choices.find((choice) => choice === wanted);
}
