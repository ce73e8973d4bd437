import type { SqlValue } from "../sqlite";
import { createCodedError, decodeRequest, encodeError, encodeResults } from "./codec";
import { EMPTY_RESULT, runBatch, type SqliteDatabase, type StatementResult } from "./statements";

export interface DatabaseSession {
  /** Never throws: errors travel in the reply. */
  answer(request: Uint8Array): Uint8Array<ArrayBuffer>;
  /** Closes the file; SQLite rolls back an open transaction. */
  close(): void;
}

export type FilePlace = [place: string] | [place: string, bytes: Uint8Array];

/** What a build does with a database's files while they are closed. */
export interface FileActions {
  /** The name or path of the copy; its bytes where the page has to store it. */
  copyFile(name: string): FilePlace;
  setFileAside(name: string): FilePlace;
  /** Missing where no other database can be brought in. */
  replaceFile?(name: string): FilePlace;
  makeReserve(): void;
  giveUpReserve(): void;
  /** Whether a failure came of it that doesn't say so itself. */
  isDiskFull(error: unknown): boolean;
}

/**
 * Carries out one page's requests. Each names its file, so that after a broken connection the next request
 * opens the file again.
 */
export function createDatabaseSession(
  openDatabase: (name: string) => SqliteDatabase,
  files: FileActions,
): DatabaseSession {
  let current: { name: string; database: SqliteDatabase } | undefined;

  function close(): void {
    const closing = current;
    current = undefined;
    closing?.database.close();
  }

  function use(name: string): SqliteDatabase {
    if (current && current.name !== name) throw new Error(`${current.name} is still open`);
    current ??= { name, database: openDatabase(name) };
    return current.database;
  }

  function carryOut(request: Uint8Array): StatementResult[] {
    const { action, database: name, commands } = decodeRequest(request);
    if (action === "close") {
      close();
      return [];
    }
    if (action === "makeReserve" || action === "giveUpReserve") {
      files[action]();
      return [];
    }
    if (action === "copyFile" || action === "setFileAside" || action === "replaceFile") {
      // Closing also brings the write-ahead log into the file; the next statement opens it again.
      close();
      const place: SqlValue[] | undefined = files[action]?.(name);
      if (!place) throw new Error("Databases can't be exchanged here");
      return [{ ...EMPTY_RESULT, rows: [place] }];
    }
    const database = use(name);
    if (action === "batch") return runBatch(database, commands);
    return commands.map(({ sql, params = [] }) => database.run(sql, params));
  }

  function nameFullDisk(error: unknown): unknown {
    if (!files.isDiskFull(error)) return error;
    return createCodedError({ name: "SqliteError", message: "database or disk is full", code: "SQLITE_FULL" });
  }

  return {
    answer(request) {
      try {
        const results = carryOut(request);
        return encodeResults(results, current?.database.isInTransaction() ?? false);
      } catch (error) {
        return encodeError(nameFullDisk(error), current?.database.isInTransaction() ?? false);
      }
    },
    close,
  };
}

export const ROLLED_BACK_REPLY = () => encodeResults([EMPTY_RESULT], false);
