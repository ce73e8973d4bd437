/*
 * Turns calls from the app into HTTPS requests to the shop's server and its answers into records
 * or errors. Requests pass through getJson or postJson, which add the certificate and token and
 * let requireOk throw on a refusal. The event stream takes the same credentials but goes through
 * openSseStream. Most answers are only cast to their type, so callers must check them; fetchOrders
 * is the exception and filters its list.
 */
import { listRecords, toMessage, toRecord, toText } from "../base/values";
import { t } from "../i18n";
import { APP_VERSION } from "../platform/build-info";
import type { SyncCategoryRow, SyncCustomerRow, SyncOrder, SyncProductRow } from "../sales/types";
import { DEFAULT_MANDANT_ID, getSyncSettings, type InitRecord, type SyncCursors } from "../storage/settings/sync";
import { openSseStream, type SseHandlers, type SseStream } from "./event-stream";
import { type HttpsJsonResult, httpsGetJson, httpsPostJson } from "./https";

/** What the shop's server speaks: its addresses, queries and records. Each call reads the current settings. */

const ORDER_ENDPOINT = "/api/v1/order";
const CUSTOMER_DISPLAY_TARGETS_ENDPOINT = "/api/v1/customer-display/targets";
const CUSTOMER_DISPLAY_REGISTER_ENDPOINT = "/api/v1/customer-display/register";
const CUSTOMER_DISPLAY_STATE_ENDPOINT = "/api/v1/customer-display/state";
const CUSTOMER_DISPLAY_COMMAND_ENDPOINT = "/api/v1/customer-display/command";

/** Counts are those of the rows that are newer than the cursors sent. */
export interface SyncInitResponse extends InitRecord {
  companyUuid?: string | null;
}

export interface SyncDeletedEntityRow {
  /** "1": a product, "2": a category. */
  entityType?: string | number;
  entityId?: string | number;
  lastChanged?: string;
}

export type SyncChangeKind = "category" | "product" | "customer" | "deletedEntity" | "order";

/** Pushed by the server when something changed. */
export interface SyncQueuePayload {
  /**
   * Both fields are optional, so a reader has to cope with a message that carries only one of them
   * or neither.
   */
  counts?: InitRecord;
  changed?: SyncChangeKind[];
}

/** The server's answer when a stream begins. */
export interface SseConnectedPayload {
  posterminalId?: string | number | null;
  name?: string | null;
  role?: string;
  /** The state that a customer display shows at once. */
  customerDisplay?: Record<string, unknown>;
}

type Query = Record<string, string | number>;
type Body = Readonly<Record<string, unknown>>;
type StreamRole = "pos" | "customer_display";

/**
 * Trims both parts, so a port of " 443 " and the number 443 give the same address. Neither part is
 * checked here.
 */
export function buildBaseUrl(host: string, port: string | number): string {
  return `https://${host.trim()}:${String(port).trim()}`;
}

/**
 * Read afresh for each request, so a new pairing counts from the next one on. A blank mandant id
 * becomes the default, so no query goes out with an empty one.
 */
function connection() {
  const { synccert, syncauthtoken, syncmandantid } = getSyncSettings();
  return {
    certificate: synccert.trim(),
    token: syncauthtoken.trim(),
    mandantId: syncmandantid.trim() || DEFAULT_MANDANT_ID,
  };
}

/**
 * Encodes names and values alike: a search for "a b&c" becomes "search=a%20b%26c" and cannot split
 * into two parameters.
 */
function queryString(query: Query): string {
  return Object.entries(query)
    .map((entry) => entry.map(encodeURIComponent).join("="))
    .join("&");
}

/** Fails for a text that is no JSON, which the transport hands on as a message: a proxy's page, or half an answer. */
export function refuseForeignText(answer: unknown): void {
  // Looks at the capitalised Message alone; a record that has only a lower-case message passes.
  if (toText(toRecord(answer).Message)) throw new Error(t("sync.foreignAnswer"));
}

