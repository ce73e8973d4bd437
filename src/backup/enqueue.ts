import { utf8ToBytes } from "../base/bytes";
import { errorMessage } from "../base/values";
import { formatDateTime, getLocale, t } from "../i18n";
import { getSumUpTransactionForReceipt } from "../payments/transaction-store";
import { getReceipt, listMissedBackups, setMissedBackup } from "../sales/receipt-queries";
import { buildReconciliationReport, listReceiptsForReconciliation } from "../sales/reconciliation";
import type { ReceiptBackupOptions } from "../sales/services";
import type { Receipt, Reconciliation } from "../sales/types";
import { buildBackupObjectKey } from "../storage/backup-timestamp";
import { runInTransaction } from "../storage/database";
import { isDatabaseBeingExchanged, onDatabaseReplaced } from "../storage/database-replaced";
import { findDatabaseTrouble } from "../storage/database-trouble";
import { getBaseInfoSettings } from "../storage/settings/base-info";
import { isCustomerDisplayMode } from "../storage/settings/customer-display";
import { isS3BackupConfigured } from "../storage/settings/s3-backup";
import { getTseSettings } from "../storage/settings/tse";
import { getAllSettingsSnapshot, type SettingsSavedTag } from "../storage/settings-store";
import { getAggregateStatus } from "../tse/status";
import {
  buildTseTarBackupPayloads,
  type TseTarBackupInput,
  type TseTarBackupPayloads,
} from "../tse/tar-export-payloads";
import {
  buildReceiptBackupPayload,
  buildReconciliationBackupPayload,
  buildSettingsBackupPayload,
  type ReceiptBackupInput,
} from "./documents";
import { deletePieces, storePieces } from "./pieces";
import {
  enqueueS3BackupItem,
  enqueueS3BackupItems,
  isS3BackupItemEmpty,
  notifyS3BackupQueued,
  type S3BackupQueueItem,
  setArchiveNotKept,
  setS3BackupItemPieces,
  updatePendingS3BackupItemPayload,
} from "./queue";

/** Saves that follow each other as quickly become one document. */
const SETTINGS_BACKUP_MERGE_MS = 1000;

/** An archive from the TSE's own export, or its bytes and what is known of them. */
export type TseTarBackup =
  (TseTarBackupPayloads & { exportedAt: string; reconciliationId?: number | string | null }) | TseTarBackupInput;

/** Key by receipt: cancelled ones that are just being signed. */
const beingSigned = new Map<string, string>();
/** What the latest receipt met that could not be queued. */
let missedError = "";
let lastSettings = { objectKey: "", queuedAtMs: 0 };

onDatabaseReplaced(() => {
  beingSigned.clear();
  lastSettings = { objectKey: "", queuedAtMs: 0 };
});

export const isBackupOn = (): boolean => !isCustomerDisplayMode() && isS3BackupConfigured();

/**
 * Within the transaction that completes the receipt: neither a crash nor a power cut comes between the two. Whoever
 * stores the receipt after a failure here marks it as missed.
 */
export function enqueueReceiptS3Backup(
  receipt: Receipt | string,
  { reason, isBeingSigned = false }: ReceiptBackupOptions = {},
): S3BackupQueueItem | null {
  if (!isBackupOn()) return null;
  try {
    const stored = typeof receipt === "string" ? getReceipt(receipt) : receipt;
    return stored?.id ? queueReceipt(stored, reason, isBeingSigned) : null;
  } catch (error) {
    missedError = errorMessage(error);
    throw error;
  }
}

/** Null: nothing is missing from the queue. */
export function describeMissedBackups(count: number): string | null {
  if (count === 0 || !isBackupOn()) return null;
  return [`${count} receipts could not be queued`, missedError].filter(Boolean).join(": ");
}

function queueReceipt(receipt: Receipt, reason: string | undefined, isBeingSigned: boolean): S3BackupQueueItem {
  const createdAt = new Date().toISOString();
  const { eventType, body } = buildReceiptBackupPayload({
    ...describeTill(),
    receipt,
    cardPayment: orNull(() => getSumUpTransactionForReceipt(receipt.id)),
    reason,
    backedUpAt: createdAt,
  });
  const waiting = beingSigned.get(receipt.id);
  beingSigned.delete(receipt.id);
  const completed = waiting && updatePendingS3BackupItemPayload(waiting, body, createdAt);
  if (completed) {
    notifyS3BackupQueued();
    return completed;
  }
  const objectKey = buildBackupObjectKey(eventType);
  const item = enqueueS3BackupItem({ objectKey, eventType, entityId: receipt.id, createdAt }, body);
  if (isBeingSigned) beingSigned.set(receipt.id, objectKey);
  else notifyS3BackupQueued();
  return item;
}

/** For receipts whose backup found no room when they were completed. */
export function enqueueMissedReceipts(): void {
  if (!isBackupOn()) return;
  try {
    for (const { id, reason } of listMissedBackups()) {
      runInTransaction(() => {
        enqueueReceiptS3Backup(id, { reason });
        setMissedBackup(id, null);
      });
    }
  } catch (error) {
    console.error("[Backup] Missed receipts not queued:", error);
  }
}

