import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { type SumUpPeer, startSumUp } from "../../peers/sumup";
import { startWebhookBroker } from "../../peers/webhook-broker";
import { createRandom, type Random } from "../harness/random";
import { TillProcess } from "./till-process";

/** Every wait of till and reader is that much shorter than in a shop. */
const HASTE = 20;
/** A reader that doesn't tell what it does can keep a receipt for ten minutes when the till is killed. */
const NOT_SETTLED_AFTER_MS = 800_000 / HASTE;

const after = (random: Random, longestMs: number) => sleep((random.next() * longestMs) / HASTE);

interface Shop {
  till: TillProcess;
  cards: SumUpPeer;
  random: Random;
}

/** Sales with everything that can happen to them, one after the other; answers what till and card service disagree on. */
export async function sellAtRandom(seed: number, count: number, address: string): Promise<string[]> {
  const random = createRandom(seed);
  const broker = await startWebhookBroker(address);
  const span = (shortest: number, longest: number) => [shortest / HASTE, longest / HASTE] as const;
  const cards = await startSumUp({
    devices: [{ pairingCode: "ABCD1234" }],
    // By turns, so that even a short run meets each kind.
    hasCheckoutIds: seed % 2 === 0,
    hasReaderStates: seed % 4 < 2,
    sendWebhook: broker.send,
    habits: {
      appears: span(200, 2_000),
      authorises: span(500, 2_000),
      hearsTerminate: span(50, 300),
      recovers: span(0, 5_000),
      patienceMs: 60_000 / HASTE,
      untouchedAs: random.pick(["CANCELLED", "FAILED", "missing"] as const),
      random: random.next,
    },
  });
  const dataFolder = mkdtempSync(join(tmpdir(), "kolvani-cards-"));
  const deployment = { sumUpApiOrigin: cards.url, sumUpAffiliateKey: "sup_afk_test" };
  const till = new TillProcess({ dataFolder, deployment, haste: HASTE });
  try {
    till.start();
    const { merchantCode, apiKey } = cards;
    const account = { merchantCode, apiKey, pairingCode: "ABCD1234", webhook: "https://hooks.test/", ...broker.access };
    await till.call("connect", account);
    const shop = { till, cards, random };
    const problems: string[] = [];
    for (let sale = 0; sale < count && problems.length === 0; sale++) {
      const happened = await sellOnce(shop);
      problems.push(...(await compare(shop)).map((problem) => `seed ${seed}, sale ${sale}: ${problem}\n${happened}`));
    }
    if (problems.length === 0)
      problems.push(...(await findBlockedReader(shop)).map((problem) => `seed ${seed}: ${problem}`));
    return problems;
  } finally {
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
  till.log.length = 0;

  const id = await till.call("ring", (100 + random.below(9_900)) / 100);
  if (!id) throw new Error(`No receipt: ${JSON.stringify(await till.call("look"))}`);
  tell(`receipt ${id}`);
  if (random.isLikely(0.2)) void misbehave(shop, tell);
  await till.call("payByCard");

  let isServed = false;
  const mood = random.next();
  const customer = async () => {
    await after(random, 4_000);
    const card = { needsPin: random.isLikely(0.2), isDeclined: random.isLikely(0.1) };
    if (mood < 0.15) tell("the customer walks away");
    else if (mood < 0.2) {
      tell("the customer presses cancel");
      for (const reader of cards.readers.values()) reader.cancel();
    } else {
      while (!isServed && !cards.present(card)) await sleep(3);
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
  const over = Promise.all(events.map((event) => event()));
  await after(random, 20_000);
  isServed = true;
  await over;
  cards.setFaults({});
  cards.setMishaps({});
  setReadersOnline(cards, true);
  await settle(shop, id, tell);
  return [...story, ...till.log].join("\n");
}

function setReadersOnline({ readers }: SumUpPeer, isOnline: boolean): void {
  for (const reader of readers.values()) reader.setOnline(isOnline);
}

/** The customer may tap just before, or before the reader has heard of it. */
async function atWorstMoment({ cards, random }: Shop, tell: (text: string) => void, act: () => Promise<unknown>) {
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

async function killTill(shop: Shop, tell: (text: string) => void): Promise<void> {
  const { till, random } = shop;
  await after(random, 5_000);
  tell("the till is killed");
  await atWorstMoment(shop, tell, () => till.kill());
  till.start();
}

async function misbehave({ cards, random }: Shop, tell: (text: string) => void): Promise<void> {
  const [name, begin, end = () => {}] = random.pick<[string, () => void, (() => void)?]>([
    ["no network", () => cards.setFaults({ drop: true }), () => cards.setFaults({})],
    ["slow network", () => cards.setFaults({ delayMs: 1_500 / HASTE }), () => cards.setFaults({})],
    ["the next call fails", () => cards.setFaults({ failStatus: 500, times: 1 })],
    ["too many requests", () => cards.setFaults({ failStatus: 429, times: 3 })],
    ["checkout unanswered", () => cards.setMishaps({ unansweredCheckouts: 1 })],
    ["finished payments hidden", () => cards.setMishaps({ hidesEndedForMs: (random.next() * 15_000) / HASTE })],
    ["no webhooks", () => cards.setMishaps({ webhooks: "never" })],
    ["webhooks twice", () => cards.setMishaps({ webhooks: "twice" })],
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
    await sleep(1_000 / HASTE);
  }
  // A payment that was left is settled by itself, too.
  if (["open", "parked"].includes((await statusOf()) ?? "")) {
    tell("paid in cash");
    await till.call("payCash", id, 1_000);
  }
}

/** Whatever happened before, the next customer can pay by card. */
async function findBlockedReader({ till, cards }: Shop): Promise<string[]> {
  const id = await till.call("ring", 5);
  const endMs = Date.now() + NOT_SETTLED_AFTER_MS;
  const messages = new Set<string>();
  while (Date.now() < endMs) {
    const { receipt, isPaying, message } = await till.call("look");
    if (receipt?.id !== id) return [];
    messages.add(message);
    if (!isPaying) await till.call("payByCard");
    cards.present();
    await sleep(500 / HASTE);
  }
  return [`the reader stays blocked: ${[...messages].join(" / ")}`];
}

/** Every charge is a receipt paid by card, and the other way round. */
async function compare({ till, cards }: Shop): Promise<string[]> {
  const receipts = await till.call("listReceipts");
  const charges = new Map<string, number[]>();
  for (const { description, amountMinor } of cards.ledger) {
    charges.set(description, [...(charges.get(description) ?? []), amountMinor]);
  }
  const unknown = [...charges.keys()].filter((id) => !receipts.some((receipt) => receipt.id === id));
  if (unknown.length > 0) return [`charged, but unknown to the till: ${unknown.join()}`];
  return receipts.flatMap(({ id, status, total, paymentMethod }) => {
    const expected = status === "paid" && paymentMethod === "card" ? [Math.round(total * 100)] : [];
    const charged = charges.get(id) ?? [];
    const isSettled = status === "paid" && String(expected) === String(charged);
    return isSettled
      ? []
      : [`${id} is ${status} by ${paymentMethod}, ${total}; charged ${charged.join(" and ") || "nothing"}`];
  });
}
