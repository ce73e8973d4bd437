import { constants, readdirSync, readFileSync } from "node:fs";
import { access } from "node:fs/promises";
import { join } from "node:path";

/** A printer as the system's driver presents it. */
export interface UsbPrinter {
  /** The device file; it changes when printers are plugged in another order. */
  path: string;
  vendorId: number;
  productId: number;
  manufacturer: string;
  product: string;
  serial: string;
  isAccessible: boolean;
}

const CLASS_FOLDER = "/sys/class/usbmisc";
const DEVICE_FOLDER = "/dev/usb";

function readText(path: string): string {
  try {
    return readFileSync(path, "utf8").trim();
  } catch {
    return "";
  }
}

export function hasUsbPrinters(): boolean {
  return process.platform === "linux";
}

export async function listUsbPrinters(classFolder = CLASS_FOLDER, deviceFolder = DEVICE_FOLDER): Promise<UsbPrinter[]> {
  let names: string[] = [];
  try {
    names = readdirSync(classFolder).filter((name) => /^lp\d+$/.test(name));
  } catch {
    // The folder appears with the first printer.
  }
  return Promise.all(
    names.sort().map(async (name) => {
      const path = join(deviceFolder, name);
      // The driver's entry is a link to the printer function, whose parent is the device as a whole: no `join` here.
      const read = (attribute: string) => readText(`${classFolder}/${name}/device/../${attribute}`);
      const isAccessible = await access(path, constants.R_OK | constants.W_OK).then(
        () => true,
        () => false,
      );
      return {
        path,
        vendorId: Number.parseInt(read("idVendor"), 16) || 0,
        productId: Number.parseInt(read("idProduct"), 16) || 0,
        manufacturer: read("manufacturer"),
        product: read("product"),
        serial: read("serial"),
        isAccessible,
      };
    }),
  );
}
