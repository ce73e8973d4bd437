/*
 * Starts one real host on a drawn address and a temporary folder, then talks to it from the same
 * process in two ways. The access tests send raw HTTP requests and WebSocket handshakes, where
 * `own` holds the headers that are let in and each case changes some of them. The native tests
 * stub the browser's globals, so that the page's own `connectHost` runs in Node, and make their
 * calls through the one connection it returns. They share that connection, the `countBytes` spy
 * and the downloads folder, so their order matters, and the test that breaks the line has to come
 * last.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { request as sendHttp } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { type Peer, startPeer } from "../peers/peer";
import { startReceiptPrinter } from "../peers/receipt-printer";
import { setDeployment } from "../src/platform/deployment";
import { connectHost, type HostConnection } from "../src/platform/device/host-connection";
import type { HttpsClient } from "../src/platform/https";
import type { SettingsFileModule } from "../src/platform/settings-file";
import { createHostKey, drawAddress } from "./access";
import { createHostModules } from "./modules";
import { type RunningHost, startHost } from "./server";

// The database's thread exists only in the build; the browser tests cover it.
vi.mock("./database/service", () => ({
  // `handleSocket` ignores its socket, yet the handshake on `/database` still completes, which is
  // all that the access tests look at.
  createDatabaseService: () => ({ handleSocket: () => undefined, close: async () => undefined }),
}));

const folder = mkdtempSync(join(tmpdir(), "kolvani-host-"));
let host: RunningHost;
let address: string;
let port: string;
/**
 * Filled in `beforeAll`, because the port is known only once the host listens. Tests spread it and
 * override single headers, so what they leave alone stays valid.
 */
let own: { host: string; origin: string; "x-kolvani-key": string };
const key = createHostKey();

/**
 * Kept apart from the module so that a test can ask whether a call got as far as the host's side.
 */
const countBytes = vi.fn((bytes: Uint8Array) => bytes.length);
/**
 * Runs in the host, while the page's side borrows its type. Both methods ignore the signal: an
 * aborted `create` still makes its bytes, and only the caller stops waiting for them.
 */
const byteModule = {
  count: async (bytes: Uint8Array, _signal?: AbortSignal) => countBytes(bytes),
  create: async (length: number, _signal?: AbortSignal) => new Uint8Array(length),
};

type Headers = Record<string, string>;

/**
 * Uses `node:http` because it sends path and headers as given. `fetch` would resolve
 * `/../secret.txt` to `/secret.txt` before sending, and the host would never see the attempt.
 */
function get(path: string, headers: Headers, method = "GET") {
  return new Promise<{ status?: number; headers: Record<string, unknown>; body: string }>((resolve, reject) => {
    const sending = sendHttp({ port, host: address, path, method, headers }, (response) => {
      let body = "";
      response.on("data", (chunk) => {
        body += chunk;
      });
      response.on("end", () => resolve({ status: response.statusCode, headers: response.headers, body }));
    });
    sending.on("error", reject).end();
  });
}

/**
 * The key travels as the WebSocket's subprotocol, since a browser can't set headers there; it is
 * taken out of the headers, and an empty one offers no subprotocol at all. A refused handshake
 * raises `error`, which counts as false.
 */
function connects(path: string, { "x-kolvani-key": key = "", ...headers }: Headers): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = new WebSocket(`ws://${address}:${port}${path}`, key ? [key] : [], { headers });
    socket.on("open", () => {
      socket.close();
      // Waits for the end of the closing handshake, because `/native` turns a second page away
      // while a first one is connected.
      socket.on("close", () => resolve(true));
    });
    socket.on("error", () => resolve(false));
  });
}

beforeAll(async () => {
  const pageFolder = join(folder, "page");
  mkdirSync(pageFolder);
  writeFileSync(join(pageFolder, "index.html"), "the till");
  // Lies right beside the page's folder, so a path that climbs one step would find a real file; a
  // 404 for it is then a refusal.
  writeFileSync(join(folder, "secret.txt"), "outside the page");
  // Set before the host starts, so that saved files land in the temporary folder and not among the
  // user's downloads.
  vi.stubEnv("XDG_DOWNLOAD_DIR", join(folder, "downloads"));
  address = await drawAddress();
  host = await startHost({
    address,
    port: 0,
    key,
    dataFolder: join(folder, "data"),
    pageFolder,
    deployment: {},
    modules: { ...createHostModules(join(folder, "data")), Bytes: byteModule },
  });
  // With port 0 the system picks a free one, so the real port is read back. In a `URL`, `host`
  // includes the port, as the Host header needs it.
  const { origin, host: name, port: taken } = new URL(host.address);
  port = taken;
  own = { host: name, origin, "x-kolvani-key": key };
});

afterAll(async () => {
  // The host goes first, as its data folder lies in the folder that is deleted next.
  await host.close();
  rmSync(folder, { recursive: true, force: true });
});

