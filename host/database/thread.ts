/*
 * Answers the requests that the service posts to this worker thread, using one session over the
 * files of the data folder. Each name passes checkDatabaseName before it is joined to a path. The
 * service starts the thread with the folder as workerData and waits for its exit after "end".
 */
import { parentPort, workerData } from "node:worker_threads";
import { createDatabaseSession } from "../../src/platform/channel/session";
import {
  checkDatabaseName,
  copyDatabaseFile,
  openDatabaseFile,
  replaceDatabaseFile,
  setDatabaseFileAside,
} from "./database-files";
import { giveUpReserve, isDiskFull, makeReserve } from "./reserve";
import type { ThreadData, ThreadReply, ThreadRequest } from "./thread-messages";

const { dataFolder } = workerData as ThreadData;
const port = parentPort!;

const session = createDatabaseSession((name) => openDatabaseFile(dataFolder, checkDatabaseName(name)), {
  copyFile: (name) => [copyDatabaseFile(dataFolder, checkDatabaseName(name))],
  setFileAside: (name) => [setDatabaseFileAside(dataFolder, checkDatabaseName(name))],
  replaceFile: (name) => [replaceDatabaseFile(dataFolder, checkDatabaseName(name))],
  makeReserve: () => makeReserve(dataFolder),
  giveUpReserve: () => giveUpReserve(dataFolder),
  isDiskFull: (error) => isDiskFull(dataFolder, error),
});

port.on("message", (message: ThreadRequest) => {
  if (message.action === "answer") {
    const reply = session.answer(message.request);
    // The buffer is moved to the service, not copied, so the reply can't be read here afterwards.
    port.postMessage({ page: message.page, reply } satisfies ThreadReply, [reply.buffer]);
    return;
  }
  session.close();
  // With its port closed nothing keeps the thread listening, and it can exit; the session has to
  // be closed before.
  if (message.action === "end") port.close();
});
