/** False: synchronisation is not set up. */
export function startSyncService(): boolean {
  return false;
}
