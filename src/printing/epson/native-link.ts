/*
 * Links the till to a printer that the device host reaches over the network, Bluetooth or USB. The
 * settings are turned into one target string, and opening the link first subscribes to status
 * events and then connects. Whatever the printer tells, at connecting, by event or on refresh,
 * becomes a partial printer state and goes to the report callback. Printing and commands return
 * their promise to the caller instead.
 */
import { errorMessage } from "../../base/values";
import { t } from "../../i18n";
import type { EpsonBlePrinterStatus } from "../../platform/epson-printer";
import type { PrinterSettings } from "../../storage/settings/printer";
import { fetchDeviceInfo } from "./device-info";
import {
  connectEpsonBlePrinter,
  cutAndPulseEpsonBle,
  cutEpsonBlePaper,
  disconnectEpsonBlePrinter,
  getEpsonBlePrinterStatus,
  isEpsonBleAvailable,
  onEpsonBleStatusEvent,
  printEpsonBlePng,
  pulseEpsonBleDrawer,
} from "./native-printer";
import { LOST, type PrinterLink, type ReportStatus } from "./printer-link";

const COMMANDS = { cut: cutEpsonBlePaper, pulse: pulseEpsonBleDrawer, cutAndPulse: cutAndPulseEpsonBle };

/**
 * A blank USB setting gives "USB:", while a blank network address gives an empty string and not a
 * target with nothing before its bracket.
 */
export function getNativeTarget(settings: PrinterSettings): string {
  const ip = settings.printerip.trim();
  if (settings.printertransport === "ble") return settings.printerbletarget.trim();
  if (settings.printertransport === "usb") return settings.printerusbtarget.trim() || "USB:";
  return ip && `TCP:${ip}[local_printer]`;
}

/**
 * A missing or empty productName is left out of the changes, and lastError is cleared only while
 * the printer is connected.
 */
function toPrinterState({ target: _target, ...status }: EpsonBlePrinterStatus): Parameters<ReportStatus>[0] {
  const { connected, productName, ...rest } = status;
  return {
    connected,
    ...rest,
    ...(productName && { productName }),
    ...(connected && { lastOkAt: Date.now(), lastError: null }),
  };
}

/** Goes through the device host, which speaks with the printer. */
export function createNativeLink(settings: PrinterSettings, report: ReportStatus): PrinterLink {
  const target = getNativeTarget(settings);
  // Empty for Bluetooth and USB, which makes identify do nothing.
  const ip = settings.printertransport === "network" ? settings.printerip.trim() : "";
  let stopWatching = () => {};

  async function identify(): Promise<void> {
    const identity = ip && (await fetchDeviceInfo(ip));
    if (identity) report(identity);
  }

  /** An address without a device name in brackets: the printer's plain port, not its device service. */
  function describeReached(reached = ""): Parameters<ReportStatus>[0] {
    if (settings.printertransport === "usb") return reached ? { ip: reached } : {};
    return ip && reached && !reached.includes("[") ? { port: "9100" } : {};
  }

  return {
    async open() {
      if (!isEpsonBleAvailable()) {
        report({ phase: "error", lastError: t("printer.failures.NEEDS_INSTALLED_TILL") });
        return;
      }
      // Subscribed before connecting, so that events during the attempt are reported too. A failed
      // attempt leaves the subscription in place until close.
      stopWatching = onEpsonBleStatusEvent((status) => report(toPrinterState(status)));
      try {
        const status = await connectEpsonBlePrinter({ target, deviceName: settings.printerblename });
        report({ ...toPrinterState(status), ...describeReached(status.target) });
        // Not awaited, so open settles without the device info, which is reported later.
        void identify();
      } catch (error) {
        console.warn(`[PrinterEngine] Native ePOS2 connect (${target}) failed:`, errorMessage(error));
        report({ ...LOST, lastError: errorMessage(error, "Printer connect failed") });
      }
    },
    async refresh() {
      // Unlike in open, a failure here rejects to the caller, and identify is then not reached.
      report(toPrinterState(await getEpsonBlePrinterStatus()));
      await identify();
    },
    // Only these three options reach the device host; cut is on unless the caller passes false.
    print: (dataUrl, { cut = true, printSpeed, printDensity }) =>
      printEpsonBlePng(dataUrl, { cut, printSpeed, printDensity }),
    command: (command) => COMMANDS[command](),
    close() {
      stopWatching();
      void disconnectEpsonBlePrinter();
    },
  };
}
