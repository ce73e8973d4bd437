/*
 * Exercises the host link over real WebSockets against a local server that greets each connection,
 * as connecting requires, and answers every message unless told to be silent.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { decodeResults, encodeRequest, encodeResults } from "../channel/codec";
import { EMPTY_RESULT } from "../channel/statements";
import { createHostLink } from "./host-link";

const REQUEST = encodeRequest({ action: "run", database: "test.db", commands: [{ sql: "SELECT 1" }] });

let server: WebSocketServer;
let isSilent: boolean;

beforeEach(async () => {
  vi.stubGlobal("WebSocket", WebSocket);
  isSilent = false;
  server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  server.on("connection", (socket) => {
    socket.send(encodeResults([], false));
    socket.on("message", () => {
      if (!isSilent) socket.send(encodeResults([EMPTY_RESULT], false));
    });
  });
  await once(server, "listening");
});

afterEach(() => {
  vi.useRealTimers();
  for (const client of server.clients) client.terminate();
  server.close();
});

test("a host that stays silent ends in an error, and its late answer reaches no other statement", async () => {
  const link = createHostLink(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`, "key");
  await link.connect();
  isSilent = true;
  // Faked only once connected, and only these two, so that the socket's own events still arrive in
  // real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const answer = link.answer(REQUEST, false);
  // Attached before the clock moves; otherwise the rejection would come while nothing handles it.
  const outcome = expect(answer).rejects.toMatchObject({ code: "DATABASE_TIMEOUT" });
  // Exactly the link's limit for a statement, at which it drops the line and rejects.
  await vi.advanceTimersByTimeAsync(30_000);
  await outcome;
  vi.useRealTimers();

  isSilent = false;
  expect(decodeResults(await link.answer(REQUEST, false))).toEqual([EMPTY_RESULT]);
  // The line that timed out is gone, and the second request has opened its own.
  expect(server.clients.size).toBe(1);
});
