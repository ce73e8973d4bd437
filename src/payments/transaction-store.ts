import { isRecord, type JsonRecord, parseJson, toNumberOrNull, toRecord, toText, trimmedText } from "../base/values";
import type { SqlRow, SqlValue } from "../platform/sqlite";
import { initDatabase } from "../storage/database";
import { readText } from "./answers";
import type { CardPaymentDetails } from "./card-details";
import { isUnpaidStatus } from "./transactions";

/** Marks attempts on a reader that the device's own module drives instead of the card service. */
export const LITE_READER_ID = "lite-air";

/** How far an attempt has come. Every decision about money hangs on it. */
export type AttemptStage =
  /** Nobody knows yet whether it pays its receipt. */
  | "open"
  /** The customer has paid the receipt with it. */
  | "charged"
  /** The customer has paid, but no receipt takes the money: somebody has to give it back. */
  | "surplus"
  /** Somebody has. */
  | "returned"
  /** By the card service's word, nothing was charged. */
  | "refused"
  /** The till has concluded the same from the service's silence, which may be wrong. */
  | "silent";

/** One attempt to take a receipt's total by card. */
export interface SumUpTransaction {
  id: string;
  receiptId: string;
  readerId: string;
  clientTransactionId: string;
  foreignTransactionId: string;
  transactionCode: string;
  sumupTransactionId: string;
  cardLast4: string;
  cardType: string;
  entryMode: string;
  /** "processing", and "pending" once the service knows a transaction; then "successful", "failed" or "cancelled". */
  status: string;
  /** Not stored: it follows from the status, `surplus` and `raw`. */
  stage: AttemptStage;
  /** The service is asked again since then, though the attempt seems to be over; empty: it isn't. */
  watchedSince: string;
  /** Whether somebody has to give the money back; empty: nobody has, as far as the till knows. */
  surplus: "" | "open" | "returned";
  amountMinor: number;
  currency: string;
  /** What the service said last: at first the answer to the checkout, then the transaction. */
  raw: JsonRecord | null;
  createdAt: string;
  updatedAt: string;
}

type StoredTransaction = Omit<SumUpTransaction, "stage">;

const COLUMNS = {
  id: "id",
  receiptId: "receipt_id",
  readerId: "reader_id",
  clientTransactionId: "client_transaction_id",
  foreignTransactionId: "foreign_transaction_id",
  transactionCode: "transaction_code",
  sumupTransactionId: "sumup_transaction_id",
  cardLast4: "card_last4",
  cardType: "card_type",
  entryMode: "entry_mode",
  status: "status",
  amountMinor: "amount_minor",
  currency: "currency",
  watchedSince: "watched_since",
  surplus: "surplus",
  raw: "raw_json",
  createdAt: "created_at",
  updatedAt: "updated_at",
} satisfies Record<keyof StoredTransaction, string>;

/** It pays its receipt, or may do so: the receipt can't be sold otherwise. */
export const mayPay = ({ stage }: SumUpTransaction): boolean => stage === "open" || stage === "charged";

const SELECT = `SELECT ${Object.values(COLUMNS)
  .map((column) => `attempt.${column}`)
  .join(", ")} FROM sumup_transactions AS attempt`;
const NEWEST_FIRST = "ORDER BY attempt.created_at DESC, attempt.rowid DESC";

export function extractSumUpPaymentDetails(data: unknown): CardPaymentDetails {
  const { transaction_code, card, entry_mode } = toRecord(data);
  const { last_4_digits, type } = toRecord(card);
  return {
    transactionCode: readText(transaction_code) ?? "",
    cardLast4: readText(last_4_digits) ?? "",
    cardType: readText(type) ?? "",
    entryMode: readText(entry_mode) ?? "",
  };
}

function stageOf(readerId: string, status: string, surplus: string, raw: unknown): AttemptStage {
  if (status === "successful") return surplus ? (surplus === "open" ? "surplus" : "returned") : "charged";
  if (!["failed", "cancelled"].includes(status)) return "open";
  // The device's own module always gives its word.
  return readerId === LITE_READER_ID || isUnpaidStatus(toRecord(raw).status) ? "refused" : "silent";
}

export function mapSumUpTransactionRow(row: SqlRow): SumUpTransaction;
export function mapSumUpTransactionRow(row: SqlRow | null | undefined): SumUpTransaction | null;
export function mapSumUpTransactionRow(row: SqlRow | null | undefined): SumUpTransaction | null {
  if (!row) return null;
  const text = (field: keyof StoredTransaction) => toText(row[COLUMNS[field]]);
  const raw = parseJson(text("raw"));
  const details = extractSumUpPaymentDetails(raw);
  return {
    id: text("id"),
    receiptId: text("receiptId"),
    readerId: text("readerId"),
    clientTransactionId: text("clientTransactionId"),
    foreignTransactionId: text("foreignTransactionId"),
    transactionCode: text("transactionCode") || details.transactionCode,
    sumupTransactionId: text("sumupTransactionId"),
    cardLast4: text("cardLast4") || details.cardLast4,
    cardType: text("cardType") || details.cardType,
    entryMode: text("entryMode") || details.entryMode,
    status: text("status"),
    stage: stageOf(text("readerId"), text("status"), text("surplus"), raw),
    watchedSince: text("watchedSince"),
    surplus: text("surplus") as SumUpTransaction["surplus"],
    amountMinor: toNumberOrNull(row.amount_minor) ?? 0,
    currency: text("currency"),
    raw: isRecord(raw) ? raw : null,
    createdAt: text("createdAt"),
    updatedAt: text("updatedAt"),
  };
}

