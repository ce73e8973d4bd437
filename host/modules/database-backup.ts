import { once } from "node:events";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { runExclusively } from "../../src/base/run-exclusively";
import type { DatabaseBackupHost } from "../../src/platform/database-backup";
import { DB_NAME } from "../../src/storage/schema-layout";
import type { CopyJob, CopyOutcome } from "../database/copies-thread";
import { removeDatabaseFile, removeUnfinishedCopies, toImportName } from "../database/database-files";
import { requireRoomFor } from "../disk-room";

export function createDatabaseBackup(dataFolder: string) {
  removeUnfinishedCopies(dataFolder);

  /** In a thread that ends with its work: the host serves printers and card readers meanwhile. */
  async function runJob<Result>(method: CopyJob["method"], ...args: unknown[]): Promise<Result> {
    const workerData: CopyJob = { dataFolder, method, args };
    const worker = new Worker(new URL("./copies.js", import.meta.url), { workerData });
    const [outcome] = (await once(worker, "message")) as [CopyOutcome];
    if ("error" in outcome) throw Object.assign(new Error(outcome.error.message), { code: outcome.error.code });
    return outcome.value as Result;
  }

  /** A mail after a closing and one that somebody asks for would write into the same file. */
  const runNext = <Result>(...job: Parameters<typeof runJob>) =>
    runExclusively(`copies of ${dataFolder}`, () => runJob<Result>(...job));

  return {
    exportDatabase: () => runNext("exportDatabase"),
    exportSlimDatabase: (maxBytes) => runNext("exportSlimDatabase", maxBytes),
    prepareDatabase: () => runNext("prepareDatabase"),
    async dropDatabase() {
      removeDatabaseFile(join(dataFolder, toImportName(DB_NAME)));
    },
    async receiveDatabase(piece, position) {
      const path = join(dataFolder, toImportName(DB_NAME));
      try {
        await requireRoomFor(piece.length, dataFolder);
        const file = await open(path, position === 0 ? "w" : "r+", 0o600);
        try {
          // A disk that fills up takes a part without a complaint, and refuses only the next one.
          for (let done = 0; done < piece.length; ) {
            done += (await file.write(piece, done, piece.length - done, position + done)).bytesWritten;
          }
        } finally {
          await file.close();
        }
      } catch (error) {
        // On a full disk, the part that did fit would leave no room to sell.
        removeDatabaseFile(path);
        throw error;
      }
    },
  } satisfies DatabaseBackupHost;
}
