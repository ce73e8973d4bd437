/*
 * Sends print data to a label printer over TCP, USB or BLE, and finds, permits or disconnects such
 * devices. The functions that reach the printer go through one helper, which looks up the native
 * module at each call and runs the work inside `callDevice`. The transport is chosen per call from
 * the printer's settings, and no state is kept here between calls.
 */
import { bytesToBase64, utf8ToBytes } from "../../base/bytes";
import { toText, trimmedText } from "../../base/values";
import { nativeModule } from "../../platform/platform";
import type { ZplBleDevice, ZplPrinterModule, ZplTransactResult, ZplUsbDevice } from "../../platform/zpl-printer";
import { toReachableHost } from "../../storage/settings/values";
import { DEFAULT_ZPL_TCP_PORT, ZEBRA_USB_VENDOR_ID, type ZplPrinterConfig } from "../../storage/settings/zpl-printer";
import { callDevice } from "../device-failure";

export interface ZplExchangeOptions {
  expectResponse?: boolean;
  timeoutMs?: number;
}

/**
 * A missing module gives a rejected promise instead of a throw, so callers have one way of failing
 * to handle.
 */
function callModule<Result>(call: (module: ZplPrinterModule) => Promise<Result>): Promise<Result> {
  const module = nativeModule("ZplPrinterModule");
  if (!module) return Promise.reject(new Error("ZplPrinterModule is not available on this platform"));
  return callDevice(() => call(module));
}

export function encodePayloadToBase64(payload: string | Uint8Array | number[]): string {
  return bytesToBase64(typeof payload === "string" ? utf8ToBytes(payload) : Uint8Array.from(payload));
}

/** Sends to the printer; with an answer expected, resolves with what it said. */
export function transactZplPrinter(
  printer: ZplPrinterConfig,
  payload: string | Uint8Array | number[],
  { expectResponse = true, timeoutMs = 4000 }: ZplExchangeOptions = {},
): Promise<ZplTransactResult> {
  return callModule(async (module) => {
    // The three native calls end in the same arguments; `as const` keeps them a tuple, so that the
    // spread below type-checks.
    const exchange = [encodePayloadToBase64(payload), expectResponse, timeoutMs] as const;
    const transport = toText(printer.transport).toLowerCase() || "ble";
    if (transport === "tcp") {
      const host = toReachableHost(toText(printer.host));
      if (!host) throw new Error("TCP host is not configured");
      // A port that is absent, 0 or not a number falls back to the default, since `Number("abc")`
      // is NaN and so falsy.
      return module.transactTcp(host, Number(printer.port) || DEFAULT_ZPL_TCP_PORT, ...exchange);
    }
    if (transport === "usb") {
      const vendorId = Number(printer.usbVendorId) || ZEBRA_USB_VENDOR_ID;
      const productId = Number(printer.usbProductId) || 0;
      return module.transactUsb(trimmedText(printer.usbDeviceName), vendorId, productId, ...exchange);
    }
    // Only an empty transport means BLE; an unknown name is rejected rather than tried as BLE.
    if (transport !== "ble") throw new Error(`Unsupported ZPL transport: ${transport}`);
    const address = trimmedText(printer.bleAddress);
    if (!address) throw new Error("BLE address is not configured");
    return module.transactBle(address, ...exchange);
  });
}

export function scanBlePrinters({ durationMs = 4000 } = {}): Promise<ZplBleDevice[]> {
  return callModule((module) => module.scanBlePrinters(durationMs));
}

export function listUsbPrinters(): Promise<ZplUsbDevice[]> {
  return callModule((module) => module.listUsbPrinters());
}

export function requestUsbPermission(deviceName: string): Promise<boolean> {
  return callModule((module) => module.requestUsbPermission(deviceName));
}

/** False also when there is no link to close. */
export async function disconnectBlePrinter(address: string): Promise<boolean> {
  try {
    // Without the `await`, a rejection would pass by this `catch` and reach the caller.
    return await callModule((module) => module.disconnectBlePrinter(address));
  } catch {
    return false;
  }
}
