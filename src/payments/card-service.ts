/*
 * Sends requests to the SumUp API through the platform's https and returns the parsed answer.
 * Every request ends up in one exchange function, with either the stored key or one that is being
 * tried out. Settings are read anew for each request with the stored key, so a change applies from
 * the next one on. A refusal and a missing answer become two different errors, because only the
 * first tells what the service decided.
 */
import { isRecord, type JsonRecord, parseJson, toMessage, toRecord, toText, trimmedText } from "../base/values";
import { t } from "../i18n";
import { getDeployment } from "../platform/deployment";
import { getPlatform } from "../platform/platform";
import { getSumUpSettings, isSumUpConfigured } from "../storage/settings/sumup";
import { serviceUnreachable } from "./card-errors";
import { redactSecret, sumupLog, sumupWarn } from "./log";

/** The longest that a request may be on its way; one that was given up may still reach the service until then. */
export const SUMUP_REQUEST_TIMEOUT_MS = 15_000;

export interface SumUpAccess {
  merchantCode: string;
  apiKey: string;
  affiliateKey: string;
}

export interface SumUpRequest {
  method?: string;
  /**
   * Left undefined, neither a body nor a content type is sent.
   */
  body?: unknown;
  query?: Record<string, unknown>;
  signal?: AbortSignal;
}

/** An answer outside 200 to 299. Without any answer, `serviceUnreachable` is thrown instead. */
export class SumUpHttpError extends Error {
  override name = "SumUpHttpError";
  constructor(
    readonly status: number,
    message: string,
    readonly body: unknown = null,
    /** How long the service asks to be left alone; 0: it doesn't say. */
    readonly retryAfterMs = 0,
  ) {
    super(message);
  }

