/** Between two keys: scanners type faster, people slower. */
export const SCANNER_PAUSE_MS = 100;
