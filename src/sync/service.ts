/** False: synchronisation is not set up. */
export function startSyncService(): boolean {
  return false;
}

export function stopSyncService(): void {}

/** The tiles in sight: their pictures are to be downloaded first. Nothing is, so far. */
export function setVisibleCatalogImages(_items: readonly { type: string; id: string }[]): void {}