function select(rest: string, value: unknown): SumUpTransaction[] {
  const wanted = trimmedText(value);
  if (!wanted) return [];
  return initDatabase()
    .execute(`${SELECT} ${rest}`, [wanted])
    .rows._array.map((row) => mapSumUpTransactionRow(row));
}

function findNewest(field: keyof StoredTransaction, value: unknown): SumUpTransaction | null {
  return select(`WHERE attempt.${COLUMNS[field]} = ? ${NEWEST_FIRST} LIMIT 1`, value)[0] ?? null;
}

export const getSumUpTransaction = (id: string) => findNewest("id", id);
export const getSumUpTransactionByClientTransactionId = (id: string) => findNewest("clientTransactionId", id);
export const getSumUpTransactionByForeignTransactionId = (id: string) => findNewest("foreignTransactionId", id);
/** The attempt that paid the receipt, else the newest. */
export function getSumUpTransactionForReceipt(receiptId: string): SumUpTransaction | null {
  const attempts = listSumUpTransactionsForReceipt(receiptId);
  return attempts.find(({ stage }) => stage === "charged") ?? attempts[0] ?? null;
}

/** Newest first. */
export function listSumUpTransactionsForReceipt(receiptId: string): SumUpTransaction[] {
  return select(`WHERE attempt.receipt_id = ? ${NEWEST_FIRST}`, receiptId);
}

/** Newest first: attempts whose receipt still waits for its payment. */
export function listPendingSumUpTransactionsForReader(readerId: string): SumUpTransaction[] {
  return select(
    `JOIN receipts ON receipts.id = attempt.receipt_id
     WHERE attempt.reader_id = ? AND receipts.status IN ('parked', 'pending') AND receipts.status = 'pending'
     ${NEWEST_FIRST}`,
    readerId,
  );
}

/** Whatever the reader asks for then, it is not this payment: it accepts the next one only after the end of the last. */
export function hasNewerOnReader({ id, readerId }: SumUpTransaction): boolean {
  // By the order of the rows: the device's clock may have been set meanwhile.
  const { rows } = initDatabase().execute(
    `SELECT 1 FROM sumup_transactions
     WHERE rowid > (SELECT rowid FROM sumup_transactions WHERE id = ?) AND reader_id = ? AND client_transaction_id <> ''
     LIMIT 1`,
    [id, readerId],
  );
  return rows.length > 0;
}

/** Oldest first. Asked for every few seconds: by its index. */
export function listWatchedSumUpTransactions(): SumUpTransaction[] {
  return initDatabase()
    .execute(`${SELECT} WHERE attempt.watched_since <> '' ORDER BY attempt.created_at`)
    .rows._array.map((row) => mapSumUpTransactionRow(row));
}

type NewTransaction = Partial<StoredTransaction> & Pick<StoredTransaction, "id" | "receiptId" | "foreignTransactionId">;

export function insertSumUpTransaction(fields: NewTransaction): SumUpTransaction {
  const now = new Date().toISOString();
  const given = { status: "pending", amountMinor: 0, currency: "EUR", createdAt: now, updatedAt: now, ...fields };
  const columns = Object.entries(COLUMNS);
  const { rows } = initDatabase().execute(
    `INSERT INTO sumup_transactions AS attempt (${Object.values(COLUMNS).join(", ")})
     VALUES (${columns.map(() => "?").join(", ")}) RETURNING *`,
    columns.map(([field]) => toColumn(field as keyof StoredTransaction, given[field as keyof StoredTransaction])),
  );
  return mapSumUpTransactionRow(rows.item(0)!);
}

type Changes = Partial<
  Omit<StoredTransaction, "id" | "receiptId" | "foreignTransactionId" | "createdAt" | "updatedAt">
>;

/** Null: there is no such attempt. */
export function updateSumUpTransaction(id: string, changes: Changes): SumUpTransaction | null {
  const written = { ...changes, updatedAt: new Date().toISOString() };
  const fields = Object.keys(written) as (keyof typeof written)[];
  const { rows } = initDatabase().execute(
    `UPDATE sumup_transactions SET ${fields.map((field) => `${COLUMNS[field]} = ?`).join(", ")} WHERE id = ? RETURNING *`,
    [...fields.map((field) => toColumn(field, written[field])), trimmedText(id)],
  );
  return mapSumUpTransactionRow(rows.item(0));
}

/** Answers whether it was there. For an attempt that the service refused: nobody was ever asked for a card. */
export function deleteSumUpTransaction(id: string): boolean {
  return initDatabase().execute("DELETE FROM sumup_transactions WHERE id = ?", [id]).rowsAffected > 0;
}

function toColumn(
  field: keyof StoredTransaction,
  value: StoredTransaction[keyof StoredTransaction] | undefined,
): SqlValue {
  if (field === "raw") return value ? JSON.stringify(value) : null;
  return field === "amountMinor" ? (toNumberOrNull(value) ?? 0) : toText(value);
}
