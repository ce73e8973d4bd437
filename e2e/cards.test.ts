/*
 * Drives a till in a browser against a simulated card service and follows card payments from
 * entering the account to paid, declined, cancelled and surplus charges. The service is started
 * before each test because the shop is then given its address or the service itself. Each test
 * opens its own shop and stores it in the shared variables, which the helpers and the teardown
 * read. What the customer does at the reader is played through the service, while the cashier's
 * side goes through the page. Results are read from the page, from the service's ledger and, in
 * one test, from the till's database file.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import type { Locator, Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { DEMO_PAIRING_CODE } from "../peers/demo-cards";
import { type SumUpPeer, startSumUp } from "../peers/sumup";
import { DB_NAME } from "../src/storage/schema-layout";
import { findAccessibilityFaults } from "./harness/axe";
import { Cashier, listGoods } from "./harness/cashier";
import { screenshot } from "./harness/screenshot";
import { type Shop, startShop } from "./harness/shop";

/**
 * Goods above 100 cents that have a barcode and no options, so one scan puts them on the receipt
 * without a choice of variant. A price of exactly 100 is left out.
 */
const DEAR_GOODS = listGoods().filter(
  ({ priceCents, options, barcode }) => priceCents > 100 && barcode && !options.length,
);
const PAIRING_CODE = "ABCD1234";

let cards: SumUpPeer;
let shop: Shop;
let cashier: Cashier;

/**
 * Hands over only the service's address and an affiliate key, not the service itself, so the
 * account still has to be entered in the settings, as pairReader does. The tests that pass `cards`
 * to startShop skip that step and go straight to selling.
 */
async function openShop(): Promise<void> {
  const deployment = { sumUpApiOrigin: cards.url, sumUpAffiliateKey: "sup_afk_test" };
  shop = await startShop({ deployment });
  cashier = new Cashier(shop.till.page);
}

beforeEach(async () => {
  // Both long times are 60 * 60,000 ms, an hour, far longer than a test runs. The first reader
  // therefore stays unconfirmed until a test calls confirmPairings, and a payment waits until a
  // test presents a card or gives it up.
  cards = await startSumUp({
    devices: [{ pairingCode: PAIRING_CODE, confirmsMs: 60 * 60_000 }, { pairingCode: DEMO_PAIRING_CODE }],
    habits: { appears: [300, 300], authorises: [800, 800], patienceMs: 60 * 60_000 },
  });
});

afterEach(async () => {
  expect(shop.till.pageErrors).toEqual([]);
  // The shop closes before the service it talks to, so the till doesn't run into a dead connection
  // while it shuts down.
  await shop.close();
  await cards.close();
});

/**
 * Completes the test id, so "apiKey" fills the field "sumup-apiKey". It reads `cashier` when
 * called, so a shop must be open by then.
 */
const fill = (name: string, text: string) => cashier.get(`sumup-${name}`).fill(text);

/**
 * The name serves twice: as the message of a failed accessibility check and as the end of the
 * screenshot's name.
 */
async function checkLook(page: Page, name: string): Promise<void> {
  expect(await findAccessibilityFaults(page), name).toEqual([]);
  await screenshot(page, `cards-${name}`);
}

/** The form is longer than the window, and its button stands at the end. */
async function expectInSight(part: Locator): Promise<void> {
  // Polled because the page may still be scrolling. The box is measured from the top of the
  // window: in a window 600 high, a part at y = 580 with a height of 40 ends at 620 and doesn't
  // count as in sight.
  await expect
    .poll(async () => {
      const { y, height } = (await part.boundingBox())!;
      return y >= 0 && y + height <= cashier.page.viewportSize()!.height;
    })
    .toBe(true);
}

/**
 * Starts outside the settings and ends inside them, in the card section. It returns once the
 * button is pressed, without waiting for the reader to be listed, so callers wait for the status
 * themselves.
 */
