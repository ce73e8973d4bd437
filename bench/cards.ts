/*
 * Measures how long the till takes to show a card payment as paid, once with webhooks arriving and
 * once without, when it depends on its own asking. A card peer with fixed delays plays reader and
 * bank, and a broker carries its webhooks. The shop is started, closed, paired with the reader
 * from this process and started again, since the pairing is written into the till's own folder.
 * Then the same product is sold 20 times in each of the two modes.
 */
import { chromium } from "playwright-core";
import { Cashier, listGoods } from "../e2e/harness/cashier";
import { startShop } from "../e2e/harness/shop";
import { https } from "../host/modules/https";
import { pairDemoReader } from "../peers/demo-cards";
import { type SumUpPeer, startSumUp } from "../peers/sumup";
import { openTillFolder } from "../peers/till-folder";
import { startWebhookBroker } from "../peers/webhook-broker";
import { setDeployment } from "../src/platform/deployment";
import { closeDatabase } from "../src/storage/database";
import { percentile95 } from "./stopwatch";

const SALES = 20;
/**
 * The peer's device and the pairing call must use the same code.
 */
const PAIRING_CODE = "BENCH123";
/** Reader and bank; no till can shorten it. */
const AUTHORISES_MS = 1_000;
/** The till asks every 2 s by itself. */
const LIMITS_MS = { once: 500, never: 2_500 };

async function sell(cashier: Cashier, cards: SumUpPeer, barcode: string): Promise<number> {
  await cashier.press("receipt-nav-start");
  await cashier.scan(barcode);
  await cashier.press("receipt-action-sumup");
  // Tries again after a random 10 to 510 ms. With a fixed wait the card could meet the till's
  // two-second rhythm at the same point in every sale, and the times would show one phase instead
  // of the spread.
  while (!cards.present()) await cashier.page.waitForTimeout(10 + Math.random() * 500);
  const presentedAt = Date.now();
  await cashier.get("panel-receipt-detail").waitFor();
  // Both times come from this process's clock. If the receipt appears 1,800 ms after the card, 800
  // ms count for the till.
  const waitedMs = Date.now() - presentedAt - AUTHORISES_MS;
  // The panel has to go, or the next sale would find it open and stop its clock too early.
  await cashier.press("panel-receipt-detail-close");
  return waitedMs;
}

/** From the bank's yes to the receipt that the cashier sees as paid. */
export async function measureCardPayments() {
  const broker = await startWebhookBroker(process.platform === "linux" ? "127.88.0.1" : undefined);
  const cards = await startSumUp({
    devices: [{ pairingCode: PAIRING_CODE }],
    habits: { appears: [100, 100], authorises: [AUTHORISES_MS, AUTHORISES_MS] },
    sendWebhook: broker.send,
  });
  const deployment = { sumUpApiOrigin: cards.url, sumUpAffiliateKey: "sup_afk_bench" };
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  const shop = await startShop({ browser, deployment });
  try {
    await new Cashier(shop.till.page).press("receipt-nav-start");
    await shop.till.close();
    // From here until closeDatabase this process works on the till's data itself, so the till must
    // be closed before and may start again only afterwards.
    openTillFolder(shop.till.dataFolder, https);
    setDeployment(deployment);
    const { merchantCode, apiKey } = cards;
    await pairDemoReader({ merchantCode, apiKey, webhook: "https://hooks.test/", ...broker.access }, PAIRING_CODE);
    closeDatabase();
    const cashier = new Cashier((await shop.restart()).page);
    await cashier.holdAndConfirm("receipt-action-cancel");

    const goods = listGoods().find(
      ({ priceCents, barcode, options }) => priceCents > 100 && barcode && !options.length,
    );
    const rows = [];
    for (const [webhooks, limitMs] of Object.entries(LIMITS_MS) as [keyof typeof LIMITS_MS, number][]) {
      // Holds for the sales that follow, until the next mode sets it anew.
      cards.setMishaps({ webhooks });
      const times: number[] = [];
      for (let sale = 0; sale < SALES; sale++) times.push(await sell(cashier, cards, goods!.barcode));
      const step = `Card accepted → receipt shown as paid, ${webhooks === "once" ? "with" : "without"} webhook`;
      // With 20 sorted times the median is the one at index 10, the upper of the two in the
      // middle. toSorted leaves the list itself as it was.
      rows.push({ step, medianMs: times.toSorted((a, b) => a - b)[SALES / 2], p95Ms: percentile95(times), limitMs });
    }
    return rows;
  } finally {
    await shop.close();
    await browser.close();
    await cards.close();
    await broker.close();
  }
}
