/*
 * Runs the device host's https client against real servers on this machine, and in one test the
 * browser's client too. A TLS peer and a plain one are started once and shared by the tests; on
 * the plain one, the path picks how the answer misbehaves. Cases that need a stuck, silent or
 * wrongly named server start their own. Failures are told apart by the error's `code`, which
 * callers get as well.
 */
import { once } from "node:events";
import { createServer as createHttpServer } from "node:http";
import { type AddressInfo, createServer } from "node:net";
import { setTimeout } from "node:timers/promises";
import tls from "node:tls";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { createServerIdentity, type ServerIdentity } from "../../peers/certificates";
import { dripWithoutEnd, sendWithoutEnd } from "../../peers/endless-sender";
import { type Peer, startPeer } from "../../peers/peer";
import { fetchClient } from "../../src/platform/browser/https";
import { https } from "./https";

let identity: ServerIdentity;
let secure: Peer;
let plain: Peer;

beforeAll(async () => {
  identity = await createServerIdentity();
  secure = await startPeer({ name: "secure", identity, answer: () => ({ json: { ok: true } }) });
  plain = await startPeer({
    name: "plain",
    // A returned object is the whole answer. The paths that return undefined write to `response`
    // themselves and leave it open; any path not named here, such as /endless, sends one piece and
    // then falls silent.
    answer({ path }, response) {
      if (path === "/redirect") return { status: 302, headers: { Location: `${secure.url}/target` } };
      if (path === "/loop") return { status: 302, headers: { Location: "/loop" } };
      if (path === "/large") return { body: "x".repeat(5_000) };
      response.writeHead(200);
      if (path === "/drip") {
        dripWithoutEnd(response);
        return undefined;
      }
      if (path === "/flood") {
        sendWithoutEnd(response, "x");
        return undefined;
      }
      response.write("the first piece only");
      return undefined;
    },
  });
});
// Here rather than at the end of a test, so that a failed one doesn't leave its fake clock to the
// next.
afterEach(() => void vi.useRealTimers());
afterAll(() => Promise.all([secure.close(), plain.close()]));

test("an added authority is trusted, and the built-in roots alone refuse it with their reason", async () => {
  const response = await https.request({ url: secure.url, caCertificate: identity.caCertificate });
  expect(JSON.parse(response.text())).toEqual({ ok: true });
  await expect(https.request({ url: secure.url })).rejects.toMatchObject({
    code: "tls",
    message: expect.stringMatching(/certificate/i),
  });
});

test("an authority that the system trusts counts beside an added one", async () => {
  // This authority did not sign the peer's certificate, so only the replaced function can make the
  // request succeed. It must also be a new one: the client keeps an agent for each added
  // authority, and an older agent would have read its roots before the replacement.
  const added = await createServerIdentity();
  const request = { url: secure.url, caCertificate: added.caCertificate };
  // Node 20 has no such function; it is read when the first request with an added authority needs it.
  const before = Object.getOwnPropertyDescriptor(tls, "getCACertificates");
  Object.defineProperty(tls, "getCACertificates", { value: () => [identity.caCertificate], configurable: true });
  try {
    expect((await https.request(request)).status).toBe(200);
  } finally {
    Reflect.deleteProperty(tls, "getCACertificates");
    if (before) Object.defineProperty(tls, "getCACertificates", before);
  }
});

test("a certificate for another host is refused, also from a trusted authority", async () => {
  const other = await createServerIdentity(["other.example"]);
  const peer = await startPeer({ name: "other", identity: other, answer: () => ({}) });
  // The authority is passed along and the certificate is made out to other.example, so what fails
  // is the name.
  const url = peer.url.replace("127.0.0.1", "localhost");
  await expect(https.request({ url, caCertificate: other.caCertificate })).rejects.toMatchObject({ code: "tls" });
  await peer.close();
});

// Each row sets off one limit alone. Naming an idle limit switches off the default limit on the
// whole time, so the flood can only end by the client's own maximum size. The row for the caller
// keeps that default, which is far longer than its 200 ms.
test.each([
  ["the whole time", { timeoutMs: 200 }, "timeout"],
  ["silence", { idleTimeoutMs: 200 }, "timeout"],
  ["the size", { path: "/large", maxBytes: 4_000 }, "too-large"],
  ["the size, if none is named,", { path: "/flood", idleTimeoutMs: 5_000 }, "too-large"],
  ["the caller", { abortAfterMs: 200 }, "aborted"],
])(
  "a limit on %s also ends a body that has begun",
  async (_name, {
    path = "/endless",
    abortAfterMs,
    ...limits
  }: object & { path?: string; abortAfterMs?: number }, code) => {
    // Made here and not in the table, because such a signal counts from its creation.
    const signal = abortAfterMs === undefined ? undefined : AbortSignal.timeout(abortAfterMs);
    await expect(https.request({ url: plain.url + path, signal, ...limits })).rejects.toMatchObject({ code });
  },
);

