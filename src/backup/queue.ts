import { bytesToHex } from "@noble/hashes/utils.js";
import { base64ToBytes, sha256Bytes, utf8ToBytes } from "../base/bytes";
import { createListenerSet } from "../base/listeners";
import { trimmedText } from "../base/values";
import type { SqlCommand, SqlRow, SqlValue } from "../platform/sqlite";
import { COUNT_MISSED_BACKUPS } from "../sales/receipt-queries";
import { initDatabase } from "../storage/database";
import { getSetting, S3_ARCHIVE_NOT_KEPT_KEY, setSetting } from "../storage/settings-store";
import type { S3BackupEventType } from "./documents";
import { deletePieces, findStoredPieces } from "./pieces";
import { createBytesBody, createPiecesBody, type UploadBody } from "./upload-body";

/** One upload that is still to be done, without its content. */
export interface S3BackupQueueItem {
  id: number;
  /** Without the bucket's prefix. No two items share one. */
  objectKey: string;
  eventType: string;
  /** Receipt, closing, settings group or archive. */
  entityId: string | null;
  status: string;
  /** Those that failed. */
  attempts: number;
  lastError: string | null;
  createdAt: string;
  updatedAt: string;
}

export interface NewQueueItem {
  objectKey: string;
  eventType: S3BackupEventType;
  entityId: string;
  createdAt: string;
}

/** Either the content itself, or the hash of what lies in pieces under the item's key. */
export type QueuedContent = { payload: string } | { piecesSha256: string };

export const S3_BACKUP_LIST_LIMIT = 200;

const COLUMNS = "id, object_key, event_type, entity_id, status, attempts, last_error, created_at, updated_at";
const OPEN = "status IN ('pending', 'failed')";
const changeListeners = createListenerSet<void>();
const queuedListeners = createListenerSet<void>();
/** Key of the item whose content is on its way. */
let uploadingKey = "";

/** After every change of what the functions of this module answer. */
export const onS3BackupQueueChange = (listener: () => void): (() => void) => changeListeners.add(listener);

/** When there is something new to upload. */
export const onS3BackupQueued = (listener: () => void): (() => void) => queuedListeners.add(listener);
export const notifyS3BackupQueued = (): void => queuedListeners.notify();

/** Why the latest archive of the TSE isn't here; empty: it is. */
export const getArchiveNotKept = (): string => getSetting(S3_ARCHIVE_NOT_KEPT_KEY);

export function setArchiveNotKept(text: string): void {
  if (getArchiveNotKept() === text) return;
  setSetting(S3_ARCHIVE_NOT_KEPT_KEY, text);
  changeListeners.notify();
}

function mapQueueRow(row: SqlRow): S3BackupQueueItem {
  const text = (column: string) => String(row[column] ?? "");
  return {
    id: Number(row.id),
    objectKey: text("object_key"),
    eventType: text("event_type"),
    entityId: text("entity_id") || null,
    status: text("status") || "pending",
    attempts: Number(row.attempts) || 0,
    lastError: text("last_error") || null,
    createdAt: text("created_at"),
    updatedAt: text("updated_at"),
  };
}

function toInsert({ objectKey, eventType, entityId, createdAt }: NewQueueItem, content: QueuedContent): SqlCommand {
  const [payload, sha256] = "payload" in content ? [content.payload, null] : ["", content.piecesSha256];
  return {
    sql: `INSERT INTO s3_backup_queue
        (object_key, event_type, entity_id, payload, pieces_sha256, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, ?, ?) RETURNING ${COLUMNS}`,
    params: [objectKey, eventType, entityId || null, payload, sha256, createdAt, createdAt],
  };
}

/** Within the caller's transaction, if there is one. */
export function enqueueS3BackupItem(item: NewQueueItem, payload: string): S3BackupQueueItem {
  const { sql, params } = toInsert(item, { payload });
  const { rows } = initDatabase().execute(sql, params);
  changeListeners.notify();
  return mapQueueRow(rows.item(0)!);
}

/** All of them or none. */
export async function enqueueS3BackupItems(
  items: readonly (NewQueueItem & { content: QueuedContent })[],
): Promise<S3BackupQueueItem[]> {
  const results = await initDatabase().executeBatchAsync(items.map(({ content, ...item }) => toInsert(item, content)));
  changeListeners.notify();
  notifyS3BackupQueued();
  return results.map(({ rows }) => mapQueueRow(rows.item(0)!));
}

/** The ids come from an index alone: a row's state lies behind its content, which may be long. */
const selectItems = (order: string) =>
  `SELECT ${COLUMNS} FROM s3_backup_queue
   WHERE id IN (SELECT id FROM s3_backup_queue WHERE ${OPEN} ORDER BY ${order} LIMIT ?) ORDER BY ${order}`;