/** The server's own words for a refusal; empty without any. A proxy's page tells nobody anything. */
export function readRefusal(body: unknown): string {
  // The capitalised field is asked first, and the other one serves when it yields no text.
  const { Message, message } = toRecord(body);
  const text = toMessage(Message) || toMessage(message);
  // Text that begins with "<", even after blanks, is taken for a page of markup and dropped, so
  // requireOk falls back to the status.
  return /^\s*</.test(text) ? "" : text;
}

function requireOk({ ok, status, body }: HttpsJsonResult): unknown {
  if (ok) return body;
  // Status and body travel on the error, so a caller can tell a 401 from a 409 without reading the
  // message.
  throw Object.assign(new Error(readRefusal(body) || `Request failed (HTTP ${status}).`), { status, body });
}

/**
 * Takes the signal before the headers, while httpsGetJson wants them the other way round. Mind the
 * order when adding an argument.
 */
async function getJson(url: string, query: Query, signal?: AbortSignal, headers?: Record<string, string>) {
  const { certificate, token } = connection();
  return requireOk(await httpsGetJson(`${url}?${queryString(query)}`, certificate, token, headers, signal));
}

async function postJson(url: string, body: Body, query?: Query): Promise<unknown> {
  const { certificate, token } = connection();
  // Without a query no question mark is added, unlike in getJson, where a query is required.
  return requireOk(await httpsPostJson(query ? `${url}?${queryString(query)}` : url, body, certificate, token));
}

/**
 * A blank cursor is sent as "0": with no product cursor and "17" for categories, the server gets 0
 * and 17. Customer groups and composite products are sent as "0" whatever the cursors hold.
 */
function cursorQuery(cursors: SyncCursors): Query {
  return {
    lastChangedProduct: cursors.lastChangedProduct || "0",
    lastChangedCategory: cursors.lastChangedCategory || "0",
    lastChangedCustomer: cursors.lastChangedCustomer || "0",
    lastChangedCustomerGroup: "0",
    lastChangedCompositeProduct: "0",
    lastChangedDeletedEntity: cursors.lastChangedDeletedEntity || "0",
  };
}

const VERSION_HEADER = { clientversion: APP_VERSION };

/**
 * The answer is cast, not checked, and may be null.
 */
export async function fetchInit(baseUrl: string, cursors: SyncCursors, signal?: AbortSignal) {
  const answer = await getJson(`${baseUrl}/api/v1/init`, cursorQuery(cursors), signal, VERSION_HEADER);
  return answer as SyncInitResponse | null;
}

/** Their answers may be anything: whoever stores rows checks that it got a list. */
export function fetchCategories(baseUrl: string, cursor: string, limit = 50, signal?: AbortSignal) {
  const query = { lastChangedCategory: cursor || "0", limit };
  return getJson(`${baseUrl}/api/v1/category`, query, signal) as Promise<SyncCategoryRow[]>;
}

export function fetchProducts(baseUrl: string, cursor: string, limit = 50, signal?: AbortSignal) {
  const query = { lastChangedProduct: cursor || "0", limit };
  return getJson(`${baseUrl}/api/v1/product`, query, signal) as Promise<SyncProductRow[]>;
}

/**
 * Sends the mandant id as well, which the queries for categories, products and deletions do
 * without.
 */
export function fetchCustomers(baseUrl: string, cursor: string, limit = 20, signal?: AbortSignal) {
  const query = { mandantId: connection().mandantId, lastChangedCustomer: cursor || "0", limit };
  return getJson(`${baseUrl}/api/v1/customer`, query, signal) as Promise<SyncCustomerRow[]>;
}

export function fetchDeletedEntities(baseUrl: string, cursor: string, limit = 600, signal?: AbortSignal) {
  const query = { lastChangedDeletedEntity: cursor || "0", limit };
  return getJson(`${baseUrl}/api/v1/deletedentity`, query, signal) as Promise<SyncDeletedEntityRow[]>;
}

