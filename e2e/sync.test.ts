/*
 * Tests the till against a sync server whose shop, company, certificate and failures the tests
 * control. They pair it by code, put another shop or company behind the connection, and finally
 * let sales go on while the server is killed, slowed and restarted. A SyncShop holds goods and
 * orders apart from the server, so one can outlive several servers. The outcome is read from the
 * screen, from the shop object and, through query, from the till's own database file. Whichever
 * server runs last must be in the shared variable, where afterEach checks its faults and closes
 * it.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { createBakeryCatalog } from "../peers/bakery/catalog";
import { SyncShop } from "../peers/sync/shop";
import { type SyncServerPeer, startSyncServer } from "../peers/sync-server";
import { DB_NAME } from "../src/storage/schema-layout";
import { findAccessibilityFaults } from "./harness/axe";
import { Cashier, listGoods } from "./harness/cashier";
import { screenshot } from "./harness/screenshot";
import { type Shop, startShop } from "./harness/shop";
import { startTill, type Till } from "./harness/till";

/** CHAOS_SECONDS=300 SEED=7 gives another, longer trial. */
const CHAOS_MS = Number(process.env.CHAOS_SECONDS ?? 10) * 1000;
const SEED = Number(process.env.SEED ?? 1);
/**
 * The selling loop counts from 0 up to and including this number, so at least six sales are made,
 * and the final check asks for more than five.
 */
const FEWEST_SALES = 5;

const catalog = createBakeryCatalog();
let server: SyncServerPeer;
let till: Till | undefined;
let shop: Shop | undefined;

afterEach(async () => {
  expect(server.faults).toEqual([]);
  await till?.close();
  await shop?.close();
  await server.close();
  // A test sets just one of these; clearing both keeps the next afterEach from closing an old one
  // again.
  till = shop = undefined;
});

/**
 * Opens the file anew for each query, read-only, so polling sees what the running till has stored
 * by then and can't change it.
 */
function query(dataFolder: string, sql: string): Record<string, unknown>[] {
  const file = new Database(join(dataFolder, DB_NAME), { readonly: true });
  const rows = file.prepare(sql).all();
  file.close();
  return rows as Record<string, unknown>[];
}

const openForm = async (page: Page) => {
  await page.getByTestId("pos-settings").click();
  await page.getByTestId("settings-section-sync").click();
};
const leaveForm = (page: Page) => page.getByRole("button", { name: "Zurück" }).first().click();

/**
 * Needs the sync section to be open. It fills in address and certificate, then the shop's code;
 * the unpair button is the sign that the pairing succeeded.
 */
async function pair(page: Page, to: SyncServerPeer): Promise<void> {
  const { hostname, port } = new URL(to.url);
  await page.getByTestId("synchost").fill(hostname);
  await page.getByTestId("syncport").fill(port);
  await page.getByTestId("synccert").fill(to.caCertificate);
  await page.getByTestId("sync-pair").click();
  await page.getByTestId("sync-pair-pin").fill(to.shop.pairingCode);
  await page.getByTestId("sync-pair-pin").press("Enter");
  await page.getByTestId("sync-unpair").waitFor();
}

