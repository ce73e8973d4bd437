/*
 * Stores the server's customers and lists them. Rows become records and then upserts, which are
 * either run here at once or handed on as a `CatalogWrite`; that one names no change, so nothing
 * is announced to the catalog's listeners.
 */
import { initDatabase } from "../../storage/database";
import type { Customer, SyncCustomerRow } from "../types";
import { type CatalogWrite, countRows } from "./catalog-store";
import { toCustomerRecord } from "./sync-rows";
import { createUpsert } from "./upsert";

/**
 * Serves both the reading and the writing statement, so each name must be a column of the table as
 * well as a field of `Customer`.
 */
const COLUMNS = ["id", "number", "name", "firstname", "email", "phone", "note"] as const satisfies (keyof Customer)[];
/**
 * Turns NULL into an empty text, on which the cast in `listCustomers` relies.
 */
const SELECT = `SELECT ${COLUMNS.map((column) => `coalesce(${column}, '') AS ${column}`).join(", ")} FROM customer`;

const toUpsert = createUpsert("customer", COLUMNS, "id");

/** A record without any id is left out. */
export function toCustomerWrite(rows: readonly SyncCustomerRow[]): CatalogWrite {
  const customers = rows.map(toCustomerRecord).filter(({ id }) => id !== "");
  return { commands: customers.map(toUpsert) };
}

/** All of them or none. */
export function upsertCustomers(rows: readonly SyncCustomerRow[]): void {
  const { commands } = toCustomerWrite(rows);
  // Reached with an empty list when no row has an id.
  if (commands.length > 0) initDatabase().executeBatch(commands);
}

export function upsertCustomer(row: SyncCustomerRow): void {
  upsertCustomers([row]);
}

export function listCustomers(): Customer[] {
  return initDatabase().execute(`${SELECT} ORDER BY name, firstname`).rows._array as unknown as Customer[];
}

export const countCustomers = (): Promise<number> => countRows("customer");

export function clearCustomersTable(): void {
  initDatabase().execute("DELETE FROM customer");
}
