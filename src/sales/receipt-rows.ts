/*
 * Turns rows of the receipts table into receipts and holds the column list from which their SELECT
 * is built. A row goes from mapReceiptRow through readReceipt into readRow, which parses the JSON
 * columns into lines and TSE records and converts the plain ones. JSON of an unexpected shape
 * gives an empty list or null, while an error thrown on the way comes out as
 * UnreadableReceiptError. Nothing here writes to the database or keeps state between calls.
 */
import { isRecord, parseJson, trimmedText } from "../base/values";
import { t } from "../i18n/index";
import type { SqlRow } from "../platform/sqlite";
import { toNumber } from "./money";
import type {
  PaymentMethod,
  Receipt,
  ReceiptLine,
  ReceiptStatus,
  ReceiptTseContext,
  ReceiptTseFinish,
  ReceiptTseStart,
} from "./types";

export { formatReceiptId } from "./receipt-id";

/** The TSE no longer holds the receipt's transaction open: only a restart can sign it. */
export const RECEIPT_TSE_ERROR_NOT_OPEN = "not_open";

export class ReceiptNotMutableError extends Error {
  override name = "ReceiptNotMutableError";
  constructor(message = t("errors.receiptNotMutable", "Receipt cannot be modified in its current status")) {
    super(message);
  }
}

export class TseNotPairedError extends Error {
  override name = "TseNotPairedError";
  /**
   * Stays the same in whatever language the message is shown, so callers can test for it.
   */
  readonly code = "TSE_NOT_PAIRED";
  constructor(message = t("errors.tseNotPaired", "No TSE connected")) {
    super(message);
  }
}

/** Trouble of that receipt alone: whatever works through many goes on with the next. */
export class UnreadableReceiptError extends Error {
  override name = "UnreadableReceiptError";
}

/**
 * Takes a function, not a value, because the reading has to happen inside the try. It must be
 * synchronous: a promise that rejects later would slip past the catch. The first error stays
 * available as `cause`.
 */
export function readReceipt<Result>(read: () => Result): Result {
  try {
    return read();
  } catch (cause) {
    const message = t("errors.receiptUnreadable", "The receipt is damaged and can't be read");
    throw new UnreadableReceiptError(message, { cause });
  }
}

/**
 * `as const` keeps the names as literals; without it ReceiptColumn would widen to string. A column
 * added here is selected at once, but reaches a receipt only when readRow copies it.
 */
export const RECEIPT_ROW_COLUMNS = [
  "id",
  "status",
  "currency",
  "total",
  "lines_json",
  "created_at",
  "completed_at",
  "payment_method",
  "cash_given",
  "cash_change",
  "return_of",
  "reconciliation_id",
  "customer_id",
  "external_order_number",
  "synced",
  "tse_transaction_number",
  "tse_start_json",
  "tse_finish_json",
  "tse_context_json",
  "tse_error",
] as const;

export type ReceiptColumn = (typeof RECEIPT_ROW_COLUMNS)[number];

/**
 * Ends after the table name, so that callers can append their own WHERE, ORDER BY and LIMIT.
 */
export const RECEIPT_SELECT = `SELECT ${RECEIPT_ROW_COLUMNS.join(", ")} FROM receipts`;

/**
 * A caller that surely has a row gets a Receipt without a null check; only a missing row gives
 * null.
 */
export function mapReceiptRow(row: SqlRow): Receipt;
export function mapReceiptRow(row: SqlRow | null | undefined): Receipt | null;
export function mapReceiptRow(row: SqlRow | null | undefined): Receipt | null {
  return row ? readReceipt(() => readRow(row)) : null;
}

function readRow(row: SqlRow): Receipt {
  const lines = parseLines(row.lines_json);
  const tseStart = parseTseStart(row.tse_start_json);
  const tseContext = parseTseContext(row.tse_context_json);
  const note = resolveReceiptNote(lines, tseContext);
  // Status and payment method are cast, not checked. `synced` accepts 1 and true in any case, as
  // number or text; null counts as not synced. Without a transaction number of its own, the row
  // takes the one from the TSE's start answer.
  return {
    id: String(row.id),
    status: String(row.status) as ReceiptStatus,
    currency: String(row.currency),
    total: toNumber(row.total),
    lines,
    ...(note ? { note } : {}),
    createdAt: String(row.created_at),
    completedAt: row.completed_at == null ? null : String(row.completed_at),
    paymentMethod: row.payment_method == null ? null : (String(row.payment_method) as PaymentMethod),
    cashGiven: numberOrNull(row.cash_given),
    cashChange: numberOrNull(row.cash_change),
    returnOf: textOrNull(row.return_of),
    reconciliationId: numberOrNull(row.reconciliation_id),
    customerNumber: textOrNull(row.customer_id),
    externalOrderNumber: textOrNull(row.external_order_number),
    synced: /^(1|true)$/i.test(String(row.synced ?? "")),
    tseTransactionNumber:
      row.tse_transaction_number == null ? (tseStart?.transactionNumber ?? null) : String(row.tse_transaction_number),
    tseStart,
    tseFinish: parseTseFinish(row.tse_finish_json),
    tseContext,
    tseError: textOrNull(row.tse_error),
  };
}

