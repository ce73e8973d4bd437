/*
 * Drives a till through its screens against a local S3 bucket and compares what arrives there with
 * the till's own database file. Both tests share one shop and one bucket and depend on their
 * order: the first saves working credentials and ends in the settings, where the second begins.
 * The second sells while uploads fail and the till is restarted, then waits for signatures and an
 * empty queue before it compares.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type S3BucketPeer, type S3Mishap, startS3Bucket } from "../peers/s3-bucket";
import { mapReceiptRow } from "../src/sales/receipt-rows";
import type { Receipt } from "../src/sales/types";
import { DB_NAME } from "../src/storage/schema-layout";
import { findAccessibilityFaults } from "./harness/axe";
import { Cashier, listGoods } from "./harness/cashier";
import { screenshot, USUAL_SIZES } from "./harness/screenshot";
import { type Shop, startShop } from "./harness/shop";

/** KILLS=30 gives a longer day. */
const KILLS = Number(process.env.KILLS ?? 3);
const SALES_BETWEEN_KILLS = 4;
const LATEST_KILL_MS = 150;
const WAIT = { interval: 500 };
const MISHAPS: S3Mishap[] = ["AccessDenied", "SlowDown", "cut", "cut-after-storing"];

/**
 * A scan alone can sell these: they have a barcode and no options to choose from.
 */
const GOODS = listGoods().filter(({ barcode, options }) => barcode && options.length === 0);

let bucket: S3BucketPeer;
let shop: Shop;

beforeAll(async () => {
  bucket = await startS3Bucket();
  shop = await startShop({ deployment: bucket.deployment });
});
// Either may be undefined if the setup failed half-way. The shop goes first, so that its till
// doesn't outlive the bucket it uploads to.
afterAll(async () => {
  await shop?.close();
  await bucket?.close();
});

const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(Math.random() * items.length)]!;

function readTill<Row>(sql: string): Row[] {
  // Opened anew for each query and closed again, so that no handle stays open across a restart of
  // the till.
  const file = new Database(join(shop.till.dataFolder, DB_NAME), { readonly: true });
  try {
    return file.prepare(sql).all() as Row[];
  } finally {
    file.close();
  }
}

const countOpen = () => readTill("SELECT id FROM s3_backup_queue").length;

/** The latest document of each receipt. */
function readBackups(): Map<string, Receipt> {
  // Sorts by what stands between the first and second underscore of the key. A Map keeps the last
  // value of a repeated id, so the later document of a receipt replaces the earlier one. Settings
  // documents have no receipt and are filtered out.
  const documents = [...bucket.objects].sort(([a], [b]) => (a.split("_")[1]! < b.split("_")[1]! ? -1 : 1));
  const receipts = documents.map(([, { bytes }]) => JSON.parse(bytes.toString()).receipt).filter(Boolean);
  return new Map(receipts.map((receipt: Receipt) => [receipt.id, receipt]));
}

test("a bucket is set up, and the app bar tells what has not arrived there", async () => {
  const { page } = shop.till;
  const cashier = new Cashier(page);
  await cashier.press("pos-backups");
  await page.getByText("Nicht konfiguriert").first().waitFor();
  await cashier.press(page.getByRole("dialog").getByRole("button", { name: "Einstellungen" }));
  // The space, the scheme and the last slash are typed on purpose: the keys checked at the end
  // must still begin with plain "kasse-1/".
  await cashier.get("s3-bucket").fill(` s3://${bucket.bucket}/kasse-1/`);
  await cashier.get("s3-accessKey").fill(bucket.accessKey);
  // A wrong secret makes the first save fail, which leaves uploads outstanding for the status
  // dialog below.
  await cashier.get("s3-secretKey").fill("vertippt");
  await cashier.press("s3-save");
  await page.getByText("Der Zugriffsschlüssel oder der geheime Schlüssel stimmt nicht.").waitFor();
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await screenshot(page, "backup-settings");
  await cashier.press("settings-back");
  for (const size of USUAL_SIZES) {
    await page.setViewportSize(size);
    await cashier.press("pos-backups");
    await page.getByText("Uploads ausstehend").waitFor();
    expect(await findAccessibilityFaults(page)).toEqual([]);
    await screenshot(page, "backup-status", [size]);
    await cashier.press("dialog-pos-backups-close");
  }
  await page.setViewportSize(USUAL_SIZES[0]!);
  await cashier.press("pos-settings");
  await cashier.press("settings-section-importexport");
  await cashier.get("s3-secretKey").fill(bucket.secretKey);
  await cashier.press("s3-save");
  await page.getByText("Warteschlange leer — alle Datensicherungen hochgeladen.").waitFor();
  // Nothing has been sold yet, so only settings may have arrived, in a folder for year and month.
  expect([...bucket.objects.keys()].every((key) => /^kasse-1\/\d{4}-\d\d\/settings_/.test(key))).toBe(true);
});