describe("access", () => {
  // Functions, not plain objects: `test.each` reads this table while the tests are collected,
  // before `beforeAll` has set `own` and `port`. All of them carry the right key, so it is the
  // altered or added header that gets them refused.
  const strangers: [string, () => Headers][] = [
    ["a foreign Host", () => ({ ...own, host: "kolvani.example" })],
    ["another name of this device", () => ({ ...own, host: `localhost:${port}` })],
    ["a foreign Origin", () => ({ ...own, origin: "https://shop.example" })],
    ["another port's Origin", () => ({ ...own, origin: `http://${address}:1` })],
    ["a null Origin", () => ({ ...own, origin: "null" })],
    ["another site's tag", () => ({ ...own, "sec-fetch-site": "same-site" })],
  ];

  test("the page itself gets the till, isolated from other sites", async () => {
    const { status, headers, body } = await get("/", own);
    expect({ status, body }).toEqual({ status: 200, body: "the till" });
    expect(headers).toMatchObject({
      "cross-origin-opener-policy": "same-origin",
      "cross-origin-embedder-policy": "require-corp",
    });
    expect(headers).not.toHaveProperty("access-control-allow-origin");
    for (const path of ["/native", "/database"]) expect(await connects(path, own)).toBe(true);
  });

  test("without the key, only the page's own files are answered", async () => {
    // No key, and one that begins with the right key but is a character too long.
    for (const given of ["", `${key}x`]) {
      const headers = { ...own, "x-kolvani-key": given };
      expect((await get("/", headers)).body).toBe("the till");
      expect((await get("/__sync_proxy?url=x", headers)).status).toBe(403);
      for (const path of ["/native", "/database"]) expect(await connects(path, headers)).toBe(false);
    }
  });

  test("another site may lead a window to the page, but neither a frame nor a request of its own", async () => {
    const from = (mode: string, dest: string) =>
      get("/", { ...own, "sec-fetch-site": "cross-site", "sec-fetch-mode": mode, "sec-fetch-dest": dest });
    expect((await from("navigate", "document")).status).toBe(200);
    expect((await from("navigate", "iframe")).status).toBe(403);
    expect((await from("no-cors", "script")).status).toBe(403);
  });

  test.each(strangers)("%s gets nothing", async (_name, headers) => {
    const { status, body } = await get("/", headers());
    expect(status).toBe(403);
    expect(body).not.toContain("the till");
    for (const path of ["/native", "/database"]) expect(await connects(path, headers())).toBe(false);
  });

  test("a WebSocket without an Origin, a path outside the page and other methods are refused", async () => {
    expect(await connects("/native", { host: own.host, "x-kolvani-key": key })).toBe(false);
    // The first two climb out of the page's folder, plainly and percent-encoded. The last two make
    // `new URL` throw, and must still get an ordinary answer.
    for (const path of ["/../secret.txt", "/%2e%2e/secret.txt", "//", "http://["]) {
      expect((await get(path, own)).status).toBe(404);
    }
    expect((await get("/", own, "POST")).status).toBe(405);
  });

  test("the relay fetches the device list of a printer in the shop's network, and nothing else", async () => {
    const printer = await startReceiptPrinter();
    // The host was started with an empty deployment; the simulated printer's port has to be made
    // known before the relay is asked.
    setDeployment({ printerHttpsPort: printer.securePort });
    const list = "/epson_eposdevice/getDeviceList.cgi?group=group_all";
    const relay = (url: string, headers = own as Headers) =>
      get(`/__sync_proxy?url=${encodeURIComponent(url)}`, headers);
    const base = `https://127.0.0.1:${printer.securePort}`;
    expect(JSON.parse((await relay(base + list)).body)[1]).toMatchObject({ modelName: "TM-m30III" });
    // Here the key and the Origin are missing, so access is refused with 403. The 502 below comes
    // from the relay, which turns down the target of an admitted request.
    expect((await relay(base + list, { host: own.host })).status).toBe(403);
    const others = [
      `${base}/`,
      `${base}${list}&x`,
      `https://93.184.215.14${list}`,
      `https://printer.example${list}`,
      "x",
    ];
    // The right device and path again, but once on port 443 instead of the deployment's and once
    // without encryption.
    for (const url of [...others, base.replace(/\d+$/, "443") + list, base.replace("https", "http") + list]) {
      expect((await relay(url)).status).toBe(502);
    }
    await printer.close();
  });
});

