/*
 * Runs the server API and the transport against a peer server that is started once and shared by
 * all the tests. Records, misbehaviour and stored settings therefore carry over from one test to
 * the next, and the order matters. Ordinary requests come first, then odd answers, the event
 * stream, refusals and transport failures. The refusal test ends by replacing the stored token, so
 * a later test that needs a valid one has to pair again.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { SyncServerPeer } from "../../peers/sync-server";
import { getSyncCursors } from "../storage/settings/sync";
import { setSetting } from "../storage/settings-store";
import { startPairedServer } from "../testing/sync-peer";
import * as transport from "./https";
import * as api from "./server-api";

let server: SyncServerPeer;

beforeAll(async () => {
  server = await startPairedServer();
});
afterAll(() => server.close());

test("every request has the form that the server demands", async () => {
  const { url, shop } = server;
  shop.put("customer", { _id: 1, name: "Hotel Krone" });
  shop.orders.set("A-1", { orderId: "A-1", orderNumber: "4711" });
  expect(await api.fetchInit(url, getSyncCursors())).toMatchObject({
    companyUuid: shop.companyUuid,
    customer_count: 1,
    product_count: 0,
  });
  // An empty cursor must reach the server as "0", just like the one given outright in the next
  // call.
  expect(await api.fetchCategories(url, "")).toEqual([]);
  expect(await api.fetchProducts(url, "0")).toEqual([]);
  expect(await api.fetchDeletedEntities(url, "0")).toEqual([]);
  expect(await api.fetchCustomers(url, "0")).toMatchObject([{ name: "Hotel Krone" }]);
  // Finds the order only if the blanks around the number are cut off; the blank customer search
  // has to be left out of the query.
  expect(await api.fetchOrders({ baseUrl: url, search: " 4711 ", searchCustomer: " " })).toHaveLength(1);
  expect(await api.fetchOrders({ baseUrl: url, search: "0815" })).toEqual([]);
  await api.registerCustomerDisplayRole(url, { name: "Tresen" });
  const state = { targetTerminalId: null, displayOn: true, seq: 1, updatedAt: "", receipt: null, checkout: null };
  await api.pushCustomerDisplayState(url, { ...state, paidReceipt: null });
  await api.sendCustomerDisplayCommand(url, { targetTerminalId: 11, action: "exit_customer_display" });
  expect(await api.fetchCustomerDisplayTargets(url)).toMatchObject({ targets: [{ name: "Tresen" }] });
  // Covers the calls whose answers are not looked at above, such as the pushed state and the
  // command.
  expect(server.faults).toEqual([]);
});

test("what is no order or item is left out of an order list", async () => {
  const item = { name: "Brezel" };
  // The null and the 7 are no records, and the third has a text for its items, so all three go.
  // The fourth loses only its null item, and the fifth gains an empty list.
  const orders = [
    null,
    7,
    { orderItems: "Brezel" },
    { orderNumber: "1", orderItems: [null, item] },
    { orderNumber: "2" },
  ];
  server.misbehave({ on: "order", body: JSON.stringify(orders) });
  expect(await api.fetchOrders({ baseUrl: server.url, search: "b" })).toEqual([
    { orderNumber: "1", orderItems: [item] },
    { orderNumber: "2", orderItems: [] },
  ]);
});

test("what one till tells the displays comes through the other's stream, and a late one gets the latest state", async () => {
  const { url, relay } = server;
  // Both streams write into this one list, so an index stands for the order of arrival across the
  // two.
  const events: Record<string, unknown>[] = [];
  const listen = (role: "pos" | "customer_display") =>
    api.openSyncEventsStream(url, getSyncCursors(), {
      role,
      onEvent: ({ data }) => events.push(JSON.parse(data)),
    });
  const state = { targetTerminalId: null, displayOn: true, seq: 7, updatedAt: "", receipt: null, checkout: null };
  const first = listen("pos");
  // The stream must be connected before the state is pushed. Otherwise the state might arrive with
  // the greeting and not as an event of its own.
  await vi.waitFor(() => expect(events).toMatchObject([{ posterminalId: 11, role: "pos" }]));
  await api.pushCustomerDisplayState(url, { ...state, paidReceipt: null });
  // Addressed to terminal 99, while this till is 11, so the open stream must not receive it. The
  // count of events further down proves that.
  await api.sendCustomerDisplayCommand(url, { targetTerminalId: 99, action: "exit_customer_display" });
  await vi.waitFor(() =>
    expect(events[1]).toMatchObject({ seq: 7, sourceTerminalId: 11, sourceTerminalName: "Tresen" }),
  );
  // Opened after the push, so the state with seq 7 has to come inside its greeting.
  const second = listen("customer_display");
  await vi.waitFor(() => expect(events[2]).toMatchObject({ role: "customer_display", customerDisplay: { seq: 7 } }));
  // Three events: two greetings and one state. A delivered command would make it four.
  expect([events.length, relay.streamCount]).toEqual([3, 2]);
  first.close();
  second.close();
  // The server notices a closed stream only after a moment, hence the wait.
  await vi.waitFor(() => expect(relay.streamCount).toBe(0));
});

test("a refusal names the server's reason, whatever form it has", async () => {
  // An empty body and an HTML page fall back to the status; plain text and a JSON message are
  // passed on as they are.
  const refusals = [
    [{ status: 500, body: "" }, "Request failed (HTTP 500)."],
    [{ status: 502, body: "Wartung" }, "Wartung"],
    [{ status: 502, body: "<h1>Wartung</h1>" }, "Request failed (HTTP 502)."],
    [{ status: 409, body: '{"message":"Gesperrt"}' }, "Gesperrt"],
  ] as const;
  for (const [mishap, message] of refusals) {
    server.misbehave({ on: "init", ...mishap });
    const failure = { message, status: mishap.status };
    await expect(api.fetchInit(server.url, getSyncCursors())).rejects.toMatchObject(failure);
  }
  // A successful answer that is an object instead of a list counts as no orders, not as a failure.
  server.misbehave({ on: "order", body: '{"orders":[]}' });
  expect(await api.fetchOrders({ baseUrl: server.url })).toEqual([]);
  // Settings are read for each request, so the outdated token takes effect with the very next
  // call.
  setSetting("syncauthtoken", "old");
  await expect(api.fetchProducts(server.url, "0")).rejects.toMatchObject({ status: 401, message: "Nicht angemeldet" });
});

test("transport failures say what failed", async () => {
  // No certificate is passed here, so the handshake with the peer's own certificate has to fail.
  await expect(transport.httpsGetJson(`${server.url}/api/v1/init`)).rejects.toThrow(/^TLS handshake failed\. \(.+\)$/);
  await expect(transport.httpsGetJson("https://127.0.0.1:1/")).rejects.toThrow(
    /^Network error talking to sync server: .*ECONNREFUSED/,
  );
  // Only setTimeout is faked; the network traffic with the peer goes on in real time.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  server.misbehave({ on: "client", hang: "inside-body" });
  const silent = transport.httpsGetJson(`${server.url}/api/v1/client`, server.caCertificate);
  // The expectation is attached before the clock moves. Otherwise the promise could reject with no
  // handler and be reported as unhandled.
  const failure = expect(silent).rejects.toThrow(
    "Network error talking to sync server: Sync request timed out after 20000ms",
  );
  // Waits until the request has arrived, so that the timeout strikes during the answer and not
  // before the server was reached.
  await vi.waitFor(() => expect(server.requests.at(-1)!.path).toBe("/api/v1/client"));
  await vi.advanceTimersByTimeAsync(30_000);
  vi.useRealTimers();
  await failure;
});
