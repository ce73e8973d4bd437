import type { DatabaseConnection } from "../platform/sqlite";

/**
 * The till's own files hold tables and indexes only. Whatever else acts on data by itself came with a file that somebody
 * brought along, and could pay receipts, change or delete them behind the till's back.
 */

const PROGRAMS = "SELECT type, name FROM sqlite_master WHERE type IN ('trigger', 'view') ORDER BY type";

/** Such words stand in no table of the till; a comment inside them can't hide them, as it could in a longer phrase. */
const RULES = `
  SELECT name FROM sqlite_master WHERE type = 'table' AND (sql LIKE '%conflict%' OR sql LIKE 'create virtual%')
  UNION ALL
  SELECT owner.name FROM sqlite_master owner JOIN pragma_foreign_key_list(owner.name) reference
  WHERE owner.type = 'table' AND owner.name <> 'pictures'
    AND (on_delete NOT IN ('NO ACTION', 'RESTRICT') OR on_update NOT IN ('NO ACTION', 'RESTRICT'))`;

/** What keeps a file from being taken over; undefined for one that only holds data. */
export function findForeignRule(connection: DatabaseConnection): string | undefined {
  const [program] = connection.execute(PROGRAMS).rows._array;
  if (program) return `The database has a ${program.type}: ${program.name}`;
  const [table] = connection.execute(RULES).rows._array;
  return table && `The table ${table.name} has rules of its own`;
}

/** To be called before the first write to a file: that is what such programs wait for. */
export function dropForeignPrograms(connection: DatabaseConnection): void {
  for (const { type, name } of connection.execute(PROGRAMS).rows._array) {
    connection.execute(`DROP ${type} IF EXISTS "${String(name).replaceAll('"', '""')}"`);
    console.warn(`[Database] ${type} ${name} removed: it is none of the till's`);
  }
}