test.each([
  ["device host", https],
  ["browser", fetchClient],
])("in the %s, a short answer that drips byte by byte ends by the idle limit", async (_name, client) => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const listen = async (hasShortAnswer: boolean) => {
    const controller = new AbortController();
    const { signal } = controller;
    let pieces = 0;
    // Each piece moves the clock by 200 ms against a limit of 300. A short answer doesn't renew
    // the limit after its head, so the second piece, at 400 ms, ends it. A long one renews it with
    // each piece and gets to the tenth, where the test itself aborts.
    const onText = () => {
      if (++pieces === 10) controller.abort();
      else vi.advanceTimersByTime(200);
    };
    const request = { url: `${plain.url}/drip`, method: "PUT", body: "x", idleTimeoutMs: 300, hasShortAnswer, signal };
    const { code } = await client.stream(request, { onHead: () => {}, onText }).catch((error) => error);
    return [code, pieces];
  };
  expect(await listen(true)).toEqual(["timeout", 2]);
  // A long one may go on as long as it moves.
  expect(await listen(false)).toEqual(["aborted", 10]);
});

test("a reader that can't keep up holds the server back instead of filling the memory", async () => {
  const controller = new AbortController();
  // Resident memory, since the bytes of buffers lie outside the JavaScript heap.
  const started = process.memoryUsage().rss;
  const stream = https.stream(
    { url: `${plain.url}/flood`, timeoutMs: 0, signal: controller.signal },
    { onHead: () => {}, onText: () => new Promise(() => {}) },
  );
  // `onText` never settles, so the client takes no further chunk in this time. With `timeoutMs: 0`
  // there is no limit on the whole time either, and only the abort below ends the stream.
  await setTimeout(500);
  expect(process.memoryUsage().rss - started).toBeLessThan(50_000_000);
  controller.abort();
  await expect(stream).rejects.toMatchObject({ code: "aborted" });
});

test("a large body is sent whole while the line moves, however slowly, and given up where it stands still", async () => {
  const body = Buffer.alloc(30_000_000, "Käse");
  let received: Buffer[] = [];
  let isStuck = false;
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const server = createHttpServer(async (incoming, response) => {
    if (isStuck) return;
    received = [];
    for await (const chunk of incoming) {
      // At 5,000 bytes for each fake millisecond, the 30 MB take about 6,000 ms, twice the idle
      // limit. The upload gets through only if each piece sent renews that limit; ten megabytes
      // take 2,000 ms.
      received.push(chunk);
      // Ten megabytes, which may be on their way at once, take less than the limit.
      vi.advanceTimersByTime(Math.round(chunk.length / 5_000));
    }
    // Sends back the announced length, so the test also sees that the body went out with a
    // Content-Length.
    response.end(incoming.headers["content-length"]);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const upload = { url, method: "PUT", body, idleTimeoutMs: 3_000, hasShortAnswer: true };
  expect((await https.request(upload)).text()).toBe(String(body.length));
  expect(Buffer.concat(received).equals(body)).toBe(true);
  // From here nothing moves a fake clock, so the 150 ms have to pass for real.
  vi.useRealTimers();

  isStuck = true;
  await expect(https.request({ ...upload, idleTimeoutMs: 150 })).rejects.toMatchObject({ code: "timeout" });
  const signal = AbortSignal.timeout(50);
  await expect(https.request({ ...upload, signal })).rejects.toMatchObject({ code: "aborted" });
  // `close` alone would leave connections with unanswered requests to run on.
  server.closeAllConnections();
  server.close();
});

test("a connection that never comes about ends by the same limits", async () => {
  // Accepts the connection but never answers the TLS handshake, so the client is still connecting
  // when the limits strike.
  const silent = createServer().listen(0, "127.0.0.1");
  await once(silent, "listening");
  const url = `https://127.0.0.1:${(silent.address() as AddressInfo).port}/`;
  await expect(https.request({ url, timeoutMs: 100 })).rejects.toMatchObject({ code: "timeout" });
  await expect(https.request({ url, signal: AbortSignal.timeout(100) })).rejects.toMatchObject({ code: "aborted" });
  silent.close();
});

test("redirects are followed only on request, and a token stays with its server", async () => {
  const request = { url: `${plain.url}/redirect`, headers: { Authorization: "Bearer token", Accept: "text/plain" } };
  expect((await https.request(request)).status).toBe(302);
  const { status } = await https.request({ ...request, followRedirects: true, caCertificate: identity.caCertificate });
  expect(status).toBe(200);
  // The other port makes it another origin: Authorization is dropped there, while Accept goes
  // along.
  expect(secure.requests.at(-1)).toMatchObject({ path: "/target", headers: { accept: "text/plain" } });
  expect(secure.requests.at(-1)!.headers).not.toHaveProperty("authorization");
  // The client follows five redirects; the sixth answer that redirects is the failure.
  await expect(https.request({ url: `${plain.url}/loop`, followRedirects: true })).rejects.toMatchObject({
    code: "network",
  });
});

test("a server that drops the line or does not listen is a network failure with its cause", async () => {
  plain.setFaults({ drop: true, times: 1 });
  await expect(https.request({ url: plain.url })).rejects.toMatchObject({ code: "network" });
  // localhost can stand for several addresses. The error then has no message of its own, and the
  // reason must come from the single attempts.
  await expect(https.request({ url: "http://localhost:1" })).rejects.toMatchObject({
    code: "network",
    message: expect.stringContaining("ECONNREFUSED"),
  });
});
