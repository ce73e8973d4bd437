/** Outgoing requests. On the device they run in the host, so neither CORS nor the browser's trust store binds them. */

/** More than any page of goods, picture or receipt has. It is held twice for a moment, here and on its way to the page. */
export const MAX_ANSWER_BYTES = 16_000_000;

export interface HttpsRequest {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** PEM text of a certificate authority that is trusted besides the built-in ones and the operating system's. */
  caCertificate?: string;
  /** Ends the request wherever it stands, also within a body. 0: never. Default 20000, or 0 with an idle limit. */
  timeoutMs?: number;
  /** Ends the request when no byte was sent or received for so long: for large bodies, and streams that stay open. */
  idleTimeoutMs?: number;
  /**
   * The idle limit then holds for the answer as a whole, from the last byte sent or the first one received: a server
   * that drips can't renew it. For uploads, whose answer is a few lines.
   */
  hasShortAnswer?: boolean;
  followRedirects?: boolean;
  /** Default `MAX_ANSWER_BYTES`. A stream has no limit: what it carries is given out, not kept. */
  maxBytes?: number;
  signal?: AbortSignal;
}

export interface HttpsResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array;
  text(): string;
}

export type HttpsErrorCode = "aborted" | "timeout" | "tls" | "network" | "too-large";

/** `message` names the cause (the TLS reason, the refused address), so that callers can show it. */
export interface HttpsError extends Error {
  code: HttpsErrorCode;
}

export interface HttpsStreamHandlers {
  onHead(status: number, headers: Record<string, string>): void;
  /** The next chunk waits until the answer settles. */
  onText(chunk: string): void | Promise<void>;
}

export interface HttpsClient {
  request(request: HttpsRequest): Promise<HttpsResponse>;
  /** A GET whose text arrives in pieces, without limit to its size; settles when the answer ends, rejects like `request`. */
  stream(request: HttpsRequest, handlers: HttpsStreamHandlers): Promise<void>;
}
