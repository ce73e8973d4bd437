import sqlite3InitModule, { type SAHPoolUtil, type Sqlite3Static } from "@sqlite.org/sqlite-wasm";
import { createCodedError } from "../channel/codec";
import { CHANNEL_ERRORS } from "../channel/errors";
import { createDatabaseSession } from "../channel/session";
import { serveChannel } from "../channel/worker-side";
import { openWasmDatabase } from "./wasm-database";

/** A page that reloads comes back before the browser has freed its old worker's files. */
const TAKEOVER_WAIT_MS = 2000;
const RETRY_PAUSE_MS = 100;

async function openFileSystem(sqlite3: Sqlite3Static): Promise<SAHPoolUtil> {
  const options = {
    directory: "/database",
    // Without it, a failed start deletes the files, the shop's database among them.
    preserveOnInitFailure: true,
    forceReinitIfPreviouslyFailed: true,
  };
  const deadline = performance.now() + TAKEOVER_WAIT_MS;
  for (;;) {
    try {
      return await sqlite3.installOpfsSAHPoolVfs(options);
    } catch (error) {
      const { name } = error as Error;
      if (name !== "NoModificationAllowedError" && name !== "InvalidStateError") throw error;
      if (performance.now() > deadline) throw createCodedError(CHANNEL_ERRORS.locked);
      await new Promise((resolve) => setTimeout(resolve, RETRY_PAUSE_MS));
    }
  }
}

void serveChannel(async () => {
  const sqlite3 = await sqlite3InitModule();
  const files = await openFileSystem(sqlite3);
  const session = createDatabaseSession((name) => openWasmDatabase(sqlite3, new files.OpfsSAHPoolDb(`/${name}`)));
  return async (request) => session.answer(request);
});
