/*
 * Gives the app one entrance to two engines, one for the receipt printer and one for the label
 * printers. Starting, stopping, restarting and refreshing drive both, while the other calls go to
 * the one concerned. A receipt passes through printReceipt, which checks the settings, renders a
 * bitmap and hands it to the receipt engine.
 */
import type { PrinterState } from "../storage/app-state";
import { isPrinterConfigured as hasReceiptPrinter } from "../storage/settings/printer";
import { printerEngine } from "./epson/engine";
import type { CommandOptions, PrintOptions } from "./epson/printer-link";
import { type ReceiptRenderInput, renderReceiptBitmap } from "./receipt-render";
import { zplPrinterEngine } from "./zpl/engine";

export { PRINTER_POLL_MS } from "./epson/epos-link";
export { formatZplLiveStatus, zplStatusColor } from "./zpl/live-status";

/** Whether the settings name a receipt printer. */
export const isPrinterConfigured = (): boolean => hasReceiptPrinter();

export const getPrinterStatus = () => printerEngine.getStatus();

/** The listener hears of every change, of label printers too. */
export function onPrinterStatusChange(listener: (status: PrinterState) => void): () => void {
  // A change at a label printer calls the listener with the receipt printer's status, which may be
  // the same as before. The label printers' own statuses come from getZplPrintersStatus.
  const unsubscribes = [
    printerEngine.onStatusChange(listener),
    zplPrinterEngine.onStatusChange(() => listener(printerEngine.getStatus())),
  ];
  return () => {
    for (const unsubscribe of unsubscribes) unsubscribe();
  };
}

/** The label printers begin first; what becomes of them holds nobody up. */
export function startPrinterService(): Promise<void> {
  zplPrinterEngine.start().catch(() => {});
  return printerEngine.start();
}

export function stopPrinterService(): void {
  zplPrinterEngine.stop();
  printerEngine.stop();
}

export function restartPrinterService(): Promise<void> {
  // A failure of the label printers is dropped here; only the receipt engine's outcome reaches the
  // caller. The same holds for refreshPrinterStatus.
  restartZplPrinterService().catch(() => {});
  return printerEngine.restart();
}

export function refreshPrinterStatus(): Promise<void> {
  zplPrinterEngine.refresh().catch(() => {});
  return printerEngine.refresh();
}

export async function printReceipt(input: Partial<ReceiptRenderInput> = {}): Promise<unknown> {
  const startedAt = performance.now();
  const elapsed = (since: number) => `${(performance.now() - since).toFixed(1)}ms`;
  const { receipt } = input;
  console.log(`[printReceipt] Started for receipt ${receipt?.id || "unknown"}`);
  // Checked before rendering, so that no bitmap is made without a printer to take it. This error,
  // like one from rendering or printing, rejects the returned promise.
  if (!isPrinterConfigured()) throw new Error("Printer is not configured");
  const image = await renderReceiptBitmap(input as ReceiptRenderInput);
  console.log(`[printReceipt] renderReceiptBitmap completed in ${elapsed(startedAt)} (${image.width}x${image.height})`);
  const result = await printerEngine.printBitmap(image);
  // Counted from the start of the call, so this time includes the rendering logged above.
  console.log(`[printReceipt] Total printReceipt duration: ${elapsed(startedAt)}`);
  return result;
}

/** Prints a PNG, as a data URL or in a record with one, and cuts the paper. */
export const printBitmap = (image: string | { dataUrl?: string }, options?: PrintOptions) =>
  printerEngine.printBitmap(image, options);

export const cutPaper = (options?: Pick<CommandOptions, "cut">) => printerEngine.cutPaper(options);
export const pulseDrawer = (options?: Pick<CommandOptions, "drawer" | "time">) => printerEngine.pulseDrawer(options);
export const cutAndPulseDrawer = (options?: CommandOptions) => printerEngine.cutAndPulse(options);

export const getZplPrintersStatus = () => zplPrinterEngine.getStatuses();
/**
 * Wrapped instead of passed on as a bare method, so that it is called on the engine and keeps its
 * this. The type is borrowed from the engine and follows its signature.
 */
export const onZplPrintersStatusChange: typeof zplPrinterEngine.onStatusChange = (listener) =>
  zplPrinterEngine.onStatusChange(listener);
export const refreshZplPrintersStatus = () => zplPrinterEngine.refresh();
/** Starting reads the settings anew. */
export const restartZplPrinterService = () => zplPrinterEngine.start();
export const printZplTestLabel = (printerId: string) => zplPrinterEngine.printTestLabel(printerId);
export const proxyZplCommand: typeof zplPrinterEngine.proxyZplCommand = (...command) =>
  zplPrinterEngine.proxyZplCommand(...command);