/** Oldest first. */
export function listOpenS3BackupItems(limit = S3_BACKUP_LIST_LIMIT): S3BackupQueueItem[] {
  return initDatabase().execute(selectItems("created_at, id"), [limit]).rows._array.map(mapQueueRow);
}

export async function listOpenS3BackupItemsAsync(limit = S3_BACKUP_LIST_LIMIT): Promise<S3BackupQueueItem[]> {
  const { rows } = await initDatabase().executeAsync(selectItems("created_at, id"), [limit]);
  return rows._array.map(mapQueueRow);
}

/** Those that failed least often first, so that some that always fail don't keep the others waiting. */
export async function listNextS3BackupItems(limit = S3_BACKUP_LIST_LIMIT): Promise<S3BackupQueueItem[]> {
  const { rows } = await initDatabase().executeAsync(selectItems("attempts, created_at, id"), [limit]);
  return rows._array.map(mapQueueRow);
}

const COUNT_OPEN = `SELECT COUNT(*) AS count FROM s3_backup_queue WHERE ${OPEN}`;

const count = (sql: string) => () => Number(initDatabase().execute(sql).rows.item(0)?.count);
const countAsync = (sql: string) => async () => Number((await initDatabase().executeAsync(sql)).rows.item(0)?.count);

export const countOpenS3BackupItems = count(COUNT_OPEN);
export const countOpenS3BackupItemsAsync = countAsync(COUNT_OPEN);
/** Receipts that are still to be queued. */
export const countMissedBackups = count(COUNT_MISSED_BACKUPS);
export const countMissedBackupsAsync = countAsync(COUNT_MISSED_BACKUPS);

export async function isS3BackupItemEmpty(objectKey: string): Promise<boolean> {
  const { rows } = await initDatabase().executeAsync(
    "SELECT 1 FROM s3_backup_queue WHERE object_key = ? AND payload = '' AND pieces_sha256 IS NULL",
    [objectKey],
  );
  return rows.length > 0;
}

export async function setS3BackupItemPieces(objectKey: string, piecesSha256: string): Promise<void> {
  await initDatabase().executeAsync("UPDATE s3_backup_queue SET pieces_sha256 = ? WHERE object_key = ?", [
    piecesSha256,
    objectKey,
  ]);
}

/** For its upload: from here on the content can't be replaced. Null when the item is no longer there. */
export async function takeS3BackupBody(objectKey: string): Promise<UploadBody | null> {
  uploadingKey = objectKey;
  const { rows } = await initDatabase().executeAsync(
    "SELECT payload, pieces_sha256 FROM s3_backup_queue WHERE object_key = ?",
    [objectKey],
  );
  const row = rows.item(0);
  if (!row) return null;
  if (row.pieces_sha256) return createPiecesBody(String(row.pieces_sha256), await findStoredPieces(objectKey));
  // Archives lay in the row as base64 text once.
  const bytes = /\.tar$/i.test(objectKey) ? base64ToBytes(String(row.payload)) : utf8ToBytes(String(row.payload));
  return createBytesBody(bytesToHex(sha256Bytes(bytes)), bytes);
}

async function change(sql: string, params: readonly SqlValue[]): Promise<void> {
  await initDatabase().executeAsync(sql, params);
  changeListeners.notify();
}

/** By its key: in another database the same id is another item. */
export async function markS3BackupItemUploaded(objectKey: string): Promise<void> {
  await change("DELETE FROM s3_backup_queue WHERE object_key = ?", [objectKey]);
  await deletePieces(objectKey);
}

export function markS3BackupItemFailed(objectKey: string, error: string): Promise<void> {
  return change(
    `UPDATE s3_backup_queue SET status = 'failed', attempts = attempts + 1, last_error = ?, updated_at = ?
     WHERE object_key = ?`,
    [trimmedText(error) || "Upload failed", new Date().toISOString(), objectKey],
  );
}

/** They keep their attempts and errors. */
export function resetFailedS3BackupItems(): Promise<void> {
  const now = new Date().toISOString();
  return change("UPDATE s3_backup_queue SET status = 'pending', updated_at = ? WHERE status = 'failed'", [now]);
}

/** Null when the item has failed, is being uploaded or is gone: then the content needs an item of its own. */
export function updatePendingS3BackupItemPayload(
  objectKey: string,
  payload: string,
  updatedAt: string,
): S3BackupQueueItem | null {
  if (objectKey === uploadingKey) return null;
  const { rows } = initDatabase().execute(
    `UPDATE s3_backup_queue SET payload = ?, updated_at = ? WHERE object_key = ? AND status = 'pending'
     RETURNING ${COLUMNS}`,
    [payload, updatedAt, objectKey],
  );
  const row = rows.item(0);
  if (!row) return null;
  changeListeners.notify();
  return mapQueueRow(row);
}
