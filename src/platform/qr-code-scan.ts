export type QrCodeScanError =
  /** The user. */
  | "QR_SCAN_CANCELLED"
  /** No camera. */
  | "QR_SCAN_UNAVAILABLE"
  /** The user or the browser lets nobody use it. */
  | "QR_SCAN_REFUSED"
  | "QR_FILE_CANCELLED"
  | "QR_FILE_NO_QR";

export interface ScanTexts {
  hint: string;
  cancel: string;
}

export interface QrCodeScanModule {
  /** Shows what the camera sees until a code is in sight. */
  scan(texts: ScanTexts): Promise<string>;
  /** The text of a file, or that of the QR code in a picture. */
  pickFile(): Promise<string>;
}
