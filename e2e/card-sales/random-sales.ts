/*
 * Plays random card sales on one till process against a local card service and message broker, and
 * describes where their books differ. Each sale rings up a receipt, starts the payment and lets
 * customer, cashier, network and power cuts interfere at the same time. Then the faults are
 * lifted, the receipt is settled as a cashier would, and the service's ledger is compared with the
 * till's receipts. The first sale with a difference ends the series; after a clean series, one
 * more card payment shows whether the reader is still usable.
 */
import { randomBytes } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type SumUpMishaps, type SumUpPeer, startSumUp } from "../../peers/sumup";
import { startWebhookBroker } from "../../peers/webhook-broker";
import { createRandom, type Random } from "../harness/random";
import { TillProcess } from "./till-process";

/** A reader that doesn't tell what it does can keep a receipt for ten minutes when the till is killed. */
const NOT_SETTLED_AFTER_MS = 800_000;
/** Until a charge is found that the service had lost sight of. */
const NOT_FOUND_AFTER_MS = 100_000;
/** Nobody waits so long. */
const FOREVER_MS = 24 * 60 * 60_000;
const BOOT_MS = 10_000;

/** Not Node's own: its time goes on by itself. */
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const after = (random: Random, longestMs: number) => sleep(random.next() * longestMs);

/**
 * What one till's sales share. Forgetfulness and mishaps are set anew for each sale, while the
 * count of refunds carries over.
 */
interface Shop {
  till: TillProcess;
  cards: SumUpPeer;
  random: Random;
  /** The service knows nothing of a finished payment for longer than anybody can wait: a second charge is possible. */
  isForgetful: boolean;
  /** Of each sale, whatever else happens. */
  mishaps: Partial<SumUpMishaps>;
  /** Charges that the cashier had to refund so far. */
  refunds: number;
}

/** Sales with everything that can happen to them, one after the other; answers what till and card service disagree on. */
export async function sellAtRandom(tills: Set<TillProcess>, seed: number, count: number): Promise<string[]> {
  const random = createRandom(seed);
  // Out of sixteen million addresses: tills know only one port.
  const broker = await startWebhookBroker(`127.${[...randomBytes(3)].join(".")}`);
  // Seeds 1 to 4 meet all four combinations: 1 has only reader states, 2 only checkout ids, 3
  // neither and 4 both.
  const cards = await startSumUp({
    devices: [{ pairingCode: "ABCD1234" }],
    // By turns, so that even a short run meets each kind.
    hasCheckoutIds: seed % 2 === 0,
    hasReaderStates: seed % 4 < 2,
    sendWebhook: broker.send,
    habits: {
      appears: [200, 2_000],
      authorises: [200, 2_000],
      hearsTerminate: [50, 300],
      recovers: [0, 5_000],
      patienceMs: 60_000,
      untouchedAs: random.pick(["CANCELLED", "FAILED", "missing"] as const),
      random: random.next,
    },
  });
  const dataFolder = mkdtempSync(join(tmpdir(), "kolvani-cards-"));
  const deployment = { sumUpApiOrigin: cards.url, sumUpAffiliateKey: "sup_afk_test" };
  const till = new TillProcess({ dataFolder, deployment });
  // Being in this set is what moves the till's time on. Without it, timers in the till would never
  // fire.
  tills.add(till);
  try {
    till.start();
    const { merchantCode, apiKey } = cards;
    const account = { merchantCode, apiKey, pairingCode: "ABCD1234", webhook: "https://hooks.test/", ...broker.access };
    await till.call("connect", account);
    const shop = { till, cards, random, isForgetful: false, mishaps: {}, refunds: 0 };
    const problems: string[] = [];
    // Stops at the first problem, as its charges would show up again in each later comparison.
    for (let sale = 0; sale < count && problems.length === 0; sale++) {
      const happened = await sellOnce(shop);
      const endMs = Date.now() + NOT_FOUND_AFTER_MS;
      let differences = await compare(shop);
      // Only a forgetful service gets more time: the till may find the charge later, so a
      // difference counts only if it lasts 100 seconds. Otherwise the first comparison decides.
      while (shop.isForgetful && differences.length > 0 && Date.now() < endMs) {
        await sleep(1_000);
        differences = await compare(shop);
      }
      problems.push(...differences.map((problem) => `seed ${seed}, sale ${sale}: ${problem}\n${happened}`));
    }
    if (problems.length === 0)
      problems.push(...(await findBlockedReader(shop)).map((problem) => `seed ${seed}: ${problem}`));
    return problems;
  } finally {
    // Leaves the shared time first, then dies before the services it talks to. The folder goes
    // last, when no process has the database open.
    tills.delete(till);
    await till.kill();
    await cards.close();
    await broker.close();
    rmSync(dataFolder, { recursive: true, force: true });
  }
}

