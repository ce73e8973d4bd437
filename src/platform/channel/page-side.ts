/*
 * Gives the page a database engine whose work is done in a worker. Once the worker has reported
 * that it is ready, requests go out as numbered messages and come back in one of two ways: a
 * blocking call reads its reply from shared memory, an asynchronous one is matched by its number.
 * Connections and the actions on whole files are thin layers over these two calls. Errors that the
 * worker reports are thrown again on the page.
 */
import type { DatabaseConnection, SqlCommand, SqliteEngine } from "../sqlite";
import {
  createCodedError,
  type DatabaseRequest,
  decodeResults,
  encodeRequest,
  type FileAction,
  type ReserveAction,
} from "./codec";
import { CHANNEL_ERRORS } from "./errors";
import { READY_ID, type ReplyMessage, type RequestMessage } from "./messages";
import { createSharedReply, readSharedReply } from "./shared-reply";
import { checkParameters, type StatementResult, toQueryResult } from "./statements";

/** Past the worker's own limit for one statement: reached only when the worker itself hangs. */
const REPLY_LIMIT_MS = 60_000;
/**
 * Must outlast the worker's own wait for its files, 2,000 ms in the browser's worker, or its more
 * exact error would never be seen.
 */
const START_LIMIT_MS = 20_000;

/**
 * Resolves once the worker holds the database; rejects with its error, a foreign lock among them. After the signal, no
 * statement leaves the page any more.
 */
export async function openChannel(worker: Worker, location = "", lost?: AbortSignal): Promise<SqliteEngine> {
  try {
    await waitUntilReady(worker);
  } catch (error) {
    // Without an engine nobody could reach this worker again, so it is ended here.
    worker.terminate();
    throw error;
  }
  // Only now, because the channel replaces the message and error handlers that waitUntilReady has
  // set.
  const channel = createChannel(worker, lost);
  const callForFile = async (action: FileAction, database: string) => {
    const [result] = await channel.callAsync({ action, database, commands: [] });
    // The first row holds a place alone, or a name with the file's bytes. With bytes the page
    // offers a download; otherwise the place is the answer.
    const [place, bytes] = result!.rows[0] as [string, Uint8Array<ArrayBuffer>?];
    return bytes ? download(place, bytes) : place;
  };
  const callForReserve = (action: ReserveAction) => void channel.call({ action, database: "", commands: [] });
  return {
    open: (name) => openConnection(channel, name),
    location,
    copyFile: (name) => callForFile("copyFile", name),
    setFileAside: (name) => callForFile("setFileAside", name),
    replaceFile: (name) => callForFile("replaceFile", name),
    makeReserve: () => callForReserve("makeReserve"),
    giveUpReserve: () => callForReserve("giveUpReserve"),
  };
}

/** The file gets the day in its name. Answers that name: only the browser knows the folder. */
function download(name: string, bytes: Uint8Array<ArrayBuffer>): string {
  // The time is in UTC, down to the second, with hyphens for the "T" and the colons. It goes
  // before the first dot, so the ending stays.
  const fileName = name.replace(".", `-${new Date().toISOString().slice(0, 19).replace(/[T:]/g, "-")}.`);
  const href = URL.createObjectURL(new Blob([bytes]));
  Object.assign(document.createElement("a"), { href, download: fileName }).click();
  // The browser reads it after the click.
  setTimeout(() => URL.revokeObjectURL(href), 60_000);
  return fileName;
}

function waitUntilReady(worker: Worker): Promise<void> {
  return new Promise((resolve, reject) => {
    // After a worker error this timer still runs out, but rejecting a settled promise has no
    // effect.
    const timer = setTimeout(() => reject(createCodedError(CHANNEL_ERRORS.timedOut)), START_LIMIT_MS);
    worker.onerror = (event) =>
      reject(new Error(`The database worker failed to start: ${event.message ?? "not loaded"}`));
    worker.onmessage = ({ data }: MessageEvent<ReplyMessage>) => {
      if (data.id !== READY_ID) return;
      clearTimeout(timer);
      try {
        // Called for its throw: the first message may carry an error, such as a foreign lock.
        decodeResults(data.reply);
        resolve();
      } catch (error) {
        reject(error);
      }
    };
  });
}

