import { join } from "node:path";
import Database from "better-sqlite3";
import { afterEach, expect, test } from "vitest";
import { startS3Bucket } from "../peers/s3-bucket";
import { DB_NAME } from "../src/storage/schema-layout";
import { findAccessibilityFaults } from "./harness/axe";
import { Cashier, listGoods } from "./harness/cashier";
import { screenshot } from "./harness/screenshot";
import { startShop } from "./harness/shop";

const cleanUps: (() => unknown)[] = [];
afterEach(async () => {
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

const GOODS = listGoods().find(({ barcode, options }) => barcode && options.length === 0)!;

test("what finds no room beside the sales is named, also after a restart, and made up for", async () => {
  const s3Bucket = await startS3Bucket();
  const shop = await startShop({ s3Bucket });
  cleanUps.push(s3Bucket.close, shop.close);
  const file = () => new Database(join(shop.till.dataFolder, DB_NAME));
  const run = (sql: string) => void file().exec(sql).close();
  const refuse = (table: string) =>
    run(`CREATE TRIGGER full_${table} BEFORE INSERT ON ${table} BEGIN SELECT RAISE(ABORT, 'disk is full'); END`);
  const countPieces = () => file().prepare("SELECT COUNT(*) FROM s3_backup_pieces").pluck().get();
  const { page } = shop.till;
  page.setDefaultTimeout(10_000);
  let cashier = new Cashier(page);
  const openStatus = async () => {
    await cashier.press("pos-backups");
    await cashier.page.getByText("Die Warteschlange ist leer, aber es ist nicht alles gesichert.").waitFor();
  };

  await page.getByTestId("pos-backups").waitFor();
  refuse("s3_backup_queue");
  await cashier.scan(GOODS.barcode);
  await cashier.payCash();
  await cashier.press("panel-receipt-detail-close");
  await openStatus();
  await page.getByText("Nicht alle Belege konnten für die Datensicherung vorgemerkt werden.").waitFor();
  await shop.restart(() => run("DROP TRIGGER full_s3_backup_queue"));
  const listBackedUp = () =>
    [...s3Bucket.objects]
      .filter(([key]) => key.includes("/receipt_"))
      .map(([, { bytes }]) => JSON.parse(bytes.toString()).receipt.id);
  await expect.poll(listBackedUp, { timeout: 10_000 }).toEqual(["R-00001"]);

  cashier = new Cashier(shop.till.page);
  run(`CREATE TRIGGER full_pieces AFTER INSERT ON s3_backup_pieces WHEN NEW.object_key LIKE '%.tar'
    BEGIN SELECT RAISE(ABORT, 'disk is full'); END`);
  await cashier.press("pos-reconciliation");
  await cashier.press("reconciliation-create");
  await cashier.get("reconciliation-warnings").getByText("Das TSE-Archiv wurde nicht gesichert.").waitFor();
  await cashier.press("dialog-pos-reconciliation-close");
  await expect.poll(countPieces, { timeout: 10_000 }).toBe(0);
  cashier = new Cashier((await shop.restart(() => run("DROP TRIGGER full_pieces"))).page);
  await openStatus();
  await cashier.get("backup-archive-not-kept").getByText("fehlt in der Datensicherung").waitFor();
  expect(await findAccessibilityFaults(cashier.page)).toEqual([]);
  await screenshot(cashier.page, "backup-incomplete");
  await cashier.press("dialog-pos-backups-close");
  await cashier.press("pos-reconciliation");
  await cashier.press("reconciliation-create");
  await cashier.get("reconciliation-report").waitFor();
  await cashier.press("dialog-pos-reconciliation-close");
  await cashier.press("pos-backups");
  await cashier.page.getByText("alle Datensicherungen hochgeladen").waitFor();
  expect([...s3Bucket.objects.keys()].filter((key) => key.endsWith(".tar"))).toHaveLength(1);
}, 90_000);