async function pairReader(): Promise<void> {
  await cashier.press("pos-settings");
  await cashier.press("settings-section-sumup");
  await fill("merchantCode", cards.merchantCode);
  await fill("apiKey", cards.apiKey);
  await cashier.press("sumup-save");
  // The account must be accepted before a reader can be added to it.
  await cashier.get("sumup-connected").waitFor();
  // Typed as "abcd-1234" although the service knows the code in capitals and without a hyphen, so
  // pairing succeeds only if the spelling is evened out on the way.
  await fill("pairingCode", `${PAIRING_CODE.toLowerCase().slice(0, 4)}-${PAIRING_CODE.slice(4)}`);
  await fill("readerName", "Theke");
  await cashier.press("sumup-add-reader");
}

test("an account is connected only when the service accepts it, and a paired reader is never lost", async () => {
  await openShop();
  const { page } = cashier;
  await cashier.press("pos-settings");
  await cashier.press("settings-section-sumup");
  // This key lacks the prefix the form asks for and gets the form's own message. The later one has
  // the prefix but isn't the account's key, so its refusal carries the service's 401.
  await fill("merchantCode", "mkol");
  await fill("apiKey", "key");
  await cashier.press("sumup-save");
  await page.getByText("Der API-Schlüssel muss mit sup_sk_ beginnen").waitFor();
  await checkLook(page, "form-errors");
  await expectInSight(cashier.get("sumup-merchantCode"));
  await fill("merchantCode", cards.merchantCode);
  await fill("apiKey", "sup_sk_wrong");
  await cashier.press("sumup-save");
  const refusal = page.getByText("[HTTP 401]");
  await refusal.waitFor();
  await expectInSight(refusal);
  // Starts the page afresh, because pairReader opens the settings from the beginning.
  await page.reload();

  await pairReader();
  await page.getByText("Status: Noch nicht am Gerät bestätigt").waitFor();
  // The code is spent, and the list can't be read.
  cards.setFaults({ failStatus: 500, times: 2 });
  await page.reload();
  await cashier.press("pos-settings");
  await cashier.press("settings-section-sumup");
  // The faults end before the list is refreshed by hand, and the reader is confirmed in between,
  // so this one click has to bring back both the reader and its new status.
  cards.setFaults({});
  cards.confirmPairings();
  await page.getByRole("button", { name: "Terminals aktualisieren" }).click();
  await page.getByText("Status: Gekoppelt").waitFor();
  // Nobody has chosen the reader in this test, so it must have been selected on its own.
  await page.getByRole("button", { name: "Ausgewählt" }).waitFor();
  await checkLook(page, "form-connected");
});

test("a card sale is declined, tried again and paid, in German and in English", async () => {
  await openShop();
  const { page } = cashier;
  await pairReader();
  await page.getByText("Status: Noch nicht am Gerät bestätigt").waitFor();
  cards.confirmPairings();
  // Each round begins with the settings open: the first finds them as pairReader left them, the
  // second through the last line of the loop.
  for (const [language, waiting, declined] of [
    ["de", "Warten auf Karte", "Es wurde nichts abgebucht"],
    ["en", "Waiting for Card", "Nothing was charged"],
  ] as const) {
    await cashier.press("settings-section-baseinfo");
    await cashier.press(`language-${language}`);
    await page.reload();
    await cashier.press("receipt-nav-start");
    await cashier.scan(DEAR_GOODS[0]!.barcode);
    const card = cashier.get("receipt-action-sumup");
    // Nobody refreshes anything: the till finds out by itself that the reader is there.
    await expect.poll(() => card.isEnabled()).toBe(true);
    // The same button serves the second attempt further down. The goods aren't scanned again, so
    // the receipt must have outlived the decline.
    await cashier.press(card);
    await page.getByText(waiting).waitFor();
    if (language === "de") await screenshot(page, "cards-waiting");
    // The card is presented just once, so the waiting text has to be there first. The later test
    // that doesn't wait for the text polls instead.
    expect(cards.present({ isDeclined: true })).toBe(true);
    await page.getByText(declined).waitFor();
    if (language === "de") await screenshot(page, "cards-declined");

    await cashier.press(card);
    await page.getByText(waiting).waitFor();
    expect(cards.present()).toBe(true);
    await cashier.get("panel-receipt-detail").waitFor();
    await cashier.press("pos-settings");
  }
  // One entry for each language: at a price of 250 the ledger must be [250, 250]. Had a declined
  // attempt been charged, there would be more.
  expect(cards.ledger.map(({ amountMinor }) => amountMinor)).toEqual(Array(2).fill(DEAR_GOODS[0]!.priceCents));
});

