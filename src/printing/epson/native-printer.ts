/*
 * Wraps the device host's printer module in plain functions that return promises. The calls pass
 * through callModule, which looks the module up anew each time and rejects when there is none. The
 * wrappers trim targets and fill in defaults before the module sees them. Two of them keep
 * failures from the caller: disconnecting answers false, and watching the status stays silent.
 */
import type {
  EpsonBleDevice,
  EpsonBlePrinterModule,
  EpsonBlePrinterStatus,
  EpsonUsbDevice,
} from "../../platform/epson-printer";
import { nativeModule } from "../../platform/platform";
import { callDevice } from "../device-failure";
import type { PrintTuning } from "../escpos/tuning";

const CONNECT_TIMEOUT_MS = 15_000;

export function isEpsonBleAvailable(): boolean {
  return nativeModule("EpsonBlePrinter") !== undefined;
}

/**
 * A missing module gives a rejected promise and not a thrown error, so callers have one way of
 * failing to handle. The call goes to callDevice as a function, not yet started.
 */
function callModule<Result>(call: (module: EpsonBlePrinterModule) => Promise<Result>): Promise<Result> {
  const module = nativeModule("EpsonBlePrinter");
  if (!module) return Promise.reject(new Error("Epson BLE printer SDK is not available on this platform"));
  return callDevice(() => call(module));
}

export interface EpsonConnectOptions {
  target: string;
  deviceName?: string;
  timeoutMs?: number;
}

export function connectEpsonBlePrinter({
  target,
  deviceName = "",
  timeoutMs = CONNECT_TIMEOUT_MS,
}: EpsonConnectOptions): Promise<EpsonBlePrinterStatus> {
  return callModule((module) => module.connect(target.trim(), deviceName.trim(), timeoutMs));
}

/** False also when there was nothing to end. */
export async function disconnectEpsonBlePrinter(): Promise<boolean> {
  // As this never rejects, createNativeLink can drop the promise when it closes.
  try {
    return await callModule((module) => module.disconnect());
  } catch {
    return false;
  }
}

export function getEpsonBlePrinterStatus(): Promise<EpsonBlePrinterStatus> {
  return callModule((module) => module.getStatus());
}

/** Answers a function that ends it. */
export function onEpsonBleStatusEvent(listener: (status: EpsonBlePrinterStatus) => void): () => void {
  const ending = new AbortController();
  // The caller gets its ending function at once, before watchStatus has settled. Without the
  // catch, a device without the module would cause an unhandled rejection.
  callModule((module) => module.watchStatus(listener, ending.signal)).catch(() => {});
  return () => ending.abort();
}

export function discoverEpsonBlePrinters({ durationMs = 5000 } = {}): Promise<EpsonBleDevice[]> {
  return callModule((module) => module.discoverBlePrinters(durationMs));
}

export function discoverEpsonUsbPrinters({ durationMs = 1500 } = {}): Promise<EpsonUsbDevice[]> {
  return callModule(async (module) => {
    // Thrown inside the async function, so it arrives as a rejection like other failures.
    if (!module.discoverUsbPrinters) throw new Error("Epson USB discovery is not supported in this build");
    return module.discoverUsbPrinters(durationMs);
  });
}

export function requestEpsonUsbPermission(target = ""): Promise<boolean> {
  // A module without this method counts as permission not given.
  return callModule(async (module) => module.requestUsbPermission?.(target.trim()) ?? false);
}

/**
 * The defaults replace only undefined values, so callers may pass on options that were never set.
 */
export function printEpsonBlePng(
  image: string,
  { cut = true, printSpeed = "default", printDensity = "normal" }: PrintTuning & { cut?: boolean } = {},
): Promise<boolean> {
  return callModule((module) => module.printPngBase64WithOptions(image, cut, printSpeed, printDensity));
}

export const cutEpsonBlePaper = (): Promise<boolean> => callModule((module) => module.cutPaper());
export const pulseEpsonBleDrawer = (): Promise<boolean> => callModule((module) => module.pulseDrawer());
export const cutAndPulseEpsonBle = (): Promise<boolean> => callModule((module) => module.cutAndPulse());
