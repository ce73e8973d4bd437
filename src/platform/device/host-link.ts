import { createCodedError, decodeResults, type ErrorFacts, isInTransactionAfter } from "../channel/codec";
import { CHANNEL_ERRORS, LOCKED_CLOSE_CODE } from "../channel/errors";
import { ROLLED_BACK_REPLY } from "../channel/session";

/** Longer than SQLite's own wait for a lock and than any statement of the app on a full database. */
const STATEMENT_LIMIT_MS = 30_000;
const CONNECT_LIMIT_MS = 5000;

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * The worker's line to the host's database. After a broken line the next request connects again, unless a
 * transaction was open: its statements are undone, so nothing may run as if they stood until the caller rolls back.
 */
export function createHostLink(url: string, key: string) {
  let socket: WebSocket | undefined;
  let settle: { resolve(reply: Bytes): void; reject(error: Error): void } | undefined;
  let isInTransaction = false;
  let isTransactionLost = false;

  /** The host's next message; rejects when the line breaks or stays silent. */
  function nextMessage(line: WebSocket, waitMs: number, onSilence: ErrorFacts): Promise<Bytes> {
    return new Promise<Bytes>((resolve, reject) => {
      const timer = setTimeout(() => drop(line, createCodedError(onSilence)), waitMs);
      settle = {
        resolve(reply) {
          clearTimeout(timer);
          resolve(reply);
        },
        reject(error) {
          clearTimeout(timer);
          reject(error);
        },
      };
    });
  }

  function drop(line: WebSocket, reason: Error): void {
    if (line !== socket) return;
    socket = undefined;
    isTransactionLost ||= isInTransaction;
    isInTransaction = false;
    line.close();
    settle?.reject(reason);
    settle = undefined;
  }

  /** The host's first message grants the database or carries the reason why not. */
  async function connect(): Promise<WebSocket> {
    const line = new WebSocket(url, key);
    line.binaryType = "arraybuffer";
    socket = line;
    let isGreeted = false;
    line.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
      isGreeted = true;
      const waiting = settle;
      settle = undefined;
      waiting?.resolve(new Uint8Array(data));
    };
    line.onclose = ({ code }) => {
      const reason = code === LOCKED_CLOSE_CODE ? "locked" : isGreeted ? "interrupted" : "unreachable";
      drop(line, createCodedError(CHANNEL_ERRORS[reason]));
    };
    const greeting = await nextMessage(line, CONNECT_LIMIT_MS, CHANNEL_ERRORS.unreachable);
    try {
      decodeResults(greeting);
    } catch (error) {
      drop(line, error as Error);
      throw error;
    }
    return line;
  }

  async function answer(request: Bytes, isRollback: boolean): Promise<Bytes> {
    // A line that is just closing has not reported it yet.
    if (socket && socket.readyState !== WebSocket.OPEN) drop(socket, createCodedError(CHANNEL_ERRORS.interrupted));
    if (isTransactionLost) {
      if (!isRollback) throw createCodedError(CHANNEL_ERRORS.transactionLost);
      isTransactionLost = false;
      return ROLLED_BACK_REPLY();
    }
    const line = socket ?? (await connect());
    const reply = nextMessage(line, STATEMENT_LIMIT_MS, CHANNEL_ERRORS.timedOut);
    line.send(request);
    const message = await reply;
    isInTransaction = isInTransactionAfter(message);
    return message;
  }

  return { connect, answer };
}