interface Channel {
  call(request: DatabaseRequest): StatementResult[];
  callAsync(request: DatabaseRequest): Promise<StatementResult[]>;
}

function createChannel(worker: Worker, lost?: AbortSignal): Channel {
  const waiting = new Map<number, (reply: Uint8Array) => void>();
  // Counting starts above the number of the ready message, so the first request is 1.
  let lastId = READY_ID;
  // One piece of memory serves all blocking calls, as the page can't start a second one while it
  // waits.
  let sharedReply = createSharedReply();

  worker.onerror = (event) => console.error("[database] worker:", event.message);
  // A reply that comes after its time limit finds no entry and is dropped.
  worker.onmessage = ({ data }: MessageEvent<ReplyMessage>) => waiting.get(data.id)?.(data.reply);

  function send(request: DatabaseRequest, target?: SharedArrayBuffer): number {
    if (lost?.aborted) throw createCodedError(CHANNEL_ERRORS.unreachable);
    // Before encoding, so that a bad value fails on the page and nothing is sent.
    for (const { params } of request.commands) checkParameters(params ?? []);
    const message: RequestMessage = {
      id: ++lastId,
      request: encodeRequest(request),
      sharedReply: target,
      isRollback: isRollback(request.commands),
    };
    // The buffer is handed over, not copied; the page can't read it afterwards.
    worker.postMessage(message, [message.request.buffer]);
    return message.id;
  }

  return {
    call(request) {
      send(request, sharedReply);
      const reply = readSharedReply(sharedReply, REPLY_LIMIT_MS);
      if (reply) return decodeResults(reply);
      // The late reply still goes to the old memory; the next one must not be mixed up with it.
      sharedReply = createSharedReply();
      throw createCodedError(CHANNEL_ERRORS.timedOut);
    },
    async callAsync(request) {
      const id = send(request);
      const reply = await new Promise<Uint8Array>((resolve, reject) => {
        const timer = setTimeout(() => {
          waiting.delete(id);
          reject(createCodedError(CHANNEL_ERRORS.timedOut));
        }, REPLY_LIMIT_MS);
        // Registered after sending, yet in time: a message is delivered only once the running code
        // has given way.
        waiting.set(id, (answer) => {
          clearTimeout(timer);
          waiting.delete(id);
          resolve(answer);
        });
      });
      return decodeResults(reply);
    },
  };
}

function isRollback(commands: readonly SqlCommand[]): boolean {
  // "ROLLBACK;" and "rollback transaction" count, "ROLLBACK TO" a savepoint doesn't, as that
  // leaves the transaction open. Nor does a rollback within a longer batch.
  return commands.length === 1 && /^\s*rollback(\s+transaction)?\s*;?\s*$/i.test(commands[0]!.sql);
}

function openConnection(channel: Channel, database: string): DatabaseConnection {
  let isOpen = true;

  function toRequest(action: DatabaseRequest["action"], commands: readonly SqlCommand[]): DatabaseRequest {
    // Each method builds its request here, so none reaches the worker after close.
    if (!isOpen) throw new TypeError("The database connection is not open");
    return { action, database, commands };
  }

  // Blocks until the worker has opened the file; if that fails, the error is thrown and no
  // connection is returned.
  channel.call(toRequest("open", []));
  return {
    execute: (sql, params) => toQueryResult(channel.call(toRequest("run", [{ sql, params }]))[0]!),
    executeAsync: async (sql, params) =>
      toQueryResult((await channel.callAsync(toRequest("run", [{ sql, params }])))[0]!),
    executeBatch: (commands) => channel.call(toRequest("batch", commands)).map(toQueryResult),
    executeBatchAsync: async (commands) => (await channel.callAsync(toRequest("batch", commands))).map(toQueryResult),
    close() {
      if (!isOpen) return;
      // Built while isOpen is still true, since toRequest would refuse it afterwards. The flag
      // falls before the call, so a close that fails isn't sent twice.
      const request = toRequest("close", []);
      isOpen = false;
      channel.call(request);
    },
  };
}
