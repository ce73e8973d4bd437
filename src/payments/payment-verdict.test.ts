/*
 * Measures on a faked clock how long a card payment stays open before `examineAttempt` calls it
 * unpaid. `findEnd` begins an attempt, changes the shared `world` at given seconds and asks for a
 * verdict every two seconds, while the faked `https.request` turns `world` into the service's
 * answers through `answer`. Thus the real order of look-ups, the evidence and the timings are at
 * work. A result that is too early would mean a card charged twice.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { HttpsRequest } from "../platform/https";
import { getPlatform, installPlatform } from "../platform/platform";
import { openReceiptWith, resetTill } from "../sales/testing";
import { saveSumUpSettings, setSumUpCardVariant } from "../storage/settings/sumup";
import { beginAttempt } from "./attempt";
import { takeMessage } from "./left-payments";
import { examineAttempt, forgetEvidence } from "./payment-verdict";
import { getSumUpTransaction, updateSumUpTransaction } from "./transaction-store";

/** Past its look-ups, which know nothing of the payment unless told otherwise. */
interface World {
  /**
   * Once the reader has asked, "removed" (404) and "telling nothing" hold the verdict back for ten
   * minutes, "unreachable" (500) for as long as it lasts.
   */
  reader: "WAITING_FOR_CARD" | "IDLE" | "offline" | "telling nothing" | "removed" | "unreachable";
  /** The service's second record of the checkout; empty: it keeps none. */
  record: "" | "pending" | "unreadable";
  transaction: "" | "PENDING";
  /** The look-up by the till's own id fails. */
  isFailing: boolean;
  /** The page sleeps, or the PC does. */
  isAsleep: boolean;
  /** Comes while the till is asking. */
  message: "" | "successful";
}

const POLL_MS = 2_000;
const usual = getPlatform();
let world: World;

function answer(path: string): [status: number, json?: unknown] {
  const { reader, record, transaction, isFailing, message } = world;
  if (path.includes("foreign_transaction_id")) {
    // This look-up follows the one by client id and the question to the reader, so the message
    // arrives in mid-round, when the attempt that `examineAttempt` was given is already out of
    // date.
    if (message) takeMessage("client", true);
    return isFailing ? [500] : [404];
  }
  if (path.includes("/transactions")) return transaction ? [200, { status: transaction }] : [404];
  if (record === "unreadable" && path.includes("/checkout/")) return [500];
  // 404 means that there is no such record and leaves the silence intact; the 500 above makes the
  // whole round fail.
  if (path.includes("/checkout/")) return record ? [200, { status: record }] : [404];
  if (reader === "removed") return [404];
  if (reader === "unreachable") return [500];
  if (reader === "offline") return [200, { status: "OFFLINE", state: "IDLE" }];
  return [200, { status: "ONLINE", ...(reader !== "telling nothing" && { state: reader }) }];
}

beforeEach(() => {
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // Both clocks have to move together, since stored ISO times are converted to
  // `performance.now()`. Real timers stay, and a round takes no time at all.
  vi.useFakeTimers({ toFake: ["performance", "Date"] });
  resetTill();
  // The evidence lives in a map of the module, which would carry over from one test to the next.
  forgetEvidence();
  setSumUpCardVariant("solo");
  saveSumUpSettings({ merchantCode: "M1234567", apiKey: "sup_sk_1" });
  const request = async ({ url }: HttpsRequest) => {
    const [status, json] = answer(url);
    return { status, headers: {}, body: new Uint8Array(), text: () => (json ? JSON.stringify(json) : "") };
  };
  installPlatform({ ...usual, https: { ...usual.https, request } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  installPlatform(usual);
});

/** The second at which the till takes the payment for unpaid, and the card may be charged again. */
async function findEnd(events: Record<number, Partial<World>>, isAnswered = true): Promise<number> {
  world = { reader: "IDLE", record: "", transaction: "", isFailing: false, isAsleep: false, message: "" };
  const { id } = beginAttempt(openReceiptWith({}), { id: "sumup-1", readerId: "r" });
  // Sets `updatedAt` apart from `createdAt`; by that difference `mayStillAppear` knows that the
  // request was answered.
  vi.advanceTimersByTime(1);
  if (isAnswered) updateSumUpTransaction(id, { clientTransactionId: "client", raw: { checkout_id: "c" } });
  for (let second = 0; second < 1_000; second += POLL_MS / 1_000) {
    // A change lasts until a later event overrides it. Events need even seconds below 1000, or the
    // loop passes them by.
    Object.assign(world, events[second]);
    // A round that throws gives no verdict, as in the till, and the next one simply asks again.
    const verdict = world.isAsleep ? undefined : await examineAttempt(getSumUpTransaction(id)!).catch(() => undefined);
    if (verdict?.outcome === "unpaid") return second;
    vi.advanceTimersByTime(POLL_MS);
  }
  return Number.POSITIVE_INFINITY;
}

/**
 * Spreading it and giving second 2 or 10 anew replaces that whole entry, so a case must repeat the
 * reader's state if it still wants it.
 */
const ASKED = { 2: { reader: "WAITING_FOR_CARD" }, 10: { reader: "IDLE" } } as const;

/*
 * In each of them, the customer may have paid while the service knows nothing of it yet. The usual 20 s of silence are
 * then no proof, or begin anew.
 */
test.each<[sequence: string, freeAfter: number, events: Record<number, Partial<World>>, isAnswered?: false]>([
  ["the reader asks, and comes to rest", 30, ASKED],
  ["it hasn't asked yet", 80, {}],
  ["it hasn't asked yet, and the request may still be on its way", 96, {}, false],
  ["it asks once more after 15 s", 46, { ...ASKED, 24: { reader: "WAITING_FOR_CARD" }, 26: { reader: "IDLE" } }],
  ["nobody can tell what the reader does", Number.POSITIVE_INFINITY, { ...ASKED, 12: { reader: "unreachable" } }],
  ["it tells nothing of what it does", 620, { ...ASKED, 12: { reader: "telling nothing" } }],
  ["it was removed", 620, { ...ASKED, 12: { reader: "removed" } }],
  [
    "it was offline, and may have gone on asking",
    52,
    { ...ASKED, 12: { reader: "offline" }, 24: { isFailing: true }, 32: { reader: "IDLE", isFailing: false } },
  ],
  [
    "the service's record of the checkout is open",
    620,
    { ...ASKED, 2: { record: "pending", reader: "WAITING_FOR_CARD" } },
  ],
  ["that record can't be read", Number.POSITIVE_INFINITY, { ...ASKED, 10: { reader: "IDLE", record: "unreadable" } }],
  [
    "a card was presented, and the service loses sight of it",
    630,
    { ...ASKED, 10: { transaction: "PENDING" }, 12: { reader: "IDLE", transaction: "" } },
  ],
  ["the service's message comes during the last questions", 632, { ...ASKED, 30: { message: "successful" } }],
  ["the till was asleep", 78, { ...ASKED, 14: { isAsleep: true }, 60: { isAsleep: false } }],
  ["a look-up fails for a while", 78, { ...ASKED, 14: { isFailing: true }, 60: { isFailing: false } }],
])("%s: free after %s s", async (_sequence, freeAfter, events, isAnswered) => {
  // For example, 78 s after a sleep: silence begins at 10 and amounts to 2 s at 12. The gap until
  // 60 is too long to count, but those 2 s are kept, and the 18 s from 60 to 78 complete the 20.
  // After being offline, they are dropped instead: 32 + 20 = 52.
  await expect(findEnd(events, isAnswered)).resolves.toBe(freeAfter);
});
