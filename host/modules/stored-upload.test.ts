/*
 * Stores two pieces in a real SQLite file and sends them to a local peer through
 * createStoredUpload. It checks that the body follows the order of the ids, and that a missing row
 * or a database name with a path makes send fail.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { startPeer } from "../../peers/peer";
import { createStoredUpload } from "./stored-upload";

test("a body is sent in the order of its pieces, and not at all when one is missing", async () => {
  const folder = mkdtempSync(join(tmpdir(), "stored-upload-"));
  const file = new Database(join(folder, "till.db"));
  // In this mode new rows can stand in the log beside the file, while this connection stays open
  // and send reads through a second one.
  file.pragma("journal_mode = WAL");
  file.exec("CREATE TABLE pieces (id INTEGER PRIMARY KEY, bytes BLOB)");
  const insert = file.prepare("INSERT INTO pieces VALUES (?, ?)");
  const pieces = ["a", "b"].map((letter) => Buffer.alloc(300_000, letter));
  pieces.forEach((bytes, id) => void insert.run(id, bytes));
  const peer = await startPeer({ name: "store", answer: () => ({ status: 201 }) });

  const { send } = createStoredUpload(folder);
  const request = { url: peer.url, method: "PUT", idleTimeoutMs: 1_000 };
  const body = { database: "till.db", sql: "SELECT bytes FROM pieces WHERE id = ?", ids: [1, 0], byteLength: 600_000 };
  expect(await send(request, body)).toMatchObject({ status: 201 });
  expect(peer.requests[0]!.body.equals(Buffer.concat([pieces[1]!, pieces[0]!]))).toBe(true);
  await expect(send(request, { ...body, ids: [1, 2] })).rejects.toThrow("no longer in the database");
  await expect(send(request, { ...body, database: "../till.db" })).rejects.toThrow("Not the name of a database");
  // The send with the ids 1 and 2 had already read piece 1 when it failed, and still the peer has
  // seen only the first request.
  expect(peer.requests).toHaveLength(1);

  await peer.close();
  file.close();
  rmSync(folder, { recursive: true });
});
