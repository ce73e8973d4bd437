/*
 * Reads and updates rows of the receipts table for the till, for uploads and for TSE signing.
 * Whole receipts are read through one shared select and row mapper, while checks that need only
 * ids, a status or a count send narrower statements. Updates that hand the receipt back do so in
 * the same statement, so callers get the stored state. The TSE columns drive the backfill: a
 * receipt is listed while its start or finish is missing, and storing a start, a finish or an
 * error takes it off the matching list. Clearing the columns can put it back.
 */
import { trimmedText } from "../base/values";
import { t } from "../i18n/index";
import type { SqlRow, SqlValue } from "../platform/sqlite";
import { initDatabase } from "../storage/database";
import { toNumber } from "./money";
import { limitOf } from "./receipt-page";
import { mapReceiptRow, RECEIPT_ROW_COLUMNS, RECEIPT_SELECT } from "./receipt-rows";
import type { Receipt, ReceiptStatus, ReceiptTseStart, SyncOrder } from "./types";

export { queryReceiptsPage, type ReceiptPageQuery } from "./receipt-page";

/**
 * Receipts that aren't completed yet are placed by their creation time.
 */
const CLOSED_OR_CREATED = "COALESCE(completed_at, created_at)";
/**
 * Statuses are named one by one, so a receipt in another status, such as 'failed', stays out even
 * without a reconciliation id.
 */
export const OPEN_PERIOD = "reconciliation_id IS NULL AND status IN ('open', 'parked', 'pending', 'paid', 'cancelled')";

export interface ListOptions {
  limit?: number;
}

/**
 * `rest` becomes part of the SQL, so it must be fixed text from the code; values belong in
 * `params`, in the order of their question marks.
 */
function selectReceipts(rest: string, params: readonly SqlValue[] = []): Receipt[] {
  return initDatabase()
    .execute(`${RECEIPT_SELECT} ${rest}`, params)
    .rows._array.map((row) => mapReceiptRow(row));
}

/**
 * Adds its own LIMIT, so `rest` must not bring one and has to end where a LIMIT may follow.
 */
function selectReceipt(rest: string, params: readonly SqlValue[] = []): Receipt | null {
  return selectReceipts(`${rest} LIMIT 1`, params)[0] ?? null;
}

function countReceipts(condition: string): number {
  const { rows } = initDatabase().execute(`SELECT COUNT(*) AS count FROM receipts WHERE ${condition}`);
  return toNumber(rows.item(0)?.count);
}

export function getReceipt(id: string): Receipt | null {
  return selectReceipt("WHERE id = ?", [String(id)]);
}

export function getReceiptStatus(id: string): ReceiptStatus | null {
  // Reads the one column, without mapping a whole receipt and its lines.
  const { rows } = initDatabase().execute("SELECT status FROM receipts WHERE id = ?", [id]);
  return (rows.item(0)?.status as ReceiptStatus | undefined) ?? null;
}

export function loadOpenReceipt(): Receipt | null {
  return selectReceipt("WHERE status = 'open' ORDER BY created_at DESC");
}

/** Only of the open period: after a day closing there is none. */
export function loadLastPaidReceipt(): Receipt | null {
  return selectReceipt("WHERE status = 'paid' AND reconciliation_id IS NULL ORDER BY completed_at DESC");
}

/** By order number or receipt id; one that wasn't cancelled comes first, then the newest. */
export function findReceiptByExternalOrderNumber(text: string | null | undefined): Receipt | null {
  const wanted = trimmedText(text);
  // Without this, a blank text would be compared with the stored numbers and could match a receipt
  // whose order number is empty.
  if (!wanted) return null;
  // The comparison with 'cancelled' yields 0 or 1, and 0 sorts first. A receipt found by both
  // halves of the UNION ALL still appears once, because IN only asks whether its id is in the
  // list.
  return selectReceipt(
    // One index at a time: joined by OR, SQLite reads through all receipts.
    `WHERE id IN (SELECT id FROM receipts WHERE external_order_number = ? COLLATE NOCASE
       UNION ALL SELECT id FROM receipts WHERE id = ? COLLATE NOCASE)
     ORDER BY status = 'cancelled', created_at DESC`,
    [wanted, wanted],
  );
}

export function findReceiptForOrder(order: SyncOrder | null | undefined): Receipt | null {
  const external = trimmedText(order?.externalOrderNumber);
  const number = trimmedText(order?.orderNumber);
  const found = findReceiptByExternalOrderNumber(external);
  // The second lookup is skipped when it would ask for the same text: "A-1" and "a-1" differ in
  // case only, which the query ignores. If the external number is blank, the first lookup returns
  // null without a query and the order number decides.
  if (found || number.toLowerCase() === external.toLowerCase()) return found;
  return findReceiptByExternalOrderNumber(number);
}