describe("native calls from the page", () => {
  let connection: HostConnection;
  let peer: Peer;
  let socket: WebSocket;
  const onLost = vi.fn();

  beforeAll(async () => {
    vi.stubGlobal("location", { href: host.address });
    // A browser adds the Origin by itself, but `ws` sends none, and the host refuses a WebSocket
    // without it. The latest socket is kept so that a test can cut the line from outside.
    vi.stubGlobal(
      "WebSocket",
      class extends WebSocket {
        constructor(url: URL, key: string) {
          super(url, key, { headers: { origin: own.origin } });
          socket = this;
        }
      },
    );
    connection = (await connectHost(onLost))!;
    peer = await startPeer({
      name: "echo",
      // Echoes each body, except on `/events`: there it returns nothing after the first piece and
      // leaves the response open, so the stream doesn't end by itself.
      answer({ path, body }, response) {
        if (path !== "/events") return { body };
        response.writeHead(200, { "Content-Type": "text/event-stream" });
        response.write("data: größer\n\n");
        return undefined;
      },
    });
  });
  afterAll(async () => {
    await peer.close();
    vi.unstubAllGlobals();
  });

  test("a second page is turned away while the first one lives", async () => {
    const first = socket;
    expect(await connectHost(() => undefined)).toBeUndefined();
    // The refused attempt has put its own socket into the variable; the last test must cut the one
    // that lives.
    socket = first;
  });

  test("bytes arrive unchanged in both directions, several large ones at once, and small calls pass them", async () => {
    const https = connection.module<HttpsClient>("Https")!;
    const arrived: number[] = [];
    const send = async (length: number) => {
      // The filling starts with the length, so bytes mixed up between calls would show, and "ä"
      // takes two bytes in UTF-8.
      const body = Buffer.alloc(length, `${length}. Käse `);
      const response = await https.request({ url: peer.url, method: "POST", body });
      expect(Buffer.compare(response.body, body)).toBe(0);
      arrived.push(length);
    };
    await Promise.all([8_000_000, 2_000_001, 250_001, 0, 70_000].map(send));
    // The call with 8,000,000 bytes starts first and ends last, so a large body doesn't hold up
    // the line. The order of the three small ones is left open.
    expect(arrived.slice(-2)).toEqual([2_000_001, 8_000_000]);
  });

  test("a call aborted on its way never runs, one aborted on its way back ends, and the line stays usable", async () => {
    const bytes = connection.module<typeof byteModule>("Bytes")!;
    const controller = new AbortController();
    const sending = bytes.count(new Uint8Array(50_000_000), controller.signal);
    controller.abort();
    await expect(sending).rejects.toMatchObject({ code: "aborted" });
    const signal = AbortSignal.timeout(20);
    await expect(bytes.create(100_000_000, signal)).rejects.toMatchObject({ code: "aborted" });
    // Has to come before the next call, which does reach the spy.
    expect(countBytes).not.toHaveBeenCalled();
    expect(await bytes.count(new Uint8Array(600_000))).toBe(600_000);
  });

  test("a stream reports its pieces until the page aborts it", async () => {
    const controller = new AbortController();
    const texts: string[] = [];
    const streaming = connection.module<HttpsClient>("Https")!.stream(
      { url: `${peer.url}/events`, signal: controller.signal },
      {
        onHead: (status) => texts.push(String(status)),
        onText(text) {
          texts.push(text);
          controller.abort();
        },
      },
    );
    await expect(streaming).rejects.toMatchObject({ code: "aborted" });
    expect(texts).toEqual(["200", "data: größer\n\n"]);
  });

  test("a saved file's name never leaves the downloads folder and never replaces a file", async () => {
    const files = connection.module<SettingsFileModule>("SettingsFile")!;
    const save = (name: string) => files.saveTextFile("text", name, "text/plain");
    // In turn: only the last part of a path counts, with either kind of slash; a colon becomes
    // "_"; ".." leaves nothing, so a default name steps in; a name that is taken gets a number;
    // and "con", reserved on Windows, gets a prefix. The saves run one after another, because the
    // number depends on what is already there.
    const wanted = ["../../escape.json", "/etc/passwd", "C:\\x\\a:b.txt", "..", "escape.json", "con.txt"];
    const saved: string[] = [];
    for (const name of wanted) saved.push((await save(name)).fileName);
    expect(saved).toEqual(["escape.json", "passwd", "a_b.txt", "kolvani", "escape (1).json", "_con.txt"]);
    expect(readdirSync(join(folder, "downloads")).sort()).toEqual([...saved].sort());

    const bytes = new TextEncoder().encode("Kasse 1");
    const { fileName } = await files.saveBytesFile(bytes, "export.tar", "application/x-tar", false);
    expect(readFileSync(join(folder, "downloads", fileName), "utf8")).toBe("Kasse 1");
  });

  test("a failure arrives with its code; unencrypted requests leave the device for nobody", async () => {
    // The address belongs to a range reserved for documentation. The word "https" in the message
    // tells a refusal of the scheme from a mere failure to connect.
    const request = connection.module<HttpsClient>("Https")!.request({ url: "http://192.0.2.1/" });
    await expect(request).rejects.toMatchObject({ code: "network", message: expect.stringContaining("https") });
  });

  test("a line that breaks within large calls fails them", async () => {
    const bytes = connection.module<typeof byteModule>("Bytes")!;
    const calls = [bytes.create(100_000_000), bytes.count(new Uint8Array(100_000_000))];
    // Drops the connection without a closing handshake, while one call has 100 MB to bring back
    // and the other as much to send. Every later call on this connection would fail, too.
    setTimeout(() => socket.terminate(), 20);
    for (const { status, reason } of (await Promise.allSettled(calls)) as PromiseRejectedResult[]) {
      expect({ status, code: reason.code }).toEqual({ status: "rejected", code: "HOST_LOST" });
    }
    // One call for the whole line, however many calls failed with it; it also shows that no
    // earlier test lost the connection.
    expect(onLost).toHaveBeenCalledOnce();
  });
});
