/*
 * Copies the till's database for export and mail, and examines a chosen file before it may replace
 * the live one. Both exports work on a copy made by SQLite's backup, so the live file is only
 * read. An import is unpacked, checked and brought to the current layout under its import name,
 * where it stays for a later swap. A step that fails takes its working file with it.
 */
import { createReadStream, createWriteStream, readFileSync, renameSync, rmSync } from "node:fs";
import { open } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { createGunzip, gzipSync } from "node:zlib";
import Database from "better-sqlite3";
import { createCodedError } from "../../src/platform/channel/codec";
import {
  type DatabaseBackupHost,
  type DatabaseExportResult,
  type DatabaseImport,
  DB_IMPORT_FOREIGN,
  type SlimDatabaseExport,
} from "../../src/platform/database-backup";
import type { DatabaseConnection } from "../../src/platform/sqlite";
import { findForeignRule } from "../../src/storage/foreign-rules";
import { checkDatabaseLayout, listTables } from "../../src/storage/layout-check";
import { createSchema } from "../../src/storage/schema";
import { CORE_TABLES, DB_NAME } from "../../src/storage/schema-layout";
import { NO_CURSORS } from "../../src/storage/settings/sync-bookkeeping";
import { SECRET_SETTING_KEYS } from "../../src/storage/settings-keys";
import { requireRoomFor } from "../disk-room";
import { reserveInDownloads } from "../modules/downloads";
import { makeSingleFile, removeDatabaseFile, SLIM_NAME, toImportName } from "./database-files";
import { compareForImport } from "./import-comparison";
import { createFileEngine } from "./sqlite-engine";

const EXPORT_NAME = "orvane-backup.db";
const GZIP_MARK = Buffer.from([0x1f, 0x8b]);
const SQLITE_MARK = Buffer.from("SQLite format 3\0");
const SLIMMED_TABLES = ["pictures", "products", "categories", "s3_backup_queue", "s3_backup_pieces"];

/** Takes seconds for a large database; runs in a thread of its own, beside the one that sells. */
export function createDatabaseCopies(dataFolder: string) {
  /** As of one moment, whatever is sold meanwhile. */
  async function copyDatabase(target: string): Promise<void> {
    const source = new Database(join(dataFolder, DB_NAME), { readonly: true, fileMustExist: true });
    try {
      // Pages times page size is the room needed, for example 1000 pages of 4096 bytes make
      // 4,096,000 bytes. Unlike the size of the main file, this counts pages that are still in the
      // log.
      const [pages, pageBytes] = ["page_count", "page_size"].map((name) =>
        Number(source.pragma(name, { simple: true })),
      );
      await requireRoomFor(pages! * pageBytes!, dirname(target));
      // The number returned is how many pages go in the next step. Asking for all of them leaves
      // no gap in which a sale could make the backup start over.
      await source.backup(target, { progress: ({ totalPages }) => totalPages });
    } finally {
      source.close();
    }
  }

  return {
    async exportDatabase(): Promise<DatabaseExportResult> {
      // Without a downloads folder, the copy stays with the till's data.
      const reserved = await reserveInDownloads(EXPORT_NAME).catch(() => undefined);
      const path = reserved ?? join(dataFolder, EXPORT_NAME);
      // A reserved name is written to directly, and the rename below then changes nothing. In the
      // data folder a `.part` file keeps an earlier export whole until the new one is complete.
      const written = reserved ?? `${path}.part`;
      try {
        await copyDatabase(written);
        // Has to come before the rename, which would leave a log behind under the old name.
        makeSingleFile(written);
        renameSync(written, path);
      } catch (error) {
        removeDatabaseFile(written);
        throw error;
      }
      return { path, savedToPublicDownloads: reserved !== undefined };
    },

    async exportSlimDatabase(maxBytes: number): Promise<SlimDatabaseExport> {
      const path = join(dataFolder, SLIM_NAME);
      // An interrupted run may have left its file here.
      removeDatabaseFile(path);
      try {
        await copyDatabase(path);
        strip(path);
        const bytes = readFileSync(path);
        if (bytes.length <= maxBytes) return { fileName: SLIM_NAME, byteLength: bytes.length, bytes };
        const packed = gzipSync(bytes);
        const fits = packed.length <= maxBytes;
        // When even the packed copy is too large, the caller gets its size without the bytes.
        return {
          fileName: `${SLIM_NAME}.gz`,
          byteLength: packed.length,
          bytes: fits ? packed : new Uint8Array(),
        };
      } finally {
        removeDatabaseFile(path);
      }
    },

    async prepareDatabase(): Promise<DatabaseImport> {
      const name = toImportName(DB_NAME);
      const path = join(dataFolder, name);
      try {
        if (await startsWith(path, GZIP_MARK)) await unpack(path);
        // Looked at after unpacking, so a packed file with other content is refused as well.
        if (!(await startsWith(path, SQLITE_MARK))) throw refuse("The file is no SQLite database");
        const connection = createFileEngine(dataFolder).open(name);
        try {
          check(connection);
        } finally {
          // Closed before the file is made single or removed, since Windows doesn't delete a file
          // that is open.
          connection.close();
        }
        makeSingleFile(path);
        // Comes after `check`, so the comparison can count on the current layout in the chosen
        // file.
        return compareForImport(join(dataFolder, DB_NAME), path);
      } catch (error) {
        removeDatabaseFile(path);
        throw error;
      }
    },
  } satisfies Omit<DatabaseBackupHost, "receiveDatabase" | "dropDatabase">;
}

