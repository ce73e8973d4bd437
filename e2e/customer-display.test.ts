/*
 * Lets customers follow sales on a second till that serves as a display, with both tills joined
 * through a simulated sync server. The cashier works on the first till, and the effect is awaited
 * on the second; taps on the display go the opposite way. Both tills, the server and the card
 * service are started once and serve the whole file. The single test runs through idle, receipt,
 * cash, paid and card views in order and then gives the display back. Errors from the server and
 * both pages are gathered and checked at the end.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createBakeryCatalog } from "../peers/bakery/catalog";
import { fillDemoSettings } from "../peers/demo";
import { DEMO_PAIRING_CODE } from "../peers/demo-cards";
import { type SumUpPeer, startSumUp } from "../peers/sumup";
import { SyncShop } from "../peers/sync/shop";
import { type SyncServerPeer, startSyncServer } from "../peers/sync-server";
import { findAccessibilityFaults } from "./harness/axe";
import { Cashier, listGoods } from "./harness/cashier";
import { screenshot } from "./harness/screenshot";
import { type Shop, startShop } from "./harness/shop";
import { startTill, type Till } from "./harness/till";

const SIZES = [
  { width: 800, height: 480 },
  { width: 1024, height: 600 },
  { width: 1280, height: 720 },
  { width: 1280, height: 800 },
  { width: 800, height: 1280 },
];
/**
 * Prices in whole euros are left out, because rounding up must have something to add: 250 % 100 is
 * 50 and passes, 300 % 100 is 0 and doesn't.
 */
const [bread, cake] = listGoods().filter(
  ({ barcode, options, priceCents }) => barcode && !options.length && priceCents % 100,
);

let server: SyncServerPeer;
let cards: SumUpPeer;
let shop: Shop;
let second: Till;
let displayFolder: string;
let cashier: Cashier;
let display: Page;

beforeAll(async () => {
  server = await startSyncServer({ shop: new SyncShop({ catalog: createBakeryCatalog() }) });
  cards = await startSumUp({
    devices: [{ pairingCode: DEMO_PAIRING_CODE }],
    habits: { appears: [100, 100], authorises: [300, 300], recovers: [0, 0], untouchedAs: "CANCELLED" },
  });
  shop = await startShop({ syncServer: server, cards });
  displayFolder = mkdtempSync(join(tmpdir(), "kolvani-display-"));
  // The settings that join the second till to the server are written before it starts, so it comes
  // up as a member of the shop.
  await fillDemoSettings(displayFolder, { syncSettings: server.pairTill("Kasse 2") });
  second = await startTill({ dataFolder: displayFolder });
  display = second.page;
  cashier = new Cashier(shop.till.page);
  // The test scans on this till, so it first waits until categories are shown.
  await cashier
    .get(/^catalog-tile-category-/)
    .first()
    .waitFor();
});
afterAll(async () => {
  // Joined into one list, so a failure shows at once everything that went wrong on the server and
  // in both pages.
  expect([...server.faults, ...second.pageErrors, ...shop.till.pageErrors]).toEqual([]);
  // Both tills stop before the server and the card service they are connected to.
  await second.close();
  rmSync(displayFolder, { recursive: true, force: true });
  await shop.close();
  await server.close();
  await cards.close();
});

const onDisplay = (testId: string) => display.getByTestId(testId);
/**
 * Accessibility is checked once for each view, and cut parts at every size. The size is set again
 * before measuring, so the result doesn't depend on the one a screenshot leaves behind.
 */
async function look(name: string): Promise<void> {
  expect(await findAccessibilityFaults(display), name).toEqual([]);
  for (const size of SIZES) {
    await screenshot(display, `customer-display-${name}`, [size]);
    await display.setViewportSize(size);
    expect(await findCutParts(), `${name} at ${size.width}x${size.height}`).toEqual([]);
  }
}

/** What is to pay must be in sight as a whole: customers don't scroll. */
function findCutParts(): Promise<string[]> {
  // Compares each part with its parent, only at the top and bottom: in a parent from 0 to 480, a
  // part that ends at 500 is reported by its class name. A view without such parts gives an empty
  // list and passes.
  return display.locator(".summary-card, .card-panel .panel > *").evaluateAll((parts) =>
    parts
      .filter((part) => {
        const { top, bottom } = part.getBoundingClientRect();
        const { top: topLimit, bottom: bottomLimit } = part.parentElement!.getBoundingClientRect();
        return top < topLimit || bottom > bottomLimit;
      })
      .map(({ className }) => className),
  );
}

