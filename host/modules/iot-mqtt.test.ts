/*
 * Runs the MQTT module against a local broker that each test starts for itself. `listen` starts
 * one listener, collects its events and messages and offers `has` to wait for an event. Whatever
 * still listens after a test is aborted before its broker closes.
 */
import { afterEach, expect, test, vi } from "vitest";
import { startWebhookBroker, type WebhookBroker } from "../../peers/webhook-broker";
import type { IotMqttAccess, IotMqttEvent } from "../../src/platform/iot-mqtt";
import { createIotMqttModule } from "./iot-mqtt";

const RECONNECT_MS = 40;
/** The port is fixed: an address of its own keeps every other process out. */
const { pid } = process;
const ADDRESS = process.platform === "linux" ? `127.${1 + (pid >> 16)}.${(pid >> 8) & 255}.${pid & 255}` : "127.0.0.1";

let broker: WebhookBroker;
const ends: AbortController[] = [];

afterEach(async () => {
  // `splice` also empties the list, so the next test starts with none of these.
  for (const end of ends.splice(0)) end.abort();
  await broker.close();
});

function listen(changes: Partial<IotMqttAccess> = {}) {
  const events: (IotMqttEvent & { atMs: number })[] = [];
  const messages: string[] = [];
  const end = new AbortController();
  ends.push(end);
  const { iotEndpoint: host, iotCert: cert, iotKey: key, iotCa: ca } = broker.access;
  const ended = createIotMqttModule({ reconnectMs: RECONNECT_MS }).listen(
    { host, cert, key, ca, clientId: "pos-M", topic: "webhooks/incoming", ...changes },
    {
      onEvent: (event) => events.push({ ...event, atMs: performance.now() }),
      onMessage: (_topic, text) => messages.push(text),
    },
    end.signal,
  );
  const has = (wanted: Partial<IotMqttEvent>) =>
    vi.waitFor(() => expect(events).toContainEqual(expect.objectContaining(wanted)));
  return { events, messages, end, ended, has };
}

test("messages arrive, also after the broker was away", async () => {
  broker = await startWebhookBroker(ADDRESS);
  const line = listen();
  await line.has({ type: "subscribed" });
  broker.send("Grüße");
  await vi.waitFor(() => expect(line.messages).toEqual(["Grüße"]));
  await broker.close();
  await line.has({ type: "error", isConnected: false });
  // The listener keeps its certificates, so the new broker has to take over the old one's access.
  const { access } = broker;
  broker = await startWebhookBroker(ADDRESS, access);
  await vi.waitFor(() => expect(line.events.filter(({ type }) => type === "subscribed")).toHaveLength(2));
  line.end.abort();
  await line.ended;
});

test("a flood of messages doesn't get through to the till", async () => {
  broker = await startWebhookBroker(ADDRESS);
  const line = listen();
  await line.has({ type: "subscribed" });
  for (let message = 0; message < 2_000; message++) broker.send(String(message));
  await vi.waitFor(() => expect(line.messages.length).toBeGreaterThan(0));
  // Gives late messages time to arrive; otherwise the low count might only mean that the test
  // looked too early.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(line.messages.length).toBeLessThan(100);
});

test("two tills of one merchant throw each other off ever more seldom, and say so", async () => {
  broker = await startWebhookBroker(ADDRESS);
  // Both use the client id "pos-M", and an MQTT broker drops the older connection when an id
  // connects again.
  const tills = [listen(), listen()];
  await Promise.all(tills.map((till) => till.has({ type: "close", isThrownOff: true })));
  // A pause runs from the event just before a "reconnect" to the "reconnect" itself. One above 320
  // ms, eight times the set 40, shows that the pauses grow.
  const listPauses = ({ events }: (typeof tills)[number]) =>
    events.flatMap(({ type, atMs }, at) => (type === "reconnect" ? [atMs - events[at - 1]!.atMs] : []));
  await vi.waitFor(() => expect(Math.max(...tills.flatMap(listPauses))).toBeGreaterThan(8 * RECONNECT_MS));
});

test("what can't work is told and ends nothing else", async () => {
  broker = await startWebhookBroker(ADDRESS);
  // An unusable key rejects the promise, whereas a missing authority and a forbidden topic show
  // only as events. The last listener has its own client id, so its close can't come from a
  // namesake.
  await expect(listen({ key: "no key" }).ended).rejects.toThrow();
  await listen({ ca: "" }).has({ type: "error", isConnected: false });
  await listen({ topic: "secrets", clientId: "pos-N" }).has({ type: "close" });
});
