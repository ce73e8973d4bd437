import {
  closeSync,
  copyFileSync,
  existsSync,
  fsyncSync,
  linkSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join, parse } from "node:path";
import Database from "better-sqlite3";
import { createCodedError } from "../../src/platform/channel/codec";
import { CHANNEL_ERRORS } from "../../src/platform/channel/errors";
import type { SqliteDatabase } from "../../src/platform/channel/statements";
import { DB_NAME } from "../../src/storage/schema-layout";
import { keepReceiptNumbers } from "./import-comparison";
import { openSqliteFile } from "./sqlite-engine";

/** The file and what its last writer may have left beside it. Without its log, a database lacks the latest sales. */
const PARTS = ["", "-wal", "-shm"];

/** The copy that goes by mail. */
export const SLIM_NAME = "orvane-backup-slim.db";

/** Left beside a database that was in use, so that its loss is told from a first start. */
const usedMark = (path: string) => `${path}.used`;

/** It comes from the page and becomes a path. */
export function checkDatabaseName(name: string): string {
  if (!/^\w+\.db$/.test(name)) throw new Error("Not the name of a database");
  return name;
}

/** A till that silently begins anew would sell with receipt numbers that exist already. */
export function openDatabaseFile(folder: string, name: string): SqliteDatabase {
  const path = join(folder, name);
  const hasData = existsSync(path) && statSync(path).size > 0;
  if (!hasData && existsSync(usedMark(path))) throw createCodedError(CHANNEL_ERRORS.missing);
  const database = openSqliteFile(path);
  // Also beside a file that was put there by hand.
  if (!existsSync(usedMark(path))) writeFileSync(usedMark(path), "", { mode: 0o600 });
  return database;
}

/** Of a closed database. Answers the path of the copy. */
export function copyDatabaseFile(folder: string, name: string): string {
  const path = join(folder, name);
  const copy = findFreePath(folder, name, "kopie");
  const parts = PARTS.slice(0, 2).filter((part) => existsSync(path + part));
  if (!parts.includes("")) throw createCodedError(CHANNEL_ERRORS.missing);
  try {
    for (const part of parts) {
      copyFileSync(path + part, copy + part);
      flush(copy + part);
    }
  } catch (error) {
    // On a full disk: half a file would pass for a whole one.
    for (const part of parts) rmSync(copy + part, { force: true });
    throw error;
  }
  return copy;
}

/** The next opening begins with an empty database. Answers the path that the old one has now. */
export function setDatabaseFileAside(folder: string, name: string): string {
  const path = join(folder, name);
  const aside = findFreePath(folder, name, "beiseite");
  for (const part of PARTS) if (existsSync(path + part)) renameSync(path + part, aside + part);
  rmSync(usedMark(path), { force: true });
  return aside;
}

/** Where a database waits that is to take another one's place. */
export const toImportName = (name: string) => name.replace(/\.db$/, "-import.db");

/**
 * Puts the database that waits in the place of the present one. A power cut leaves either of them, and the present one
 * comes back when the other doesn't open. Answers where the former one lies.
 */
export function replaceDatabaseFile(folder: string, name: string): string {
  const path = join(folder, name);
  const staged = join(folder, toImportName(name));
  if (!existsSync(staged)) throw createCodedError(CHANNEL_ERRORS.missing);
  // SQLite would apply a log that was left beside the former file to the new one.
  makeSingleFile(path);
  // Before the exchange: a power cut after it would leave the old counter with the new receipts.
  keepReceiptNumbers(path, staged);
  const former = findFreePath(folder, name, "beiseite");
  keepSecondName(path, former);
  renameSync(staged, path);
  try {
    openSqliteFile(path).close();
  } catch (error) {
    for (const part of PARTS.slice(1)) rmSync(path + part, { force: true });
    renameSync(former, path);
    throw error;
  }
  return former;
}

function keepSecondName(path: string, secondPath: string): void {
  try {
    linkSync(path, secondPath);
  } catch {
    // Memory sticks and network folders know no links.
    copyFileSync(path, secondPath);
    flush(secondPath);
  }
}

/** Closed and without a log beside it, the file can be sent and renamed. */
export function makeSingleFile(path: string): void {
  const database = new Database(path, { fileMustExist: true });
  try {
    const mode = database.pragma("journal_mode = DELETE", { simple: true });
    if (mode !== "delete") throw new Error("The database is still in use");
  } finally {
    database.close();
  }
}

export function removeDatabaseFile(path: string): void {
  for (const part of [...PARTS, "-journal"]) rmSync(path + part, { force: true });
}

/** What a till left that ended during an import or a mail: it takes room and holds passwords. */
export function removeUnfinishedCopies(folder: string): void {
  const staged = join(folder, toImportName(DB_NAME));
  for (const path of [staged, `${staged}.gz`, join(folder, SLIM_NAME)]) removeDatabaseFile(path);
}

function findFreePath(folder: string, name: string, word: string): string {
  const { name: stem, ext } = parse(name);
  const now = new Date();
  const time = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  const dated = join(folder, `${stem}-${word}-${time.replace("T", "_").replaceAll(":", "-")}`);
  for (let number = 1; ; number++) {
    const path = `${dated}${number === 1 ? "" : `-${number}`}${ext}`;
    if (!existsSync(path)) return path;
  }
}

function flush(path: string): void {
  const file = openSync(path, "r+");
  fsyncSync(file);
  closeSync(file);
}
