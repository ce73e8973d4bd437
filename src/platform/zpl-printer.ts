/** Carries raw data to label printers and their answers back. */

export interface ZplTransactResult {
  /** With the control characters that frame each part. */
  responseText?: string;
  productName?: string;
  serialNumber?: string;
  firmware?: string;
}

export interface ZplBleDevice {
  address: string;
  name: string;
  rssi?: number;
}

export interface ZplUsbDevice {
  deviceName: string;
  vendorId: number;
  productId: number;
  productName: string;
  manufacturerName: string;
  serialNumber: string;
  hasPermission: boolean;
}

export interface ZplPrinterModule {
  transactTcp(
    host: string,
    port: number,
    payloadBase64: string,
    expectResponse: boolean,
    timeoutMs: number,
  ): Promise<ZplTransactResult>;
  transactBle(
    address: string,
    payloadBase64: string,
    expectResponse: boolean,
    timeoutMs: number,
  ): Promise<ZplTransactResult>;
  /** An empty device name takes any printer of the vendor, a product id of 0 any of its models. */
  transactUsb(
    deviceName: string,
    vendorId: number,
    productId: number,
    payloadBase64: string,
    expectResponse: boolean,
    timeoutMs: number,
  ): Promise<ZplTransactResult>;
  scanBlePrinters(durationMs: number): Promise<ZplBleDevice[]>;
  listUsbPrinters(): Promise<ZplUsbDevice[]>;
  requestUsbPermission(deviceName: string): Promise<boolean>;
  disconnectBlePrinter(address: string): Promise<boolean>;
}
