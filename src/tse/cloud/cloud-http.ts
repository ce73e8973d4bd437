/*
 * Sends single requests to the cloud TSE over the platform's HTTPS module and brings answers and
 * failures into one form. httpJson resolves for any HTTP status and rejects only when no complete
 * answer came; callers look at ok and pass a failed result to describeHttpFailure for an error
 * with a readable reason. Tokens and repetitions are left to the callers.
 */
import { errorMessage, toMessage, toRecord } from "../../base/values";
import { getDeployment } from "../../platform/deployment";
import type { HttpsError, HttpsRequest } from "../../platform/https";
import { getPlatform } from "../../platform/platform";

export const TSE_REQUEST_TIMEOUT_MS = 15_000;
/** An archive of years. */
const MAX_DOWNLOAD_BYTES = 512_000_000;

export interface HttpResult {
  ok: boolean;
  status: number;
  body: unknown;
}

export interface JsonRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  /** For answers of any length: the limit holds for each silence, and a successful answer's body comes as its bytes. */
  isDownload?: boolean;
}

export function tseScheme(): "https" {
  return "https";
}

export function tseBaseUrl(host: string, port: string): string {
  if (!host.trim()) throw new Error("TSE server host is required.");
  if (!port.trim()) throw new Error("TSE server port is required.");
  return `${tseScheme()}://${host.trim()}:${port.trim()}`;
}

/**
 * The caller's headers are spread after Accept and can therefore replace it.
 */
export async function httpJson(url: string, request: JsonRequest = {}): Promise<HttpResult> {
  const { method = "GET", headers, body, isDownload = false } = request;
  // An archive may take far longer than 15 seconds as a whole, so a download is limited by silence
  // and size instead of total time.
  const limits: Partial<HttpsRequest> = isDownload
    ? { idleTimeoutMs: TSE_REQUEST_TIMEOUT_MS, maxBytes: MAX_DOWNLOAD_BYTES }
    : { timeoutMs: TSE_REQUEST_TIMEOUT_MS };
  try {
    const response = await getPlatform().https.request({
      url,
      method,
      headers: { Accept: "application/json", ...headers },
      body,
      caCertificate: getDeployment().tseCaCertificate || undefined,
      ...limits,
    });
    const { status } = response;
    const ok = status >= 200 && status < 300;
    // A failed download is still parsed as text, since its body holds the reason and not an
    // archive.
    return { ok, status, body: ok && isDownload ? response.body : parseBody(response.text()) };
  } catch (error) {
    throw new Error(describeTransportFailure(error, url));
  }
}

function parseBody(text: string): unknown {
  // JSON.parse would throw on an empty text, so an answer without a body becomes null.
  if (!text) return null;
  try {
    return JSON.parse(text);
  } catch {
    // A plain text or web page is wrapped as a message, which lets describeHttpFailure find it
    // like a reason sent as JSON.
    return { message: text };
  }
}

function describeTransportFailure(error: unknown, url: string): string {
  const { code } = error as Partial<HttpsError>;
  if (code === "timeout" || code === "aborted") {
    // The seconds come from the constant and not from the time that really passed.
    const seconds = TSE_REQUEST_TIMEOUT_MS / 1000;
    return `TSE request timed out after ${seconds}s (${url}). Check host, port, and that cloud TSE is running.`;
  }
  return `Network error talking to TSE: ${errorMessage(error)}`;
}

/** What the service said of one request, other than its transport and the till's binding. */
export class TseHttpError extends Error {
  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
}

/** The first of the named members that says something, else the given text with the status. */
export function describeHttpFailure(
  { status, body }: HttpResult,
  what: string,
  members: readonly string[] = ["error_description", "message"],
): TseHttpError {
  const answer = toRecord(body);
  const reason = members.map((member) => toMessage(answer[member])).find(Boolean);
  // With status 503, the text "Failed to load TSE info" and no reason in the body, the message
  // reads "Failed to load TSE info (HTTP 503)."
  return new TseHttpError(reason ?? `${what} (HTTP ${status}).`, status);
}