test("paired by code the goods arrive; another shop replaces them, another company's server is refused", async () => {
  server = await startSyncServer({ shop: new SyncShop({ catalog }) });
  till = await startTill();
  const { page } = till;
  await openForm(page);
  await screenshot(page, "sync-unpaired");
  await pair(page, server);
  await screenshot(page, "sync-paired");
  await leaveForm(page);
  const tile = (name: string) => page.getByTestId(/^catalog-tile-/).getByText(name, { exact: true });
  await tile("Brötchen").waitFor();

  const { companyUuid } = server.shop;
  const row = { _id: 900, name: "Seife", pid: 0 };
  // An announcement reaches only an open stream, so the till must be connected before one is sent.
  await expect.poll(() => server.relay.streamCount).toBe(1);
  // Nothing but the announcement can bring it.
  server.misbehave({ on: "init", status: 503, times: 1000 });
  server.shop.put("category", row);
  server.announce("category");
  await tile("Seife").waitFor();
  server.behave();

  // The same companyUuid with another mandantId makes this a second shop of one company. Its
  // catalog holds nothing but Seife, so any Brötchen left over must come from the first shop.
  const second = new SyncShop({
    catalog: { categories: [{ ...row, imghash: "" }], products: [] },
    companyUuid,
    mandantId: "2",
  });
  const branch = await startSyncServer({ shop: second });
  await tile("Brötchen").click();
  await page.getByTestId("catalog-crumb-1").waitFor();
  await openForm(page);
  await page.getByTestId("sync-unpair").click();
  await pair(page, branch);
  await leaveForm(page);
  // The open category held the first shop's goods.
  await tile("Seife").waitFor();
  expect(await tile("Brötchen").count()).toBe(0);

  // Changes the shop behind the running server, so the address the till is paired with now speaks
  // for another company.
  second.companyUuid = "0ther";
  second.put("category", { ...row, name: "Fremdes" });
  await page.reload();
  // The stored mark shows that the refusal has happened; only then does the absence of Fremdes
  // below mean something.
  await expect
    .poll(() => query(till!.dataFolder, "SELECT value FROM settings WHERE key = 'synccompanyuuidblocked'"))
    .toEqual([{ value: "1" }]);
  await tile("Seife").waitFor();
  await screenshot(page, "sync-blocked");
  // afterEach looks only at server, so the faults of the branch have to be checked here.
  expect([await tile("Fremdes").count(), branch.faults, till.pageErrors]).toEqual([0, [], []]);
  await branch.close();
});

test("before another company gets the till's unsent receipts, somebody has agreed to it", async () => {
  server = await startSyncServer({ shop: new SyncShop({ catalog }) });
  // Refused orders leave the receipt of the coming sale unsent in the till.
  server.misbehave({ on: "order", status: 503, times: 1000 });
  shop = await startShop({ syncServer: server });
  const { page, pageErrors } = shop.till;
  const cashier = new Cashier(page);
  await page
    .getByTestId(/^catalog-tile-category-/)
    .first()
    .waitFor();
  await cashier.scan(listGoods().find(({ barcode, options }) => barcode && options.length === 0)!.barcode);
  await cashier.payCash();

  Object.assign(server.shop, { companyUuid: "0ther", companyName: "Seifenhaus Blum KG" });
  // From here on the server would take the order, so only the till itself holds the receipt back.
  server.behave();
  await page.reload();
  await cashier.press("pos-sync-status");
  const status = page.getByTestId("dialog-pos-sync-status");
  await status.getByRole("alert").getByText("0ther").waitFor();
  await cashier.press("sync-status-clear");
  const question = page.getByTestId("dialog-sync-clear");
  await question.getByText("Noch nicht übertragene Belege: 1").waitFor();
  await question.getByText("Seifenhaus Blum KG").waitFor();
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await screenshot(page, "sync-clear");
  await cashier.press("dialog-sync-clear-close");
  // Closing the question is no consent: no order has arrived, and the warning still stands.
  expect([server.shop.orders.size, await status.getByRole("alert").count()]).toEqual([0, 1]);

  await cashier.press("sync-status-clear");
  await cashier.press("sync-clear-confirm");
  // Consent hands the waiting receipt to the new company instead of dropping it.
  await expect.poll(() => server.shop.orders.size).toBe(1);

  const { port } = new URL(server.url);
  await server.close();
  // Port and shop stay the same, but no identity is passed on, so the server comes with a
  // certificate that the till doesn't accept.
  server = await startSyncServer({ shop: server.shop, port: Number(port) });
  await status.getByText("erkennt das Zertifikat von 127.0.0.1 nicht an").waitFor();
  await screenshot(page, "sync-certificate");
  expect(pageErrors).toEqual([]);
});

