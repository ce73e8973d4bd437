/** Drives the one receipt printer that the till prints on. */

export interface EpsonBlePrinterStatus {
  connected: boolean;
  online: boolean;
  phase: "connected" | "disconnected";
  coverOpen?: boolean;
  paper?: "ok" | "near_end" | "end";
  drawerOpen?: boolean;
  battery?: number;
  productName?: string;
  /** Only from `connect`: what was reached in the end. */
  target?: string;
}

export interface EpsonBleDevice {
  target: string;
  deviceName: string;
  modelSeries: string;
}

export interface EpsonUsbDevice extends EpsonBleDevice {
  productName: string;
  hasPermission: boolean;
}

export interface EpsonBlePrinterModule {
  /** Takes "TCP:" and an address, "USB:" and a device (any, when nothing follows), or a Bluetooth address. */
  connect(target: string, deviceName: string, timeoutMs: number): Promise<EpsonBlePrinterStatus>;
  disconnect(): Promise<boolean>;
  getStatus(): Promise<EpsonBlePrinterStatus>;
  /** Tells every change until the signal aborts. */
  watchStatus(listener: (status: EpsonBlePrinterStatus) => void, signal: AbortSignal): Promise<void>;
  discoverBlePrinters(durationMs: number): Promise<EpsonBleDevice[]>;
  /** Missing where the system offers no way to printers on USB. */
  discoverUsbPrinters?(durationMs: number): Promise<EpsonUsbDevice[]>;
  requestUsbPermission?(target: string): Promise<boolean>;
  /** Settles when the paper is printed; the image is a PNG's data URL. */
  printPngBase64WithOptions(image: string, cut: boolean, printSpeed: string, printDensity: string): Promise<boolean>;
  cutPaper(): Promise<boolean>;
  pulseDrawer(): Promise<boolean>;
  cutAndPulse(): Promise<boolean>;
}
