/*
 * Sends the sync's HTTPS requests through the platform's client and shapes the answers into JSON
 * or base64 results. The exported calls put their headers together and go through `send`, which
 * adds the certificate and the idle limit and rewords a failed request.
 */
import { bytesToBase64 } from "../base/bytes";
import { errorMessage } from "../base/values";
import type { HttpsError, HttpsRequest, HttpsResponse } from "../platform/https";
import { getPlatform } from "../platform/platform";

/** Identifies the till to every server of the maker. */
export const SYNC_SYSTEM_HEADER = { system: "KOLVANI" };
/** The longest silence, before the answer as well as inside it. */
export const SYNC_REQUEST_TIMEOUT_MS = 20_000;

export interface HttpsJsonResult {
  ok: boolean;
  status: number;
  /** Null when empty; text that is no JSON comes as `{ Message }`. */
  body: unknown;
}

export interface HttpsBytesResult {
  ok: boolean;
  status: number;
  bodyBase64: string;
}

/**
 * A blank token adds no `Authorization` at all, since spreading an empty string adds no keys.
 */
export function authHeaders(token = ""): Record<string, string> {
  return { ...SYNC_SYSTEM_HEADER, ...(token.trim() && { Authorization: `Bearer ${token.trim()}` }) };
}

/** These all fail only without an answer; an answer of any status is a result. */
export async function httpsGetJson(
  url: string,
  certificate = "",
  token = "",
  extraHeaders: Record<string, string> = {},
  signal?: AbortSignal,
): Promise<HttpsJsonResult> {
  // The extra headers come last and so win over `Accept` and the token's header.
  const headers = { Accept: "application/json", ...authHeaders(token), ...extraHeaders };
  return toJsonResult(await send({ url, headers, signal }, certificate));
}

export async function httpsPostJson(
  url: string,
  body: unknown,
  certificate = "",
  token = "",
): Promise<HttpsJsonResult> {
  const headers = { Accept: "application/json", "Content-Type": "application/json", ...authHeaders(token) };
  // A null body becomes undefined, for which `JSON.stringify` gives no text; null itself would be
  // sent as "null".
  return toJsonResult(
    await send({ url, method: "POST", headers, body: JSON.stringify(body ?? undefined) }, certificate),
  );
}

export async function httpsGetBytes(
  url: string,
  certificate = "",
  token = "",
  signal?: AbortSignal,
): Promise<HttpsBytesResult> {
  const { status, body } = await send({ url, headers: authHeaders(token), signal }, certificate);
  return { ok: isOk(status), status, bodyBase64: bytesToBase64(body) };
}

async function send(request: HttpsRequest, certificate: string): Promise<HttpsResponse> {
  try {
    // Without this `await`, a rejected request would get past the `catch` with its original error.
    return await getPlatform().https.request({
      ...request,
      caCertificate: certificate || undefined,
      idleTimeoutMs: SYNC_REQUEST_TIMEOUT_MS,
    });
  } catch (error) {
    throw new Error(describeFailure(error as HttpsError));
  }
}

/**
 * `explainSyncFailure` matches the beginnings of these texts, so both must change together. A
 * timeout counts as a network error: "Network error talking to sync server: Sync request timed out
 * after 20000ms".
 */
function describeFailure(error: HttpsError): string {
  const isTimeout = error.code === "timeout";
  const cause = isTimeout ? `Sync request timed out after ${SYNC_REQUEST_TIMEOUT_MS}ms` : errorMessage(error);
  return error.code === "tls" ? `TLS handshake failed. (${cause})` : `Network error talking to sync server: ${cause}`;
}

const isOk = (status: number) => status >= 200 && status < 300;

function toJsonResult(response: HttpsResponse): HttpsJsonResult {
  const { status } = response;
  return { ok: isOk(status), status, body: parseBody(response.text()) };
}

function parseBody(text: string): unknown {
  if (text === "") return null;
  try {
    return JSON.parse(text);
  } catch {
    // Keeps the status with the text, where a parse error would lose both.
    return { Message: text };
  }
}
