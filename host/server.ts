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
const MAX_MESSAGE_BYTES = 512 * 1024 * 1024;

const STALE_ADDRESS_PAGE = `<!doctype html><html lang="de"><meta charset="utf-8"><title>Kolvani</title>
<p>Diese Adresse ist nicht mehr gültig. Bitte die Adresse öffnen, die beim Start von Kolvani angezeigt wurde.</p></html>`;

export interface HostOptions {
  /** 0 takes any free port. */
  port: number;
  dataFolder: string;
  pageFolder: string;
  deployment: Partial<Deployment>;
  modules: ModuleTable;
}

export interface RunningHost {
  port: number;
  loginAddress: Access["loginAddress"];
  hasPage(): boolean;
  close(): Promise<void>;
}

export async function startHost(options: HostOptions): Promise<RunningHost> {
  const files = readPageFiles(options.pageFolder);
  const server = createServer({ requestTimeout: 10_000, headersTimeout: 10_000 });
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(options.port, "127.0.0.1", resolve);
  });
  const port = (server.address() as AddressInfo).port;
  const access = createAccess(port);
  const database = createDatabaseService(options.dataFolder);
  const sockets = createSocketRoutes(options, database);

  server.on("request", (request, response) => answerRequest(request, response, access, files));
  server.on("upgrade", (request: IncomingMessage, stream: Duplex, head: Buffer) => {
    const accept = sockets.routes.get(request.url ?? "");
    // Browsers always name the origin of a WebSocket, so its absence is refused too.
    if (!accept || !request.headers.origin || !access.isFromHere(request) || !access.hasSecret(request)) {
      // Node no longer watches over an upgraded connection: neither its failure nor its end.
      stream.on("error", () => stream.destroy());
      stream.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n", () => stream.destroy());
      return;
    }
    sockets.server.handleUpgrade(request, stream, head, accept);
  });

  return {
    port,
    loginAddress: access.loginAddress,
    hasPage: sockets.hasPage,
    async close() {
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
  const ticket = new URLSearchParams(query).get("login");
  const cookie = ticket && access.redeemTicket(ticket);
  if (cookie) {
    response.writeHead(303, { Location: "/", "Set-Cookie": cookie, "Cache-Control": "no-store" }).end();
  } else if (!access.hasSecret(request)) {
    response.writeHead(403, { ...PAGE_HEADERS, "Content-Type": "text/html; charset=utf-8" }).end(STALE_ADDRESS_PAGE);
  } else if (path === DEVICE_LIST_RELAY_PATH) {
    void relayDeviceList(new URLSearchParams(query).get("url") ?? "", response);
  } else {
    const file = files.get(path);
    response.writeHead(file ? 200 : 404, file?.headers).end(file?.content);
  }
}

/** Printers let no page read the list of their devices. */
async function relayDeviceList(url: string, response: ServerResponse): Promise<void> {
  try {
    const list = await fetchDeviceList(url);
    response.writeHead(200, { ...PAGE_HEADERS, "Content-Type": "application/json", "Cache-Control": "no-store" });
    response.end(list);
  } catch {
    response.writeHead(502).end();
  }
}

function createSocketRoutes(options: HostOptions, database: DatabaseService) {
  const server = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES, perMessageDeflate: false });
  const holdPage = createSingleHolder();
  let page: WebSocket | undefined;

  async function acceptPage(socket: WebSocket): Promise<void> {
    socket.on("error", () => socket.terminate());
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
    routes: new Map<string, (socket: WebSocket) => void>([
      ["/native", (socket) => void acceptPage(socket)],
      ["/database", (socket) => database.handleSocket(socket)],
    ]),
  };
}
