/*
 * Requests from the page queue on one promise chain, and each reply leaves through shared memory
 * if the request brought some, otherwise as a posted message with the request's id. The outcome of
 * starting is posted before any of them, under READY_ID.
 */
import { encodeError, encodeResults } from "./codec";
import { READY_ID, type ReplyMessage, type RequestMessage } from "./messages";
import { writeSharedReply } from "./shared-reply";

type Answer = (request: Uint8Array<ArrayBuffer>, isRollback: boolean) => Promise<Uint8Array<ArrayBuffer>>;

/** Runs in the worker: answers the page's requests one at a time, in the order in which they came. */
export async function serveChannel(start: () => Promise<Answer>): Promise<void> {
  const scope = self as unknown as Pick<Worker, "postMessage" | "addEventListener">;
  // Transfers the buffer instead of copying it, so the worker can't read a reply once it is
  // posted.
  const post = (message: ReplyMessage) => scope.postMessage(message, [message.reply.buffer]);
  let answer: Answer;
  try {
    answer = await start();
  } catch (error) {
    post({ id: READY_ID, reply: encodeError(error) });
    return;
  }

  let previous = Promise.resolve();
  scope.addEventListener("message", ({ data }: MessageEvent<RequestMessage>) => {
    const { id, request, sharedReply, isRollback } = data;
    previous = previous.then(async () => {
      // A rejection left in the chain would make it skip all later requests.
      const reply = await answer(request, isRollback).catch((error) => encodeError(error));
      if (sharedReply) writeSharedReply(sharedReply, reply);
      else post({ id, reply });
    });
  });
  post({ id: READY_ID, reply: encodeResults([], false) });
}
