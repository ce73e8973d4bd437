import { randomBytes, randomUUID } from "node:crypto";
import type { ShopCatalog } from "../bakery/catalog";
import { readPicture } from "../bakery/picture-files";

export type SyncKind = "category" | "product" | "customer" | "deletedEntity";
export type ServerRow = Readonly<Record<string, unknown>> & { _id: string | number };
type ChangedRow = Record<string, unknown> & { lastChanged: string };

/** One of the shop's tills, as the server knows it. */
export interface Terminal {
  posterminalId: number;
  name: string;
  role: string;
}

export type ReceivedOrder = Record<string, unknown> & { orderId: string };

/** The numbers under which tills are told of deletions. */
const ENTITY_TYPES = { product: "1", category: "2" } as const;

/** Doubles can't tell its neighbours apart, so that a till that counts with them loses rows. */
const LONG_CURSOR = 90_071_992_547_409_930n;

export interface SyncShopOptions {
  catalog?: Pick<ShopCatalog, "categories" | "products">;
  customers?: readonly ServerRow[];
  /** What customers ordered elsewhere: found by the till's order search. */
  orders?: readonly ReceivedOrder[];
  companyName?: string;
  companyUuid?: string;
  mandantId?: string;
  pairingCode?: string;
  readPicture?: (imghash: string) => Uint8Array | undefined;
}

/** What the shop's server knows. It outlives the server: another one started on it goes on where that one ended. */
export class SyncShop {
  readonly orders = new Map<string, ReceivedOrder>();
  readonly terminals = new Map<string, Terminal>();
  readonly readPicture: (imghash: string) => Uint8Array | undefined;
  companyName: string;
  companyUuid: string;
  mandantId: string;
  pairingCode: string;
  /** In the order of their cursors. */
  private readonly rows: Record<SyncKind, Map<string, ChangedRow>> = {
    category: new Map(),
    product: new Map(),
    customer: new Map(),
    deletedEntity: new Map(),
  };
  private lastCursor = 0n;

  constructor(options: SyncShopOptions = {}) {
    const { catalog = { categories: [], products: [] }, customers = [], orders = [] } = options;
    this.companyName = options.companyName ?? "Bäckerei Ährengold GmbH";
    this.companyUuid = options.companyUuid ?? randomUUID();
    this.mandantId = options.mandantId ?? "1";
    this.pairingCode = options.pairingCode ?? "482913";
    this.readPicture = options.readPicture ?? readPicture;
    for (const row of catalog.categories) this.put("category", row);
    this.lastCursor = LONG_CURSOR;
    for (const row of catalog.products) this.put("product", row);
    for (const row of customers) this.put("customer", row);
    for (const order of orders) this.orders.set(order.orderId, order);
  }

  put(kind: Exclude<SyncKind, "deletedEntity">, row: ServerRow): void {
    this.store(kind, String(row._id), row);
  }

  remove(kind: keyof typeof ENTITY_TYPES, id: string | number): void {
    this.rows[kind].delete(String(id));
    this.store("deletedEntity", `${kind}-${id}`, { entityType: ENTITY_TYPES[kind], entityId: id });
  }

  private store(kind: SyncKind, key: string, row: Readonly<Record<string, unknown>>): void {
    const rows = this.rows[kind];
    rows.delete(key);
    rows.set(key, { ...row, lastChanged: String(++this.lastCursor) });
  }

  listNewer(kind: SyncKind, cursor: string): ChangedRow[] {
    const after = BigInt(cursor);
    return [...this.rows[kind].values()].filter(({ lastChanged }) => BigInt(lastChanged) > after);
  }

  addTerminal(name: string): { token: string; terminal: Terminal } {
    const token = randomBytes(24).toString("hex");
    const terminal = { posterminalId: 11 + this.terminals.size, name, role: "pos" };
    this.terminals.set(token, terminal);
    return { token, terminal };
  }
}
