import { createRateLimit } from "../base/rate-limit";
import type { HttpsError } from "../platform/https";
import { getPlatform } from "../platform/platform";
import { authHeaders } from "./https";

export interface SseEvent {
  /** "message" where the block named none. */
  event: string;
  data: string;
  /** The last one that the stream gave. */
  id?: string;
}

export interface SseFailure {
  status?: number;
  /** The server answers, but not with an event stream. */
  unsupported?: true;
}

export interface SseHandlers {
  headers?: Record<string, string>;
  onOpen?: () => void;
  onEvent?: (event: SseEvent) => void;
  /** Once, at the first failure or when the server ends the stream; never after `close`. */
  onError?: (error: Error, failure: SseFailure) => void;
}

export interface SseStream {
  close(): void;
}

/** A receipt with thousands of lines, which a customer display gets, has less. */
const MAX_EVENT_CHARS = 1_000_000;
/** Twenty cashiers at their fastest cause fewer. Each event costs the screen some time. */
const MAX_EVENTS_PER_SECOND = 100;
/** A large event counts as several of this size. */
const USUAL_EVENT_CHARS = 50_000;

const TRANSPORT_FAILURES: Partial<Record<HttpsError["code"], string>> = {
  timeout: "SSE connection timed out",
  tls: "TLS handshake failed.",
};

/** One connection: whoever wants another one after its end opens it. */
export function openSseStream(url: string, certificate: string, token: string, handlers: SseHandlers): SseStream {
  const controller = new AbortController();
  let isOver = false;
  const parser = createSseParser((event) => handlers.onEvent?.(event));

  function fail(message: string, failure: SseFailure = {}): void {
    if (isOver) return;
    isOver = true;
    controller.abort();
    handlers.onError?.(Object.assign(new Error(message), failure), failure);
  }

  function onHead(status: number, headers: Record<string, string>): void {
    if (isOver) return;
    const type = headers["content-type"] ?? "";
    if (status >= 400) fail(`SSE HTTP ${status}`, { status });
    else if (type && !type.toLowerCase().includes("text/event-stream")) {
      fail(`Unexpected SSE content-type: ${type}`, { status, unsupported: true });
    } else handlers.onOpen?.();
  }

  const request = {
    url,
    headers: { Accept: "text/event-stream", "Cache-Control": "no-cache", ...authHeaders(token), ...handlers.headers },
    caCertificate: certificate || undefined,
    timeoutMs: 0,
    signal: controller.signal,
  };
  const onText = (text: string) => {
    if (isOver) return;
    try {
      parser.feed(text);
    } catch (error) {
      fail((error as Error).message);
    }
  };
  getPlatform()
    .https.stream(request, { onHead, onText })
    .then(
      () => {
        if (!isOver) parser.flush();
        fail("SSE stream ended");
      },
      (error: HttpsError) => fail(TRANSPORT_FAILURES[error.code] ?? "SSE network error"),
    );
  return {
    close() {
      isOver = true;
      controller.abort();
    },
  };
}

export interface SseParser {
  /** Throws when the server sends more than it can mean. */
  feed(text: string): void;
  /** Hands on a last event that no blank line closed. */
  flush(): void;
}

export function createSseParser(onEvent: (event: SseEvent) => void): SseParser {
  let pending = "";
  let name = "";
  let data: string[] = [];
  let id = "";
  let eventChars = 0;
  const isWithinRate = createRateLimit(MAX_EVENTS_PER_SECOND);

  function dispatch(): void {
    // Heartbeats may come without any data.
    if (data.length > 0 || name) onEvent({ event: name || "message", data: data.join("\n"), ...(id && { id }) });
    name = "";
    data = [];
  }

  function readLine(line: string): void {
    if (line === "") {
      // Comments between blank lines count as well: reading them is work.
      if (!isWithinRate(Math.ceil((eventChars + 1) / USUAL_EVENT_CHARS))) throw new Error("SSE events without end");
      eventChars = 0;
      dispatch();
      return;
    }
    const [, field, value = ""] = /^([^:]*)(?:: ?(.*))?$/s.exec(line)!;
    if (field === "event") name = value;
    else if (field === "data") data.push(value);
    else if (field === "id" && !value.includes("\0")) id = value;
  }

  return {
    feed(text) {
      const lines = text.split("\n");
      lines[0] = pending + lines[0];
      pending = lines.pop()!;
      for (const line of lines) {
        eventChars += line.length;
        readLine(line.replace(/\r$/, ""));
      }
      if (eventChars + pending.length > MAX_EVENT_CHARS) throw new Error("SSE event without end");
    },
    flush() {
      if (pending) readLine(pending.replace(/\r$/, ""));
      pending = "";
      dispatch();
    },
  };
}