export function listReceipts({ limit, status }: ListOptions & { status?: ReceiptStatus } = {}): Receipt[] {
  const condition = status ? "WHERE status = ?" : "";
  const params = status ? [status] : [];
  return selectReceipts(`${condition} ORDER BY created_at DESC LIMIT ?`, [...params, limitOf(limit, 200)]);
}

export function listParkedReceipts({ limit }: ListOptions = {}): Receipt[] {
  return selectReceipts("WHERE status IN ('parked', 'pending') ORDER BY created_at DESC LIMIT ?", [
    limitOf(limit, 100),
  ]);
}

/** Newest first. Asked for every few seconds: by its index, and without reading the lines. */
export function listPendingReceiptIds(): string[] {
  // The IN adds nothing to the result, since = 'pending' is narrower, but it offers SQLite the
  // same condition as the other queries for parked receipts. Check the query plan before
  // shortening it: a test forbids a scan of the table here.
  const { rows } = initDatabase().execute(
    "SELECT id FROM receipts WHERE status IN ('parked', 'pending') AND status = 'pending' ORDER BY created_at DESC",
  );
  return rows._array.map(({ id }) => String(id));
}

export function listReceiptsSinceLastReconciliation({ limit }: ListOptions = {}): Receipt[] {
  return selectReceipts(`WHERE ${OPEN_PERIOD} ORDER BY ${CLOSED_OR_CREATED} DESC LIMIT ?`, [limitOf(limit, 200)]);
}

export function countParkedReceipts(): number {
  return countReceipts("status IN ('parked', 'pending')");
}

/** In any status: who counts returns leaves the cancelled ones out. */
export function listReturnsOfReceipts(ids: readonly string[]): Receipt[] {
  // Trims, removes duplicates and drops blanks: [" a ", "a", ""] becomes ["a"].
  const wanted = [...new Set(ids.map(trimmedText))].filter(Boolean);
  if (wanted.length === 0) return [];
  // All ids travel as one JSON parameter, so the statement stays the same for any number of them.
  // Creation time and id settle the order of returns closed at the same moment.
  return selectReceipts(
    `WHERE return_of IN (SELECT value FROM json_each(?)) ORDER BY ${CLOSED_OR_CREATED}, created_at, id`,
    [JSON.stringify(wanted)],
  );
}

export function listReturnsOfReceipt(id: string): Receipt[] {
  return listReturnsOfReceipts([id]);
}

/** The SQL twin of `receiptHasArticles`: receipts without an article are never uploaded and must not fill up the list. */
const HAS_ARTICLES = `EXISTS (
  SELECT 1 FROM json_each(CASE WHEN json_valid(lines_json) THEN lines_json ELSE '[]' END) AS line
  WHERE CASE WHEN line.type = 'object' THEN
    CAST(json_extract(line.value, '$.qty') AS REAL) <> 0
    AND (TRIM(COALESCE(json_extract(line.value, '$.productId'), '')) <> ''
      OR CAST(COALESCE(json_extract(line.value, '$.price'), 0) AS REAL) <> 0)
  END)`;

/**
 * `markReceiptSynced` writes '1', which ends this condition for the receipt.
 */
const UNSYNCED = `status = 'paid' AND (synced IS NULL OR synced IN ('', '0'))`;

/**
 * Uses the same two conditions as `listUnsyncedPaidReceipts`, so both must change together, or the
 * count no longer fits the list.
 */
export function countUnsyncedPaidReceipts(): number {
  return countReceipts(`${UNSYNCED} AND ${HAS_ARTICLES}`);
}

/** Oldest first. */
export function listUnsyncedPaidReceipts(options: ListOptions & { exceptIds?: readonly string[] } = {}): Receipt[] {
  const { limit, exceptIds = [] } = options;
  // The excepted ids are removed before the limit applies. With a limit of 2 and the oldest
  // receipt excepted, the next two are returned, not one.
  return selectReceipts(
    `WHERE ${UNSYNCED} AND id NOT IN (SELECT value FROM json_each(?)) AND ${HAS_ARTICLES}
     ORDER BY ${CLOSED_OR_CREATED} LIMIT ?`,
    [JSON.stringify(exceptIds), limitOf(limit, 50)],
  );
}

/**
 * A line counts if its quantity isn't zero and it has a product id or a price. Quantity -1 at
 * price 3 counts; quantity 1 at price 0 without a product id doesn't. A change here has to be made
 * in `HAS_ARTICLES` too.
 */
