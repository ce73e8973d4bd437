/*
 * Drives the client with a fake clock and a fake transport, so that minutes of retries, silences
 * and handovers pass at once. Each stream that the client opens lands in a list, through which a
 * test plays the server: what it sends runs through the real parser into the client. The checks
 * then read the state, the opening times and the handler calls.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { HttpsError, HttpsStreamHandlers } from "../platform/https";
import { getPlatform, installPlatform } from "../platform/platform";
import { saveSyncSettings } from "../storage/settings/sync";
import { EventsClient } from "./events-client";
import { onSyncUnauthorized, setCompanyUuidVerified } from "./status";

interface OpenedStream extends HttpsStreamHandlers {
  atMs: number;
  isClosed: () => boolean;
  send: (event: string, data?: object) => void;
  end: () => void;
  fail: (code: HttpsError["code"]) => void;
}

let streams: OpenedStream[];
let client: EventsClient;

/** What the server does with each stream at once. */
let greet: (stream: OpenedStream) => void;

beforeEach(() => {
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  vi.useFakeTimers({ now: 0 });
  streams = [];
  greet = () => {};
  const stream = ({ signal }: { signal?: AbortSignal }, handlers: HttpsStreamHandlers) =>
    new Promise<void>((resolve, reject) => {
      const opened: OpenedStream = {
        ...handlers,
        atMs: Date.now(),
        isClosed: () => signal!.aborted,
        send: (event, data) => handlers.onText(`event: ${event}\ndata: ${data ? JSON.stringify(data) : ""}\n\n`),
        end: resolve,
        fail: (code) => reject(Object.assign(new Error(code), { code })),
      };
      streams.push(opened);
      // The greeting waits for a microtask, because the client ignores events of a connection that
      // it has not stored yet, and it stores one only after the opening call has returned.
      queueMicrotask(() => greet(opened));
    });
  const { request } = getPlatform().https;
  installPlatform({ ...getPlatform(), https: { request, stream: stream as never } });
  saveSyncSettings({ synchost: "sync", syncport: "1", syncauthtoken: "t" });
  setCompanyUuidVerified(true);
  client = new EventsClient();
});
afterEach(() => {
  // Comes before the real timers return, since the client's interval and retry pause belong to the
  // fake clock.
  client.stop();
  vi.useRealTimers();
});

const state = () => client.getSnapshot().state;
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const openedAt = () => streams.map(({ atMs }) => atMs / 1000);

test("a server that greets and hangs up is called again once at once, then ever more seldom", async () => {
  greet = (stream) => {
    stream.send("connected");
    stream.end();
  };
  client.start();
  await pass(120_000);
  // The first drop is retried at once, then the pauses are 5, 10, 15 and 30 s and stay at 30 s. No
  // connection lives the 5 s that would reset them.
  expect(openedAt()).toEqual([0, 0, 5, 15, 30, 60, 90, 120]);

  greet = (stream) => stream.send("connected");
  // The next opening falls at 150 s, so at 160 s the connection is 10 s old and has earned an
  // immediate retry again.
  await pass(40_000);
  expect(state()).toBe("connected");
  streams.at(-1)!.end();
  await pass(0);
  expect([openedAt().at(-1), state()]).toEqual([160, "connected"]);
});

test("each silence ends: before the greeting after 10 s, between heartbeats after 30 s", async () => {
  const gaps = vi.fn();
  client.setGapHandler(gaps);
  client.start();
  expect(state()).toBe("connecting");
  await pass(10_000);
  expect(client.getSnapshot()).toMatchObject({ state: "error", lastError: "SSE connection timed out" });
  await pass(5_000);
  // This stream was opened at 15 s, after the timeout at 10 s and a pause of 5 s. A heartbeat does
  // for a greeting and reports the gap.
  streams[1]!.send("heartbeat");
  await pass(29_000);
  expect([state(), gaps.mock.calls.length]).toEqual(["connected", 1]);
  await pass(1_000);
  expect([state(), openedAt(), streams[1]!.isClosed()]).toEqual(["reconnecting", [0, 15, 45], true]);
  streams[2]!.send("heartbeat");
  // The clock is set back; a line that is dead must not pass for a living one until it has caught up.
  vi.setSystemTime(0);
  // The clock now reads 1 s and the last sign was at 45 s. The distance of 44 s counts whatever
  // its direction, and exceeds the limit of 30 s.
  await pass(1_000);
  expect([state(), streams[2]!.isClosed()]).toEqual(["reconnecting", true]);
});

test("before a connection grows too old the next one takes over, and no event is lost or told twice", async () => {
  const events = vi.fn();
  const states = vi.fn();
  const connected = vi.fn();
  const gaps = vi.fn();
  client.setSyncQueueHandler(events);
  client.setCustomerDisplayHandler(states);
  client.setConnectedHandler(connected);
  client.setGapHandler(gaps);
  client.start();
  const beat = setInterval(() => {
    for (const stream of streams) if (!stream.isClosed()) stream.send("heartbeat");
  }, 9_000);
  await pass(0);
  streams[0]!.send("connected", { posterminalId: 7 });
  // The handover starts 5 s before the age of 200 s. The last heartbeat came at 189 s, so none has
  // promoted the second stream yet and both are open.
  await pass(195_000);
  clearInterval(beat);
  expect(openedAt()).toEqual([0, 195]);
  for (const stream of streams) {
    stream.send("syncqueue", { changed: ["product"] });
    stream.send("customer_display", { seq: 1 });
  }
  expect(events).toHaveBeenCalledTimes(1);
  streams[1]!.send("syncqueue", { changed: ["order"] });
  // The greeting closes the first stream. As that one was connected and the terminal is the same,
  // neither the gap nor the connected handler is called again.
  streams[1]!.send("connected", { posterminalId: 7 });
  expect(streams.map(({ isClosed }) => isClosed())).toEqual([true, false]);
  streams[1]!.send("syncqueue", { changed: ["order"] });
  // The goods have changed once more, which reads the same; a display's state can't be sent twice.
  streams[1]!.send("syncqueue", { changed: ["product"] });
  streams[1]!.send("customer_display", { seq: 1 });
  // The four queue events are the first product, the order twice over one connection, and the
  // product again, whose first bearer is closed by then.
  expect([events, states, connected, gaps].map(({ mock }) => mock.calls.length)).toEqual([4, 1, 1, 1]);
});

test("without an event stream the server is polled, and a refused token is reported", async () => {
  const unauthorized = vi.fn();
  const stopListening = onSyncUnauthorized(unauthorized);
  greet = (stream) => stream.onHead(401, {});
  client.start();
  await pass(0);
  expect(unauthorized).toHaveBeenCalledWith({ source: "sse", status: 401, error: expect.any(Error) });
  expect(state()).toBe("error");
  greet = (stream) => stream.onHead(404, {});
  // The retry after 5 s meets the 404, which ends the client, so the other 55 s bring no third
  // stream.
  await pass(60_000);
  expect([state(), client.isRunning(), streams.length]).toEqual(["unsupported", false, 2]);
  stopListening();
});
