/*
 * Measures whether scanning stays quick while both printers and the sync server send endlessly,
 * and whether the host's memory stays bounded. The senders start first, then the shop restarts
 * with settings that point the till at them. After that, goods are scanned at a steady pace, and
 * the host's peak memory is read before anything closes.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import Database from "better-sqlite3";
import { chromium } from "playwright-core";
import { listGoods } from "../e2e/harness/cashier";
import { startShop } from "../e2e/harness/shop";
import { openEndlessPort } from "../peers/endless-sender";
import { startSyncServer } from "../peers/sync-server";
import { DB_NAME } from "../src/storage/schema-layout";
import { installStopwatch, type Step, summarize } from "./stopwatch";

const PRODUCTS = 10_000;
/** Long enough for each of them to be tried several times. */
const SCANS = 150;
/**
 * 150 scans with this pause keep the flood going for at least 37.5 seconds.
 */
const PAUSE_MS = 250;
const LIMIT_MS = 50;
const MEMORY_LIMIT_MB = 500;

/**
 * VmHWM is the peak of resident memory in kB, as Linux reports it: 204800 becomes 200 MB. It has
 * to be read while the process lives.
 */
function readMemoryMb(pid: number): number {
  return Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]) / 1024;
}

/** Receipt printer, label printer and the shop's server all send without end. */
export async function measureSellingInAFlood() {
  const receiptPrinter = await openEndlessPort("_EPSON ");
  const labelPrinter = await openEndlessPort("030,0,0,1245,");
  const server = await startSyncServer();
  server.misbehave({ on: "events", flood: "event: heartbeat\n\n", times: Number.POSITIVE_INFINITY });
  // An array that is opened again and again and never closed: a reader that waits for the end of
  // the JSON would have to keep all of it.
  for (const on of ["product", "category", "customer", "deletedentity", "pimage", "cimage"]) {
    server.misbehave({ on, flood: "[", times: Number.POSITIVE_INFINITY });
  }
  for (const kind of ["product", "category", "customer"] as const) server.shop.put(kind, { _id: 1, name: "Neu" });

  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  const deployment = { printerRawPort: receiptPrinter.port };
  const shop = await startShop({ productCount: PRODUCTS, browser, deployment });
  try {
    const { page, host } = await shop.restart(() => {
      const file = new Database(join(shop.till.dataFolder, DB_NAME));
      const save = file.prepare("INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)");
      const label = { name: "Regal", transport: "tcp", host: "127.0.0.1", port: labelPrinter.port };
      // The receipt printer's address stands here and its port in the deployment; the label
      // printer has both in one JSON entry.
      const settings = { ...server.pairTill(), printerip: "127.0.0.1", zplprinters: JSON.stringify([label]) };
      for (const [key, value] of Object.entries(settings)) save.run(key, value);
      file.close();
    });
    await installStopwatch(page);
    // Goods with options are left out. The first five take turns, which makes 30 scans each.
    const barcodes = listGoods()
      .filter(({ barcode, options }) => barcode && options.length === 0)
      .map(({ barcode }) => barcode);
    const scans: Step[] = [];
    for (let scan = 0; scan < SCANS; scan++) {
      scans.push(await page.evaluate((code) => stopwatch.time(() => stopwatch.scan(code)), barcodes[scan % 5]!));
      await pause(PAUSE_MS);
    }
    const memoryMb = readMemoryMb(host!.pid!);
    if (memoryMb > MEMORY_LIMIT_MB) throw new Error(`The host took ${memoryMb.toFixed()} MB`);
    return [{ ...summarize("Scan → line painted", scans, LIMIT_MS), hostMemoryMb: memoryMb }];
  } finally {
    await shop.close();
    await browser.close();
    for (const peer of [receiptPrinter, labelPrinter, server]) await peer.close();
  }
}
