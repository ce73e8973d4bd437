import { chmodSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import Database from "better-sqlite3";
import { createCodedError, encodeError, encodeResults } from "../../src/platform/channel/codec";
import { CHANNEL_ERRORS } from "../../src/platform/channel/errors";
import { createDatabaseSession } from "../../src/platform/channel/session";
import { openSqliteFile } from "./sqlite-engine";
import type { ThreadData, ThreadRequest } from "./thread-messages";

const { dataFolder } = workerData as ThreadData;
const port = parentPort!;

/** Long enough for a host that is just ending. */
const LOCK_WAIT_MS = 2000;
let folderLock: Database.Database | undefined;

/** Two hosts on one folder would give out the same receipt numbers. The system frees this lock however a host ends. */
function lockFolder(): void {
  if (folderLock) return;
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 });
  chmodSync(dataFolder, 0o700);
  const lock = new Database(join(dataFolder, "host.lock"), { timeout: LOCK_WAIT_MS });
  try {
    lock.exec("BEGIN EXCLUSIVE");
    folderLock = lock;
  } catch (error) {
    lock.close();
    throw (error as { code?: string }).code === "SQLITE_BUSY" ? createCodedError(CHANNEL_ERRORS.locked) : error;
  }
}

const session = createDatabaseSession((name) => {
  if (!/^\w+\.db$/.test(name)) throw new Error("Not the name of a database");
  return openSqliteFile(join(dataFolder, name));
});

function enter(): Uint8Array<ArrayBuffer> {
  try {
    lockFolder();
    return encodeResults([], false);
  } catch (error) {
    return encodeError(error);
  }
}

port.on("message", (message: ThreadRequest) => {
  if (message.action === "enter" || message.action === "answer") {
    const reply = message.action === "enter" ? enter() : session.answer(message.request);
    port.postMessage({ page: message.page, reply }, [reply.buffer]);
    return;
  }
  session.close();
  if (message.action === "end") {
    folderLock?.close();
    port.close();
  }
});
