import { isPrinterConfigured as isReceiptPrinterConfigured } from "../storage/settings/printer";

/** False: printing is not set up. */
export function startPrinterService(): boolean {
  return false;
}

export function stopPrinterService(): void {}

/** Whether the settings name a receipt printer. */
export function isPrinterConfigured(): boolean {
  return isReceiptPrinterConfigured();
}

/** Without a print engine there are no changes to tell of. */
export function onPrinterStatusChange(_listener: () => void): () => void {
  return () => {};
}

export async function printBitmap(_image: string | { dataUrl: string }): Promise<never> {
  throw new Error("Der Bondruck ist noch nicht eingerichtet.");
}
