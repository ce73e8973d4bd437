/*
 * Runs the file engine against a real database in a temporary folder that is new for each test.
 * The tests cover the common statement cases, the undoing of failed batches, and the mode and sync
 * setting of the files.
 */
import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { DatabaseConnection } from "../../src/platform/sqlite";
import { findDeviations } from "../../src/testing/statement-cases";
import { createFileEngine } from "./sqlite-engine";

let folder: string;
let database: DatabaseConnection;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kolvani-"));
  database = createFileEngine(folder).open("test.db");
});

afterEach(() => {
  database.close();
  rmSync(folder, { recursive: true });
});

const count = () => database.execute("SELECT count(*) AS count FROM item").rows.item(0)?.count;

test("answers the common statements as the other builds do", () => {
  expect(findDeviations(database)).toEqual([]);
});

test("a batch is carried out whole or not at all, also inside the caller's transaction", () => {
  database.execute("CREATE TABLE item (id INTEGER PRIMARY KEY)");
  const insert = (id: number) => ({ sql: "INSERT INTO item VALUES (?)", params: [id] });

  // The first insert succeeds before the second one repeats its id, so a count of 0 shows that it
  // was undone.
  expect(() => database.executeBatch([insert(1), insert(1)])).toThrow("UNIQUE constraint failed");
  expect(count()).toBe(0);

  database.execute("BEGIN");
  database.executeBatch([insert(1), insert(2)]);
  // Only the failed batch may be undone here: row 3 goes, while rows 1 and 2 of the open
  // transaction stay and are committed.
  expect(() => database.executeBatch([insert(3), insert(3)])).toThrow("UNIQUE constraint failed");
  database.execute("COMMIT");
  expect(count()).toBe(2);
});

test("only the owner can read the files, and every commit reaches the disk", () => {
  database.execute("CREATE TABLE item (id INTEGER PRIMARY KEY)");
  for (const name of ["test.db", "test.db-wal"]) expect(statSync(join(folder, name)).mode & 0o777).toBe(0o600);
  // In SQLite 2 means FULL.
  expect(database.execute("PRAGMA synchronous").rows.item(0)).toEqual({ synchronous: 2 });
});
