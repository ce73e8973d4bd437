/*
 * Plays the server that tills synchronise with, and can be told to misbehave. Each request goes to
 * answer(), which first looks for a mishap and otherwise lets work() check header, token and
 * member names before an endpoint runs. Endpoints read and change the shop, while event streams
 * and customer display messages go through the relay. What a till sent wrongly gathers in faults.
 * A shop can be handed to a later start and so outlives a server; mishaps and faults begin empty
 * with each start.
 */
import type { ServerResponse } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import { parseJson, toRecord } from "../src/base/values";
import type { SyncSettings } from "../src/storage/settings/sync";
import { createServerIdentity, type ServerIdentity } from "./certificates";
import { sendWithoutEnd } from "./endless-sender";
import { type Peer, type PeerAnswer, type ReceivedRequest, startPeer } from "./peer";
import { findOrderFault, hasMembers } from "./sync/order-form";
import { createRelay, type Relay } from "./sync/relay";
import { type ReceivedOrder, type SyncKind, SyncShop, type Terminal } from "./sync/shop";

const API = "/api/v1/";
/**
 * The order counts, since hasMembers compares it: init and events must send exactly these names in
 * this sequence.
 */
const CURSOR_KEYS = [
  "lastChangedProduct",
  "lastChangedCategory",
  "lastChangedCustomer",
  "lastChangedCustomerGroup",
  "lastChangedCompositeProduct",
  "lastChangedDeletedEntity",
];
/**
 * None of these is optional, so a state comes whole. A till without a receipt still sends the key,
 * for instance with null, because only the names are checked.
 */
const DISPLAY_STATE = ["mandantId", "targetTerminalId", "displayOn", "seq", "updatedAt", "receipt", "checkout"];

/** Met by one request to the endpoint, or by as many as `times` says. */
export interface SyncMishap {
  /** "product" for /api/v1/product. */
  on: string;
  times?: number;
  /** Answers with these instead of working. */
  status?: number;
  body?: string;
  /** Says nothing more, from the start or in the middle of the body; the line stays open. */
  hang?: "before-answer" | "inside-body";
  /** Sends this over and over, without end. */
  flood?: string;
  /** Works, but answers only after that time. */
  delayMs?: number;
}

export interface SyncServerPeer extends Peer {
  shop: SyncShop;
  relay: Relay;
  identity: ServerIdentity;
  caCertificate: string;
  /** Requests that a real server would have refused. */
  faults: string[];
  /** Those of a till that has just been paired. */
  pairTill(name?: string): SyncSettings;
  misbehave(mishap: SyncMishap): void;
  /** Works as before from now on. */
  behave(): void;
  /** Tells the tills that these kinds have changed. */
  announce(...kinds: SyncKind[]): void;
}

export interface SyncServerOptions {
  port?: number;
  /** That of a stopped server brings it back as it was. */
  shop?: SyncShop;
  identity?: ServerIdentity;
  heartbeatMs?: number;
}

/**
 * What work() hands over once the names in the query have been checked. Endpoints rely on that
 * when they read a required parameter without testing for null.
 */
interface Call {
  query: URLSearchParams;
  body: Record<string, unknown>;
  headers: ReceivedRequest["headers"];
  terminal: Terminal;
  response: ServerResponse;
}

interface Endpoint {
  /** In their order; a question mark stands behind those that may be missing. */
  query: readonly string[];
  /**
   * Left out, the body is not checked at all.
   */
  body?: readonly string[];
  /**
   * Undefined means that there is nothing to send because the endpoint has taken over the
   * response, as the event stream does.
   */
  answer(call: Call): PeerAnswer | undefined;
}

/**
 * The parameter's name is also the member's name on the wire, and answer() reads Message again to
 * record a fault. Renaming it changes both.
 */
const refuse = (status: number, Message: string): PeerAnswer => ({ status, json: { Message } });

