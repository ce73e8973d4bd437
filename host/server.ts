/*
 * Runs the local HTTP server that hands out the page's files, relays a device list and upgrades
 * two WebSocket routes. The server listens first, since the access checks need the bound address;
 * after that, requests and upgrades pass those checks before anything is answered. One route gives
 * a single page the native calls, the other goes to the database service. Both routes share one
 * WebSocket server, so closing the host can cut all their clients together.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import type { Deployment } from "../src/platform/deployment";
import { encodeMessage } from "../src/platform/device/wire";
import { type Access, createAccess } from "./access";
import { createDatabaseService, type DatabaseService } from "./database/service";
import { listMethods, type ModuleTable, serveNativeCalls } from "./native-calls";
import { PAGE_HEADERS, type PageFile, readPageFiles } from "./page-files";
import { fetchDeviceList } from "./printers/device-list";
import { createSingleHolder } from "./single-holder";

const DEVICE_LIST_RELAY_PATH = "/__sync_proxy";
/**
 * 536,870,912 bytes; ws closes a connection that sends a larger message.
 */
const MAX_MESSAGE_BYTES = 512 * 1024 * 1024;

export interface HostOptions {
  /** See `drawAddress`. */
  address: string;
  /** 0 takes any free port. */
  port: number;
  /** See `createHostKey`. */
  key: string;
  dataFolder: string;
  pageFolder: string;
  /**
   * Sent to the page in the hello message, as is `dataFolder`.
   */
  deployment: Partial<Deployment>;
  modules: ModuleTable;
}

export interface RunningHost {
  address: string;
  /**
   * True only while the connection of the page accepted last is open.
   */
  hasPage(): boolean;
  /**
   * Stays true after that page has gone, which tells a closed page from one that never came.
   */
  hasHadPage(): boolean;
  close(): Promise<void>;
}

export async function startHost(options: HostOptions): Promise<RunningHost> {
  const server = createServer({ requestTimeout: 10_000, headersTimeout: 10_000 });
  // A port that cannot be bound arrives as an "error" event, not as an exception, and rejects
  // here. What follows the await runs without a pause, so the handlers are in place before the
  // first request is read.
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(options.port, options.address, resolve);
  });
  const access = createAccess(server.address() as AddressInfo, options.key);
  const database = createDatabaseService(options.dataFolder);
  const files = readPageFiles(options.pageFolder);
  const sockets = createSocketRoutes(options, database);

  server.on("request", (request, response) => answerRequest(request, response, access, files));
  server.on("upgrade", (request: IncomingMessage, stream: Duplex, head: Buffer) => {
    // Matched against the whole request URL, so "/native?x=1" finds no route.
    const accept = sockets.routes.get(request.url ?? "");
    // Browsers always name the origin of a WebSocket, so its absence is refused too.
    if (!accept || !request.headers.origin || !access.isFromHere(request) || !access.hasKey(request)) {
      // Node no longer watches over an upgraded connection: neither its failure nor its end.
      stream.on("error", () => stream.destroy());
      stream.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n", () => stream.destroy());
      return;
    }
    sockets.server.handleUpgrade(request, stream, head, accept);
  });

  return {
    address: access.address,
    hasPage: sockets.hasPage,
    hasHadPage: sockets.hasHadPage,
    async close() {
      // `closeAllConnections` leaves upgraded connections alone, so the sockets are ended here.
      // The database closes last, after its clients have been cut off.
      for (const client of sockets.server.clients) client.terminate();
      server.close();
      server.closeAllConnections();
      await database.close();
    },
  };
}

function answerRequest(
  request: IncomingMessage,
  response: ServerResponse,
  access: Access,
  files: Map<string, PageFile>,
): void {
  if (!access.isFromHere(request)) {
    response.writeHead(403).end();
    return;
  }
  if (request.method !== "GET") {
    response.writeHead(405).end();
    return;
  }
  // Not by `new URL`, which throws at what anybody on this device can send.
  const [path = "", query] = (request.url ?? "").split("?");
  if (path !== DEVICE_LIST_RELAY_PATH) {
    const file = files.get(path);
    response.writeHead(file ? 200 : 404, file?.headers).end(file?.content);
  } else if (access.hasKey(request)) {
    // Not awaited: the relay turns its own failures into a 502.
    void relayDeviceList(new URLSearchParams(query).get("url") ?? "", response);
  } else {
    response.writeHead(403).end();
  }
}

/** Printers let no page read the list of their devices. */
async function relayDeviceList(url: string, response: ServerResponse): Promise<void> {
  try {
    // Fetched before any header is written, because a failure after that could no longer change
    // the status.
    const list = await fetchDeviceList(url);
    response.writeHead(200, { ...PAGE_HEADERS, "Content-Type": "application/json", "Cache-Control": "no-store" });
    response.end(list);
  } catch {
    response.writeHead(502).end();
  }
}

function createSocketRoutes(options: HostOptions, database: DatabaseService) {
  // Without a server of its own, so that the upgrade handler decides before any handshake takes
  // place.
  const server = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES, perMessageDeflate: false });
  const holdPage = createSingleHolder();
  let page: WebSocket | undefined;

  async function acceptPage(socket: WebSocket): Promise<void> {
    // Set before the wait below, since an "error" event without a listener would throw.
    socket.on("error", () => socket.terminate());
    // Can take about a second while an earlier page still holds the place.
    if (await holdPage(socket)) {
      page = socket;
      serveNativeCalls(socket, options.modules);
      socket.send(
        encodeMessage({
          kind: "hello",
          modules: listMethods(options.modules),
          deployment: { ...options.deployment },
          dataFolder: options.dataFolder,
        }),
      );
    } else {
      socket.send(encodeMessage({ kind: "busy" }));
      socket.close();
    }
  }

  return {
    server,
    hasPage: () => page !== undefined && page.readyState === page.OPEN,
    // `page` is replaced by a later page but never cleared.
    hasHadPage: () => page !== undefined,
    routes: new Map<string, (socket: WebSocket) => void>([
      ["/native", (socket) => void acceptPage(socket)],
      ["/database", (socket) => database.handleSocket(socket)],
    ]),
  };
}
