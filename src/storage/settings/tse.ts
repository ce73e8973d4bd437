import { getDeployment } from "../../platform/deployment";
import { getSetting, saveSettings, TSE_KEYS } from "../settings-store";
import { type EpsonPrinterConfig, getPrinterSettings, type PrinterSettings, toUsbTarget } from "./printer";
import { type Given, isBlank, toFlagText, toReachableHost, toTrimmedText } from "./values";

export const DEFAULT_EPSON_TSE_PORT = "8009";

export type TseMode = "cloud" | "epson" | "";

export interface TseSettings {
  /** The preferred kind; empty leaves the choice to what is set up. */
  tseMode: TseMode;
  epsonPrinterId: string;
  serverHost: string;
  serverPort: string;
  bindPin: string;
  /** The till's client id at either kind of TSE. */
  cashRegisterId: string;
  authToken: string;
  epsonPort: string;
  epsonSecretKey: string;
  epsonPuk: string;
  epsonAdminPin: string;
  epsonTimeAdminPin: string;
  epsonEnabled: boolean;
}

type GivenTseSettings = Given<Omit<TseSettings, "tseMode"> & { tseMode: string }>;

export function getTseSettings(): TseSettings {
  return {
    tseMode: normalizeTseMode(getSetting(TSE_KEYS.mode)),
    epsonPrinterId: getSetting(TSE_KEYS.epsonPrinterId),
    serverHost: getSetting(TSE_KEYS.serverHost),
    serverPort: getSetting(TSE_KEYS.serverPort),
    bindPin: getSetting(TSE_KEYS.bindPin),
    cashRegisterId: getSetting(TSE_KEYS.cashRegisterId),
    authToken: getSetting(TSE_KEYS.authToken),
    epsonPort: getSetting(TSE_KEYS.epsonPort) || DEFAULT_EPSON_TSE_PORT,
    epsonSecretKey: getSetting(TSE_KEYS.epsonSecretKey) || getDeployment().epsonTseSecretKey,
    epsonPuk: getSetting(TSE_KEYS.epsonPuk),
    epsonAdminPin: getSetting(TSE_KEYS.epsonAdminPin),
    epsonTimeAdminPin: getSetting(TSE_KEYS.epsonTimeAdminPin),
    epsonEnabled: getSetting(TSE_KEYS.epsonEnabled) === "1",
  };
}

/** Stores the given fields only. Whoever changes what the TSE engine uses restarts it. */
export function saveTseSettings(fields: GivenTseSettings): void {
  saveSettings("tse", [
    [TSE_KEYS.mode, fields.tseMode === undefined ? undefined : normalizeTseMode(fields.tseMode)],
    [TSE_KEYS.epsonPrinterId, toTrimmedText(fields.epsonPrinterId)],
    [TSE_KEYS.serverHost, fields.serverHost],
    [TSE_KEYS.serverPort, fields.serverPort],
    [TSE_KEYS.bindPin, fields.bindPin],
    [TSE_KEYS.cashRegisterId, fields.cashRegisterId],
    [TSE_KEYS.authToken, fields.authToken],
    [TSE_KEYS.epsonPort, toTrimmedText(fields.epsonPort)],
    [TSE_KEYS.epsonSecretKey, toTrimmedText(fields.epsonSecretKey)],
    [TSE_KEYS.epsonPuk, toTrimmedText(fields.epsonPuk)],
    [TSE_KEYS.epsonAdminPin, toTrimmedText(fields.epsonAdminPin)],
    [TSE_KEYS.epsonTimeAdminPin, toTrimmedText(fields.epsonTimeAdminPin)],
    [TSE_KEYS.epsonEnabled, toFlagText(fields.epsonEnabled)],
  ]);
}

/** Stores an activated TSE: port and secret key never blank, switched on unless the caller says otherwise. */
export function saveEpsonTseSettings(
  fields: Omit<GivenTseSettings, "serverHost" | "serverPort" | "bindPin" | "authToken"> = {},
): void {
  const { tseMode, epsonPrinterId, cashRegisterId, epsonPuk, epsonAdminPin, epsonTimeAdminPin } = fields;
  saveTseSettings({
    tseMode,
    epsonPrinterId,
    cashRegisterId,
    epsonPuk,
    epsonAdminPin,
    epsonTimeAdminPin,
    epsonPort: fields.epsonPort?.trim() || DEFAULT_EPSON_TSE_PORT,
    epsonSecretKey: fields.epsonSecretKey?.trim() || getDeployment().epsonTseSecretKey,
    epsonEnabled: fields.epsonEnabled === undefined ? true : fields.epsonEnabled,
  });
}

/** Everything but the switch stays stored. */
export function disableEpsonTse(): void {
  saveTseSettings({ epsonEnabled: false });
}

export function isTseCapablePrinter(printer: EpsonPrinterConfig | null | undefined): boolean {
  return printer?.transport === "usb" || (printer?.transport === "network" && !isBlank(printer.ip));
}

/** Where the printer that holds the TSE is reached; empty when there is none. */
export function getTsePrinterHost(
  tse: TseSettings = getTseSettings(),
  printer: PrinterSettings = getPrinterSettings(),
): string {
  const capable = (Array.isArray(printer.printers) ? printer.printers : []).filter(isTseCapablePrinter);
  const chosenId = tse.epsonPrinterId.trim();
  const chosen = chosenId && capable.find(({ id }) => id === chosenId);
  if (chosen) return toTseHost(chosen);
  if (printer.printertransport === "usb" && !isBlank(printer.printerusbtarget)) {
    return toUsbTarget(printer.printerusbtarget);
  }
  return printer.printerip.trim() || (capable[0] ? toTseHost(capable[0]) : "");
}

export function isTsePrinterConfigured(tse?: TseSettings, printer?: PrinterSettings): boolean {
  return getTsePrinterHost(tse, printer) !== "";
}

export function hasCloudTseCredentials(tse: TseSettings = getTseSettings()): boolean {
  return ![tse.serverHost, tse.serverPort, tse.cashRegisterId, tse.authToken].some(isBlank);
}

export function isCloudTseConfigured(tse: TseSettings = getTseSettings()): boolean {
  return tse.tseMode !== "epson" && hasCloudTseCredentials(tse);
}

export function isEpsonTseConfigured(tse: TseSettings = getTseSettings(), printer?: PrinterSettings): boolean {
  return (
    tse.tseMode !== "cloud" &&
    !isCloudTseConfigured(tse) &&
    tse.epsonEnabled &&
    !isBlank(tse.cashRegisterId) &&
    !isBlank(tse.epsonTimeAdminPin) &&
    isTsePrinterConfigured(tse, printer)
  );
}

export function isTseConfigured(tse: TseSettings = getTseSettings(), printer?: PrinterSettings): boolean {
  return getActiveTseType(tse, printer) !== "none";
}

export function getActiveTseType(
  tse: TseSettings = getTseSettings(),
  printer?: PrinterSettings,
): "cloud" | "epson" | "none" {
  if (isCloudTseConfigured(tse)) return "cloud";
  return isEpsonTseConfigured(tse, printer) ? "epson" : "none";
}

export function toTseHost(printer: EpsonPrinterConfig): string {
  return printer.transport === "usb" ? toUsbTarget(printer.usbTarget) : toReachableHost(printer.ip);
}

function normalizeTseMode(value: string | null): TseMode {
  const mode = (value ?? "").trim().toLowerCase();
  return mode === "cloud" || mode === "epson" ? mode : "";
}
