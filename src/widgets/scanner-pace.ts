/** Between two keys: scanners type faster, people slower. */
export const SCANNER_PAUSE_MS = 100;
/** Nobody types so many keys in a row at a scanner's pace. */
export const SHORTEST_SCAN = 8;

/** For fields that no code belongs into: a scanner types into whatever has the focus. */
export class ScanWatch<Content> {
  private keys = 0;
  private lastKeyMs = 0;

  constructor(private before: Content) {}

  /** `content` is what the field holds ahead of this key. The answer is what it held ahead of the scan that this key ends. */
  press(key: string, nowMs: number, content: Content): { before: Content } | undefined {
    const isFast = nowMs - this.lastKeyMs < SCANNER_PAUSE_MS;
    const isScanned = key === "Enter" && isFast && this.keys >= SHORTEST_SCAN;
    const { before } = this;
    if (!isFast || key === "Enter") {
      this.keys = 0;
      this.before = content;
    }
    this.keys++;
    this.lastKeyMs = nowMs;
    return isScanned ? { before } : undefined;
  }
}