/** The note of a signed process comes before one typed into a line. */
export function resolveReceiptNote(lines: readonly ReceiptLine[], context: ReceiptTseContext | null): string {
  // The order decides: context first, then the lines from the top. With a blank context note and
  // lines noted "" and "gift", the result is "gift".
  const notes = [context?.note, ...lines.map((line) => line?.note)];
  return notes.map(trimmedText).find(Boolean) ?? "";
}

export function parseLines(text: unknown): ReceiptLine[] {
  const lines = parseJson(String(text ?? ""));
  return Array.isArray(lines)
    ? lines.filter((line) => typeof line === "object" && line !== null).map(clearSpoiltTexts)
    : [];
}

/**
 * `satisfies` makes the compiler refuse a name that ReceiptLine doesn't have.
 */
const LINE_TEXTS = [
  "id",
  "productId",
  "sku",
  "name",
  "imghash",
  "imageUri",
  "returnedFromLineId",
  "note",
] as const satisfies (keyof ReceiptLine)[];

/** An object can't be shown in a text's place: it would end the screen, also after each restart. */
function clearSpoiltTexts(line: ReceiptLine): ReceiptLine {
  const spoilt = LINE_TEXTS.filter((field) => holdsObject(line[field]));
  // Only the spoilt fields become empty; quantity, price and the rest stay, and a line without
  // spoilt texts is returned as it is.
  return spoilt.length > 0 ? { ...line, ...Object.fromEntries(spoilt.map((field) => [field, ""])) } : line;
}

/**
 * Looks into nested arrays too: ["a", [{}]] holds an object, ["a", ["b"]] doesn't.
 */
const holdsObject = (value: unknown): boolean => (Array.isArray(value) ? value.some(holdsObject) : isRecord(value));

export function parseTseStart(text: unknown): ReceiptTseStart | null {
  // Only the transaction number is also looked up under its snake_case name. Fields that the
  // answer lacks become empty strings, not null.
  const answer = parseRecord(text);
  if (!answer) return null;
  return {
    transactionNumber: asText(answer.transactionNumber ?? answer.transaction_number),
    signatureCounter: asText(answer.signatureCounter),
    signatureValue: asText(answer.signatureValue),
    logTime: asText(answer.logTime),
    serialNumber: asText(answer.serialNumber),
    clientId: asText(answer.clientId),
  };
}

export function parseTseFinish(text: unknown): ReceiptTseFinish | null {
  const answer = parseRecord(text);
  if (!answer) return null;
  return {
    signatureCounter: asText(answer.signatureCounter),
    signatureValue: asText(answer.signatureValue),
    logTime: asText(answer.logTime),
    processType: asText(answer.processType),
  };
}

export function parseTseContext(text: unknown): ReceiptTseContext | null {
  const context = parseRecord(text);
  if (!context) return null;
  // A note of spaces only is left out altogether, so the lines' notes get their turn.
  const note = asText(context.note).trim();
  return {
    clientId: asText(context.clientId),
    processData: asText(context.processData),
    publicKey: asText(context.publicKey),
    algorithm: asText(context.algorithm),
    timeFormat: asText(context.timeFormat),
    signingTimeFormat: asText(context.signingTimeFormat),
    ...(note ? { note } : {}),
  };
}

function parseRecord(text: unknown): Record<string, unknown> | null {
  const value = parseJson(String(text ?? ""));
  return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : null;
}

function asText(value: unknown): string {
  return value == null ? "" : String(value);
}

function textOrNull(value: unknown): string | null {
  // An empty text counts as missing here, but 0 doesn't: numberOrNull below keeps a cash amount of
  // 0 apart from none.
  return value == null || value === "" ? null : String(value);
}

function numberOrNull(value: unknown): number | null {
  return value == null || value === "" ? null : toNumber(value);
}