test(
  "a server that is killed, silent, slow and restarted loses neither goods nor receipts",
  async () => {
    // All servers of this test share this object, so goods and orders outlast every restart.
    const data = new SyncShop({ catalog });
    server = await startSyncServer({ shop: data });
    const { port } = new URL(server.url);
    shop = await startShop({ syncServer: server });
    const { page, dataFolder } = shop.till;
    const cashier = new Cashier(page);
    await page
      .getByTestId(/^catalog-tile-category-/)
      .first()
      .waitFor();

    let state = SEED;
    // Moves the state on within 32 bits and scales it to a whole number from 0 up to, but not
    // including, limit: a state of 2 ** 31 with limit 6 gives 3. Serving and selling draw from the
    // same row, so their timing decides who gets which number, even with the same seed.
    const random = (limit: number) => {
      state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
      return Math.floor((state / 2 ** 32) * limit);
    };
    const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
    const endpoints = ["init", "product", "category", "order", "events", "pimage"];
    // Stays away for up to 1.5 seconds and returns with the same port, identity and data, so the
    // paired till can reconnect without a new pairing.
    const revive = async () => {
      await server.close();
      await pause(random(1_500));
      server = await startSyncServer({ shop: data, port: Number(port), identity: server.identity });
    };
    // revive stands here twice and is drawn in two of seven cases. The JSON that breaks off in the
    // middle goes to the first four endpoints only, not to events or pimage.
    const troubles = [
      revive,
      revive,
      async () => server.misbehave({ on: endpoints[random(6)]!, hang: random(2) ? "before-answer" : "inside-body" }),
      async () => server.misbehave({ on: endpoints[random(6)]!, delayMs: random(3_000), times: 5 }),
      async () => server.misbehave({ on: endpoints[random(6)]!, status: 500 + random(4), times: 3 }),
      async () => server.misbehave({ on: endpoints[random(4)]!, body: '[{"_id":"5', times: 2 }),
      async () => server.relay.drop(),
    ];
    const endAt = Date.now() + CHAOS_MS;
    const serve = async () => {
      const faults: string[] = [];
      for (let id = 5_000; Date.now() < endAt; id++) {
        data.put("product", { _id: id, name: `Neu ${id}`, price: 1 + random(9), imghash: "" });
        data.put("product", { ...catalog.products[random(100)]!, price: 1 + random(9) });
        // Every third round removes the product of two rounds before, and every sixth brings it
        // back under the same id: 5004 removes and restores 5002, while 5007 removes 5005 for
        // good. A till that applied the deletion after the return would lose goods.
        if (id % 3 === 0) data.remove("product", id - 2);
        if (id % 6 === 0) data.put("product", { _id: id - 2, name: `Wieder da ${id}`, price: 1, imghash: "" });
        server.announce("product", "deletedEntity");
        await troubles[random(troubles.length)]!();
        faults.push(...server.faults);
        await pause(random(800));
      }
      expect(faults).toEqual([]);
      // The last trouble may still be in force; a fresh server lets the till catch up before the
      // comparison.
      await revive();
    };
    // A sale here is one scan and a payment, so only goods with a barcode and without options will
    // do.
    const goods = listGoods().filter(({ barcode, options }) => barcode && options.length === 0);
    const sell = async () => {
      // Goes on until both hold: six sales are made and the time is up.
      for (let sold = 0; sold <= FEWEST_SALES || Date.now() < endAt; sold++) {
        await cashier.scan(goods[random(goods.length)]!.barcode);
        await cashier.payCash();
        await cashier.press("panel-receipt-detail-close");
      }
    };
    await Promise.all([serve(), sell()]);

    const listSold = () => query(dataFolder, "SELECT id FROM receipts WHERE status = 'paid'").map(({ id }) => id);
    // The cast makes ids compare and sort as numbers, 9 before 10, to match the list from the
    // server.
    const listStored = () =>
      query(dataFolder, "SELECT CAST(id AS INTEGER) AS id, name, price FROM products ORDER BY CAST(id AS INTEGER)");
    const listServed = () =>
      data
        .listNewer("product", "0")
        .map(({ _id, name, price }) => ({ id: Number(_id), name, price }))
        .sort((a, b) => a.id - b.id);
    // Compares both ways: no paid receipt is missing on the server, and it holds none that the
    // till doesn't know as paid. Order of arrival doesn't matter, so both sides are sorted.
    await expect.poll(() => [...data.orders.keys()].sort()).toEqual(listSold().sort());
    await expect.poll(listStored).toEqual(listServed());
    // Arrival alone isn't enough; the till must also have noted each paid receipt as sent.
    await expect
      .poll(() => query(dataFolder, "SELECT id FROM receipts WHERE status = 'paid' AND synced = '0'"))
      .toEqual([]);
    expect(listSold().length).toBeGreaterThan(FEWEST_SALES);
    expect(shop.till.pageErrors).toEqual([]);
  },
  CHAOS_MS + 300_000,
);