  /** The service names it in two ways: "READER_BUSY", and an address that ends in "reader-busy". */
  get type(): string {
    const body = toRecord(this.body);
    const type = toText(toRecord(body.errors).type) || toText(body.type);
    return type.replace(/^.*\//, "").replaceAll("-", "_").toUpperCase();
  }
}

export function requireSumUpConfig(): SumUpAccess {
  const settings = getSumUpSettings();
  if (!isSumUpConfigured(settings)) throw new Error(t("checkout.notConfigured", "SumUp is not configured"));
  const { merchantCode, apiKey, affiliateKey } = settings;
  // Blanks around a value would otherwise end up in the address or the Authorization header.
  return { merchantCode: merchantCode.trim(), apiKey: apiKey.trim(), affiliateKey: affiliateKey.trim() };
}

export function getApiOrigin(): string {
  // Reduced to scheme, host and port: a path or trailing slash in the setting is dropped, since a
  // path with its own slash is appended.
  return new URL(getDeployment().sumUpApiOrigin).origin;
}

/** The address below the merchant; what an id holds never leads elsewhere. */
export function merchantPath(version: "v0.1" | "v2.1", merchantCode: string, ...segments: string[]): string {
  return `/${[version, "merchants", merchantCode, ...segments].map(encodeURIComponent).join("/")}`;
}

export function sumupFetch(path: string, request: SumUpRequest = {}): Promise<unknown> {
  // This function is not async, so a missing configuration throws at the call itself and not
  // through the promise.
  return exchange(path, requireSumUpConfig().apiKey, request);
}

/**
 * Of these four shortcuts only this one takes a signal; the others run until an answer, a failure
 * or the timeout.
 */
export const sumupGet = (path: string, query?: SumUpRequest["query"], signal?: AbortSignal) =>
  sumupFetch(path, { query, signal });
export const sumupPost = (path: string, body: unknown) => sumupFetch(path, { method: "POST", body });
export const sumupPatch = (path: string, body: unknown) => sumupFetch(path, { method: "PATCH", body });
export const sumupDelete = (path: string) => sumupFetch(path, { method: "DELETE" });

/** For credentials that are tried before they are stored. */
export async function sumupFetchWithApiKey(path: string, apiKey: string, request: SumUpRequest = {}): Promise<unknown> {
  if (!apiKey.trim()) throw new Error("API key is required");
  try {
    // The await is needed: without it a rejection would leave the function past the catch below.
    return await exchange(path, apiKey.trim(), request);
  } catch (error) {
    if (!(error instanceof SumUpHttpError)) throw error;
    // Status and body are carried over, so the type reads the same as before; only the message
    // gains the status in front.
    throw new SumUpHttpError(error.status, `[HTTP ${error.status}] ${error.message}`, error.body);
  }
}

async function exchange(path: string, apiKey: string, request: SumUpRequest): Promise<unknown> {
  const { method = "GET", body, query = {}, signal } = request;
  const url = new URL(getApiOrigin() + (path.startsWith("/") ? path : `/${path}`));
  // Only null and undefined are left out; 0, false and an empty text are sent.
  const asked = Object.entries(query).filter(([, value]) => value !== undefined && value !== null);
  for (const [name, value] of asked) url.searchParams.set(name, String(value));
  // For the log alone, and readable because nothing is encoded; the address itself gets its values
  // through searchParams.
  const queryText = asked.map(([name, value]) => `${name}=${value}`).join("&");
  const line = `[SumUp] ${method} ${path}${queryText && `?${queryText}`}`;
  const sent = body === undefined ? {} : { requestBody: redactBody(body) };
  const startedAt = Date.now();

  let status: number;
  let text: string;
  let retryAfterMs = 0;
  try {
    const response = await getPlatform().https.request({
      url: url.href,
      method,
      headers: {
        Accept: "application/problem+json, application/json",
        Authorization: `Bearer ${apiKey}`,
        ...(body === undefined ? {} : { "Content-Type": "application/json" }),
      },
      body: body === undefined ? undefined : JSON.stringify(body),
      timeoutMs: SUMUP_REQUEST_TIMEOUT_MS,
      signal,
    });
    status = response.status;
    text = response.text();
    // The header counts seconds, so "30" gives 30000. A missing header or a date is not a number
    // and becomes 0.
    retryAfterMs = Number(response.headers["retry-after"]) * 1_000 || 0;
  } catch (error) {
    const message = formatSumUpError(error);
    // An abort is the caller's own doing and no reason for a warning. It is still thrown as an
    // unreachable service, so a caller who needs the difference has to look at the signal.
    if (!signal?.aborted) {
      sumupWarn(`${line} ERROR network after ${Date.now() - startedAt}ms`, { ...sent, body: { message } });
    }
    throw serviceUnreachable(message);
  }
  // Text that is no JSON is wrapped as a detail, so a proxy's page can be shown like any other
  // refusal. An empty answer stays null.
  const answer = text === "" ? null : (parseJson(text) ?? { detail: toMessage(text) });
  const outcome = `${status} in ${Date.now() - startedAt}ms`;
  if (status < 200 || status > 299) {
    sumupWarn(`${line} ERROR ${outcome}`, { ...sent, body: answer });
    // With an empty answer the status stands in, as in "API Error: HTTP 500", while the error's
    // body remains null.
    throw new SumUpHttpError(status, formatSumUpError(answer ?? { detail: `HTTP ${status}` }), answer, retryAfterMs);
  }
  sumupLog(`${line} → ${outcome}`, { ...sent, body: answer });
  return answer;
}

function redactBody(body: unknown): unknown {
  if (!isRecord(body) || !isRecord(body.affiliate)) return body;
  const { key, app_id } = body.affiliate;
  // Changes a copy for the log; the request is sent with the full values.
  return { ...body, affiliate: { ...body.affiliate, key: redactSecret(key), app_id: redactSecret(app_id) } };
}

/** The readable part of whatever failed: the service has several forms for it. */
export function formatSumUpError(value: unknown): string {
  if (!isRecord(value) && !(value instanceof Error)) return toText(value);
  const outer = value as unknown as JsonRecord;
  // Takes the first of these that is there, and the value itself at last. An HTTP error whose body
  // is null is therefore read directly, and its message is found below.
  const inner = toRecord(outer.body ?? toRecord(outer.response).body ?? outer.error ?? outer);
  const title = trimmedText(inner.title);
  const detail = trimmedText(inner.detail);
  if (detail) return `${title || "API Error"}: ${detail}`;
  // The order matters: a title or message is preferred to the list of errors, and the raw JSON
  // comes only when nothing else says anything.
  return title || trimmedText(outer.message) || describeErrors(inner.errors) || JSON.stringify(value);
}

function describeErrors(errors: unknown): string {
  const { detail, type, ...fields } = toRecord(errors);
  // The older form has one detail or type for the whole request; without either, the remaining
  // names are taken as fields.
  if (detail || type) return toText(detail || type);
  // A field may hold one message or a list: total_amount with ["must be greater than 0"] reads
  // "total_amount must be greater than 0". Without fields the result is empty, and the caller
  // moves on to the JSON.
  return Object.entries(fields)
    .map(([field, messages]) => `${field} ${[messages].flat().join(", ")}`)
    .join("; ");
}