export async function startSyncServer(options: SyncServerOptions = {}): Promise<SyncServerPeer> {
  const { shop = new SyncShop(), heartbeatMs = 10_000 } = options;
  const identity = options.identity ?? (await createServerIdentity());
  const relay = createRelay(shop, heartbeatMs);
  const faults: string[] = [];
  // The countdown runs on this entry's own times, so the caller's mishap object stays as it was.
  let mishaps: Required<Pick<SyncMishap, "on" | "times"> & { how: SyncMishap }>[] = [];

  // The cursor "0" stands in for a missing one.
  const countNewer = (kind: SyncKind, cursor: string | null) => shop.listNewer(kind, cursor ?? "0").length;

  // Builds the endpoint for one kind of row. The names in `before` precede the cursor in the
  // query, as mandantId does for customers.
  const page = (kind: SyncKind, cursorKey: string, ...before: string[]): Endpoint => ({
    query: [...before, cursorKey, "limit"],
    // The cut comes before the reversal: with a limit of 2, the rows a, b, c give b, a. The other
    // way round, the page would be c, b and a would be left out.
    answer({ query }) {
      // Tills must not rely on the order within a page.
      const rows = shop
        .listNewer(kind, query.get(cursorKey)!)
        .slice(0, Number(query.get("limit")))
        .reverse();
      return { json: rows };
    },
  });

  const picture: Endpoint = {
    query: ["path"],
    answer({ query }) {
      const body = shop.readPicture(query.get("path")!);
      return body ? { body, headers: { "Content-Type": "image/webp" } } : refuse(404, "Bild nicht gefunden");
    },
  };

  // Both texts must match, without regard to case. A missing parameter becomes the empty text,
  // which every order contains, so a request without either lists all orders.
  function findOrders({ query }: Call): PeerAnswer {
    const [search, customer] = ["search", "searchCustomer"].map((name) => query.get(name)?.toLowerCase() ?? "");
    const json = [...shop.orders.values()].filter(
      (order) =>
        JSON.stringify([order.orderNumber, order.externalOrderNumber, order.orderItems])
          .toLowerCase()
          .includes(search!) &&
        String(order.customerNumber ?? "")
          .toLowerCase()
          .includes(customer!),
    );
    return { json };
  }

  // A wrong mandantId or a wrong number of orders refuses the whole request with 400. A fault
  // inside the order is still answered normally, with ERROR in its status, so it has to be
  // recorded here: answer() only notes answers of status 400.
  function bookOrders({ body, query }: Call): PeerAnswer {
    if (query.get("mandantId") !== shop.mandantId) return refuse(400, "Unbekannter Mandant");
    const orders = Array.isArray(body.orders) ? (body.orders as ReceivedOrder[]) : [];
    if (orders.length !== 1) return refuse(400, "Genau ein Auftrag wird erwartet");
    // The first upload stays: a repeated orderId gets OK again, but what is stored is not
    // replaced.
    const json = orders.map((order) => {
      const fault = findOrderFault(order);
      if (fault) faults.push(fault);
      // A till that missed the answer sends the order once more.
      else if (!shop.orders.has(order.orderId))
        shop.orders.set(order.orderId, { orderNumber: order.orderId, ...order });
      return { externalOrderId: order.externalId, status: fault ? `ERROR ${fault}` : "OK" };
    });
    return { json };
  }

  const endpoints: Record<string, Endpoint> = {
    "GET init": {
      query: CURSOR_KEYS,
      // All six cursors must be sent, yet only four kinds are counted in the answer.
      answer: ({ query, headers }) =>
        headers.clientversion
          ? {
              json: {
                companyUuid: shop.companyUuid,
                mandantId: shop.mandantId,
                product_count: countNewer("product", query.get("lastChangedProduct")),
                category_count: countNewer("category", query.get("lastChangedCategory")),
                customer_count: countNewer("customer", query.get("lastChangedCustomer")),
                deletedEntity_count: countNewer("deletedEntity", query.get("lastChangedDeletedEntity")),
                version: "4.2.0",
                companyName: shop.companyName,
              },
            }
          : refuse(400, "clientversion fehlt"),
    },
    "GET category": page("category", "lastChangedCategory"),
    "GET product": page("product", "lastChangedProduct"),
    "GET customer": page("customer", "lastChangedCustomer", "mandantId"),
    "GET deletedentity": page("deletedEntity", "lastChangedDeletedEntity"),
    "GET pimage": picture,
    "GET cimage": picture,
    "GET order": { query: ["mandantId", "search?", "searchCustomer?"], answer: findOrders },
    "POST order": { query: ["mandantId"], body: ["orders"], answer: bookOrders },
    "GET events": {
      query: [...CURSOR_KEYS, "clientversion", "role?"],
      answer({ query, terminal, response }) {
        // Must precede open(), which reads the role to decide whether the stream starts with the
        // latest display state.
        terminal.role = query.get("role") ?? terminal.role;
        relay.open(terminal, response);
        return undefined;
      },
    },
    "POST customer-display/state": {
      query: [],
      body: [...DISPLAY_STATE, "paidReceipt"],
      answer({ terminal, body }) {
        relay.pushState(terminal, body);
        return { json: { ok: true } };
      },
    },
    "POST customer-display/command": {
      query: [],
      body: ["mandantId", "targetTerminalId", "action", "receiptId?", "amount?"],
      answer({ terminal, body }) {
        relay.pushCommand(terminal, body);
        return { json: { ok: true } };
      },
    },
    "POST customer-display/register": {
      query: [],
      body: ["mandantId", "role", "name?"],
      answer({ terminal, body }) {
        // Changes the shop's own terminal in place. Open streams hold the same object and the
        // relay compares by identity, so a copy would make the terminal look offline. Without a
        // name the old one stays.
        Object.assign(terminal, { role: body.role, name: body.name ?? terminal.name });
        return { json: terminal };
      },
    },
    "GET customer-display/targets": {
      query: ["mandantId"],
      answer: ({ terminal }) => ({ json: relay.listTargets(terminal) }),
    },
  };

  // The query must hold authCode and then name, in that order. A wrong code gives 403, which is
  // not recorded as a fault; a wrong query gives 400, which is.
  function pair(query: URLSearchParams): PeerAnswer {
    if (!hasMembers([...query.keys()], ["authCode", "name"])) return refuse(400, "authCode und name werden erwartet");
    if (query.get("authCode") !== shop.pairingCode) return refuse(403, "Der Authentifizierungscode ist falsch.");
    return { json: { authToken: shop.addTerminal(query.get("name")!).token, mandantId: shop.mandantId } };
  }

  // The checks run from the general to the particular, and the first that fails decides the
  // status: an unknown path without a valid token gives 401, not 404. "GET /api/v1/product" is
  // looked up as "GET product".
  function work(request: ReceivedRequest, response: ServerResponse): PeerAnswer | undefined {
    const { method, headers } = request;
    const { pathname, searchParams: query } = new URL(request.path, "https://sync");
    const name = `${method} ${pathname.replace(API, "")}`;
    if (headers.system !== "KOLVANI") return refuse(400, "Der Header system fehlt");
    // Stands before the token lookup because a till that wants to pair has no token yet; one that
    // sends a token here is refused.
    if (name === "GET client") return headers.authorization ? refuse(400, "Kopplung mit Token") : pair(query);
    const terminal = shop.terminals.get(headers.authorization?.replace(/^Bearer /, "") ?? "");
    if (!terminal) return refuse(401, "Nicht angemeldet");
    const endpoint = endpoints[name];
    if (!endpoint) return refuse(404, "No HTTP resource was found");
    // A name given twice fails as well, because the keys are compared as a sequence.
    if (!hasMembers([...query.keys()], endpoint.query)) return refuse(400, `${name}: wrong query ${query}`);
    const body = toRecord(parseJson(request.body.toString()));
    if (endpoint.body && !hasMembers(Object.keys(body), endpoint.body)) return refuse(400, `${name}: wrong body`);
    return endpoint.answer({ query, body, headers, terminal, response });
  }

  async function answer(request: ReceivedRequest, response: ServerResponse): Promise<PeerAnswer | undefined> {
    // Only the path is compared, so a mishap on "order" meets GET and POST alike, even without a
    // token. Of several for one path, the one added first is used up first.
    const due = mishaps.find(({ on }) => new URL(request.path, "https://sync").pathname === API + on);
    // With times 2, the first request leaves 1 and the entry stays; the second leaves 0 and
    // removes it. The request that removes it still meets it.
    if (due && --due.times <= 0) mishaps = mishaps.filter((each) => each !== due);
    const { status, body, hang, flood, delayMs = 0 } = due?.how ?? {};
    // The opening bracket begins a JSON array that is never closed, so the till has a status and
    // part of a body.
    if (hang === "inside-body") response.writeHead(200, { "Content-Type": "application/json" }).write("[");
    if (flood) {
      const type = due?.on === "events" ? "text/event-stream" : "application/json";
      sendWithoutEnd(response.writeHead(200, { "Content-Type": type }), flood);
    }
    if (hang || flood) return undefined;
    // Returns before the work, so nothing is booked, delayMs has no effect and a 400 made this way
    // is not counted among the faults.
    if (status !== undefined || body !== undefined) return { status, body };
    // The wait comes before the work: an order is booked only when the delay is over, even if the
    // till has given up by then.
    await sleep(delayMs);
    const answered = work(request, response);
    if (answered?.status === 400) faults.push(String(toRecord(answered.json).Message));
    return answered;
  }

  const peer = await startPeer({ name: "sync server", answer, identity, port: options.port });
  return {
    ...peer,
    shop,
    relay,
    identity,
    caCertificate: identity.caCertificate,
    faults,
    // Adds the terminal straight to the shop, without a request to GET client.
    pairTill(name = "Kasse 1") {
      const { hostname, port } = new URL(peer.url);
      return {
        synchost: hostname,
        syncport: port,
        synccert: identity.caCertificate,
        syncauthtoken: shop.addTerminal(name).token,
        syncmandantid: shop.mandantId,
      };
    },
    misbehave: (how) => void mishaps.push({ on: how.on, times: how.times ?? 1, how }),
    // Drops the mishaps still to come; a request already left hanging gets no answer from this,
    // and faults stay.
    behave() {
      mishaps = [];
    },
    // Each count is 1, however many rows changed: announce("product") sends the counts {
    // product_count: 1 } and the changed list ["product"].
    announce: (...changed) =>
      relay.send("syncqueue", {
        counts: Object.fromEntries(changed.map((kind) => [`${kind}_count`, 1])),
        changed,
      }),
  };
}
