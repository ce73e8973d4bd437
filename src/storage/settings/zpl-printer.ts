/*
 * Reads and saves the list of label printers as one JSON setting. Both ways run through the same
 * normalization, so callers get complete records whether the list comes from storage or from
 * themselves, and what is no list counts as empty.
 */
import { isRecord, parseJson } from "../../base/values";
import { getSetting, PRINTER_KEYS, saveSettings } from "../settings-store";
import { pick, toText } from "./epson-printer";

export const ZPL_TRANSPORTS = ["ble", "tcp", "usb"] as const;
export const DEFAULT_ZPL_TCP_PORT = 9100;
export const ZEBRA_USB_VENDOR_ID = 0x0a5f;

/** A label printer. The order of the fields is that of the stored JSON. */
export interface ZplPrinterConfig {
  id: string;
  name: string;
  transport: (typeof ZPL_TRANSPORTS)[number];
  enabled: boolean;
  host: string;
  port: number;
  bleAddress: string;
  bleName: string;
  usbDeviceName: string;
  usbVendorId: number;
  usbProductId: number;
}

export function normalizeZplPrinterConfig(entry: unknown, index = 0): ZplPrinterConfig | null {
  if (!isRecord(entry)) return null;
  // A missing port becomes NaN and a null one 0; both fail the range check below and give 9100.
  const port = Number(entry.port);
  return {
    id: toText(entry.id) || `zpl-${index + 1}`,
    name: toText(entry.name),
    transport: pick(ZPL_TRANSPORTS, entry.transport) ?? "ble",
    enabled: entry.enabled !== false,
    host: toText(entry.host),
    port: port >= 1 && port <= 65535 ? port : DEFAULT_ZPL_TCP_PORT,
    bleAddress: toText(entry.bleAddress).toUpperCase(),
    bleName: toText(entry.bleName),
    usbDeviceName: toText(entry.usbDeviceName),
    usbVendorId: Number(entry.usbVendorId) || ZEBRA_USB_VENDOR_ID,
    usbProductId: Number(entry.usbProductId) || 0,
  };
}

export function getZplPrinters(): ZplPrinterConfig[] {
  return normalizeList(parseJson(getSetting(PRINTER_KEYS.zplPrinters)));
}

/** Answers the list as it is stored now. */
export function saveZplPrinters(printers: unknown): ZplPrinterConfig[] {
  const normalized = normalizeList(printers);
  saveSettings("zplprinters", [[PRINTER_KEYS.zplPrinters, normalized.length > 0 ? JSON.stringify(normalized) : ""]]);
  return normalized;
}

function normalizeList(printers: unknown): ZplPrinterConfig[] {
  if (!Array.isArray(printers)) return [];
  // map hands on the index before anything is filtered out, so a fallback id counts dropped
  // entries too: the third entry gets zpl-3 even if the first was no record.
  return printers.map(normalizeZplPrinterConfig).filter((printer) => printer !== null);
}
