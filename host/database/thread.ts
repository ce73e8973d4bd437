import { parentPort, workerData } from "node:worker_threads";
import { createDatabaseSession } from "../../src/platform/channel/session";
import { copyDatabaseFile, openDatabaseFile, setDatabaseFileAside } from "./database-files";
import type { ThreadData, ThreadReply, ThreadRequest } from "./thread-messages";

const { dataFolder } = workerData as ThreadData;
const port = parentPort!;

/** It comes from the page and becomes a path. */
function checkName(name: string): string {
  if (!/^\w+\.db$/.test(name)) throw new Error("Not the name of a database");
  return name;
}

const session = createDatabaseSession((name) => openDatabaseFile(dataFolder, checkName(name)), {
  copyFile: (name) => [copyDatabaseFile(dataFolder, checkName(name))],
  setFileAside: (name) => [setDatabaseFileAside(dataFolder, checkName(name))],
});

port.on("message", (message: ThreadRequest) => {
  if (message.action === "answer") {
    const reply = session.answer(message.request);
    port.postMessage({ page: message.page, reply } satisfies ThreadReply, [reply.buffer]);
    return;
  }
  session.close();
  if (message.action === "end") port.close();
});
