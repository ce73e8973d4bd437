/*
 * Fronts the single S3 backup engine for the rest of the till: start, stop, flush, retry and
 * status calls all go to it. Loading the module already has effects, before any start: it hands
 * the sales services their backup functions and subscribes to saved settings, so that each save
 * queues a settings backup.
 */
import { registerSalesServices } from "../sales/services";
import { onSettingsSaved } from "../storage/settings-store";
import { s3BackupEngine } from "./engine";
import { enqueueReceiptS3Backup, enqueueReconciliationS3Backup, enqueueSettingsS3Backup, isBackupOn } from "./enqueue";
import { stopStoringPieces } from "./pieces";

export type { S3BackupStatus, S3FlushResult } from "./engine";
export {
  enqueueReceiptS3Backup,
  enqueueReconciliationS3Backup,
  enqueueSettingsS3Backup,
  enqueueTseTarS3Backup,
  type TseTarBackup,
} from "./enqueue";
export type { S3BackupQueueItem } from "./queue";

/** False: no bucket is set up. */
export const startS3BackupService = () => s3BackupEngine.start();
/** After changed settings. */
export const restartS3BackupService = startS3BackupService;

export async function stopS3BackupService(): Promise<void> {
  // Both stops begin at once. If either rejects, this rejects without waiting for the other.
  await Promise.all([s3BackupEngine.stop(), stopStoringPieces()]);
}

export const getS3BackupStatus = () => s3BackupEngine.getStatus();
export const onS3BackupStatusChange = s3BackupEngine.onStatusChange;
export const flushS3BackupQueue = () => s3BackupEngine.flush();
/** Also takes up what has failed before. */
export const retryS3BackupQueue = () => s3BackupEngine.retryAll();

registerSalesServices({
  isReceiptBackupOn: isBackupOn,
  enqueueReceiptS3Backup,
  enqueueReconciliationS3Backup,
});

// An exception while queueing ends here in the log and doesn't reach the code that announces the
// saved settings.
onSettingsSaved((tag) => {
  try {
    enqueueSettingsS3Backup(tag);
  } catch (error) {
    console.error("[Backup] Settings not queued:", error);
  }
});
