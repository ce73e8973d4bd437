import { base64ToHex } from "../base/bytes";
import { parseJson } from "../base/values";
import type { SqlRow, SqlValue } from "../platform/sqlite";
import { setReportDue } from "../storage/app-store";
import { initDatabase, runInTransaction } from "../storage/database";
import { getBaseInfoSettings } from "../storage/settings/base-info";
import { getTseSettings } from "../storage/settings/tse";
import { roundToCents, toNumber } from "./money";
import { computePeriodMetrics } from "./period-metrics";
import { resolveReceiptCurrency } from "./receipt-lifecycle";
import { limitOf, PAGE_SIZE, pageStart } from "./receipt-page";
import { OPEN_PERIOD } from "./receipt-queries";
import { mapReceiptRow, RECEIPT_SELECT } from "./receipt-rows";
import { getSalesServices } from "./services";
import type { OpenPeriodMetrics, Receipt, Reconciliation, ReconciliationReport } from "./types";

const REPORT_DUE_AFTER_MS = 24 * 60 * 60 * 1000;
export const RECONCILIATION_BLOCKED = "RECONCILIATION_BLOCKED";
const BLOCKING = "status IN ('open', 'parked', 'pending')";
const CLOSEABLE = "reconciliation_id IS NULL AND status IN ('paid', 'cancelled')";

async function select(sql: string, params: readonly SqlValue[] = []): Promise<SqlRow[]> {
  return (await initDatabase().executeAsync(sql, params)).rows._array;
}

async function selectReceipts(rest: string, params: readonly SqlValue[] = []): Promise<Receipt[]> {
  return (await select(`${RECEIPT_SELECT} ${rest}`, params)).map((row) => mapReceiptRow(row));
}

async function selectReconciliations(rest: string, params: readonly SqlValue[] = []): Promise<Reconciliation[]> {
  const rows = await select(`SELECT id, created_at FROM reconciliations ${rest}`, params);
  return rows.map((row) => ({ id: Number(row.id), createdAt: String(row.created_at) }));
}

async function countReceipts(condition: string): Promise<number> {
  const [row] = await select(`SELECT COUNT(*) AS count FROM receipts WHERE ${condition}`);
  return toNumber(row?.count);
}

/** What leaves the till after a closing: copies of TSE and database, and the report by mail. */
export type ClosingParcel = "backups" | "report";
const ALL_PARCELS: readonly ClosingParcel[] = ["backups", "report"];

let closing: Promise<Reconciliation> | null = null;

/** A second press while the day is being closed gets the same closing, not an empty one after it. */
export function createReconciliation(): Promise<Reconciliation> {
  closing ??= closeDay().finally(() => {
    closing = null;
  });
  return closing;
}

async function closeDay(): Promise<Reconciliation> {
  const reconciliation = runInTransaction(storeClosing);
  // The day is closed: a failure here must not send the cashier back for a second, empty closing.
  await refreshReportDue().catch((error) => console.error("[Reconciliation] due date not read:", error));
  // The statements hold the page; presses made meanwhile arrive only after this turn.
  await new Promise((resolve) => setTimeout(resolve));
  return reconciliation;
}

function storeClosing(): Reconciliation {
  const database = initDatabase();
  const createdAt = new Date().toISOString();
  const row = database
    .execute(
      `INSERT INTO reconciliations (created_at, unsent)
       SELECT ?, ? WHERE NOT EXISTS (SELECT 1 FROM receipts WHERE ${BLOCKING}) RETURNING id`,
      [createdAt, ALL_PARCELS.join(" ")],
    )
    .rows.item(0);
  if (!row) throw Object.assign(new Error(RECONCILIATION_BLOCKED), { code: RECONCILIATION_BLOCKED });
  const reconciliation = { id: Number(row.id), createdAt };
  database.execute(`UPDATE receipts SET reconciliation_id = ? WHERE ${CLOSEABLE}`, [reconciliation.id]);
  getSalesServices().enqueueReconciliationS3Backup(reconciliation);
  return reconciliation;
}

/** Closings after which the till ended before everything had left it, oldest first. */
export async function listUnsentParcels(): Promise<{ id: number; parcels: ClosingParcel[] }[]> {
  const rows = await select("SELECT id, unsent FROM reconciliations WHERE unsent <> '' ORDER BY id");
  return rows.map(({ id, unsent }) => ({
    id: Number(id),
    parcels: ALL_PARCELS.filter((parcel) => String(unsent).includes(parcel)),
  }));
}

/** It was tried, or needn't be any more. What went wrong is kept until a later call tells of nothing. */
export async function settleParcel(id: number, parcel: ClosingParcel, failures: readonly string[] = []): Promise<void> {
  // A patch with null removes the parcel.
  const patch = JSON.stringify({ [parcel]: failures.length > 0 ? failures : null });
  await select(
    `UPDATE reconciliations SET unsent = TRIM(REPLACE(unsent, ?, '')), failures = json_patch(failures, ?)
     WHERE id = ?`,
    [parcel, patch, id],
  );
}

export interface FailedParcel {
  closing: Reconciliation;
  parcel: ClosingParcel;
  /** For people. */
  failures: string[];
}

/** Newest first, and as many closings as people can take in; older ones come up once these are settled. */
export async function listFailedParcels(): Promise<FailedParcel[]> {
  const rows = await select(
    "SELECT id, created_at, failures FROM reconciliations WHERE failures <> '{}' ORDER BY id DESC LIMIT 5",
  );
  return rows.flatMap(({ id, created_at, failures }) =>
    Object.entries((parseJson(String(failures)) ?? {}) as Record<ClosingParcel, string[]>).map(([parcel, texts]) => ({
      closing: { id: Number(id), createdAt: String(created_at) },
      parcel: parcel as ClosingParcel,
      failures: texts,
    })),
  );
}

