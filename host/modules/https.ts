import { Readable } from "node:stream";
import { setImmediate } from "node:timers/promises";
import tls from "node:tls";
import { Agent, buildConnector, type Dispatcher, request as send } from "undici";
import { joinBytes } from "../../src/base/join-bytes";
import { getDeployment } from "../../src/platform/deployment";
import {
  type HttpsClient,
  type HttpsErrorCode,
  type HttpsRequest,
  type HttpsResponse,
  MAX_ANSWER_BYTES,
} from "../../src/platform/https";

const DEFAULT_TIMEOUT_MS = 20_000;
/** Callers stop waiting by their own limits; this one ends the attempts that they leave behind. */
const CONNECT_TIMEOUT_MS = 30_000;
const MAX_REDIRECTS = 5;
const MAX_AGENTS = 20;
const PIECE_BYTES = 64 * 1024;
const REDIRECT_STATUSES = new Set([301, 302, 303, 307, 308]);
const LOOPBACK_HOSTS = new Set(["127.0.0.1", "localhost", "[::1]"]);
/** What a request for one server must not carry to another. */
const PRIVATE_HEADERS = new Set(["authorization", "cookie"]);

interface Answer {
  status: number;
  headers: Record<string, string>;
}

interface Receiver {
  onHead(answer: Answer): void;
  /** The next chunk waits for its answer: a page that can't keep up holds the server back, and nothing piles up. */
  onChunk(chunk: Buffer): unknown;
}

/** A body that is read while it is sent, and again after a redirect. */
export interface OutgoingBody {
  byteLength: number;
  pieces: Iterable<Uint8Array>;
}

const agents = new Map<string, Agent>();

/** Those that the operating system trusts, as a company adds its own there. Node can read them since version 22.15. */
function listSystemAuthorities(): string[] {
  const { getCACertificates } = tls as { getCACertificates?(type: "system"): string[] };
  return getCACertificates?.("system") ?? [];
}

/** The deployment can move a server; its name in certificate and request stays. */
export function findServerAddress({ hostname, port }: Pick<URL, "hostname" | "port">) {
  const address = getDeployment().serverAddresses[`${hostname}:${port || 443}`];
  if (!address) return undefined;
  const [movedTo = "", movedPort = ""] = address.split(":");
  return { hostname: movedTo, port: movedPort, servername: hostname };
}

/** Undefined: the authorities that Node brings along are all there are. */
export function createTrust(caCertificate = ""): tls.SecureContext | undefined {
  const added = [...listSystemAuthorities(), caCertificate].filter(Boolean);
  return added.length > 0 ? tls.createSecureContext({ ca: [...tls.rootCertificates, ...added] }) : undefined;
}

/** One agent for each additional authority; its roots are read once and its connections are used again. */
function agentFor(caCertificate = ""): Agent {
  let agent = agents.get(caCertificate);
  if (!agent) {
    const connect = buildConnector({ timeout: CONNECT_TIMEOUT_MS, secureContext: createTrust(caCertificate) });
    agent = new Agent({
      // The request's own limits hold; those of the library would cut long downloads and event streams.
      headersTimeout: 0,
      bodyTimeout: 0,
      connect: (options, callback) => connect({ ...options, ...findServerAddress(options) }, callback),
    });
    if (agents.size >= MAX_AGENTS) agents.clear();
    agents.set(caCertificate, agent);
  }
  return agent;
}

function fail(code: HttpsErrorCode, message: string, cause?: unknown): Error {
  return Object.assign(new Error(message, { cause }), { code });
}

function describeFailure(error: unknown): Error {
  const { message, code, syscall, errors } = error as NodeJS.ErrnoException & { errors?: Error[] };
  // A name with several addresses fails with one error for each and no message of its own.
  const reason = message || errors?.map((each) => each.message).join("; ") || String(error);
  const text = code && !reason.includes(code) ? `${reason} (${code})` : reason;
  // A server that can't be found may be named after its certificates.
  const isTls = syscall !== "getaddrinfo" && /CERT|TLS|SSL|EPROTO|self.signed/i.test(text);
  return fail(isTls ? "tls" : "network", text, error);
}

function joinHeaders(headers: Record<string, string | string[] | undefined>): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, [value ?? ""].flat().join(", ")]));
}

function checkAddress(url: URL): void {
  if (url.protocol === "https:" || (url.protocol === "http:" && LOOPBACK_HOSTS.has(url.hostname))) return;
  throw fail("network", `Only https addresses are allowed: ${url.origin}`);
}

/** Hands a body over in pieces, each when the line has taken the one before: so the idle limit sees it move. */
async function* split({ pieces }: OutgoingBody, onPiece: () => void): AsyncGenerator<Uint8Array> {
  for (const bytes of pieces) {
    for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
      onPiece();
      yield bytes.subarray(start, start + PIECE_BYTES);
    }
  }
}

function toOutgoing(body: HttpsRequest["body"]): OutgoingBody | undefined {
  if (!body) return undefined;
  const bytes = typeof body === "string" ? Buffer.from(body) : body;
  return { byteLength: bytes.length, pieces: [bytes] };
}

