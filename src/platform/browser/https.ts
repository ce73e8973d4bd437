/*
 * Sends HTTPS requests through the browser's fetch and hands the answer on as it arrives. Both
 * client methods go through exchange, which reports the head first and then each chunk, and waits
 * for the chunk's receiver before it reads on. Timeouts, the caller's abort and the size limit all
 * end in one AbortController, whose reason becomes the error thrown.
 */
import { createTurns, joinBytes } from "../../base/join-bytes";
import { type HttpsClient, type HttpsErrorCode, type HttpsRequest, MAX_ANSWER_BYTES } from "../https";

const DEFAULT_TIMEOUT_MS = 20_000;
/** A browser doesn't tell how far a body was sent, so the idle limit first allows for a slow line: 1 Mbit/s. */
const SLOWEST_BYTES_PER_MS = 125;

function fail(code: HttpsErrorCode, message: string): Error {
  return Object.assign(new Error(message), { code });
}

/** Under the browser's rules: its own trust store, and only servers that allow the page's origin. */
async function exchange(
  request: HttpsRequest,
  onHead: (status: number, headers: Record<string, string>) => void,
  onChunk: (chunk: Uint8Array) => unknown,
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<void> {
  const { idleTimeoutMs, hasShortAnswer } = request;
  // The default limit holds only when the request sets neither limit: with just an idle limit, a
  // long answer may run on as long as it makes progress.
  const timeoutMs = request.timeoutMs ?? (idleTimeoutMs ? undefined : DEFAULT_TIMEOUT_MS);
  const controller = new AbortController();
  const stop = (code: HttpsErrorCode, message: string) => controller.abort(fail(code, message));
  const startTimer = (ms: number | undefined, message: string) =>
    ms ? setTimeout(() => stop("timeout", message), ms) : undefined;

  const total = startTimer(timeoutMs, `No complete answer within ${timeoutMs} ms`);
  const idleMessage = `No progress within ${idleTimeoutMs} ms`;
  const sendingMs = (request.body?.length ?? 0) / SLOWEST_BYTES_PER_MS;
  // With an idle limit of 5,000 ms, a body of 1,250,000 bytes adds 10,000 ms, so the first wait is
  // 15,000 ms. Later waits are 5,000 ms.
  let idle = startTimer(idleTimeoutMs && idleTimeoutMs + sendingMs, idleMessage);
  const restartIdle = () => {
    clearTimeout(idle);
    idle = startTimer(idleTimeoutMs, idleMessage);
  };
  const abort = () => stop("aborted", "The request was aborted");
  // A signal that was aborted earlier fires no event any more, so its state is checked as well.
  if (request.signal?.aborted) abort();
  request.signal?.addEventListener("abort", abort);
  let receivedBytes = 0;
  try {
    const response = await fetch(request.url, {
      method: request.method ?? "GET",
      headers: request.headers,
      body: request.body as BodyInit | undefined,
      credentials: "omit",
      // The browser hides the target of a redirect: without following it, there is no answer to give.
      redirect: request.followRedirects ? "follow" : "error",
      signal: controller.signal,
    });
    restartIdle();
    onHead(response.status, Object.fromEntries(response.headers));
    const reader = response.body?.getReader();
    const takeTurn = createTurns();
    for (let read = await reader?.read(); read && !read.done; read = await reader?.read()) {
      // For a short answer the timer set at the head keeps running, so the whole body must arrive
      // within one idle limit.
      if (!hasShortAnswer) restartIdle();
      receivedBytes += read.value.length;
      // Aborting doesn't leave the loop by itself; the next line throws, so the chunk that crosses
      // the limit is not passed on.
      if (receivedBytes > maxBytes) stop("too-large", `The answer exceeds ${maxBytes} bytes`);
      controller.signal.throwIfAborted();
      await onChunk(read.value);
      // A fast answer would take every turn.
      await takeTurn(read.value.length);
    }
  } catch (error) {
    // After an abort the reason is the coded error from stop, which tells timeout, abort and size
    // apart.
    throw controller.signal.aborted ? controller.signal.reason : fail("network", (error as Error).message);
  } finally {
    clearTimeout(total);
    clearTimeout(idle);
    request.signal?.removeEventListener("abort", abort);
  }
}

export const fetchClient: HttpsClient = {
  async request(request) {
    const answer = { status: 0, headers: {} as Record<string, string> };
    const chunks: Uint8Array[] = [];
    await exchange(
      request,
      (status, headers) => Object.assign(answer, { status, headers }),
      (chunk) => chunks.push(chunk),
      request.maxBytes ?? MAX_ANSWER_BYTES,
    );
    const body = await joinBytes(chunks);
    return { ...answer, body, text: () => new TextDecoder().decode(body) };
  },

  async stream(request, handlers) {
    // One decoder per answer, since it keeps the first bytes of a character split between two
    // chunks. Such a chunk may give no text, and onText is then not called.
    const decoder = new TextDecoder();
    await exchange(request, handlers.onHead, (chunk) => {
      const text = decoder.decode(chunk, { stream: true });
      return text && handlers.onText(text);
    });
  },
};