/** What documents tell of the till beside their subject; it must not keep them from being written. */
function describeTill(): Pick<ReceiptBackupInput, "tseStatus" | "baseInfo" | "tseSettings"> {
  return { tseStatus: orNull(getAggregateStatus), baseInfo: getBaseInfoSettings(), tseSettings: getTseSettings() };
}

function orNull<Value>(read: () => Value): Value | null {
  try {
    return read();
  } catch {
    return null;
  }
}

/**
 * Within the transaction that closes the day, like a receipt. The document, which takes a while, is written before its
 * upload.
 */
export function enqueueReconciliationS3Backup({ id, createdAt }: Reconciliation): S3BackupQueueItem | null {
  if (!isBackupOn()) return null;
  const eventType = "reconciliation";
  const item = { objectKey: buildBackupObjectKey(eventType), eventType, entityId: String(id), createdAt } as const;
  const queued = enqueueS3BackupItem(item, "");
  notifyS3BackupQueued();
  return queued;
}

/** A day's receipts are too much for a row of the queue. */
export async function writeClosingDocument({ objectKey, eventType, entityId }: S3BackupQueueItem): Promise<void> {
  if (eventType !== "reconciliation" || !entityId || !(await isS3BackupItemEmpty(objectKey))) return;
  const [report, receipts] = await Promise.all([
    buildReconciliationReport(entityId),
    listReceiptsForReconciliation(entityId),
  ]);
  if (!report) throw new Error(`There is no closing ${entityId}`);
  const { body } = buildReconciliationBackupPayload({
    reconciliation: report.reconciliation,
    report,
    receipts,
    tseStatus: orNull(getAggregateStatus),
    backedUpAt: new Date().toISOString(),
  });
  // Of a till that ended while it wrote them.
  await deletePieces(objectKey);
  await storePieces(objectKey, utf8ToBytes(body), (piecesSha256) => setS3BackupItemPieces(objectKey, piecesSha256));
}

export function enqueueSettingsS3Backup(source: SettingsSavedTag = "settings"): S3BackupQueueItem | null {
  if (!isBackupOn()) return null;
  const now = new Date();
  const createdAt = now.toISOString();
  const { eventType, body } = buildSettingsBackupPayload({
    settings: getAllSettingsSnapshot(),
    source,
    backedUpAt: createdAt,
  });
  const isQuickChange = now.getTime() - lastSettings.queuedAtMs < SETTINGS_BACKUP_MERGE_MS;
  const merged = isQuickChange && updatePendingS3BackupItemPayload(lastSettings.objectKey, body, createdAt);
  const objectKey = merged ? merged.objectKey : buildBackupObjectKey(eventType);
  const item = merged || enqueueS3BackupItem({ objectKey, eventType, entityId: source, createdAt }, body);
  lastSettings = { objectKey, queuedAtMs: now.getTime() };
  notifyS3BackupQueued();
  return item;
}

interface QueuedArchive {
  tarItem: S3BackupQueueItem;
  metaItem: S3BackupQueueItem;
}

/** The latest archive holds all that the ones before it do: only one that is missing now is worth telling. */
export async function enqueueTseTarS3Backup(tar: TseTarBackup | null | undefined): Promise<QueuedArchive | null> {
  if (!isBackupOn() || !tar) return null;
  const queued = await enqueueArchive(tar).catch((cause) => {
    const isFull = findDatabaseTrouble(cause) === "full";
    const megabytes = Math.ceil(tar.bytes.length / 1e6);
    const message = isFull ? t("importExport.archiveNoRoom", { megabytes }) : errorMessage(cause);
    if (!isDatabaseBeingExchanged()) {
      const time = formatDateTime(new Date(), getLocale());
      setArchiveNotKept(t("importExport.archiveNotKept", { time, message }));
    }
    throw new Error(message, { cause });
  });
  setArchiveNotKept("");
  return queued;
}

/** The archive comes before its description, and neither without the other. */
async function enqueueArchive(tar: TseTarBackup): Promise<QueuedArchive> {
  const createdAt = tar.exportedAt ?? new Date().toISOString();
  const payloads =
    "metaBody" in tar ? tar : buildTseTarBackupPayloads({ ...describeTill(), exportedAt: createdAt, ...tar });
  const { tarObjectKey, metaObjectKey, metaBody, metadata, timestamp, bytes } = payloads;
  const { reconciliationId } = tar;
  const entityId = reconciliationId ? `recon-${reconciliationId}` : metadata.tse.serial || timestamp || "tse";
  return storePieces(tarObjectKey, bytes, async (piecesSha256) => {
    const [tarItem, metaItem] = await enqueueS3BackupItems([
      { objectKey: tarObjectKey, eventType: "tsetar", entityId, createdAt, content: { piecesSha256 } },
      { objectKey: metaObjectKey, eventType: "tsetar_meta", entityId, createdAt, content: { payload: metaBody } },
    ]);
    return { tarItem: tarItem!, metaItem: metaItem! };
  });
}
