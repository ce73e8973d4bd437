/*
 * Describes, as types alone, how the till drives a receipt printer, whether through a script added
 * to the page or through EposServiceDevice. A device is connected first; createDevice then hands
 * over a printer through its callback. Commands gather in that printer's message until send or
 * print passes them on. The outcome comes back through onreceive or onerror.
 */
import type { PixelSource } from "../render/png-canvas";

/** What the till uses of the printer maker's script for browsers, and what its own stand-in offers. */
export interface EposDevice {
  DEVICE_TYPE_PRINTER?: string;
  onreconnecting?: (() => void) | null;
  onreconnect?: (() => void) | null;
  ondisconnect?: (() => void) | null;
  connect(ip: string, port: string, callback: (code: string) => void, options: EposConnectOptions): void;
  isConnected(): boolean;
  getAdmin?(): string;
  getLocation?(): string;
  createDevice(
    id: string,
    type: string | undefined,
    options: EposConnectOptions,
    callback: (printer: EposPrinter | null, code: string) => void,
  ): void;
  deleteDevice(printer: EposPrinter, callback: (code: string) => void): void;
  disconnect(): void;
}

export interface EposConnectOptions {
  crypto: boolean;
  buffer: boolean;
}

export interface EposResult {
  /**
   * EposServiceDevice gives a boolean, but a string is allowed too, so a plain truth test would
   * take "false" for success.
   */
  success: boolean | string;
  code: string;
  /**
   * A word of bits, to be tested against ASB_STATUS.
   */
  status: number;
  battery: number;
  printjobid?: string;
}

export interface EposError {
  status?: number;
  responseText?: string;
}

export interface EposPrinter {
  /** The document that the next `send` sends. */
  message?: string;
  timeout: number;
  /**
   * In milliseconds. ServicePrinter waits this long after one status question has ended before it
   * asks the next.
   */
  interval: number;
  CUT_FEED?: string;
  DRAWER_1?: string;
  PULSE_100?: string;
  onreceive?: ((result: EposResult) => void) | null;
  onerror?: ((error: EposError) => void) | null;
  onstatuschange?: ((status: number) => void) | null;
  onbatterystatuschange?: ((battery: number) => void) | null;
  ononline?: (() => void) | null;
  onoffline?: (() => void) | null;
  onpoweroff?: (() => void) | null;
  oncoveropen?: (() => void) | null;
  oncoverok?: (() => void) | null;
  onpaperend?: (() => void) | null;
  onpapernearend?: (() => void) | null;
  onpaperok?: (() => void) | null;
  ondraweropen?: (() => void) | null;
  ondrawerclosed?: (() => void) | null;
  onbatteryok?: (() => void) | null;
  onbatterylow?: (() => void) | null;
  startMonitor(): void;
  stopMonitor(): void;
  addCommand?(bytes: string): void;
  addCut?(type: string): void;
  addPulse?(drawer: string, time: string): void;
  /** Adds the image, and a cut if wanted, and sends the document. */
  print(image: PixelSource, cut: boolean, mode: string): void;
  send(): void;
}
