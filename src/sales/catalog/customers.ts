import { initDatabase } from "../../storage/database";
import type { Customer, SyncCustomerRow } from "../types";
import { toCustomerRecord } from "./sync-rows";
import { createUpsert } from "./upsert";

const COLUMNS = ["id", "number", "name", "firstname", "email", "phone", "note"] as const satisfies (keyof Customer)[];
const SELECT = `SELECT ${COLUMNS.map((column) => `coalesce(${column}, '') AS ${column}`).join(", ")} FROM customer`;

const toUpsert = createUpsert("customer", COLUMNS, "id");

/** All of them or none; a record without any id is left out. */
export function upsertCustomers(rows: readonly SyncCustomerRow[]): void {
  const customers = rows.map(toCustomerRecord).filter(({ id }) => id !== "");
  if (customers.length > 0) initDatabase().executeBatch(customers.map(toUpsert));
}

export function upsertCustomer(row: SyncCustomerRow): void {
  upsertCustomers([row]);
}

export function listCustomers(): Customer[] {
  return initDatabase().execute(`${SELECT} ORDER BY name, firstname`).rows._array as unknown as Customer[];
}

export function countCustomers(): number {
  return Number(initDatabase().execute("SELECT count(*) AS count FROM customer").rows.item(0)?.count);
}

export function clearCustomersTable(): void {
  initDatabase().execute("DELETE FROM customer");
}