async function sendFollowing(
  request: HttpsRequest,
  given: OutgoingBody | undefined,
  signal: AbortSignal,
  onPieceSent: () => void,
): Promise<Dispatcher.ResponseData> {
  let url = new URL(request.url);
  let method = request.method ?? "GET";
  let headers = request.headers ?? {};
  let body = given;
  for (let redirects = 0; ; redirects++) {
    checkAddress(url);
    const dispatcher = agentFor(findServerAddress(url) ? getDeployment().serverCaCertificate : request.caCertificate);
    const response = await send(url, {
      method: method as Dispatcher.HttpMethod,
      // Without its length a stream goes out chunked, which object storage refuses.
      headers: body ? { ...headers, "Content-Length": String(body.byteLength) } : headers,
      body: body ? Readable.from(split(body, onPieceSent), { objectMode: false }) : null,
      signal,
      dispatcher,
    });
    const location = response.headers.location;
    if (!request.followRedirects || !REDIRECT_STATUSES.has(response.statusCode) || !location) return response;
    await response.body.dump();
    if (redirects === MAX_REDIRECTS) throw fail("network", `More than ${MAX_REDIRECTS} redirects`);
    const target = new URL(String(location), url);
    if (target.origin !== url.origin) {
      headers = Object.fromEntries(
        Object.entries(headers).filter(([name]) => !PRIVATE_HEADERS.has(name.toLowerCase())),
      );
    }
    if (response.statusCode === 303 || (response.statusCode < 303 && method === "POST")) {
      method = "GET";
      body = undefined;
    }
    url = target;
  }
}

/** One exchange from connecting to the last byte of the body, under the request's limits. */
async function exchange(
  request: HttpsRequest,
  receiver: Receiver,
  maxBytes: number,
  body = toOutgoing(request.body),
): Promise<void> {
  const controller = new AbortController();
  let limit: Error | undefined;
  let giveUp = (_error: Error) => {};
  // The library answers an abort only once it is connected, which takes minutes with a server that is switched off.
  const stopped = new Promise<never>((_, reject) => {
    giveUp = reject;
  });
  stopped.catch(() => undefined);
  const stop = (error: Error) => {
    limit ??= error;
    controller.abort();
    giveUp(limit);
  };
  const startTimer = (ms: number | undefined, message: string) =>
    ms ? setTimeout(() => stop(fail("timeout", message)), ms) : undefined;

  const { idleTimeoutMs, hasShortAnswer } = request;
  const timeoutMs = request.timeoutMs ?? (idleTimeoutMs ? undefined : DEFAULT_TIMEOUT_MS);
  const total = startTimer(timeoutMs, `No complete answer within ${timeoutMs} ms`);
  const idle = startTimer(idleTimeoutMs, `No progress within ${idleTimeoutMs} ms`);
  const abort = () => stop(fail("aborted", "The request was aborted"));
  if (request.signal?.aborted) abort();
  request.signal?.addEventListener("abort", abort);

  let isIdleRenewed = true;
  const renewIdle = () => {
    if (isIdleRenewed) idle?.refresh();
  };
  let receivedBytes = 0;
  try {
    const response = await Promise.race([sendFollowing(request, body, controller.signal, renewIdle), stopped]);
    isIdleRenewed = !hasShortAnswer;
    receiver.onHead({ status: response.statusCode, headers: joinHeaders(response.headers) });
    for await (const chunk of response.body as AsyncIterable<Buffer>) {
      renewIdle();
      receivedBytes += chunk.length;
      if (receivedBytes > maxBytes) stop(fail("too-large", `The answer exceeds ${maxBytes} bytes`));
      if (limit) throw limit;
      await Promise.race([receiver.onChunk(chunk), stopped]);
      // A fast answer would take every turn, and the page's reads of the database wait for one.
      await setImmediate();
    }
  } catch (error) {
    if (limit) throw limit;
    throw (error as { code?: string }).code === "network" ? error : describeFailure(error);
  } finally {
    clearTimeout(total);
    clearTimeout(idle);
    request.signal?.removeEventListener("abort", abort);
  }
}

export async function requestWhole(request: HttpsRequest, body?: OutgoingBody): Promise<HttpsResponse> {
  let answer: Answer = { status: 0, headers: {} };
  const chunks: Buffer[] = [];
  const receiver: Receiver = {
    onHead: (head) => {
      answer = head;
    },
    onChunk: (chunk) => chunks.push(chunk),
  };
  await exchange(request, receiver, request.maxBytes ?? MAX_ANSWER_BYTES, body);
  const received = await joinBytes(chunks);
  return { ...answer, body: received, text: () => new TextDecoder().decode(received) };
}

export const https = {
  request: (request) => requestWhole(request),

  async stream(request, handlers) {
    const decoder = new TextDecoder();
    const receiver: Receiver = {
      onHead: ({ status, headers }) => handlers.onHead(status, headers),
      onChunk: (chunk) => {
        const text = decoder.decode(chunk, { stream: true });
        return text && handlers.onText(text);
      },
    };
    await exchange(request, receiver, Number.POSITIVE_INFINITY);
  },
} satisfies HttpsClient;
