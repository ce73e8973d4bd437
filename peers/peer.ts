import { createServer, type IncomingMessage, type RequestListener, type Server, type ServerResponse } from "node:http";
import { createServer as createTlsServer } from "node:https";
import type { AddressInfo, Socket } from "node:net";
import type { ServerIdentity } from "./certificates";
import { createGate } from "./gate";
import { listen } from "./listen";

const MAX_BODY_BYTES = 64 * 1024 * 1024;
const CONTROL_PATH = "/-/";

export interface ReceivedRequest {
  method: string;
  /** With its query. */
  path: string;
  headers: IncomingMessage["headers"];
  body: Buffer;
  atMs: number;
}

/** Taken back by naming the neutral value; `times` limits how many requests `failStatus` and `drop` meet. */
export interface Faults {
  delayMs: number;
  /** Answers with this status instead of working; 0: works. */
  failStatus: number;
  /** Ends the connection without an answer. */
  drop: boolean;
  /** Takes the beginning of a body and then nothing more. */
  stall: boolean;
  times: number;
  /** Only requests whose path ends so are met. */
  pathEnd: string;
}

export interface PeerAnswer {
  status?: number;
  headers?: Record<string, string>;
  json?: unknown;
  body?: string | Uint8Array;
}

/** Without an answer, the function has written to the response itself, or will: an event stream, say. */
export type Answer = (
  request: ReceivedRequest,
  response: ServerResponse,
) => PeerAnswer | undefined | Promise<PeerAnswer | undefined>;

export interface PeerOptions {
  name: string;
  answer: Answer;
  /** 0 takes any free port. */
  port?: number;
  /** Further paths below "/-/", where whoever works on this device looks and meddles. */
  answerControl?: (request: ReceivedRequest) => PeerAnswer | undefined;
  /** With it, the peer speaks https. */
  identity?: ServerIdentity;
  maxBodyBytes?: number;
}

export interface Peer {
  name: string;
  /** Without a slash at its end. */
  url: string;
  requests: ReceivedRequest[];
  setFaults(faults: Partial<Faults>): void;
  /** Lets requests whose path has this part wait, until the answer is called. */
  hold(pathPart?: string): () => void;
  close(): Promise<void>;
  /** For protocols that start as http, like WebSockets. */
  server: Server;
}

const NO_FAULTS: Faults = {
  delayMs: 0,
  failStatus: 0,
  drop: false,
  stall: false,
  times: Number.POSITIVE_INFINITY,
  pathEnd: "",
};

/** The page of the browser build calls from another origin. */
const CORS_HEADERS = {
  "Access-Control-Allow-Origin": "*",
  "Access-Control-Allow-Headers": "*, Authorization",
  "Access-Control-Allow-Methods": "*",
  "Access-Control-Expose-Headers": "*",
};

async function readBody(request: IncomingMessage, maxBytes: number, isStalling: boolean): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    if (isStalling) await new Promise(() => {});
    size += chunk.length;
    if (size > maxBytes) throw new Error("The body is too large");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function write(response: ServerResponse, { status = 200, headers = {}, json, body }: PeerAnswer): void {
  const type = json === undefined ? {} : { "Content-Type": "application/json" };
  response.writeHead(status, { ...type, ...headers });
  response.end(json === undefined ? body : JSON.stringify(json));
}

/**
 * A simulated service on a loopback port of its own. It records what it receives and misbehaves on demand: through
 * `setFaults`, or from outside by `POST /-/faults` with a JSON body; `GET /-/requests` shows the record.
 */
export async function startPeer(options: PeerOptions): Promise<Peer> {
  const { name, answer, answerControl, port = 0, identity, maxBodyBytes = MAX_BODY_BYTES } = options;
  const requests: ReceivedRequest[] = [];
  let faults = NO_FAULTS;
  const gate = createGate();
  let heldPart = "";

  const setFaults = (changes: Partial<Faults>) => {
    faults = { ...NO_FAULTS, ...changes };
  };

  function control(request: ReceivedRequest): PeerAnswer {
    const { path, method, headers, body } = request;
    // A website can't send this type without asking first, which the control path never permits.
    if (method !== "GET" && headers["content-type"] !== "application/json") return { status: 415 };
    if (path === "/-/faults" && method === "POST") {
      setFaults(JSON.parse(body.toString()));
      return { json: faults };
    }
    if (path === "/-/requests" && method === "GET") {
      return { json: requests.map((each) => ({ ...each, body: each.body.toString() })) };
    }
    return answerControl?.(request) ?? { status: 404 };
  }

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = request.url ?? "/";
    const isControl = path.startsWith(CONTROL_PATH);
    // The record is for whoever works on this device, not for the websites open there.
    if (!isControl) for (const [name, value] of Object.entries(CORS_HEADERS)) response.setHeader(name, value);
    const method = request.method ?? "GET";
    if (method === "OPTIONS") return write(response, { status: isControl ? 403 : 204 });
    const body = await readBody(request, maxBodyBytes, faults.stall && !isControl);
    const received = { method, path, headers: request.headers, body, atMs: Date.now() };
    if (isControl) return write(response, control(received));

    requests.push(received);
    const { delayMs, failStatus, drop } = path.endsWith(faults.pathEnd) ? faults : NO_FAULTS;
    if (drop || failStatus) {
      faults.times -= 1;
      if (faults.times <= 0) faults = { ...NO_FAULTS, delayMs };
    }
    if (path.includes(heldPart)) await gate.pass();
    if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs));
    if (drop) {
      request.socket.destroy();
    } else if (failStatus) {
      write(response, { status: failStatus, body: `${name} was told to fail` });
    } else {
      const answered = await answer(received, response);
      if (answered) write(response, answered);
    }
  }

  const listener: RequestListener = (request, response) => {
    handle(request, response).catch((error: Error) => {
      console.error(`[${name}]`, error);
      if (response.headersSent) response.destroy();
      else write(response, { status: 500, body: error.message });
    });
  };
  const server = identity
    ? createTlsServer({ key: identity.key, cert: identity.certificate }, listener)
    : createServer(listener);
  // Its own list lacks those that broke off during the TLS handshake.
  const sockets = new Set<Socket>();
  server.on("connection", (socket: Socket) => {
    sockets.add(socket);
    socket.on("close", () => sockets.delete(socket));
  });
  await listen(server, port);

  return {
    name,
    url: `${identity ? "https" : "http"}://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    setFaults,
    hold(pathPart = "") {
      heldPart = pathPart;
      return gate.shut();
    },
    server,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        for (const socket of sockets) socket.destroy();
      }),
  };
}