async function sellOnce(shop: Shop): Promise<string> {
  const { till, cards, random } = shop;
  const story: string[] = [];
  const startedAt = Date.now();
  const tell = (text: string) => story.push(`  +${Date.now() - startedAt} ${text}`);
  // Emptied in place, because the output listeners of the till keep writing to this same array.
  till.log.length = 0;
  shop.isForgetful = false;
  const isSlow = random.isLikely(0.5);
  // Kept in the shop, so that trouble which comes later can add to the slowness instead of
  // replacing it.
  shop.mishaps = isSlow
    ? { hidesEndedForMs: random.next() * 15_000, webhooks: random.pick(["once", "never"] as const) }
    : {};
  cards.setMishaps(shop.mishaps);

  // Counted in cents: a draw of 2,350 gives 24.50, and the lowest price is 1.00.
  const id = await till.call("ring", (100 + random.below(9_900)) / 100);
  if (!id) throw new Error(`No receipt: ${JSON.stringify(await till.call("look"))}`);
  tell(`receipt ${id}`);
  // Not awaited, so the trouble can already be there when the payment starts.
  if (random.isLikely(0.2)) void misbehave(shop, tell);
  await till.call("payByCard");

  let isServed = false;
  // One draw decides: below 0.15 the customer leaves, from there to 0.2 they press cancel, and
  // otherwise they present a card.
  const mood = random.next();
  const customer = async () => {
    await after(random, 4_000);
    const card = { needsPin: random.isLikely(0.2), isDeclined: random.isLikely(0.1) };
    if (mood < 0.15) tell("the customer walks away");
    else if (mood < 0.2) {
      tell("the customer presses cancel");
      for (const reader of cards.readers.values()) reader.cancel();
    } else {
      // Tries until a reader takes the card. A reader that never asks would keep this loop going
      // for good, so isServed ends it.
      while (!isServed && !cards.present(card)) await sleep(50);
      tell(isServed ? "the customer was never asked" : `card presented ${JSON.stringify(card)}`);
    }
  };
  const events: (() => Promise<void>)[] = [customer];
  if (random.isLikely(0.4)) events.push(() => changeTotal(shop, tell));
  if (random.isLikely(0.3)) events.push(() => misbehave(shop, tell));
  if (random.isLikely(0.15)) events.push(() => killTill(shop, tell));
  if (random.isLikely(0.2)) {
    events.push(async () => {
      await after(random, 6_000);
      tell("the cashier closes the receipt");
      await atWorstMoment(shop, tell, () => till.call("close"));
    });
  }
  // All events run side by side, each with its own random delay, so that their order differs from
  // sale to sale.
  const over = Promise.all(events.map((event) => event()));
  await after(random, 20_000);
  // Has to come before the wait for the events, which may include a customer still trying to
  // present a card.
  isServed = true;
  await over;
  cards.setFaults({});
  setReadersOnline(cards, true);
  // Ends the passing mishaps but keeps the slowness of this sale. Lost payments stay lost while
  // the receipt is settled.
  if (!shop.isForgetful) cards.setMishaps(shop.mishaps);
  await settle(shop, id, tell);
  cards.setMishaps({});
  return [...story, ...till.log].join("\n");
}

function setReadersOnline({ readers }: SumUpPeer, isOnline: boolean): void {
  for (const reader of readers.values()) reader.setOnline(isOnline);
}

/** The customer may tap just before, or before the reader has heard of it. */
async function atWorstMoment({ cards, random }: Shop, tell: (text: string) => void, act: () => Promise<unknown>) {
  // Told only if a reader took the card.
  const tap = () => cards.present() && tell("card presented at that moment");
  if (random.isLikely(0.3)) tap();
  await act();
  if (random.isLikely(0.3)) await after(random, 600).then(tap);
}

async function changeTotal(shop: Shop, tell: (text: string) => void): Promise<void> {
  const { till, random } = shop;
  for (let times = 1 + random.below(3); times > 0; times--) {
    await after(random, 4_000);
    const [action, amount] = random.pick([
      ["smooth_total_round_up"],
      ["smooth_total_add_coin", 0.5],
      ["smooth_total_reset"],
    ] as const);
    tell(action);
    await atWorstMoment(shop, tell, () => till.call("smooth", action, amount));
  }
}

/**
 * The receipt survives only in the data folder. Until the restart, commands from the other events
 * are answered with undefined, which they ignore.
 */
async function killTill(shop: Shop, tell: (text: string) => void): Promise<void> {
  const { till, random } = shop;
  await after(random, 5_000);
  tell("the till is killed");
  await atWorstMoment(shop, tell, () => till.kill());
  await after(random, BOOT_MS);
  till.start();
}

/**
 * Trouble begins within 3 seconds and is lifted up to 8 seconds later. Entries without an end wear
 * off by their count or last until the sale resets them. Two troubles may overlap, and the end of
 * one network fault clears the other as well.
 */
