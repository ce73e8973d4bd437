/*
 * Runs the PIN removal on an empty folder first, then on a database with two settings whose
 * connection stays open meanwhile.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { removeAdminPin } from "./admin-pin";
import { createFileEngine } from "./sqlite-engine";

test("a forgotten PIN goes, and nothing else; a new till gets no empty database", () => {
  const folder = mkdtempSync(join(tmpdir(), "kolvani-pin-"));
  removeAdminPin(folder);
  // Opening the database would create its file, so the removal has to return early when there is
  // none.
  expect(readdirSync(folder)).toEqual([]);

  const till = createFileEngine(folder).open("orvane.db");
  till.execute("CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT)");
  till.execute("INSERT INTO settings VALUES ('adminpin', 'x'), ('company', 'Laden')");
  removeAdminPin(folder);
  expect(till.execute("SELECT key FROM settings").rows._array).toEqual([{ key: "company" }]);
  till.close();
  rmSync(folder, { recursive: true });
});