export function syncImageUrl(host: string, port: string, kind: "product" | "category", hash: string): string | null {
  // Without a hash there is no picture to ask for, so callers must expect null.
  if (!hash) return null;
  const path = kind === "category" ? "/api/v1/cimage" : "/api/v1/pimage";
  // The hash travels in the parameter called path, and the address carries no token.
  return `${buildBaseUrl(host, port)}${path}?${queryString({ path: hash })}`;
}

export function submitOrder(baseUrl: string, order: object): Promise<unknown> {
  // The endpoint takes a list, so the single order is wrapped in one. The mandant id goes into the
  // query here, whereas the customer display calls that post put it into the body.
  return postJson(`${baseUrl}${ORDER_ENDPOINT}`, { orders: [order] }, { mandantId: connection().mandantId });
}

export async function fetchOrders(wanted: {
  baseUrl: string;
  search?: string;
  searchCustomer?: string;
}): Promise<SyncOrder[]> {
  // A missing text stays undefined and a blank one becomes empty. Spreading either adds nothing,
  // so the parameter is left out rather than sent empty.
  const [search, searchCustomer] = [wanted.search?.trim(), wanted.searchCustomer?.trim()];
  const answer = await getJson(`${wanted.baseUrl}${ORDER_ENDPOINT}`, {
    mandantId: connection().mandantId,
    ...(search && { search }),
    ...(searchCustomer && { searchCustomer }),
  });
  // Missing or null items are allowed and become an empty list. Items of another kind, such as a
  // text, drop the whole order, so callers can loop over orderItems without a check.
  return listRecords(answer)
    .filter(({ orderItems }) => orderItems == null || Array.isArray(orderItems))
    .map((order) => ({ ...order, orderItems: listRecords(order.orderItems) }));
}

export function fetchCustomerDisplayTargets(baseUrl: string): Promise<unknown> {
  return getJson(`${baseUrl}${CUSTOMER_DISPLAY_TARGETS_ENDPOINT}`, { mandantId: connection().mandantId });
}

export function pushCustomerDisplayState(baseUrl: string, state: Body): Promise<unknown> {
  // The state is spread last, so a mandantId inside it would win over the one from the settings.
  // The same holds for commands.
  return postJson(`${baseUrl}${CUSTOMER_DISPLAY_STATE_ENDPOINT}`, { mandantId: connection().mandantId, ...state });
}

export function registerCustomerDisplayRole(
  baseUrl: string,
  { role = "pos", name = "" }: { role?: StreamRole; name?: string } = {},
): Promise<unknown> {
  // An empty name is left out, not sent as empty text.
  const body = { mandantId: connection().mandantId, role, ...(name && { name }) };
  return postJson(`${baseUrl}${CUSTOMER_DISPLAY_REGISTER_ENDPOINT}`, body);
}

export function sendCustomerDisplayCommand(baseUrl: string, command: Body): Promise<unknown> {
  return postJson(`${baseUrl}${CUSTOMER_DISPLAY_COMMAND_ENDPOINT}`, { mandantId: connection().mandantId, ...command });
}

function buildEventsUrl(baseUrl: string, cursors: SyncCursors, { role }: { role?: StreamRole } = {}): string {
  // The app's version goes into the address here and also into the headers when the stream opens.
  const query = { ...cursorQuery(cursors), ...VERSION_HEADER, ...(role && { role }) };
  return `${baseUrl}/api/v1/events?${queryString(query)}`;
}

export function openSyncEventsStream(
  baseUrl: string,
  cursors: SyncCursors,
  { role, ...handlers }: SseHandlers & { role?: StreamRole },
): SseStream {
  // Taken once, when the stream opens: after a change of token or certificate, the stream has to
  // be closed and opened again.
  const { certificate, token } = connection();
  const url = buildEventsUrl(baseUrl, cursors, { role });
  // The role has been split off because it belongs in the address; what remains are the handlers.
  // Headers come last and replace any that were passed along with them.
  return openSseStream(url, certificate, token, { ...handlers, headers: VERSION_HEADER });
}
