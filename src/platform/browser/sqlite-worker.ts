import sqlite3InitModule, { type SAHPoolUtil, type Sqlite3Static } from "@sqlite.org/sqlite-wasm";
import { createCodedError } from "../channel/codec";
import { CHANNEL_ERRORS } from "../channel/errors";
import { createDatabaseSession } from "../channel/session";
import { serveChannel } from "../channel/worker-side";
import { openReserveFile } from "./reserve-file";
import { openWasmDatabase } from "./wasm-database";

/** A page that reloads comes back before the browser has freed its old worker's files. */
const TAKEOVER_WAIT_MS = 2000;
const RETRY_PAUSE_MS = 100;
/** A database, its log and its journal, twice. */
const SPARE_FILES = 6;

async function openFileSystem(sqlite3: Sqlite3Static) {
  const options = {
    directory: "/database",
    // Without it, a failed start deletes the files, the shop's database among them.
    preserveOnInitFailure: true,
    forceReinitIfPreviouslyFailed: true,
  };
  const deadline = performance.now() + TAKEOVER_WAIT_MS;
  for (;;) {
    try {
      return { files: await sqlite3.installOpfsSAHPoolVfs(options), reserve: await openReserveFile() };
    } catch (error) {
      const { name } = error as Error;
      if (name !== "NoModificationAllowedError" && name !== "InvalidStateError") throw error;
      if (performance.now() > deadline) throw createCodedError(CHANNEL_ERRORS.locked);
      await new Promise((resolve) => setTimeout(resolve, RETRY_PAUSE_MS));
    }
  }
}

/**
 * The browser's files can't be renamed, so a till that begins anew leaves its old file where it is and writes into the
 * next: "orvane.db", "orvane.2.db", …
 */
function createFileNames(files: SAHPoolUtil) {
  const numbers = new Map<string, number>();

  function findLatest(name: string): number {
    const numbersInUse = files.getFileNames().map((path) => {
      const [stem, number, ending] = path.slice(1).split(".");
      if (`${stem}.${ending ?? number}` !== name) return 0;
      return ending ? Number(number) : 1;
    });
    return Math.max(1, ...numbersInUse);
  }

  function toPath(name: string): string {
    const number = numbers.get(name) ?? findLatest(name);
    numbers.set(name, number);
    return number === 1 ? `/${name}` : `/${name.replace(".", `.${number}.`)}`;
  }

  return { toPath, beginAnew: (name: string) => void numbers.set(name, findLatest(name) + 1) };
}

void serveChannel(async () => {
  const sqlite3 = await sqlite3InitModule();
  const { files, reserve } = await openFileSystem(sqlite3);
  await files.reserveMinimumCapacity(files.getFileCount() + SPARE_FILES);
  const { toPath, beginAnew } = createFileNames(files);
  const copyFile = (name: string): [string, Uint8Array] => [name, files.exportFile(toPath(name))];
  const open = (name: string) => openWasmDatabase(sqlite3, new files.OpfsSAHPoolDb(toPath(name)));
  const session = createDatabaseSession(open, {
    ...reserve,
    copyFile,
    setFileAside(name) {
      const copy = copyFile(name);
      beginAnew(name);
      return copy;
    },
  });
  return async (request) => session.answer(request);
});
