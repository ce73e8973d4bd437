/*
 * Measures the way of a scanned product from the till to the customer display, with both running
 * as separate tills on one sync server. For each product the display's page starts watching for
 * the name, then the till's page scans the code, and the difference between their two moments is
 * the result. Both moments are taken inside the pages, so the travel time of Playwright's answers
 * does not count.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { chromium } from "playwright-core";
import { listGoods } from "../e2e/harness/cashier";
import { startShop } from "../e2e/harness/shop";
import { startTill } from "../e2e/harness/till";
import { createDemoShop } from "../peers/bakery/demo-shop";
import { fillDisplaySettings } from "../peers/demo";
import { startSyncServer } from "../peers/sync-server";
import { installStopwatch, percentile95 } from "./stopwatch";

const SCANS = 40;
/** The till waits 50 ms for further changes. */
const LIMIT_MS = 50 + 150;

/** From the scanner's last key at the till until the display has painted the line, through the shop's server. */
export async function measureCustomerDisplay() {
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  const server = await startSyncServer({ shop: createDemoShop() });
  const shop = await startShop({ syncServer: server, browser });
  const dataFolder = mkdtempSync(join(tmpdir(), "kolvani-display-"));
  // The display needs its settings and its pairing in the folder before it starts there.
  await fillDisplaySettings(dataFolder, server.pairTill("Kundendisplay"));
  const display = await startTill({ dataFolder, browser });
  try {
    const { page } = shop.till;
    await installStopwatch(page);
    await installStopwatch(display.page);
    await display.page.locator(".marquee .card").first().waitFor();
    // Pictures are still arriving.
    await pause(5_000);
    const goods = listGoods().filter(({ barcode, options }) => barcode && options.length === 0);
    const times: number[] = [];
    // One product more than SCANS, since the first one is dropped later. A name that is already on
    // the receipt would count as shown at once, so no product may come twice.
    for (const { barcode, name } of goods.slice(0, SCANS + 1)) {
      // Not awaited here: the display has to be watching while the till scans.
      const shownAt = display.page.evaluate(async (line) => {
        const isShown = () =>
          [...document.querySelectorAll(".receipt-view .row .name")].some(({ textContent }) => textContent === line);
        await stopwatch.time(() => {}, isShown);
        // performance.now() counts from the start of its own page. Adding timeOrigin gives both
        // pages a common scale.
        return performance.timeOrigin + performance.now();
      }, name);
      const scannedAt = await page.evaluate((code) => {
        const at = performance.timeOrigin + performance.now();
        stopwatch.scan(code);
        return at;
      }, barcode);
      times.push((await shownAt) - scannedAt);
      await pause(100);
    }
    // Leaves out the first scan as a warm-up. Of 40 sorted times, index 20 is taken as the median.
    const warm = times.slice(1).sort((a, b) => a - b);
    const medianMs = warm[Math.floor(warm.length / 2)];
    return [{ step: "Scan → line painted on the display", medianMs, p95Ms: percentile95(warm), limitMs: LIMIT_MS }];
  } finally {
    await display.close();
    rmSync(dataFolder, { recursive: true, force: true });
    await shop.close();
    await server.close();
    await browser.close();
  }
}
