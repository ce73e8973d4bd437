import type { SqlCommand, SqlValue } from "../../platform/sqlite";
import type { TableName } from "../../storage/schema-layout";

/** Inserts a record, or replaces all of its columns when the key is stored already. */
export function createUpsert<Column extends string>(
  table: TableName,
  columns: readonly Column[],
  key: Column,
): (record: Readonly<Record<Column, SqlValue>>) => SqlCommand {
  const updates = columns.filter((column) => column !== key).map((column) => `${column} = excluded.${column}`);
  const sql = `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})
     ON CONFLICT(${key}) DO UPDATE SET ${updates.join(", ")}`;
  return (record) => ({ sql, params: columns.map((column) => record[column]) });
}