/** Takings of earlier closings that lie in the drawer; movements and refunds count with their signs. */
async function carriedCash(beforeId?: number): Promise<number> {
  const [row] = await select(
    `SELECT SUM(total) AS cash FROM receipts
     WHERE status = 'paid' AND reconciliation_id IS NOT NULL AND (payment_method IS NULL OR payment_method = 'cash')
     ${beforeId === undefined ? "" : "AND reconciliation_id < ?"}`,
    beforeId === undefined ? [] : [beforeId],
  );
  return roundToCents(row?.cash);
}

/** A TSE's serial number has 32 bytes. Some services write them in Base64; the tax office has them in hexadecimal. */
export function describeSerial(serial: string): string {
  return /^[\w+/-]{43}=?$/.test(serial.trim()) ? base64ToHex(serial) : serial;
}

export async function buildReconciliationReport(id: number | string): Promise<ReconciliationReport | null> {
  const reconciliation = await getReconciliation(id);
  if (!reconciliation) return null;
  const [[previous], receipts, cashBalanceOld] = await Promise.all([
    selectReconciliations("WHERE id < ? ORDER BY id DESC LIMIT 1", [reconciliation.id]),
    listReceiptsForReconciliation(reconciliation.id),
    carriedCash(reconciliation.id),
  ]);
  const { company, locationName, address, zip, city, revenueTaxId } = getBaseInfoSettings();
  // The closing may be printed again years later, by a till with another TSE.
  const signed = receipts.find(({ tseStart, tseFinish }) => tseFinish && tseStart?.serialNumber);
  return {
    reconciliation,
    previousReconciliation: previous ?? null,
    currency: resolveReceiptCurrency(),
    cashRegisterId: signed?.tseStart?.clientId || signed?.tseContext?.clientId || getTseSettings().cashRegisterId,
    serial: describeSerial(signed?.tseStart?.serialNumber || getSalesServices().getTseSerial()),
    company,
    locationName,
    address,
    zip,
    city,
    revenueTaxId,
    ...computePeriodMetrics(receipts, cashBalanceOld),
  };
}

export async function buildOpenPeriodMetrics(): Promise<OpenPeriodMetrics> {
  const [receipts, cashBalanceOld] = await Promise.all([
    selectReceipts(`WHERE ${CLOSEABLE} ORDER BY COALESCE(completed_at, created_at)`),
    carriedCash(),
  ]);
  return {
    currency: resolveReceiptCurrency(),
    receiptCount: receipts.length,
    ...computePeriodMetrics(receipts, cashBalanceOld),
  };
}

export function listReceiptsForReconciliation(id: number | string): Promise<Receipt[]> {
  return selectReceipts("WHERE reconciliation_id = ? ORDER BY created_at DESC, id DESC", [toNumber(id)]);
}

export async function getReconciliation(id: number | string): Promise<Reconciliation | null> {
  return (await selectReconciliations("WHERE id = ?", [toNumber(id)]))[0] ?? null;
}

export async function getLastReconciliation(): Promise<Reconciliation | null> {
  return (await selectReconciliations("ORDER BY id DESC LIMIT 1"))[0] ?? null;
}

export async function listReconciliationsPage({
  monthsAgo = 0,
  yearsAgo = 0,
  after,
  ...page
}: {
  limit?: number;
  /** The last entry of the page before. */
  after?: Reconciliation | null;
  monthsAgo?: number;
  yearsAgo?: number;
} = {}): Promise<{ items: Reconciliation[]; hasMore: boolean }> {
  const limit = limitOf(page.limit, PAGE_SIZE);
  const start = pageStart(["created_at", "id"], after && [after.createdAt, after.id]);
  const items = await selectReconciliations(
    `WHERE ${start.condition} AND created_at >= ? ORDER BY created_at DESC, id DESC LIMIT ?`,
    [...start.params, historyLookbackCutoffIso(monthsAgo, yearsAgo) ?? "", limit + 1],
  );
  return { items: items.slice(0, limit), hasMore: items.length > limit };
}

export function countBlockingReceipts(): Promise<number> {
  return countReceipts(BLOCKING);
}

export function countUnreconciledCloseableReceipts(): Promise<number> {
  return countReceipts(CLOSEABLE);
}

/** Open, parked and pending receipts count too, although a closing can't take them. */
export async function getOldestUnreconciledReceipt(): Promise<{ createdAt: string } | null> {
  const [row] = await select(`SELECT created_at FROM receipts WHERE ${OPEN_PERIOD} ORDER BY created_at LIMIT 1`);
  return row ? { createdAt: String(row.created_at) } : null;
}

/** False once a receipt has waited a whole day for its closing. */
export async function isReconciliationIconOk(nowMs = Date.now()): Promise<boolean> {
  const createdMs = Date.parse((await getOldestUnreconciledReceipt())?.createdAt ?? "");
  return Number.isNaN(createdMs) || nowMs - createdMs < REPORT_DUE_AFTER_MS;
}

export async function refreshReportDue(nowMs = Date.now()): Promise<boolean> {
  const isDue = !(await isReconciliationIconOk(nowMs));
  setReportDue(isDue);
  return isDue;
}

/** A day that the target month lacks runs over into the next one. */
export function historyLookbackCutoffIso(monthsAgo: unknown = 0, yearsAgo: unknown = 0): string | null {
  const [months, years] = [monthsAgo, yearsAgo].map((value) => Math.max(0, Math.floor(toNumber(value))));
  if (!months && !years) return null;
  const cutoff = new Date();
  cutoff.setFullYear(cutoff.getFullYear() - (years ?? 0));
  cutoff.setMonth(cutoff.getMonth() - (months ?? 0));
  return cutoff.toISOString();
}
