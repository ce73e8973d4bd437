/** False: printing is not set up. */
export function startPrinterService(): boolean {
  return false;
}
