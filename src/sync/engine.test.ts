/*
 * Runs the sync service against a sync server in the same process and the local database, and
 * reads the outcome from the store, the tables and the requests the server has noted. The usual
 * path is to start the service, wait for the whole shop, change or disturb the server, and wait
 * for the state that must follow. Intervals are faked and moved on by hand, usually by
 * INIT_POLL_MS, while other timers and the network run in real time. A test that swaps servers
 * puts the new one into `server` or `others`, because the clean-up checks and closes just those.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SyncShop } from "../../peers/sync/shop";
import { type SyncServerPeer, startSyncServer } from "../../peers/sync-server";
import { t } from "../i18n";
import { getCatalogProductById } from "../sales/catalog/catalog-browse";
import { countCatalogPictures, countCatalogProducts } from "../sales/catalog/catalog-store";
import { countCustomers } from "../sales/catalog/customers";
import { openReceiptWith, payCash, resetTill } from "../sales/testing";
import { store } from "../storage/app-store";
import { initDatabase } from "../storage/database";
import { resetLocalDatabase } from "../storage/database-reset";
import {
  getBoundSyncShop,
  getSyncCompanyUuid,
  getSyncCursors,
  getSyncedShopKey,
  isCompanyUuidBlocked,
  saveSyncSettings,
  setPendingShopWipe,
} from "../storage/settings/sync";
import { setSetting } from "../storage/settings-store";
import { holdPauses } from "../testing/held-pauses";
import { startPairedServer } from "../testing/sync-peer";
import { INIT_POLL_MS } from "./init-worker";
import * as sync from "./service";
import { flushCatalogChanged, notifyCatalogChanged, onCatalogFlushed } from "./status";

const PICTURE = "a1";
const PICTURE_BYTES = Buffer.from("GIF89a");
const catalog = {
  categories: [{ _id: 1, name: "Brot", imghash: PICTURE }],
  products: Array.from({ length: 120 }, (_, at) => ({ _id: at + 1, name: `Brot ${at}`, price: 1, imghash: "" })),
};
/**
 * Two shops made here count as different companies, so a test that wants the same company copies
 * companyUuid.
 */
const createShop = () =>
  new SyncShop({
    catalog,
    customers: [{ _id: 1, name: "Hotel Krone" }],
    readPicture: (hash) => (hash === PICTURE ? PICTURE_BYTES : undefined),
  });

let server: SyncServerPeer;
const others: SyncServerPeer[] = [];

beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  await resetLocalDatabase();
  server = await startPairedServer({ shop: createShop() });
});
afterEach(async () => {
  // Stopped before the servers close, so that no sync runs into their end. Faults that a server
  // has noted then fail the test even if its own expectations held, and splice empties `others`
  // for the next one.
  sync.stopSyncService();
  expect([server, ...others].flatMap(({ faults }) => faults)).toEqual([]);
  for (const each of [server, ...others.splice(0)]) await each.close();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const startOther = async (shop: SyncShop) => {
  const other = await startSyncServer({ shop });
  others.push(other);
  return other;
};
/**
 * The default is read at each call, so after a test has replaced `server` the requests of the new
 * one are counted.
 */
const countPaths = (path: string, on = server) => on.requests.filter((request) => request.path.includes(path)).length;
const getSync = () => store.getState().sync;
const countRows = () => Promise.all([countCatalogProducts(), countCustomers(), countCatalogPictures()]);
/**
 * The customer and the picture are fixed at one, so this suits only shops with the goods above.
 * The open event stream belongs to it, because an announcement sent earlier might be missed.
 */
const untilComplete = (products = 120) =>
  vi.waitFor(async () => {
    expect(await countRows()).toEqual([products, 1, 1]);
    expect(getSync()).toMatchObject({ running: false, error: null, sse: { connected: true } });
  });
const untilIdle = () => vi.waitFor(() => expect(getSync().running).toBe(false));

test("the shop arrives by itself, and so does a change", async () => {
  expect(sync.startSyncService()).toBe(true);
  await untilComplete();
  const counts = { products: 120, customers: 1, pictures: 1, pendingPictures: 0 };
  await vi.waitFor(() => expect(getSync().counts).toMatchObject(counts));
  server.shop.put("product", { _id: 7, name: "Dinkelbrot", price: 2 });
  server.shop.remove("product", 8);
  server.announce("product", "deletedEntity");
  await untilComplete(119);
  expect(getCatalogProductById("7")).toMatchObject({ name: "Dinkelbrot", price: 2 });
});

test("a change shows at once although the clock was set back", async () => {
  flushCatalogChanged();
  const flushed = vi.fn();
  const stop = onCatalogFlushed(flushed);
  // The flush above took place at the real time. With the clock at 0 the time since then is
  // negative by decades, and a wait worked out from it would hardly end.
  vi.spyOn(Date, "now").mockReturnValue(0);
  notifyCatalogChanged();
  await vi.waitFor(() => expect(flushed).toHaveBeenCalled());
  stop();
});

test("what was missed while the line was down, or failed to arrive, is asked for again", async () => {
  sync.startSyncService();
  await untilComplete();
  server.shop.put("product", { _id: 200, name: "Neu" });
  server.relay.drop();
  await untilComplete(121);

  server.shop.put("product", { _id: 201, name: "Neuer" });
  // Set before the announcement, so that the request it triggers meets the 503. One answer fails;
  // after the next poll product 201 has to arrive.
  server.misbehave({ on: "product", status: 503 });
  server.announce("product");
  await vi.waitFor(() => expect(getSync().error).toBe("Request failed (HTTP 503)."));
  await vi.advanceTimersByTimeAsync(INIT_POLL_MS);
  await untilComplete(122);
  // Once nothing is owed, polls that pass while the event stream is open send no init request:
  // three more periods leave the count as it was.
  const inits = countPaths("/init?");
  await vi.advanceTimersByTimeAsync(3 * INIT_POLL_MS);
  expect(countPaths("/init?")).toBe(inits);
});

test("goods that were removed and put back under their old number are there", async () => {
  // Leaves the shop with both a deletion and a newer record for the same id. Applied in the wrong
  // order, the deletion would take away the goods that came back.
  const putBack = (id: number, name: string) => {
    server.shop.remove("product", id);
    server.shop.put("product", { _id: id, name, price: 1, imghash: "" });
  };
  putBack(7, "Wieder da");
  server.misbehave({ on: "deletedentity", delayMs: 300 });
  sync.startSyncService();
  await untilComplete();
  expect(getCatalogProductById("7")?.name).toBe("Wieder da");

  // Their old deletion arrives only after them.
  server.misbehave({ on: "deletedentity", status: 503, times: 2 });
  putBack(8, "Auch wieder da");
  server.announce("product", "deletedEntity");
  await vi.waitFor(() => expect(getCatalogProductById("8")?.name).toBe("Auch wieder da"));
  await vi.waitFor(() => expect(getSync().error).toContain("503"));
  expect(getCatalogProductById("8")?.name).toBe("Auch wieder da");
  await vi.advanceTimersByTimeAsync(INIT_POLL_MS);
  // The deletions that the till hasn't taken in yet. Only when this list is empty does the last
  // look at product 8 prove that its old deletion did no harm.
  const listUnknown = () => server.shop.listNewer("deletedEntity", getSyncCursors().lastChangedDeletedEntity);
  await vi.waitFor(() => expect(listUnknown()).toEqual([]));
  await untilComplete();
  expect(getCatalogProductById("8")?.name).toBe("Auch wieder da");
});

test("a server restored from a backup is believed again, and what changes there goes on arriving", async () => {
  sync.startSyncService();
  await untilComplete();
  server.shop.put("product", { _id: 7, name: "Teurer", price: 9, imghash: "" });
  server.shop.put("product", { _id: 300, name: "Neu", price: 9, imghash: "" });
  server.shop.remove("product", 8);
  server.announce("product", "deletedEntity");
  const listNames = () => ["7", "8", "300"].map((id) => getCatalogProductById(id)?.name);
  await vi.waitFor(() => expect(listNames()).toEqual(["Teurer", undefined, "Neu"]));

  const backup = createShop();
  // Terminals, company, port and identity are carried over, so that the till meets its own server
  // again and only the contents are older.
  for (const terminal of server.shop.terminals) backup.terminals.set(...terminal);
  backup.companyUuid = server.shop.companyUuid;
  backup.put("product", { _id: 5, name: "Geändert", price: 2, imghash: "" });
  const { port } = new URL(server.url);
  await server.close();
  server = await startSyncServer({ shop: backup, port: Number(port), identity: server.identity });
  sync.restartSyncService();
  // Product ids run one ahead of the names, so 7 and 8 return as "Brot 6" and "Brot 7". The backup
  // knows neither product 300 nor a deletion of it, so the till keeps it: 120 and 1 make 121.
  await vi.waitFor(() => expect(listNames()).toEqual(["Brot 6", "Brot 7", "Neu"]));
  await untilComplete(121);
  expect(getCatalogProductById("5")?.name).toBe("Geändert");
});

test("a list that doesn't get on ends with an error", async () => {
  // All rows bear the cursor 0, so the greatest cursor never rises above the starting one and the
  // next request would be the same again. The answer stands ready 1000 times; fewer than five
  // requests show that the till gives up instead of circling.
  const rows = Array.from({ length: 50 }, (_, at) => ({ _id: at + 1, name: "Brot", lastChanged: "0" }));
  server.misbehave({ on: "product", body: JSON.stringify(rows), times: 1000 });
  sync.startSyncService();
  await vi.waitFor(() => expect(getSync().error).toContain("product list does not get past 0"));
  expect(countPaths("/product?")).toBeLessThan(5);
});

test("an answer that is none, or only half of one, is fetched anew", async () => {
  sync.startSyncService();
  await untilComplete();
  // One body is no JSON at all, the other breaks off in the middle. Neither may move the cursor
  // past the new product, or it would be lost: the rounds have to end with 121 and 122 products.
  for (const [at, body] of ["<html>Anmeldung</html>", '[{"_id":300,"name":"N'].entries()) {
    server.shop.put("product", { _id: 300 + at, name: "Neu" });
    server.misbehave({ on: "product", body });
    server.announce("product");
    await vi.waitFor(() => expect(getSync().error).toBe(t("sync.foreignAnswer")));
    await vi.advanceTimersByTimeAsync(INIT_POLL_MS);
    await untilComplete(121 + at);
  }
});

test("a proxy's notice in place of the server's answer wipes nothing, and rubbish among the goods keeps none away", async () => {
  sync.startSyncService();
  await untilComplete();
  // With a wipe pending, the next genuine init answer empties the catalog. The notice comes first
  // and must leave all 120 products in place.
  setPendingShopWipe(true);
  server.misbehave({ on: "init", body: "<html>Wartungsarbeiten</html>" });
  sync.restartSyncService();
  await vi.waitFor(() => expect(getSync().error).toBe(t("sync.foreignAnswer")));
  expect(await countCatalogProducts()).toBe(120);

  const warn = vi.mocked(console.warn);
  // The next poll gets a real init answer, so the old goods go and this list takes their place. Of
  // its six entries only product 1 is usable; the three refused products must not stop it and are
  // each named in a warning.
  const rows = [
    null,
    "Brot",
    { _id: 1, name: "Brot 0", lastChanged: "1" },
    { _id: 2, name: "Umsonst", price: "abc", lastChanged: "1" },
    { _id: 3, name: "Steuerfrei", price: "1.50", tax: "7 %", lastChanged: "1" },
    { _id: 4, name: "Menü", price: 5, optionslist: [{ name: "Cola", price: "2,50" }], lastChanged: "1" },
  ];
  server.misbehave({ on: "product", body: JSON.stringify(rows), times: 1000 });
  await vi.advanceTimersByTimeAsync(INIT_POLL_MS);
  await vi.waitFor(async () => expect(await countCatalogProducts()).toBe(1));
  for (const told of ['2 (Umsonst) not taken over: price "abc"', "3 (Steuerfrei)", "4 (Menü)"])
    expect(warn).toHaveBeenCalledWith(expect.stringContaining(told));
});

test("a page in place of a picture isn't kept for it, whatever it calls itself", async () => {
  server.misbehave({ on: "cimage", body: "<!DOCTYPE html><svg></svg>", times: 1000 });
  sync.startSyncService();
  await vi.waitFor(() => expect(countPaths("/cimage?")).toBeGreaterThan(0));
  await untilIdle();
  expect(await countCatalogPictures()).toBe(0);
  server.behave();
  server.announce("category");
  await untilComplete();
});

test.each([429, 503, "full disk"])(
  "pictures come by themselves after %s, while the event stream lives",
  async (why) => {
    const pauses = holdPauses([5_000, 15_000, 60_000, 180_000]);
    const untilPaused = () => vi.waitUntil(() => pauses.count() > 0);
    for (let id = 2; id < 20; id++) server.shop.put("category", { _id: id, name: "Brot", imghash: PICTURE });
    // The shop has no picture for this hash, so 20 categories lead to 19 pictures.
    server.shop.put("category", { _id: 20, name: "Kuchen", imghash: "none" });
    const database = initDatabase();
    // The trigger makes storing fail as a full disk would, although the server's answers are good.
    if (typeof why === "number") server.misbehave({ on: "cimage", status: why, times: 1000 });
    else database.execute("CREATE TRIGGER full BEFORE INSERT ON pictures BEGIN SELECT RAISE(ABORT, 'full'); END");
    sync.startSyncService();
    // What arrives with the start begins the pauses anew.
    await untilPaused();
    // Goes on until the pauses have grown from 5 to 180 seconds and stayed there once. The pattern
    // may stand anywhere, as the row can begin more than once.
    while (!pauses.begun.join().includes("5,15,60,180,180")) await pauses.end().then(untilPaused);
    const asked = countPaths("/cimage?");
    await pauses.end().then(untilPaused);
    expect(countPaths("/cimage?") - asked).toBeLessThanOrEqual(4);

    server.behave();
    database.execute("DROP TRIGGER IF EXISTS full");
    await pauses.end();
    await vi.waitFor(async () => expect(await countCatalogPictures()).toBe(19));
    await vi.waitFor(() => expect(getSync()).toMatchObject({ imagesRunning: false, error: null }));
    // What the server doesn't have waits for a change.
    expect(pauses.count()).toBe(0);
    server.misbehave({ on: "cimage", status: 503, times: 1000 });
    server.announce("category");
    await untilPaused();
    await vi.waitFor(() => expect(getSync()).toMatchObject({ running: false, imagesRunning: false }));
    sync.stopSyncService();
    expect(pauses.count()).toBe(0);
  },
);

test("another company's server is blocked until somebody clears the catalog", async () => {
  sync.startSyncService();
  await untilComplete();
  const expected = server.shop.companyUuid;
  server.shop.companyUuid = "0ther";
  expect(sync.restartSyncService()).toBe(true);
  // A sale that ends before the server has named its company.
  expect(await sync.requestOrderSync()).toMatchObject({ skipped: true });
  await vi.waitFor(() => expect(getSync().error).toMatch(/0ther.*[Ll]eeren/s));
  // Polling goes on so that the till notices when the right company is back; the event stream is
  // closed meanwhile.
  expect([isCompanyUuidBlocked(), getSync().polling, getSync().sse.connected]).toEqual([true, false, false]);
  await vi.advanceTimersByTimeAsync(INIT_POLL_MS);
  expect(await countCatalogProducts()).toBe(120);

  // Case doesn't count when company ids are compared. The service is still polling, so this start
  // answers false.
  server.shop.companyUuid = expected.toUpperCase();
  expect(sync.startSyncService()).toBe(false);
  await untilComplete();
  expect(isCompanyUuidBlocked()).toBe(false);

  server.shop.companyUuid = "0ther";
  sync.restartSyncService();
  await vi.waitFor(() => expect(isCompanyUuidBlocked()).toBe(true));
  const clearing = sync.clearCatalog();
  expect(sync.clearCatalog()).toBe(clearing);
  expect(await countCatalogProducts()).toBe(0);
  await clearing;
  await untilComplete();
  expect(getSyncCompanyUuid()).toBe("0ther");
});

test("receipts wait until the server of a new pairing has named its company", async () => {
  resetTill();
  const { id } = payCash(openReceiptWith({ price: 3 }));
  server.misbehave({ on: "init", status: 503 });
  sync.startSyncService();
  expect(await sync.requestOrderSync()).toMatchObject({ skipped: true });
  expect(getSync().syncers.order?.pendingCount).toBe(1);
  await vi.waitFor(() => expect(getSync().error).toContain("503"));
  // Until an init answer has come, the till knows just the host, so it shows that as the server's
  // name and keeps the receipt: one pending, no request for orders.
  expect([countPaths("/order?"), sync.getServerName()]).toEqual([0, new URL(server.url).host]);
  await vi.advanceTimersByTimeAsync(INIT_POLL_MS);
  await vi.waitFor(() => expect([...server.shop.orders.keys()]).toEqual([id]));
  expect(sync.getServerName()).toContain(server.shop.companyName);
});

test("a server that comes back as another company's gets no receipt meanwhile", async () => {
  resetTill();
  sync.startSyncService();
  await untilComplete();
  const other = createShop();
  // Same address, identity and terminals but another company: the init answer has to tell the two
  // apart. The sale falls before it, so the receipt must stay on the till.
  for (const terminal of server.shop.terminals) other.terminals.set(...terminal);
  const { port } = new URL(server.url);
  await server.close();
  await vi.waitFor(() => expect(getSync().sse.connected).toBe(false));
  server = await startSyncServer({ shop: other, port: Number(port), identity: server.identity });
  payCash(openReceiptWith({ price: 3 }));
  await sync.requestOrderSync();
  expect(other.orders.size).toBe(0);
  await vi.advanceTimersByTimeAsync(INIT_POLL_MS);
  await vi.waitFor(() => expect(isCompanyUuidBlocked()).toBe(true));
});

test("another shop of the same company replaces the goods of the old one", async () => {
  sync.startSyncService();
  await untilComplete();
  const { shop } = server;
  const { companyUuid } = shop;
  const other = await startOther(
    new SyncShop({
      catalog: { categories: [], products: [{ _id: 900, name: "Seife", imghash: "" }] },
      companyUuid,
      mandantId: "2",
    }),
  );
  saveSyncSettings(other.pairTill());
  // Both servers run on this machine and would share a host; the stored one is changed by hand so
  // that the binding differs in host and shop.
  setSetting("syncboundhost", "old.example");
  sync.restartSyncService();
  await vi.waitFor(async () => expect(await countRows()).toEqual([1, 0, 0]));
  expect(getBoundSyncShop()).toEqual({ host: "127.0.0.1", mandantId: "2" });

  // The same server may also begin to speak for another shop.
  other.shop.mandantId = "3";
  other.shop.put("product", { _id: 901, name: "Creme" });
  await sync.runSyncCycle();
  await vi.waitFor(async () => expect(await countCatalogProducts()).toBe(2));
  expect(getBoundSyncShop().mandantId).toBe("3");

  // Or tell it with a change.
  await vi.waitFor(() => expect(getSync().sse.connected).toBe(true));
  other.shop.mandantId = "4";
  other.shop.remove("product", 900);
  // The event carries the shop as the number 4, which must end up as the text "4". It is sent
  // once, hence the wait for the open stream.
  other.relay.send("syncqueue", { counts: { mandantId: 4, product_count: 1 }, changed: ["product"] });
  await vi.waitFor(() => expect(getBoundSyncShop().mandantId).toBe("4"));
  await vi.waitFor(async () => expect(await countCatalogProducts()).toBe(1));
});

test("the sales screen hears whose shop it is also when that has no goods", async () => {
  const { shop } = await startOther(new SyncShop({ catalog: { categories: [], products: [] } }));
  saveSyncSettings(others[0]!.pairTill());
  const heard: string[] = [];
  // No goods arrive here, so no change of rows would make the sales screen look; it has to be told
  // because of the shop itself.
  const stop = onCatalogFlushed(() => void heard.push(getSyncedShopKey()));
  sync.startSyncService();
  await vi.waitFor(() => expect(heard.at(-1)).toContain(shop.companyUuid));
  stop();
});

test("the late answer of the old server binds and wipes nothing", async () => {
  sync.startSyncService();
  await untilComplete();
  const { companyUuid } = server.shop;
  server.shop.companyUuid = "old";
  // Holds the answer of the old server until the till has been paired with the other one. It names
  // the company "old", which would block the till if the cycle were still allowed to act on it.
  const letPass = server.hold("/init?");
  const late = sync.runSyncCycle();
  const other = await startOther(createShop());
  other.shop.companyUuid = companyUuid;
  saveSyncSettings(other.pairTill());
  sync.restartSyncService();
  letPass();
  expect(await late).toMatchObject({ cancelled: true });
  await untilComplete();
  expect([isCompanyUuidBlocked(), countPaths("/init?", other) > 0]).toEqual([false, true]);
});

test("the last start or stop decides, also during a clear and after one that failed", async () => {
  sync.startSyncService();
  await untilComplete();
  server.misbehave({ on: "init", delayMs: 100 });
  const clearing = sync.clearCatalog();
  expect(sync.setSyncEnabled(false)).toBe(false);
  await clearing;
  await untilIdle();
  expect([getSync().polling, getSync().sse.connected, await countCatalogProducts()]).toEqual([false, false, 0]);
  // Cursors back at 0 make the next start fetch everything; with the old ones the emptied catalog
  // would stay empty.
  expect(Object.values(getSyncCursors())).toEqual(["0", "0", "0", "0"]);
  expect(await sync.clearCatalog()).toEqual({ skipped: true, disabled: true });

  sync.setSyncEnabled(true);
  await untilComplete();
  server.misbehave({ on: "init", status: 500 });
  await expect(sync.clearCatalog()).rejects.toThrow("HTTP 500");
  expect(getSync().polling).toBe(true);
  await vi.advanceTimersByTimeAsync(INIT_POLL_MS);
  await untilComplete();

  const database = initDatabase();
  // Here the clear fails in the database. The service must still react to changes afterwards,
  // which product 300 proves.
  database.execute("CREATE TRIGGER stuck BEFORE DELETE ON customer BEGIN SELECT RAISE(ABORT, 'stuck'); END");
  await expect(sync.clearCatalog()).rejects.toThrow("stuck");
  database.execute("DROP TRIGGER stuck");
  server.shop.put("product", { _id: 300, name: "Neu" });
  server.announce("product");
  await untilComplete(121);
});

test("pictures of the tiles in sight come first, and tapping on asks the database for nothing once all are there", async () => {
  const fetched: string[] = [];
  const products = Array.from({ length: 50 }, (_, at) => ({ _id: at + 1, name: `Brot ${at}`, imghash: `h${at + 1}` }));
  const shop = new SyncShop({
    catalog: { categories: [], products },
    readPicture: (hash) => {
      // push returns the new length, so the tile of product 49 comes into sight with the first
      // picture asked for. Requests already on their way may still finish before it, hence a place
      // below 8 and not the second.
      if (fetched.push(hash) === 1) sync.setVisibleCatalogImages([{ type: "product", id: "49" }]);
      return Buffer.from(`GIF89a${hash}`);
    },
  });
  saveSyncSettings((await startOther(shop)).pairTill());
  sync.startSyncService();
  await vi.waitFor(async () => expect(await countCatalogPictures()).toBe(50));
  expect(fetched.indexOf("h49")).toBeLessThan(8);
  await vi.waitFor(() => expect(getSync()).toMatchObject({ imagesRunning: false, counts: { pictures: 50 } }));

  const ask = vi.spyOn(initDatabase(), "executeAsync");
  sync.setVisibleCatalogImages([{ type: "product", id: "7" }]);
  // An absence can't be waited for, so a real 20 ms gives a query the time to show up.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(ask).not.toHaveBeenCalled();
});

test("a customer display fetches goods and pictures, but neither customers nor receipts", async () => {
  setSetting("customerdisplaymode", "1");
  sync.startSyncService();
  await vi.waitFor(async () => expect(await countRows()).toEqual([120, 0, 1]));
  server.shop.remove("product", 1);
  // Customers are announced too and must still not be fetched; the one removed product makes 119.
  server.announce("customer", "deletedEntity");
  await vi.waitFor(async () => expect(await countRows()).toEqual([119, 0, 1]));
  expect([await countCustomers(), countPaths("/customer?"), countPaths("/order?")]).toEqual([0, 0, 0]);
  expect([...server.shop.terminals.values()].map(({ role }) => role)).toEqual(["customer_display"]);
});
