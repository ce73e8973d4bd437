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
    if (!isOver) parser.feed(text);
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
  feed(text: string): void;
  /** Hands on a last event that no blank line closed. */
  flush(): void;
}

export function createSseParser(onEvent: (event: SseEvent) => void): SseParser {
  let pending = "";
  let name = "";
  let data: string[] = [];
  let id = "";

  function dispatch(): void {
    // Heartbeats may come without any data.
    if (data.length > 0 || name) onEvent({ event: name || "message", data: data.join("\n"), ...(id && { id }) });
    name = "";
    data = [];
  }

  function readLine(line: string): void {
    if (line === "") {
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
      const lines = (pending + text).split("\n");
      pending = lines.pop()!;
      for (const line of lines) readLine(line.replace(/\r$/, ""));
    },
    flush() {
      if (pending) readLine(pending.replace(/\r$/, ""));
      pending = "";
      dispatch();
    },
  };
}