async function misbehave(shop: Shop, tell: (text: string) => void): Promise<void> {
  const { cards, random, mishaps } = shop;
  const [name, begin, end = () => {}] = random.pick<[string, () => void, (() => void)?]>([
    ["no network", () => cards.setFaults({ drop: true }), () => cards.setFaults({})],
    ["slow network", () => cards.setFaults({ delayMs: 1_500 }), () => cards.setFaults({})],
    ["the next call fails", () => cards.setFaults({ failStatus: 500, times: 1 })],
    ["too many requests", () => cards.setFaults({ failStatus: 429, times: 3 })],
    ["checkout unanswered", () => cards.setMishaps({ ...mishaps, unansweredCheckouts: 1 })],
    [
      "finished payments lost",
      () => {
        // Has to be known before the comparison, which then accepts a second charge if the till
        // lists it for refund.
        shop.isForgetful = true;
        cards.setMishaps({ hidesEndedForMs: FOREVER_MS, webhooks: random.pick(["once", "never"]) });
      },
    ],
    ["no webhooks", () => cards.setMishaps({ ...mishaps, webhooks: "never" })],
    ["webhooks twice", () => cards.setMishaps({ ...mishaps, webhooks: "twice" })],
    ["reader offline", () => setReadersOnline(cards, false), () => setReadersOnline(cards, true)],
  ]);
  await after(random, 3_000);
  tell(name);
  begin();
  await after(random, 8_000);
  end();
}

/** What a cashier does in the end: waits, closes, rechecks; a receipt that is still open is paid in cash. */
async function settle({ till, random }: Shop, id: string, tell: (text: string) => void): Promise<void> {
  // Both loops share this limit, so cash gets only the time that rechecking has left.
  const endMs = Date.now() + NOT_SETTLED_AFTER_MS;
  const statusOf = async () => (await till.call("listReceipts")).find((receipt) => receipt.id === id)?.status;
  await after(random, 3_000);
  if ((await till.call("look")).isPaying) {
    tell("the cashier gives up waiting");
    await till.call("close");
  }
  while ((await statusOf()) === "pending" && Date.now() < endMs) {
    await till.call("recheck", id);
    tell(`rechecked: ${(await till.call("look")).message}`);
    await sleep(1_000);
  }
  // A payment that was left is settled by itself, too.
  while (["open", "parked"].includes((await statusOf()) ?? "") && Date.now() < endMs) {
    // The 1,000 handed over is far above the prices rung up, which stay around 100 at most.
    tell("paid in cash");
    // Refused while the till still ends the card payment.
    await till.call("payCash", id, 1_000);
    await sleep(1_000);
  }
}

/** Whatever happened before, the next customer can pay by card. */
async function findBlockedReader({ till, cards }: Shop): Promise<string[]> {
  // Starts the payment again whenever none is running and taps a card every half second. Success
  // is the receipt leaving its place as the active one; otherwise the distinct messages seen on
  // the way tell what held it up.
  const id = await till.call("ring", 5);
  const endMs = Date.now() + NOT_SETTLED_AFTER_MS;
  const messages = new Set<string>();
  while (Date.now() < endMs) {
    const { receipt, isPaying, message } = await till.call("look");
    if (receipt?.id !== id) return [];
    messages.add(message);
    if (!isPaying) await till.call("payByCard");
    cards.present();
    await sleep(500);
  }
  return [`the reader stays blocked: ${[...messages].join(" / ")}`];
}

/** Every charge is a receipt paid by card or, after the worst, one that the cashier is told to refund. */
async function compare(shop: Shop): Promise<string[]> {
  const { till, cards } = shop;
  const receipts = await till.call("listReceipts");
  const surplus = await till.call("listSurplusCharges");
  // The list of surplus charges keeps older ones, so only growth since the last comparison counts
  // as a new double charge.
  if (surplus.length > shop.refunds && !shop.isForgetful) return [`charged twice: ${JSON.stringify(surplus)}`];
  shop.refunds = surplus.length;
  // The service's description of a charge holds the receipt id, which is how the two books are
  // matched.
  const unknown = cards.ledger.filter(({ description }) => !receipts.some(({ id }) => id === description));
  if (unknown.length > 0) return [`charged, but unknown to the till: ${JSON.stringify(unknown)}`];
  return receipts.flatMap(({ id, status, total, paymentMethod }) => {
    // A receipt of 12.34 paid by card with one surplus charge expects 1234 twice. Paid in cash
    // without a surplus, it expects nothing, and then the ledger must hold nothing for it.
    const expected = surplus.filter(({ receiptId }) => receiptId === id).map(({ amountMinor }) => amountMinor);
    if (status === "paid" && paymentMethod === "card") expected.push(Math.round(total * 100));
    const charged = cards.ledger.filter(({ description }) => description === id).map(({ amountMinor }) => amountMinor);
    // Both lists are sorted the same way, so the order of the charges doesn't matter. A receipt
    // that isn't paid is a problem even if the amounts agree.
    const isSettled = status === "paid" && String(expected.sort()) === String(charged.sort());
    return isSettled
      ? []
      : [`${id} is ${status} by ${paymentMethod}, ${total}; charged ${charged.join(" and ") || "nothing"}`];
  });
}
