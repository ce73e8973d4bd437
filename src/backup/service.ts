/** False: backups are not set up. */
export function startS3BackupService(): boolean {
  return false;
}