export function receiptHasArticles(receipt: Pick<Receipt, "lines"> | null | undefined): boolean {
  return (receipt?.lines ?? []).some(
    (line) => toNumber(line.qty) !== 0 && (trimmedText(line.productId) !== "" || toNumber(line.price) !== 0),
  );
}

/**
 * Column names go into the SQL as they are, so they must come from the code, and at least one is
 * needed for a valid SET. The values follow in the same key order, with the id last.
 */
function setReceiptColumns(id: string, columns: Record<string, SqlValue>): Receipt | null {
  const assignments = Object.keys(columns).map((column) => `${column} = ?`);
  // RETURNING delivers the row as it is after the update, without a second query. An unknown id
  // changes nothing and gives no row, hence null.
  const { rows } = initDatabase().execute(
    `UPDATE receipts SET ${assignments.join(", ")} WHERE id = ? RETURNING ${RECEIPT_ROW_COLUMNS.join(", ")}`,
    [...Object.values(columns), String(id)],
  );
  const row = rows.item(0);
  return row ? mapReceiptRow(row) : null;
}

export function markReceiptSynced(id: string): Receipt | null {
  return setReceiptColumns(id, { synced: "1" });
}

/** Completed receipts whose backup found no room in its queue, oldest first. */
export function listMissedBackups({ limit }: ListOptions = {}): { id: string; reason: string }[] {
  const { rows } = initDatabase().execute(
    "SELECT id, missed_backup FROM receipts WHERE missed_backup IS NOT NULL ORDER BY created_at LIMIT ?",
    [limitOf(limit, 100)],
  );
  return rows._array.map(({ id, missed_backup }) => ({ id: String(id), reason: String(missed_backup) }));
}

/**
 * Only the SQL text, for callers that run the statement themselves; the number is in the column
 * `count`.
 */
export const COUNT_MISSED_BACKUPS = "SELECT COUNT(*) AS count FROM receipts WHERE missed_backup IS NOT NULL";

/** Null: it is queued. */
export function setMissedBackup(id: string, reason: string | null): void {
  initDatabase().execute("UPDATE receipts SET missed_backup = ? WHERE id = ?", [reason, id]);
}

/** What a TSE call needs to know of a receipt, as stored now. */
export function getReceiptTseContext(
  receiptOrId: Receipt | string | null | undefined,
): { receipt: Receipt; transactionNumber: string | null; tseStart: ReceiptTseStart | null } | null {
  // A receipt passed in serves only for its id; the rest is read again, because the caller's copy
  // may be out of date. `typeof null` is "object" too, which is why the access is optional.
  const id = String((typeof receiptOrId === "object" ? receiptOrId?.id : receiptOrId) ?? "").trim();
  const receipt = id ? getReceipt(id) : null;
  if (!receipt) return null;
  const { tseStart, tseTransactionNumber } = receipt;
  // The number's own column comes first, then the one inside the stored start. Empty text becomes
  // null, so callers have a single case for "no transaction".
  const transactionNumber = (tseTransactionNumber || tseStart?.transactionNumber || "").trim() || null;
  return { receipt, transactionNumber, tseStart };
}

/** Of a TSE's answer to a start. Without one, the answer is worth nothing. */
export function readTransactionNumber(start: object): string {
  const answer = start as { transactionNumber?: unknown; transaction_number?: unknown } | null;
  // Both spellings are accepted, and a numeric 12 becomes "12". A null answer ends in the error
  // below instead of a failed property access.
  const transactionNumber = trimmedText(answer?.transactionNumber ?? answer?.transaction_number);
  if (!transactionNumber) {
    throw new Error(t("errors.tseMissingTransactionNumber", "TSE start response is missing transactionNumber."));
  }
  return transactionNumber;
}

/**
 * The number is read before the update is sent, so an answer without one throws and leaves the row
 * as it was.
 */
export function saveReceiptTseStart(id: string, start: object): Receipt | null {
  return setReceiptColumns(id, {
    tse_transaction_number: readTransactionNumber(start),
    tse_start_json: JSON.stringify(start),
  });
}

/**
 * Finish, context and id are bound in this order. Any earlier error is cleared together with
 * storing the finish, so a receipt doesn't keep both.
 */
const SAVE_TSE_FINISH = "UPDATE receipts SET tse_finish_json = ?, tse_context_json = ?, tse_error = NULL WHERE id = ?";

export function saveReceiptTseFinish(id: string, finish?: object | null, context?: object | null): void {
  // A missing finish is stored as `{}` and not as null: `listPaidMissingTseFinish` takes the text
  // 'null' for a missing one and would offer the receipt again.
  initDatabase().execute(SAVE_TSE_FINISH, [JSON.stringify(finish ?? {}), JSON.stringify(context ?? {}), id]);
}

