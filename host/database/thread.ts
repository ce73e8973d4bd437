import { join } from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import { createDatabaseSession } from "../../src/platform/channel/session";
import { openSqliteFile } from "./sqlite-engine";
import type { ThreadData, ThreadReply, ThreadRequest } from "./thread-messages";

const { dataFolder } = workerData as ThreadData;
const port = parentPort!;

const session = createDatabaseSession((name) => {
  if (!/^\w+\.db$/.test(name)) throw new Error("Not the name of a database");
  return openSqliteFile(join(dataFolder, name));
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
