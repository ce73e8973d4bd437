import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { WebSocket } from "ws";
import { encodeResults } from "../../src/platform/channel/codec";
import { LOCKED_CLOSE_CODE } from "../../src/platform/channel/errors";
import { createSingleHolder } from "../single-holder";
import type { ThreadData, ThreadReply, ThreadRequest } from "./thread-messages";

const CLOSE_LIMIT_MS = 5000;

/** Tells the page that its database process ended: it connects again. */
const THREAD_ENDED = 1011;

export interface DatabaseService {
  handleSocket(socket: WebSocket): void;
  close(): Promise<void>;
}

/** Serves the files of one data folder to one page at a time; SQLite runs in a thread of its own. */
export function createDatabaseService(dataFolder: string): DatabaseService {
  let thread: Worker | undefined;
  let holder: { socket: WebSocket; page: number } | undefined;
  let lastPage = 0;
  const holdDatabase = createSingleHolder();

  function ensureThread(): Worker {
    if (thread) return thread;
    const started = startThread(dataFolder);
    started.on("message", ({ page, reply }: ThreadReply) => {
      if (holder?.page === page) holder.socket.send(reply);
    });
    started.on("error", (error) => console.error("[database] thread ended:", error));
    started.on("exit", () => {
      thread = undefined;
      // What the page still sends may belong to a transaction that ended with the thread.
      holder?.socket.close(THREAD_ENDED);
      holder = undefined;
    });
    thread = started;
    return started;
  }

  function post(message: ThreadRequest): void {
    ensureThread().postMessage(message);
  }

  async function handleSocket(socket: WebSocket): Promise<void> {
    socket.on("error", () => socket.terminate());
    if (!(await holdDatabase(socket))) {
      socket.close(LOCKED_CLOSE_CODE);
      return;
    }
    const page = ++lastPage;
    holder = { socket, page };
    // Copied, because a Buffer would take the whole block of received data along into the thread.
    socket.on("message", (request: Buffer) => {
      if (holder?.page === page) post({ action: "answer", page, request: new Uint8Array(request) });
    });
    socket.on("close", () => {
      if (holder?.page === page) holder = undefined;
      if (thread) post({ action: "leave" });
    });
    ensureThread();
    socket.send(encodeResults([], false));
  }

  async function close(): Promise<void> {
    holder?.socket.close();
    const ending = thread;
    if (!ending) return;
    const ended = once(ending, "exit", { signal: AbortSignal.timeout(CLOSE_LIMIT_MS) });
    post({ action: "end" });
    await ended.catch(() => ending.terminate());
  }

  // Ready by the time the page asks.
  ensureThread();
  return { handleSocket: (socket) => void handleSocket(socket), close };
}

/** The build puts the thread beside the host. */
function startThread(dataFolder: string): Worker {
  const workerData: ThreadData = { dataFolder };
  return new Worker(new URL("./thread.js", import.meta.url), { workerData });
}
