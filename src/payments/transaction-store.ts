import type { SqlRow, SqlValue } from "../platform/sqlite";
import {
  isRecord,
  type JsonRecord,
  parseJson,
  toNumberOrNull,
  toRecord,
  toText,
  trimmedText,
} from "../platform/values";
import { initDatabase } from "../storage/database";
import type { CardPaymentDetails } from "./card-details";

/** Marks attempts on a reader that the device's own module drives instead of the card service. */
export const LITE_READER_ID = "lite-air";

/** One attempt to take a receipt's total by card. */
export interface SumUpTransaction {
  /** Until its end: "processing", and "pending" once the service knows a transaction. */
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
  /** "successful" means paid, whatever anybody says later. */
  status: string;
  amountMinor: number;
  currency: string;
  /** What the service said last: at first the answer to the checkout, then the transaction. */
  raw: JsonRecord | null;
  createdAt: string;
  updatedAt: string;
}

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
  raw: "raw_json",
  createdAt: "created_at",
  updatedAt: "updated_at",
} satisfies Record<keyof SumUpTransaction, string>;

const SELECT = `SELECT ${Object.values(COLUMNS)
  .map((column) => `attempt.${column}`)
  .join(", ")} FROM sumup_transactions AS attempt`;
const NEWEST_FIRST = "ORDER BY attempt.created_at DESC, attempt.rowid DESC";

export function extractSumUpPaymentDetails(data: unknown): CardPaymentDetails {
  const { transaction_code, card, entry_mode } = toRecord(data);
  const { last_4_digits, type } = toRecord(card);
  return {
    transactionCode: toText(transaction_code),
    cardLast4: toText(last_4_digits),
    cardType: toText(type),
    entryMode: toText(entry_mode),
  };
}

export function mapSumUpTransactionRow(row: SqlRow): SumUpTransaction;
export function mapSumUpTransactionRow(row: SqlRow | null | undefined): SumUpTransaction | null;
export function mapSumUpTransactionRow(row: SqlRow | null | undefined): SumUpTransaction | null {
  if (!row) return null;
  const text = (field: keyof SumUpTransaction) => toText(row[COLUMNS[field]]);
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

function findNewest(field: keyof SumUpTransaction, value: unknown): SumUpTransaction | null {
  return select(`WHERE attempt.${COLUMNS[field]} = ? ${NEWEST_FIRST} LIMIT 1`, value)[0] ?? null;
}

export const getSumUpTransaction = (id: string) => findNewest("id", id);
export const getSumUpTransactionByClientTransactionId = (id: string) => findNewest("clientTransactionId", id);
export const getSumUpTransactionByForeignTransactionId = (id: string) => findNewest("foreignTransactionId", id);
/** The attempt that paid the receipt, else the newest. */
export function getSumUpTransactionForReceipt(receiptId: string): SumUpTransaction | null {
  const attempts = listSumUpTransactionsForReceipt(receiptId);
  return attempts.find(({ status }) => status === "successful") ?? attempts[0] ?? null;
}

/** Newest first. */
export function listSumUpTransactionsForReceipt(receiptId: string): SumUpTransaction[] {
  return select(`WHERE attempt.receipt_id = ? ${NEWEST_FIRST}`, receiptId);
}

/** Newest first: attempts whose receipt still waits for its payment. */
export function listPendingSumUpTransactionsForReader(readerId: string): SumUpTransaction[] {
  return select(
    `JOIN receipts ON receipts.id = attempt.receipt_id
     WHERE attempt.reader_id = ? AND receipts.status = 'pending' ${NEWEST_FIRST}`,
    readerId,
  );
}

type NewTransaction = Partial<SumUpTransaction> & Pick<SumUpTransaction, "id" | "receiptId" | "foreignTransactionId">;

export function insertSumUpTransaction(fields: NewTransaction): SumUpTransaction {
  const now = new Date().toISOString();
  const given = { status: "pending", amountMinor: 0, currency: "EUR", createdAt: now, updatedAt: now, ...fields };
  const columns = Object.entries(COLUMNS);
  const { rows } = initDatabase().execute(
    `INSERT INTO sumup_transactions AS attempt (${Object.values(COLUMNS).join(", ")})
     VALUES (${columns.map(() => "?").join(", ")}) RETURNING *`,
    columns.map(([field]) => toColumn(field as keyof SumUpTransaction, given[field as keyof SumUpTransaction])),
  );
  return mapSumUpTransactionRow(rows.item(0)!);
}

type Changes = Partial<Omit<SumUpTransaction, "id" | "receiptId" | "foreignTransactionId" | "createdAt" | "updatedAt">>;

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
  field: keyof SumUpTransaction,
  value: SumUpTransaction[keyof SumUpTransaction] | undefined,
): SqlValue {
  if (field === "raw") return value ? JSON.stringify(value) : null;
  return field === "amountMinor" ? (toNumberOrNull(value) ?? 0) : toText(value);
}