test("customers follow a sale on a second till, dismiss their receipt, and the till gets its display back", async () => {
  // The second till is first operated like any other, to turn it into the display.
  const helper = new Cashier(display);
  await helper.press("pos-settings");
  await helper.press("settings-section-customerdisplay");
  await helper.press("display-activate");
  await helper.press("display-activate-confirm");
  await onDisplay("display-idle").waitFor();
  expect(await display.evaluate(() => document.fullscreenElement !== null)).toBe(true);
  // Neither the till beneath nor its messages can be reached.
  expect(await display.locator("body > :not([inert])").count()).toBe(1);
  // Escape, going back and reloading are what could end the display by accident. It has to be
  // there after all three.
  await display.keyboard.press("Escape");
  // Going back may fail when there is nowhere to go. Only the state afterwards matters, so the
  // error is dropped.
  await display.goBack().catch(() => {});
  await display.reload();
  await display.locator(".marquee .card").first().waitFor();
  await look("idle");

  await cashier.scan(bread!.barcode);
  // The goods were scanned on the other till, so the name appearing here shows that the sale has
  // come across.
  await onDisplay("display-receipt").getByText(bread!.name, { exact: true }).waitFor();
  await cashier.scan(cake!.barcode);
  await onDisplay("display-receipt").getByText(cake!.name, { exact: true }).waitFor();
  await look("receipt");
  await cashier.press("receipt-action-cash");
  await cashier.typeAmount(5_000);
  // 5,000 cents are 50 euros. With goods at 250 and 320 cents, 4,430 remain, which is 44.3 and is
  // shown as "44,30" with a comma.
  const change = (5_000 - bread!.priceCents - cake!.priceCents) / 100;
  await expect.poll(() => onDisplay("display-change").textContent()).toBe(`${change.toFixed(2).replace(".", ",")} €`);
  await look("cash");
  await cashier.press("dialog-cash-checkout-complete");
  await onDisplay("display-paid").locator("img").waitFor();
  await look("paid");
  await onDisplay("display-paid").click();
  await onDisplay("display-idle").waitFor();
  // The customer's tap on the display has to close the receipt on the cashier's till as well.
  await cashier.get("panel-receipt-detail").waitFor({ state: "detached" });

  const [{ priceCents }, [reader]] = [bread!, [...cards.readers.values()]];
  // The next full euro: 250 / 100 is 2.5, rounded up to 3, which makes 300 cents. As whole euros
  // were filtered out above, this is more than the price.
  const roundCents = Math.ceil(priceCents / 100) * 100;
  await cashier.scan(bread!.barcode);
  await cashier.press("receipt-action-sumup");
  // The reader must be asking for the original amount before the customer changes it, so that the
  // change meets a payment under way.
  await expect.poll(() => reader!.payment?.stage).toBe("waiting");
  await look("card");
  await onDisplay("display-round-up").click();
  await expect.poll(() => onDisplay("display-card-total").textContent()).toBe(`${roundCents / 100},00 €`);
  // The reader asks again, for the new total.
  await expect.poll(() => [reader!.payment?.amountMinor, reader!.payment?.stage]).toEqual([roundCents, "waiting"]);
  cards.present();
  await onDisplay("display-paid").click();
  await cashier.get("panel-receipt-detail").waitFor({ state: "detached" });
  // One charge only, for the rounded total. The first request to the reader must have ended
  // without costing anything.
  expect(cards.ledger).toMatchObject([{ amountMinor: roundCents }]);

  await cashier.press("pos-customer-display");
  await cashier.get("display-target-12").waitFor();
  expect(await findAccessibilityFaults(cashier.page)).toEqual([]);
  // The display is ended from the cashier's till, and the other one then has to show its own
  // buttons again.
  await cashier.press("display-exit");
  await cashier.press("display-exit-confirm");
  await onDisplay("display-idle").waitFor({ state: "detached" });
  await onDisplay("pos-customer-display").waitFor();
});
