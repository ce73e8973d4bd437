/*
 * Tests the parser alone on a text cut in two, then the whole reader against a peer server. The
 * peer's answer passes through the platform's stream call into the parser, and what the handlers
 * hear is gathered until the error handler closes the list.
 */
import type { ServerResponse } from "node:http";
import { afterEach, expect, test } from "vitest";
import { https } from "../../host/modules/https";
import { sendWithoutEnd } from "../../peers/endless-sender";
import { type PeerAnswer, startPeer } from "../../peers/peer";
import { getPlatform, installPlatform } from "../platform/platform";
import { createSseParser, openSseStream, type SseEvent } from "./event-stream";

/**
 * Of two event lines the last one wins, a bare "data" adds an empty line, and an id with a NUL is
 * ignored, so 7 carries over to the last event.
 */
const TEXT = [
  ": welcome\r\n",
  "data: a\r\ndata:b\r\n\r\n",
  "event: heartbeat\n\n\n",
  "id: 7\nretry: 5\nevent: old\nevent: new\ndata\n\n",
  "id: x\0\ndata: Käse: Brot",
].join("");
const EVENTS = [
  { event: "message", data: "a\nb" },
  { event: "heartbeat", data: "" },
  { event: "new", data: "", id: "7" },
  { event: "message", data: "Käse: Brot", id: "7" },
];

test("wherever the text is cut, it gives the same events", () => {
  // Both ends are included, so an empty piece is fed as well. A cut between \r and \n must not
  // yield an extra line.
  for (let cut = 0; cut <= TEXT.length; cut++) {
    const events: SseEvent[] = [];
    const parser = createSseParser((event) => events.push(event));
    parser.feed(TEXT.slice(0, cut));
    parser.feed(TEXT.slice(cut));
    // No blank line closes the last block, so its event waits for the flush.
    expect(events).toHaveLength(3);
    parser.flush();
    expect(events).toEqual(EVENTS);
  }
});

let close = async () => {};
afterEach(() => close());

/** All that the reader reports until its stream is over. */
async function listen(answer: PeerAnswer | ((response: ServerResponse) => void)): Promise<unknown[]> {
  installPlatform({ ...getPlatform(), https });
  const peer = await startPeer({
    name: "stream",
    answer: (_request, response) => (typeof answer === "function" ? void answer(response) : answer),
  });
  close = peer.close;
  const reports: unknown[] = [];
  return new Promise((resolve) => {
    openSseStream(peer.url, "", "", {
      onOpen: () => reports.push("open"),
      onEvent: ({ event }) => reports.push(event),
      onError: (error, failure) => resolve([...reports, error.message, failure]),
    });
  });
}

test.each<[PeerAnswer, unknown[]]>([
  [
    { body: TEXT, headers: { "Content-Type": "text/event-stream; charset=utf-8" } },
    ["open", "message", "heartbeat", "new", "message", "SSE stream ended", {}],
  ],
  [{ status: 404 }, ["SSE HTTP 404", { status: 404 }]],
  [{ json: {} }, ["Unexpected SSE content-type: application/json", { status: 200, unsupported: true }]],
])("a stream reports its events and then, once, its end: %#", async (answer, reports) => {
  expect(await listen(answer)).toEqual(reports);
});

// A block of 500,006 characters counts as 11 of the 100 events allowed in a second. A comment with
// its blank line counts as one, although it yields no event.
test.each([
  ["one event", "data: x\n", "SSE event without end"],
  ["one line", "x", "SSE event without end"],
  ["events", "event: heartbeat\n\n", "SSE events without end"],
  ["large events", `data: ${"x".repeat(500_000)}\n\n`, "SSE events without end"],
  ["signs of life", ": ping\n\n", "SSE events without end"],
])("a server that sends %s without end is cut off", async (_what, text, message) => {
  const received = await listen((response) => sendWithoutEnd(response, text));
  expect(received.slice(-2)).toEqual([message, {}]);
  // How many events pass before the cut depends on timing, hence the loose bound.
  expect(received.length).toBeLessThan(1_000);
});
