/*
 * Sends a request whose body lies in pieces in a SQLite file of the data folder. The file is
 * opened read-only for that one request, and readAll reads a row only when the next piece is asked
 * for.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import type { StoredBody, StoredUploadModule } from "../../src/platform/stored-upload";
import { checkDatabaseName } from "../database/database-files";
import { measureFreeBytes } from "../disk-room";
import { requestWhole } from "./https";

/** Reads beside the database's own thread, piece by piece: a long read would keep the log from being emptied. */
export function createStoredUpload(dataFolder: string) {
  return {
    async send(request, { database, sql, ids, byteLength }) {
      const file = new Database(join(dataFolder, checkDatabaseName(database)), { readonly: true, fileMustExist: true });
      try {
        const piece = file.prepare<[number], Buffer>(sql).pluck();
        // The await matters: without it, finally would close the database while pieces are still
        // to be read.
        return await requestWhole(request, { byteLength, pieces: readAll(ids, (id) => piece.get(id)) });
      } finally {
        file.close();
      }
    },
    measureFreeBytes: () => measureFreeBytes(dataFolder),
  } satisfies StoredUploadModule;
}

/**
 * Each iteration starts again at the first id. A missing row throws instead of leaving a gap in
 * the body.
 */
function readAll(ids: StoredBody["ids"], read: (id: number) => Buffer | undefined): Iterable<Uint8Array> {
  return {
    *[Symbol.iterator]() {
      for (const id of ids) {
        const bytes = read(id);
        if (!bytes) throw new Error("A part of the upload is no longer in the database");
        yield bytes;
      }
    },
  };
}
