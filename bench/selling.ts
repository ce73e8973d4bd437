import { join } from "node:path";
import Database from "better-sqlite3";
import { chromium, type Page } from "playwright-core";
import { startShop } from "../e2e/harness/shop";
import { DB_NAME } from "../src/storage/schema-layout";

const PRODUCTS = 10_000;
const RECEIPTS = 5_000;
const RUNS = 60;
const SLOW_TSE_MS = 2_000;
const STEP_LIMIT_MS = 50;

/** Closed days, as a shop has them after some weeks. */
function addOldReceipts(dataFolder: string): void {
  const file = new Database(join(dataFolder, DB_NAME));
  const line = { productId: "1", name: "Kräutertee", qty: 2, price: 3.5, taxRate: 7, rebatePct: 0 };
  const lines = JSON.stringify([1, 2, 3, 4].map((id) => ({ ...line, id: String(id) })));
  file.exec("INSERT INTO reconciliations (id, created_at) VALUES (1, '2026-01-01T20:00:00.000Z')");
  file
    .prepare(
      `INSERT INTO receipts (id, status, currency, total, lines_json, created_at, completed_at, payment_method,
         reconciliation_id, synced)
       SELECT 'A-' || value, 'paid', 'EUR', 28, ?, '2026-01-01T08:00:00.000Z', '2026-01-01T08:01:00.000Z', 'cash', 1, '1'
       FROM json_each(?)`,
    )
    .run(lines, JSON.stringify(Array.from({ length: RECEIPTS }, (_, id) => id)));
  file.close();
}

/** Until the browser has painted what a press or a scan brought, on the page's own clock. */
async function timeSteps(page: Page, barcodes: readonly string[]) {
  return page.evaluate(
    async ({ barcodes, runs }) => {
      const untilPainted = () =>
        new Promise<void>((resolve) =>
          requestAnimationFrame(() => {
            const { port1, port2 } = new MessageChannel();
            port1.onmessage = () => resolve();
            port2.postMessage(null);
          }),
        );
      const scan = (code: string) => {
        for (const key of [...code, "Enter"]) {
          document.body.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
        }
      };
      const getText = () => document.querySelector('[data-testid="receipt-panel"]')?.textContent;
      const times = async (act: (run: number) => void) => {
        const measured: number[] = [];
        for (let run = 0; run < runs; run++) {
          const before = getText();
          const startMs = performance.now();
          act(run);
          await untilPainted();
          measured.push(performance.now() - startMs);
          if (getText() === before) throw new Error("The receipt shows no change");
        }
        return measured.sort((a, b) => a - b)[Math.floor(runs * 0.95)]!;
      };
      const tiles = document.querySelectorAll<HTMLElement>('[data-testid^="catalog-tile-product-"]');
      const tap = await times((run) => tiles[run % 2]!.click());
      // Known goods count up, so that the receipt keeps its length.
      const scanned = await times((run) => scan(barcodes[run % barcodes.length]!));
      return { tap, scanned };
    },
    { barcodes, runs: RUNS },
  );
}

export async function measureSelling() {
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  const shop = await startShop({ productCount: PRODUCTS, browser });
  try {
    await shop.till.close();
    addOldReceipts(shop.till.dataFolder);
    const file = new Database(join(shop.till.dataFolder, DB_NAME), { readonly: true });
    const barcodes = file
      .prepare("SELECT barcode FROM products WHERE barcode <> '' ORDER BY id DESC LIMIT 200")
      .pluck();
    const codes = barcodes.all() as string[];
    file.close();
    const { page } = await shop.restart();
    // tsx wraps named functions in a helper that the page doesn't know.
    await page.evaluate("globalThis.__name = (named) => named");
    await page.locator('[data-testid^="catalog-tile-category-"]').first().click();
    await page.locator('[data-testid^="catalog-tile-product-"]').first().waitFor();
    shop.tse.setFaults({ delayMs: SLOW_TSE_MS });

    const rows: Record<string, unknown>[] = [];
    let [tapLimitMs, scanLimitMs] = [STEP_LIMIT_MS, STEP_LIMIT_MS];
    for (const lineCount of [5, 200]) {
      const lines = page.locator('[data-testid^="receipt-line-"]');
      for (let at = await lines.count(); at < lineCount; at++) {
        await page.keyboard.type(codes[at]!);
        await page.keyboard.press("Enter");
      }
      const { tap, scanned } = await timeSteps(page, codes.slice(0, 3));
      rows.push({ step: `Tile tap → line painted, ${lineCount} lines`, p95Ms: tap, limitMs: tapLimitMs });
      rows.push({ step: `Scan → line painted, ${lineCount} lines`, p95Ms: scanned, limitMs: scanLimitMs });
      [tapLimitMs, scanLimitMs] = [tap * 1.2, scanned * 1.2];
    }
    return rows;
  } finally {
    await shop.close();
    await browser.close();
  }
}
