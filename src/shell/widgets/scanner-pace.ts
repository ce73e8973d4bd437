/** Between two keys: scanners type faster, people slower. */
export const SCANNER_PAUSE_MS = 100;
/** Nobody types so many keys in a row at a scanner's pace. */
export const SHORTEST_SCAN = 8;
