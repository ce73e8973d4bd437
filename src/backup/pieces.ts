import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { assertRoomFor, measureFreeBytes } from "../platform/disk-room";
import type { StoredBody } from "../platform/stored-upload";
import { DB_NAME, initDatabase } from "../storage/database";

/** Between the pieces the page and its database can sell. */
const PIECE_BYTES = 3 * 256 * 1024;
/** As a multiple of the time that a piece takes: the rest belongs to the sales. */
const PAUSE_FACTOR = 2;

/** Keys whose pieces are on their way into the database, and the way to end that. */
const writing = new Map<string, { stop: AbortController; done: Promise<unknown> }>();

/** Keeps large content apart from the queue, which `enqueue` then tells of it. Of what fails, nothing stays behind. */
export function storePieces<Result>(
  objectKey: string,
  content: Uint8Array,
  enqueue: (sha256: string) => Promise<Result>,
): Promise<Result> {
  const stop = new AbortController();
  const done = writePieces(objectKey, content, stop.signal)
    .then(enqueue)
    .catch(async (error) => {
      // Where not even that succeeds, the next start removes them.
      await deletePieces(objectKey).catch((failure) => console.error(`[Backup] ${objectKey} not removed:`, failure));
      throw error;
    })
    .finally(() => writing.delete(objectKey));
  writing.set(objectKey, { stop, done });
  return done;
}

/** Once the disk is full, SQLite has no room to delete anything either. */
async function requireRoomFor(bytes: number): Promise<void> {
  const [freeBytes, { rows }] = await Promise.all([
    measureFreeBytes(),
    initDatabase().executeAsync(
      "SELECT freelist_count * page_size AS unused FROM pragma_freelist_count, pragma_page_size",
    ),
  ]);
  assertRoomFor(Math.max(0, bytes - Number(rows.item(0)?.unused)), freeBytes);
}

async function writePieces(objectKey: string, content: Uint8Array, signal: AbortSignal): Promise<string> {
  const hash = sha256.create();
  for (let start = 0; start < content.length; start += PIECE_BYTES) {
    // Each time: others write on this disk, too. One piece alone, like most closings, takes no more than some receipts.
    if (content.length > PIECE_BYTES) await requireRoomFor(content.length - start);
    const bytes = content.subarray(start, start + PIECE_BYTES);
    hash.update(bytes);
    const startMs = performance.now();
    await initDatabase().executeAsync("INSERT INTO s3_backup_pieces (object_key, bytes) VALUES (?, ?)", [
      objectKey,
      bytes,
    ]);
    const busyMs = performance.now() - startMs;
    await new Promise((resolve) => setTimeout(resolve, PAUSE_FACTOR * busyMs));
    signal.throwIfAborted();
  }
  return bytesToHex(hash.digest());
}

export async function findStoredPieces(objectKey: string): Promise<StoredBody> {
  const { rows } = await initDatabase().executeAsync(
    "SELECT id, LENGTH(bytes) AS size FROM s3_backup_pieces WHERE object_key = ? ORDER BY id",
    [objectKey],
  );
  return {
    database: DB_NAME,
    sql: "SELECT bytes FROM s3_backup_pieces WHERE id = ?",
    ids: rows._array.map(({ id }) => Number(id)),
    byteLength: rows._array.reduce((sum, { size }) => sum + Number(size), 0),
  };
}

/** One by one: deleting a whole archive at once would hold up the till's database. */
export async function deletePieces(objectKey: string): Promise<void> {
  const { ids } = await findStoredPieces(objectKey);
  for (const id of ids) await initDatabase().executeAsync("DELETE FROM s3_backup_pieces WHERE id = ?", [id]);
}

/** Once this has settled, nothing here writes any more. What was half written is lost. */
export async function stopStoringPieces(): Promise<void> {
  const running = [...writing.values()];
  for (const { stop } of running) stop.abort(new Error("The database is being exchanged"));
  await Promise.allSettled(running.map(({ done }) => done));
}
