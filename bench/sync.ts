/*
 * Measures how fast a large assortment reaches the till and how quickly scans are painted
 * meanwhile. The same product rows are first written straight to SQLite, as a yardstick without
 * page or network. Then a till starts with the small catalog, the rest is put into the server's
 * shop and announced, and a scanning loop runs until products and pictures are stored. Progress is
 * read from the till's database file through a second, read-only connection.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { chromium } from "playwright-core";
import { startShop } from "../e2e/harness/shop";
import { createBakeryCatalog, createLargeCatalog } from "../peers/bakery/catalog";
import { SyncShop } from "../peers/sync/shop";
import { startSyncServer } from "../peers/sync-server";
import { openTillFolder } from "../peers/till-folder";
import { DB_NAME } from "../src/storage/schema-layout";
import { installStopwatch, type Step, summarize } from "./stopwatch";

const PRODUCTS = 10_000;
const PICTURES = 2_000;
const PAGE_ROWS = 50;
const STEP_LIMIT_MS = 50;
/** Between two goods that a cashier scans. */
const SCAN_PAUSE_MS = 100;

const [first, large] = [createBakeryCatalog(), createLargeCatalog(PRODUCTS)];
/**
 * What the large catalog has beyond the length of the small one. `at` counts from the start of
 * this rest, so its first 2,000 products keep their own `imghash`.
 */
const added = large.products
  .slice(first.products.length)
  .map((product, at) => (at < PICTURES ? product : { ...product, imghash: "" }));

/** The same rows through the same statements, with neither page nor network. */
async function timePlainRows(folder: string): Promise<number> {
  // The folder is opened before the store and the database module are loaded. Loading them also
  // ends before the clock starts.
  openTillFolder(folder);
  const { upsertProducts } = await import("../src/sales/catalog/catalog-store");
  const { closeDatabase } = await import("../src/storage/database");
  const startMs = performance.now();
  // Rows go in by 50, and the last call takes what is left.
  for (let at = 0; at < added.length; at += PAGE_ROWS) upsertProducts(added.slice(at, at + PAGE_ROWS));
  const durationMs = performance.now() - startMs;
  closeDatabase();
  return durationMs;
}

/** A chain's whole assortment arrives while the cashier sells. */
export async function measureSync() {
  const plainFolder = mkdtempSync(join(tmpdir(), "kolvani-plain-"));
  // Ends before server and browser start, so the two measurements don't compete for the machine.
  const plainMs = await timePlainRows(plainFolder);
  rmSync(plainFolder, { recursive: true });
  const shop = new SyncShop({ catalog: first });
  const server = await startSyncServer({ shop });
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  const { till, close } = await startShop({ browser, syncServer: server });
  const file = new Database(join(till.dataFolder, DB_NAME), { readonly: true });
  // A table name can't be bound as a parameter, so it is put into the text; the callers here pass
  // fixed names.
  const count = (table: string) => Number(file.prepare(`SELECT count(*) FROM ${table}`).pluck().get());
  // Looks every 20 ms, so the times may be late by about that much.
  const untilStored = async (table: string, rows: number) => {
    while (count(table) < rows) await till.page.waitForTimeout(20);
  };
  try {
    const { page } = till;
    await installStopwatch(page);
    // The small catalog must be in before the clock starts, or its rows would count as arrivals.
    await untilStored("products", first.products.length);
    await page.locator("[data-testid^=catalog-tile-category-]").first().waitFor();
    // Products without a barcode drop out. These goods come from the small catalog and can be
    // scanned from the start.
    const barcodes = first.products.flatMap(({ barcode }) => (barcode ? [String(barcode)] : [])).slice(0, 5);

    const scan = (at: number) =>
      page.evaluate(
        async (code) => {
          const getText = () => document.querySelector('[data-testid="receipt-panel"]')?.textContent;
          const before = getText();
          const step = await stopwatch.time(() => stopwatch.scan(code));
          if (getText() === before) throw new Error("The receipt shows no change");
          return step;
        },
        barcodes[at % barcodes.length]!,
      );
    // The receipt is open and its lines are there.
    for (const at of barcodes.keys()) await scan(at);

    const startMs = performance.now();
    for (const product of added) shop.put("product", product);
    for (const category of large.categories.slice(first.categories.length)) shop.put("category", category);
    // Announced once, after all rows are in the shop.
    server.announce("category", "product");
    let isArriving = true;
    // Starts at once and runs beside the waiting below, sharing only `isArriving` with it. A scan
    // under way when the flag falls is still finished and counted.
    const scanning = (async () => {
      const steps: Step[] = [];
      while (isArriving) {
        steps.push(await scan(steps.length));
        await page.waitForTimeout(SCAN_PAUSE_MS);
      }
      return steps;
    })();
    await untilStored("products", PRODUCTS);
    const rowsMs = performance.now() - startMs;
    await untilStored("pictures", PICTURES);
    // From the same start as `rowsMs`, so it includes the products' time.
    const allMs = performance.now() - startMs;
    isArriving = false;
    const steps = await scanning;
    // 9,000 rows in 3,000 ms are 3,000 a second.
    const perSecond = (durationMs: number) => (added.length / durationMs) * 1000;
    return [
      summarize(`Scan → line painted, ${steps.length} scans`, steps, STEP_LIMIT_MS),
      { step: `${added.length} products arrived`, seconds: rowsMs / 1000, rowsPerSecond: perSecond(rowsMs) },
      { step: "The same rows in plain SQLite", seconds: plainMs / 1000, rowsPerSecond: perSecond(plainMs) },
      { step: `With ${PICTURES} pictures`, seconds: allMs / 1000 },
    ];
  } finally {
    file.close();
    await close();
    await browser.close();
    await server.close();
  }
}
