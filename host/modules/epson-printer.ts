/*
 * Lets the till choose one receipt printer, by network address or USB, and sends it pictures, cuts
 * and drawer pulses. connect looks the printer up, makes it the current one and passes its status
 * on to the listeners; the print commands then go to whichever printer is current and fail if
 * there is none. Printer objects are kept by address after a release, while current and
 * lastAttempt say which choice counts. A later connect or disconnect thus overrules one that is
 * still searching.
 */
import { getDeployment } from "../../src/platform/deployment";
import type { EpsonBlePrinterModule, EpsonBlePrinterStatus, EpsonUsbDevice } from "../../src/platform/epson-printer";
import { fitDots, getDotsPerLine } from "../../src/printing/escpos/fit-dots";
import { DRAWER_PULSE, FEED_AND_CUT, toDots } from "../../src/printing/escpos/raster";
import { decodePngDataUrlToCanvas } from "../../src/printing/render/png-canvas";
import { usedPrinterHosts } from "../printers/device-list";
import { buildPictureJob } from "../printers/escpos-job";
import { type PrinterAddress, PrinterError } from "../printers/line";
import { ReceiptPrinter } from "../printers/receipt-printer";
import { hasUsbPrinters, listUsbPrinters, type UsbPrinter } from "../printers/usb-devices";

const EPSON_VENDOR_ID = 0x04b8;

interface ReachedPrinter {
  printer: ReceiptPrinter;
  /** What the till shows as the printer's address. */
  target: string;
}

/** Office printers of the same maker have the same vendor number. */
function isReceiptPrinter({ vendorId, product }: UsbPrinter): boolean {
  return vendorId === EPSON_VENDOR_ID && /^TM-/i.test(product);
}

/** The serial number stays when printers are plugged in another order. */
function toTarget({ serial, path }: UsbPrinter): string {
  return `USB:${serial || path}`;
}

async function listReceiptPrinters(): Promise<UsbPrinter[]> {
  return (await listUsbPrinters()).filter(isReceiptPrinter);
}

/**
 * Looks at the devices plugged in now. The text after "USB:" may be a serial number or a path, as
 * toTarget writes either; with nothing after it, the first receipt printer is taken.
 */
async function findUsbPrinter(target: string): Promise<UsbPrinter> {
  const printers = await listReceiptPrinters();
  const wanted = target.slice("USB:".length).trim();
  const found = wanted ? printers.find((each) => each.serial === wanted || each.path === wanted) : printers[0];
  if (!found) throw new PrinterError("USB_NOT_FOUND", "No such printer is plugged in");
  return found;
}

export function createEpsonPrinterModule() {
  /** Kept: one that was interrupted may still have a job to finish when the till comes back to it. */
  const printers = new Map<string, ReceiptPrinter>();
  // Listeners belong to the module and not to a printer, so they stay when another one is chosen.
  const listeners = new Set<(status: EpsonBlePrinterStatus) => void>();
  let current: ReachedPrinter | undefined;
  let lastAttempt = 0;

  function printerAt(address: PrinterAddress): ReceiptPrinter {
    // A Map compares objects by identity, so the address is turned into text. The same host with
    // another port counts as another printer.
    const key = JSON.stringify(address);
    const printer = printers.get(key) ?? new ReceiptPrinter(address);
    printers.set(key, printer);
    return printer;
  }

  async function findPrinter(target: string): Promise<ReachedPrinter> {
    const host = /^TCP:([^[]+)/i.exec(target)?.[1]?.trim();
    if (host) {
      usedPrinterHosts.add(host);
      return { printer: printerAt({ host, port: getDeployment().printerRawPort }), target: `TCP:${host}` };
    }
    if (!/^USB:/i.test(target)) throw new PrinterError("NO_BLUETOOTH", "Bluetooth printers can't be reached here");
    const found = await findUsbPrinter(target);
    // The printer is kept under its path, but the till gets the serial number where there is one,
    // which finds it again at another path.
    return { printer: printerAt({ usbPath: found.path }), target: toTarget(found) };
  }

  function requireCurrent(): ReceiptPrinter {
    if (!current) throw new PrinterError("PRINTER_UNREACHABLE", "No printer is connected");
    return current.printer;
  }

  function release(): boolean {
    // Raised even when nothing is connected, so that a disconnect also stops a connect that is
    // still looking for its printer.
    lastAttempt++;
    const isReleasing = current !== undefined;
    current?.printer.release();
    current = undefined;
    return isReleasing;
  }

  async function run(...commands: Uint8Array[]): Promise<boolean> {
    await requireCurrent().print(() => commands);
    return true;
  }

  return {
    async connect(target, _deviceName, timeoutMs) {
      release();
      // If release has just made the count 5, this attempt is 6; anything that raises it during
      // the search makes the comparison below fail.
      const attempt = ++lastAttempt;
      const reached = await findPrinter(target.trim());
      if (attempt !== lastAttempt) throw new PrinterError("REPLACED", "Another printer was chosen meanwhile");
      // Set before the connection stands, so that a disconnect meanwhile reaches this printer.
      current = reached;
      reached.printer.onStatus = (status) => {
        for (const listener of listeners) listener(status);
      };
      try {
        const status = await reached.printer.connect(timeoutMs);
        return { ...status, target: reached.target };
      } catch (error) {
        // A newer connect may have taken over by now, and releasing would then cut off its
        // printer. Each attempt has its own object, so this holds even when both mean the same
        // printer.
        if (current === reached) release();
        throw error;
      }
    },

    disconnect: async () => release(),
    getStatus: () => requireCurrent().readStatus(),

    watchStatus(listener, signal) {
      return new Promise((resolve) => {
        const end = () => {
          listeners.delete(listener);
          resolve();
        };
        // A signal that is already aborted fires no further event; the listener would stay and the
        // promise would never resolve.
        if (signal.aborted) return resolve();
        listeners.add(listener);
        signal.addEventListener("abort", end, { once: true });
      });
    },

    discoverBlePrinters: async () => [],
    ...(hasUsbPrinters() && {
      async discoverUsbPrinters(): Promise<EpsonUsbDevice[]> {
        return (await listReceiptPrinters()).map((each) => ({
          target: toTarget(each),
          deviceName: each.product,
          productName: each.product,
          modelSeries: "",
          hasPermission: each.isAccessible,
        }));
      },
      /** The system grants it to a group of users; all that can be done here is to look again. */
      requestUsbPermission: async (target: string) => (await findUsbPrinter(target)).isAccessible,
    }),

    async printPngBase64WithOptions(image, cut, printSpeed, printDensity) {
      const printer = requireCurrent();
      const dots = toDots(decodePngDataUrlToCanvas(image));
      const tuning = { printSpeed, printDensity };
      // The picture is fitted inside the callback, so that the width follows the model known when
      // print asks for the job, not the one known when the call came in.
      await printer.print(() => buildPictureJob(fitDots(dots, getDotsPerLine(printer.model)), cut, tuning));
      return true;
    },

    cutPaper: () => run(FEED_AND_CUT),
    pulseDrawer: () => run(DRAWER_PULSE),
    // The pulse stands before the cut, so the drawer's command reaches the printer first.
    cutAndPulse: () => run(DRAWER_PULSE, FEED_AND_CUT),
  } satisfies EpsonBlePrinterModule;
}
