import { isRecord, type JsonRecord, toRecord, toText } from "../base/values";
import { readNumber, readState, readText } from "./answers";
import { merchantPath, requireSumUpConfig, SumUpHttpError, sumupGet } from "./card-service";

/** A payment as the card service returns it. It has one from the moment when a card was presented. */
export interface SumUpTransactionData extends JsonRecord {
  id?: string;
  status?: string;
  /** In currency units, a tip included. */
  amount?: number;
  transaction_code?: string;
  client_transaction_id?: string;
  foreign_transaction_id?: string;
  entry_mode?: string;
  card?: { last_4_digits?: string; type?: string };
}

export function readTransaction(answer: JsonRecord): SumUpTransactionData {
  const { last_4_digits, type } = toRecord(answer.card);
  const amount = readNumber(answer.amount) ?? 0;
  return {
    ...answer,
    id: readText(answer.id),
    status: readState(answer.status),
    // Nobody is charged nothing.
    amount: amount > 0 ? amount : undefined,
    transaction_code: readText(answer.transaction_code),
    client_transaction_id: readText(answer.client_transaction_id ?? answer.clientTransactionId),
    foreign_transaction_id: readText(answer.foreign_transaction_id ?? answer.foreignTransactionId),
    entry_mode: readText(answer.entry_mode),
    card: { last_4_digits: readText(last_4_digits), type: readText(type) },
  };
}

export interface TransactionQuery {
  id?: string;
  transactionCode?: string;
  foreignTransactionId?: string;
  clientTransactionId?: string;
}

export async function getTransaction(query: TransactionQuery, signal?: AbortSignal): Promise<SumUpTransactionData> {
  const { id, transactionCode, foreignTransactionId, clientTransactionId } = query;
  const ids = {
    id,
    transaction_code: transactionCode,
    foreign_transaction_id: foreignTransactionId,
    client_transaction_id: clientTransactionId,
  };
  const given = Object.entries(ids).filter(([, value]) => value?.trim());
  if (given.length === 0) throw new Error("getTransaction: at least one query identifier is required");
  const path = merchantPath("v2.1", requireSumUpConfig().merchantCode, "transactions");
  const answer = await sumupGet(path, Object.fromEntries(given), signal);
  if (!isRecord(answer)) throw new Error("SumUp sent no transaction");
  return readTransaction(answer);
}

/** By the answer's status alone: the message of a failed connection can also say that something was not found. */
export function isTransactionNotFoundError(error: unknown): boolean {
  return error instanceof SumUpHttpError && error.status === 404;
}

const PAID = ["SUCCESSFUL", "PAID"];
/** What was refunded had been paid, and is no longer. */
const UNPAID = ["FAILED", "CANCELLED", "CANCELED", "REFUNDED"];

const upper = (status: unknown) => toText(status).toUpperCase();
export const isPaidStatus = (status: unknown): boolean => PAID.includes(upper(status));
export const isUnpaidStatus = (status: unknown): boolean => UNPAID.includes(upper(status));
/** The status with which the attempt is stored. */
export function mapTerminalSumUpStatus(status: unknown): "successful" | "failed" | "cancelled" {
  if (isPaidStatus(status)) return "successful";
  return upper(status).startsWith("CANCEL") ? "cancelled" : "failed";
}
