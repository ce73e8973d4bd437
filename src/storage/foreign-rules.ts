import type { DatabaseConnection } from "../platform/sqlite";
import { CATALOG_INDEXES, SALES_INDEXES, TABLES } from "./schema-layout";

/**
 * The till's own files hold tables and indexes only. Whatever else acts on data by itself came with a file that somebody
 * brought along, and could pay receipts, change or delete them behind the till's back.
 */

const PROGRAMS = "SELECT type, name FROM sqlite_master WHERE type IN ('trigger', 'view') ORDER BY type";

const toOneLine = (sql: unknown) => String(sql).replace(/\s+/g, " ");
const OWN_INDEXES = new Set([...CATALOG_INDEXES, ...SALES_INDEXES].map((index) => toOneLine(`CREATE INDEX ${index}`)));

const UNIQUE_COLUMNS = Object.entries(TABLES).flatMap(([table, { columns }]) =>
  Object.entries(columns)
    .filter(([, declaration]) => /PRIMARY KEY|UNIQUE/.test(declaration))
    .map(([column]) => `'${table}.${column}'`),
);

/** Such words stand in no table of the till; a comment inside them can't hide them, as it could in a longer phrase. */
const RULES = `
  SELECT name FROM sqlite_master WHERE type = 'table' AND (sql LIKE '%conflict%' OR sql LIKE 'create virtual%')
  UNION ALL
  SELECT owner.name FROM sqlite_master owner JOIN pragma_foreign_key_list(owner.name) reference
  WHERE owner.type = 'table' AND owner.name <> 'pictures'
    AND (on_delete NOT IN ('NO ACTION', 'RESTRICT') OR on_update NOT IN ('NO ACTION', 'RESTRICT'))
  UNION ALL
  SELECT owner.name FROM sqlite_master owner JOIN pragma_index_list(owner.name) list JOIN pragma_index_info(list.name) part
  WHERE owner.type = 'table' AND lower(owner.name) IN (${Object.keys(TABLES).map((table) => `'${table}'`)})
    AND list.origin <> 'c' AND lower(owner.name || '.' || part.name) NOT IN (${UNIQUE_COLUMNS})`;

/** What keeps a file from being taken over; undefined for one that only holds data. */
export function findForeignRule(connection: DatabaseConnection): string | undefined {
  const [program] = connection.execute(PROGRAMS).rows._array;
  if (program) return `The database has a ${program.type}: ${program.name}`;
  const [table] = connection.execute(RULES).rows._array;
  return table && `The table ${table.name} has rules of its own`;
}

/**
 * To be called before the first write to a file: that is what such programs wait for. An index can refuse a sale, too,
 * if it is unique or can't be computed, and may bear the name of one of the till's.
 */
export function dropForeignParts(connection: DatabaseConnection): void {
  const { rows } = connection.execute(
    "SELECT type, name, sql FROM sqlite_master WHERE type IN ('index', 'trigger', 'view') AND sql IS NOT NULL",
  );
  for (const { type, name, sql } of rows._array) {
    if (OWN_INDEXES.has(toOneLine(sql))) continue;
    connection.execute(`DROP ${type} IF EXISTS "${String(name).replaceAll('"', '""')}"`);
    console.warn(`[Database] ${type} ${name} removed: this version of the till has none like it`);
  }
}
