/*
 * Takes the same folder twice in one process to show that the lock holds until it is closed.
 */
import { mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { takeDataFolder } from "./data-folder";

test("one till at a time takes a folder, and needs no room on the disk for that", () => {
  const folder = mkdtempSync(join(tmpdir(), "kolvani-"));
  const lock = takeDataFolder(folder);
  expect(() => takeDataFolder(folder)).toThrow("Kolvani läuft schon");
  // The exclusive transaction is open but nothing was written, so the file still has 0 bytes.
  expect(readdirSync(folder).map((name) => [name, statSync(join(folder, name)).size])).toEqual([["start.lock", 0]]);
  lock.close();
  takeDataFolder(folder).close();
  rmSync(folder, { recursive: true });
});