test("a day with a failing bucket, in which the power fails, ends with every receipt in the bucket", {
  timeout: 300_000 + KILLS * 60_000,
}, async () => {
  const { till } = shop;
  let cashier = new Cashier(till.page);
  await cashier.press("settings-back");
  // Four mishaps share a chance of 0.4, so each comes with 0.1.
  bucket.setMishaps(() => (Math.random() < 0.4 ? pick(MISHAPS) : "none"));

  const sell = async () => {
    for (let line = 0; line < 2; line++) await cashier.scan(pick(GOODS).barcode);
    if (Math.random() < 0.2) {
      await cashier.holdAndConfirm("receipt-action-cancel");
      await cashier.get("receipt-nav-start").waitFor();
    } else {
      await cashier.payCash();
      await cashier.press("panel-receipt-detail-close");
    }
  };
  /** The worst moment comes every day: the TSE has signed, and the till doesn't know it. */
  const signUnheard = async () => {
    // Waits for the open transaction before setting the mishap, so that it hits the end of the
    // transaction and not its start. Once the set is empty, the TSE has finished.
    const { openTransactions } = shop.tse.unit;
    await expect.poll(() => openTransactions.size).toBe(1);
    shop.tse.setMishap("silent-after-signing");
    await cashier.press("dialog-cash-checkout-complete");
    await expect.poll(() => openTransactions.size).toBe(0);
  };
  for (let kill = 0; kill < KILLS; kill++) {
    for (let sale = 0; sale < SALES_BETWEEN_KILLS; sale++) await sell();
    await cashier.scan(pick(GOODS).barcode);
    await cashier.press("receipt-action-cash");
    // The first kill always meets the signed but unheard receipt; later ones fall at random within
    // 150 ms of the last press.
    if (kill === 0) await signUnheard();
    else {
      await cashier.press("dialog-cash-checkout-complete");
      await cashier.page.waitForTimeout(Math.random() * LATEST_KILL_MS);
    }
    // A restart brings a new page, so the old cashier can't be used any more. The mishap ends with
    // it, or later signatures would stay unheard too.
    cashier = new Cashier((await shop.restart(() => shop.tse.setMishap("none"))).page);
  }
  await sell();

  bucket.setMishaps(() => "none");
  const isSigned = ({ tse_finish_json }: { tse_finish_json: string }) => Boolean(tse_finish_json);
  const completed = "SELECT * FROM receipts WHERE status IN ('paid', 'cancelled') ORDER BY id";
  // Receipts interrupted by a kill get their signature later. Comparing before that would read
  // rows that still change.
  await expect.poll(() => readTill<{ tse_finish_json: string }>(completed).every(isSigned), WAIT).toBe(true);
  await cashier.press("pos-backups");
  await expect
    .poll(async () => {
      const retry = cashier.get("dialog-pos-backups-retry");
      // Asked first, because a click on a disabled button would wait instead of letting the poll
      // count again.
      if (await retry.isEnabled()) await retry.click();
      return countOpen();
    }, WAIT)
    .toBe(0);

  const receipts = readTill<Parameters<typeof mapReceiptRow>[0]>(completed).map((row) => mapReceiptRow(row)!);
  // With the defaults, 3 × 4 sales between kills and the last one make at least 13, whatever
  // became of the interrupted ones.
  expect(receipts.length).toBeGreaterThan(KILLS * SALES_BETWEEN_KILLS);
  // What lines hold of pictures stays at the till.
  const stored = receipts.map(({ lines, ...receipt }) => {
    return { ...receipt, lines: lines.map(({ imageUri: _picture, ...line }) => line) };
  });
  // The round trip through JSON drops undefined fields, as it did for the uploaded documents. Both
  // sides are ordered by id.
  expect([...readBackups().values()].sort((a, b) => (a.id < b.id ? -1 : 1))).toEqual(
    JSON.parse(JSON.stringify(stored)),
  );
  expect(shop.till.pageErrors).toEqual([]);
});
