/*
 * Simulates a process killed at many points of a schema upgrade and checks that each state can be
 * completed. An old database is built by undoing the migrations, then upgraded while its files are
 * copied after each execute call. Every copy is opened like a fresh start, upgraded again and
 * checked for layout, version, integrity and its old rows.
 */
import { copyFileSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { DatabaseConnection } from "../../src/platform/sqlite";
import { checkDatabaseLayout } from "../../src/storage/layout-check";
import { createSchema } from "../../src/storage/schema";
import { CURRENT_DB_VERSION, DB_MIGRATIONS, readDbVersion } from "../../src/storage/schema-upgrades";
import { createFileEngine } from "./sqlite-engine";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kolvani-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

function createFirstVersion(connection: DatabaseConnection): void {
  createSchema(connection);
  // Takes the column names from the migrations themselves, so a new one is covered without a
  // change here. It relies on each statement containing ADD COLUMN: for any other, exec answers
  // null and the setup throws.
  const columns = DB_MIGRATIONS.flatMap(({ sql }) => sql).map((sql) => /ADD COLUMN (\w+)/.exec(sql)![1]);
  for (const column of columns) connection.execute(`ALTER TABLE products DROP COLUMN ${column}`);
  connection.execute("DELETE FROM settings");
  connection.execute("INSERT INTO products (id, name) VALUES ('p', 'Brot')");
  connection.execute("INSERT INTO receipts (id, created_at, total) VALUES ('r', '2024', 12.5)");
}

test("a process killed after any statement of the upgrade leaves a file that the next start completes", () => {
  const engine = createFileEngine(folder);
  const connection = engine.open("old.db");
  createFirstVersion(connection);

  // Killing a process leaves its files as they are: a copy of both is what the next start finds.
  const killed: string[] = [];
  const keepFiles = () => {
    const name = `killed-${killed.length}.db`;
    // Commits may still be in the log and not in the main file, so a copy without "-wal" could
    // lack the latest statements.
    for (const part of ["", "-wal"]) copyFileSync(join(folder, `old.db${part}`), join(folder, `${name}${part}`));
    killed.push(name);
  };
  // The original is kept before the property is replaced; calling connection.execute inside the
  // wrapper would recurse without end.
  const { execute } = connection;
  connection.execute = (sql, params) => {
    const result = execute(sql, params);
    keepFiles();
    return result;
  };
  createSchema(connection);
  connection.close();
  // Guards the loop below, which would pass without checking anything if the upgrade bypassed the
  // wrapper and left no copies.
  expect(killed.length).toBeGreaterThan(DB_MIGRATIONS.flatMap(({ sql }) => sql).length);

  for (const name of killed) {
    const restarted = engine.open(name);
    createSchema(restarted);
    expect(checkDatabaseLayout(restarted), name).toMatchObject({ ok: true, errors: [] });
    expect(readDbVersion(restarted)).toBe(CURRENT_DB_VERSION);
    expect(restarted.execute("PRAGMA integrity_check").rows._array).toEqual([{ integrity_check: "ok" }]);
    // The old product keeps its name and has "[]" in the column that was dropped before the
    // upgrade.
    expect(restarted.execute("SELECT name, optionslist FROM products").rows._array).toEqual([
      { name: "Brot", optionslist: "[]" },
    ]);
    expect(restarted.execute("SELECT total FROM receipts").rows._array).toEqual([{ total: 12.5 }]);
    restarted.close();
  }
});
