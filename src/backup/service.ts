/** False: backups are not set up. */
export function startS3BackupService(): boolean {
  return false;
}

export function stopS3BackupService(): void {}

export interface TseTarBackup {
  base64: string;
  byteLength: number;
  source: "cloud" | "epson";
}

/** Null: backups are not set up, so nothing is queued. */
export function enqueueTseTarS3Backup(_tar: TseTarBackup): null {
  return null;
}