/**
 * The customer waits for the receipt's completion, which is asked for next: it is stored after the signature and
 * answers whether that is there.
 */
export async function sendReceiptTseFinish(id: string, finish: object, context: object): Promise<void> {
  // Both objects are turned into text before the first wait, so changes the caller makes to them
  // afterwards aren't stored.
  await initDatabase().executeAsync(SAVE_TSE_FINISH, [JSON.stringify(finish), JSON.stringify(context), id]);
}

/** Here, too, the customer waits: nothing is read back. */
export function saveReceiptTseContext(id: string, context: object): void {
  initDatabase().execute("UPDATE receipts SET tse_context_json = ? WHERE id = ?", [JSON.stringify(context), id]);
}

/**
 * An open or parked receipt is then listed by `listOpenOrParkedMissingTseStart` again. Finish,
 * context and error stay untouched.
 */
export function clearReceiptTseStart(id: string): Receipt | null {
  return setReceiptColumns(id, { tse_transaction_number: null, tse_start_json: null });
}

/** For a signature that no longer fits the receipt: it is signed from the start again. */
export function clearReceiptTseData(id: string): Receipt | null {
  // The error must go as well: a paid receipt that kept it would stay off the list of missing
  // finishes despite having no signature.
  return setReceiptColumns(id, {
    tse_transaction_number: null,
    tse_start_json: null,
    tse_finish_json: null,
    tse_context_json: null,
    tse_error: null,
  });
}

/** Whether a receipt of this till will still be signed in the TSE transaction with that number. */
export function isTseTransactionAwaitingFinish(transactionNumber: string): boolean {
  // In the four unfinished statuses the number alone is enough. In any other status, the receipt
  // counts only while it has neither a finish nor an error: paid with 'null' and no error is still
  // awaited, paid with '{}' is not.
  const { rows } = initDatabase().execute(
    `SELECT 1 FROM receipts WHERE tse_transaction_number = ?
       AND (status IN ('open', 'parked', 'pending', 'failed')
         OR (COALESCE(tse_finish_json, '') IN ('', 'null') AND COALESCE(tse_error, '') = ''))
     LIMIT 1`,
    [transactionNumber],
  );
  return rows.length > 0;
}

export function setReceiptTseError(id: string, error: string | null): Receipt | null {
  // Blank text means no error and is stored as null; anything else is kept untrimmed, so " x "
  // stays " x ".
  return setReceiptColumns(id, { tse_error: trimmedText(error) ? String(error) : null });
}

/**
 * `condition` and `order` become part of the SQL and must be fixed text; only the limit is bound,
 * with 100 as its standard.
 */
function listIds(condition: string, order: string, limit: unknown): string[] {
  const { rows } = initDatabase().execute(`SELECT id FROM receipts WHERE ${condition} ORDER BY ${order} LIMIT ?`, [
    limitOf(limit, 100),
  ]);
  return rows._array.map((row: SqlRow) => String(row.id)).filter(Boolean);
}

/**
 * Oldest first, so with a limit the receipts that have waited longest get their start first.
 */
export function listOpenOrParkedMissingTseStart({ limit }: ListOptions = {}): string[] {
  return listIds(
    "status IN ('open', 'parked') AND (tse_transaction_number IS NULL OR tse_transaction_number = '')",
    "created_at",
    limit,
  );
}

/**
 * A receipt with a recorded error isn't offered again until `setReceiptTseError` clears it or the
 * TSE data is reset. A finish of '{}' counts as present.
 */
export function listPaidMissingTseFinish({ limit }: ListOptions = {}): string[] {
  return listIds(
    `status IN ('paid', 'cancelled')
       AND (tse_finish_json IS NULL OR tse_finish_json = '' OR tse_finish_json = 'null')
       AND (tse_error IS NULL OR tse_error = '')`,
    "completed_at, created_at",
    limit,
  );
}

/** Signed before the till knew the TSE's public key, without which there is no QR code. */
export function listSignedMissingTseKey({ limit }: ListOptions = {}): Receipt[] {
  // Searches for the exact text that `JSON.stringify` writes, without spaces. A context that lacks
  // the key altogether, or a null context, doesn't match.
  return selectReceipts(
    `WHERE instr(tse_context_json, '"publicKey":""') > 0 AND COALESCE(tse_finish_json, '') NOT IN ('', 'null')
     ORDER BY completed_at DESC LIMIT ?`,
    [limitOf(limit, 100)],
  );
}