test("a customer who pays in cash after all waits for nothing but the proof that the card was not charged", async () => {
  shop = await startShop({ cards });
  cashier = new Cashier(shop.till.page);
  // No pairing is needed here, since the shop was started with the service itself.
  const { page } = cashier;
  await cashier.press("receipt-nav-start");
  await cashier.scan(DEAR_GOODS[0]!.barcode);
  const card = cashier.get("receipt-action-sumup");
  await expect.poll(() => card.isEnabled()).toBe(true);
  await cashier.press(card);
  await page.getByText("Warten auf Karte").waitFor();

  // The reader goes on asking while the till starts anew, and so does the till.
  await page.reload();
  await page.getByText("Warten auf Karte").waitFor();
  await screenshot(page, "cards-resumed");

  // It shows for some seconds only.
  const isTold = page.getByText("Die Karte wurde nicht belastet").waitFor();
  await cashier.press("receipt-close");
  await screenshot(page, "cards-given-up");
  // The wait was begun before the receipt was closed and is only collected here. Begun now, it
  // could miss a message that came and went during the screenshot.
  await isTold;
  await screenshot(page, "cards-free-again");
  await cashier.payCash();
  expect(cards.ledger).toEqual([]);
  // Concluded from the service's silence, which takes far longer, it would have no status.
  const file = new Database(join(shop.till.dataFolder, DB_NAME), { readonly: true });
  // `->>` yields the bare text instead of JSON with its quotes, and `pluck` yields the value
  // instead of a row object, so the comparison is with a plain string.
  expect(file.prepare("SELECT raw_json ->> 'status' FROM sumup_transactions").pluck().get()).toBe("CANCELLED");
  file.close();
});

test("without an affiliate key, settings and status say that nobody can pay by card", async () => {
  shop = await startShop({ cards, deployment: { sumUpAffiliateKey: "" } });
  cashier = new Cashier(shop.till.page);
  const { page } = cashier;
  // A locator searches anew each time it is used, so this one finds the warning first in the
  // status dialog and later in the settings.
  const warning = page.getByText("Dieser Kasse fehlt der Affiliate-Schlüssel");
  await cashier.press("pos-payment-terminal");
  await warning.waitFor();
  await screenshot(page, "cards-no-affiliate-status");
  await page.getByText("Schließen").click();
  await cashier.press("pos-settings");
  await cashier.press("settings-section-sumup");
  await warning.waitFor();
  await screenshot(page, "cards-no-affiliate-settings");
});

test("a charge that turns up after the customer has paid in cash is told until somebody has refunded it", async () => {
  shop = await startShop({ cards });
  cashier = new Cashier(shop.till.page);
  await cashier.press("receipt-nav-start");
  await cashier.scan(DEAR_GOODS[0]!.barcode);
  const card = cashier.get("receipt-action-sumup");
  await expect.poll(() => card.isEnabled()).toBe(true);
  await cashier.press(card);
  // Keeps presenting the card until a payment takes it, which makes waiting for the text on the
  // page unnecessary.
  await expect.poll(() => cards.present()).toBe(true);
  await cashier.get("panel-receipt-detail").waitFor();

  // As the till would have left it had the service known nothing of the payment.
  const { page } = await shop.restart(() => {
    const file = new Database(join(shop.till.dataFolder, DB_NAME));
    file
      .prepare("UPDATE sumup_transactions SET status = 'cancelled', raw_json = NULL, watched_since = ?")
      .run(new Date().toISOString());
    file.exec("UPDATE receipts SET payment_method = 'cash'");
    file.close();
  });
  // The restart hands back another page, and the old cashier would go on pressing buttons on the
  // former one.
  cashier = new Cashier(page);
  const warning = page.getByText("zu viel abgebucht");
  await warning.waitFor();
  await screenshot(page, "cards-surplus-message");
  await cashier.press("pos-payment-terminal");
  await cashier.get("payment-terminal-surplus-done").waitFor();
  await checkLook(page, "surplus");
  await cashier.press("payment-terminal-surplus-done");
  // Waits for the entry to leave the page, as the refund has just been marked as done.
  await page.getByText("Zu erstatten").waitFor({ state: "detached" });
});