export type DatabaseCopies = ReturnType<typeof createDatabaseCopies>;

function strip(path: string): void {
  const database = new Database(path);
  try {
    // Ends write-ahead logging if the copy came with it, so that the one file read afterwards
    // holds all changes.
    database.pragma("journal_mode = DELETE");
    // Of a copy that is made anew each time, nothing needs to survive a power cut.
    database.pragma("journal_mode = OFF");
    database.pragma("synchronous = OFF");
    // With foreign keys enforced, deleting goods could be refused or spread to rows that refer to
    // them.
    database.pragma("foreign_keys = OFF");
    for (const table of SLIMMED_TABLES) database.exec(`DELETE FROM ${table}`);
    const blank = database.prepare("UPDATE settings SET value = '' WHERE key = ?");
    // A key that has no row is passed over; none is added.
    for (const key of SECRET_SETTING_KEYS) blank.run(key);
    // A till that starts from this copy asks its server for all goods again.
    const setCursor = database.prepare("UPDATE settings SET value = ? WHERE key = ?");
    for (const [key, value] of Object.entries(NO_CURSORS)) setCursor.run(value, key);
    // The copy is taken while a closing is being sent; a till that starts from it must not send that day once more.
    database.exec("UPDATE reconciliations SET unsent = '', failures = '{}'");
    // What was deleted stays readable in the file until it is written anew.
    database.exec("VACUUM");
  } finally {
    database.close();
  }
}

function check(connection: DatabaseConnection): void {
  // Foreign rules are looked for first, because a trigger could fire as soon as `createSchema`
  // writes.
  const rule = findForeignRule(connection);
  if (rule) throw refuse(rule);
  // The argument ends the check at the first problem, which is enough to refuse the file.
  const [result] = connection.execute("PRAGMA integrity_check(1)").rows._array;
  if (result?.integrity_check !== "ok") {
    throw createCodedError({ name: "Error", code: "SQLITE_CORRUPT", message: String(result?.integrity_check) });
  }
  const tables = listTables(connection);
  // Must precede `createSchema`, which would add the absent tables and make a foreign database
  // look like a till's.
  if (CORE_TABLES.some((table) => !tables.includes(table))) throw refuse("The database is not one of this till");
  createSchema(connection);
  const { isUsable, errors } = checkDatabaseLayout(connection);
  if (!isUsable) throw refuse(errors.join("; "));
}

const refuse = (message: string) => createCodedError({ name: "Error", code: DB_IMPORT_FOREIGN, message });

async function startsWith(path: string, mark: Buffer): Promise<boolean> {
  const file = await open(path);
  try {
    // An empty file leaves the buffer at zeros, which match neither mark.
    const { buffer } = await file.read(Buffer.alloc(mark.length), 0, mark.length, 0);
    return buffer.equals(mark);
  } finally {
    await file.close();
  }
}

/** Some megabytes may unpack to more than the disk holds. */
const UNPACKED_PIECE_BYTES = 1_000_000;

async function unpack(path: string): Promise<void> {
  const packed = `${path}.gz`;
  // Frees the original path for the unpacked database, so the caller goes on with the same name.
  renameSync(path, packed);
  try {
    const unpacked = createGunzip({ chunkSize: UNPACKED_PIECE_BYTES });
    const keepRoom = async function* (pieces: AsyncIterable<Buffer>) {
      for await (const piece of pieces) {
        // The unpacked size isn't known beforehand, so room is checked for each piece before it is
        // passed on to be written.
        await requireRoomFor(piece.length, dirname(path));
        yield piece;
      }
    };
    await pipeline(createReadStream(packed), unpacked, keepRoom, createWriteStream(path));
  } catch (error) {
    const { code = "", message } = error as NodeJS.ErrnoException;
    // A file cut short fails with a zlib code and counts as a damaged database; others, such as
    // ENOSPC, pass through unchanged.
    throw code.startsWith("Z_") ? createCodedError({ name: "Error", code: "SQLITE_CORRUPT", message }) : error;
  } finally {
    rmSync(packed, { force: true });
  }
}
