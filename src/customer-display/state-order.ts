/** A till counts its states by the clock. One so far behind began again, after its clock was set back. */
const NEW_START_MS = 60_000;

/** Keeps a state that was overtaken on the way from replacing the newer one. */
export class StateOrder {
  private readonly lastSeqBySource = new Map<string, number>();

  /** The next state of each till counts, whatever its number. */
  forget(): void {
    this.lastSeqBySource.clear();
  }

  /** `isLive`: just sent, not kept by the server from earlier. */
  accept(source: string, seq: number, isLive: boolean): boolean {
    if (!(seq > 0)) return true;
    const behind = (this.lastSeqBySource.get(source) ?? 0) - seq;
    if (behind > 0 && !(isLive && behind > NEW_START_MS)) return false;
    this.lastSeqBySource.set(source, seq);
    return true;
  }
}
