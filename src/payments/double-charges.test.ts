import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setDeployment } from "../platform/deployment";
import type { HttpsRequest } from "../platform/https";
import { getPlatform, installPlatform } from "../platform/platform";
import { getReceipt } from "../sales/receipt-queries";
import { holdReceiptForCheckout } from "../sales/running-checkouts";
import { registerSalesServices } from "../sales/services";
import { openReceiptWith, payCash, resetTill, writeColumns } from "../sales/testing";
import type { Receipt, ReceiptStatus } from "../sales/types";
import { saveSumUpSettings, setSumUpCardVariant, setSumUpReaderId } from "../storage/settings/sumup";
import { inTime, pass, stopTime } from "../testing/shop-clock";
import { lookAgain } from "./late-charges";
import { onLeftPaymentSettled, takeMessage } from "./left-payments";
import { pause } from "./pause";
import { prepareReceiptForSmoothUpdate, recheckPendingReceipt } from "./pending-payment";
import { rememberOwnReaders } from "./reader-ownership";
import { checkoutReceipt, startSumUpService, stopSumUpService } from "./service";
import { cardTiming } from "./timing";
import {
  type AttemptStage,
  getSumUpTransaction,
  insertSumUpTransaction,
  listSumUpTransactionsForReceipt,
} from "./transaction-store";

/** What the card service knows of an attempt, by its id; "own id" and "record": it can be found by that alone. */
type Word = "SUCCESSFUL" | "FAILED" | "PENDING" | "SUCCESSFUL by own id" | "SUCCESSFUL by record" | undefined;

const usual = getPlatform();
let words: Record<string, Word>;
let sent: number;
let stops: number;
let isOnline: boolean;
/** With which status the service answers to a checkout. */
let answerToCheckout: number;

function answer({ url, method, body }: HttpsRequest): [status: number, json?: unknown] {
  const { pathname, searchParams } = new URL(url);
  if (pathname.endsWith("/readers")) return [200, { items: [{ id: "r", status: "paired" }] }];
  if (pathname.endsWith("/status")) return [200, { status: isOnline ? "ONLINE" : "OFFLINE", state: "IDLE" }];
  if (pathname.endsWith("/terminate")) {
    stops++;
    return [202];
  }
  if (method === "POST" && pathname.endsWith("/checkout")) {
    sent++;
    const id = JSON.parse(String(body)).affiliate.foreign_transaction_id;
    words[id] = words.next;
    return [answerToCheckout, { client_transaction_id: `client ${id}` }];
  }
  const [, recordOf = ""] = /\/checkout\/(.+)$/.exec(pathname) ?? [];
  if (recordOf) return words[recordOf]?.endsWith("record") ? [200, { status: "successful" }] : [404];
  const own = searchParams.get("foreign_transaction_id");
  const [status = "", found] = (words[own ?? searchParams.get("client_transaction_id")!.slice(7)] ?? "").split(" by ");
  return status && (!found || (found === "own id" && own)) ? [200, { status }] : [404];
}

beforeEach(() => {
  words = {};
  sent = 0;
  stops = 0;
  isOnline = true;
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  resetTill();
  setDeployment({ sumUpAffiliateKey: "sup_afk_1" });
  saveSumUpSettings({ merchantCode: "M1234567", apiKey: "sup_sk_1" });
  setSumUpCardVariant("solo");
  setSumUpReaderId("r");
  rememberOwnReaders(["r"]);
  stopTime();
  const request = async (asked: HttpsRequest) => {
    const [status, json] = answer(asked);
    return { status, headers: {}, body: new Uint8Array(), text: () => (json ? JSON.stringify(json) : "") };
  };
  installPlatform({ ...usual, https: { ...usual.https, request } });
});
afterEach(async () => {
  await stopSumUpService();
  installPlatform(usual);
  vi.restoreAllMocks();
});

const STORED: Partial<Record<AttemptStage, Parameters<typeof insertSumUpTransaction>[0]["status"]>> = {
  open: "pending",
  charged: "successful",
  silent: "cancelled",
};

function attempt(receiptId: string, id: string, stage: AttemptStage): void {
  insertSumUpTransaction({
    id,
    receiptId,
    readerId: "r",
    clientTransactionId: `client ${id}`,
    foreignTransactionId: id,
    status: STORED[stage],
    amountMinor: 1000,
    raw: { checkout_id: id },
  });
}

const press = (receipt: Receipt) => checkoutReceipt(receipt);
const pressTwice = (receipt: Receipt) => Promise.all([press(receipt), press(receipt)]);
const pressAfterCash = (receipt: Receipt) => {
  payCash(receipt);
  return press(receipt);
};
const pressAfterMessage = (receipt: Receipt) => {
  takeMessage("client 1", true);
  return press(receipt);
};
const waitAfterMessage = async () => {
  takeMessage("client 1", true);
  const settled = new Promise((resolve) => onLeftPaymentSettled(resolve));
  startSumUpService();
  await pause(2 * cardTiming.silenceMs);
  words[1] = "SUCCESSFUL";
  await settled;
};
const pressOnLite = (receipt: Receipt) => {
  const checkout = async () => {
    sent++;
    return { status: "PAID" };
  };
  const SumUpMerchant = { checkout, login: async () => ({}), isLoggedIn: async () => true } as never;
  installPlatform({ ...getPlatform(), modules: { SumUpMerchant } });
  setSumUpCardVariant("lite");
  return press(receipt);
};
const recheck = ({ id }: Receipt) => recheckPendingReceipt(id);
const changeTotal = async ({ id }: Receipt) => prepareReceiptForSmoothUpdate(id);
/** Nobody waits, and the first attempt is looked up once more. */
const look = () => lookAgain(getSumUpTransaction("1")!, { isInBackground: true });
const lookDuringCash = async ({ id }: Receipt) => {
  const release = holdReceiptForCheckout(id);
  await look().finally(release);
};

/*
 * Before each of them: one receipt with up to two attempts, the older one first. The service's message can have reopened
 * one that silence had ended.
 */
test.each<{
  sequence: string;
  before: [ReceiptStatus, ...AttemptStage[]];
  /** Of the attempts "1" and "2", and of the "next" one. */
  words?: Record<string, Word>;
  checkout?: number;
  act: (receipt: Receipt) => Promise<unknown>;
  after: [ReceiptStatus, ...AttemptStage[]];
  sent?: number;
}>([
  {
    sequence: "word comes of an earlier payment, and the card is to be charged again",
    before: ["open", "open"],
    words: { 1: "SUCCESSFUL" },
    act: press,
    after: ["paid", "charged"],
  },
  {
    sequence: "the same, while the service knows nothing of it",
    before: ["open", "open"],
    act: press,
    after: ["open", "open"],
  },
  {
    sequence: "an earlier payment turns up, while the card is to be charged again",
    before: ["open", "silent"],
    words: { 1: "SUCCESSFUL" },
    act: press,
    after: ["paid", "charged"],
  },
  {
    sequence: "the same, found by the till's own id alone",
    before: ["open", "silent"],
    words: { 1: "SUCCESSFUL by own id" },
    act: press,
    after: ["paid", "charged"],
  },
  {
    sequence: "the same, found by its checkout's record alone",
    before: ["open", "silent"],
    words: { 1: "SUCCESSFUL by record" },
    act: press,
    after: ["paid", "charged"],
  },
  {
    sequence: "the same, but the bank hasn't answered yet",
    before: ["open", "silent"],
    words: { 1: "PENDING" },
    act: press,
    after: ["open", "open"],
  },
  {
    sequence: "the till ended between the end of a payment and the receipt's release, and the payment turns up",
    before: ["pending", "silent"],
    words: { 1: "SUCCESSFUL" },
    act: recheck,
    after: ["paid", "charged"],
  },
  {
    sequence: "the second payment is declined, while there is word of the first",
    before: ["pending", "open", "open"],
    words: { 2: "FAILED" },
    act: recheck,
    after: ["pending", "open", "refused"],
  },
  {
    sequence: "the first payment turns up, while somebody may still pay the second",
    before: ["pending", "open", "open"],
    words: { 1: "SUCCESSFUL", 2: "PENDING" },
    act: recheck,
    after: ["pending", "open", "open"],
  },
  {
    sequence: "the same, and nobody waits for either",
    before: ["pending", "silent", "open"],
    words: { 1: "SUCCESSFUL" },
    act: look,
    after: ["pending", "silent", "open"],
  },
  {
    sequence: "the first payment turns up, while the TSE signs the second",
    before: ["pending", "silent", "charged"],
    words: { 1: "SUCCESSFUL" },
    act: look,
    after: ["pending", "silent", "charged"],
  },
  {
    sequence: "the first payment turns up, while there is word of the second, and the receipt was given back",
    before: ["parked", "silent", "open"],
    words: { 1: "SUCCESSFUL" },
    act: look,
    after: ["parked", "silent", "open"],
  },
  {
    sequence: "a payment turns up while the customer pays in cash",
    before: ["open", "silent"],
    words: { 1: "SUCCESSFUL" },
    act: lookDuringCash,
    after: ["open", "silent"],
  },
  {
    sequence: "the service's message comes after silence had ended the payment, and the look-up knows nothing yet",
    before: ["open", "silent"],
    act: pressAfterMessage,
    after: ["open", "open"],
  },
  {
    sequence: "the same, and it turns up when nobody waits any more",
    before: ["parked", "silent"],
    act: waitAfterMessage,
    after: ["paid", "charged"],
  },
  {
    sequence: "the till ended after the charge, and the service has lost sight of it",
    before: ["pending", "charged"],
    act: recheck,
    after: ["paid", "charged"],
  },
  {
    sequence: "an earlier payment turns up, while the card is to be charged on the device's own reader",
    before: ["open", "silent"],
    words: { 1: "SUCCESSFUL" },
    act: pressOnLite,
    after: ["paid", "charged"],
  },
  {
    sequence: "the total is to change, while there is word of a payment",
    before: ["pending", "open"],
    act: changeTotal,
    after: ["pending", "open"],
  },
  {
    sequence: "the total is to change, while the TSE signs the payment",
    before: ["pending", "charged"],
    act: changeTotal,
    after: ["pending", "charged"],
  },
  {
    sequence: "two presses at once",
    before: ["open"],
    words: { next: "SUCCESSFUL" },
    act: pressTwice,
    after: ["paid", "charged"],
    sent: 1,
  },
  {
    sequence: "the card is to be charged for a receipt that was paid in cash meanwhile",
    before: ["open"],
    words: { next: "SUCCESSFUL" },
    act: pressAfterCash,
    after: ["paid"],
  },
  {
    sequence: "the service gives up on a checkout that has reached the reader",
    before: ["open"],
    words: { next: "SUCCESSFUL by own id" },
    checkout: 408,
    act: press,
    after: ["paid", "charged"],
    sent: 1,
  },
  {
    sequence: "the service fails after a checkout has reached the reader",
    before: ["open"],
    words: { next: "SUCCESSFUL by own id" },
    checkout: 500,
    act: press,
    after: ["paid", "charged"],
    sent: 1,
  },
])("$sequence", async ({ before, words: said = {}, checkout = 201, act, after, sent: expected = 0 }) => {
  words = said;
  answerToCheckout = checkout;
  const [status, ...stages] = before;
  const { id } = openReceiptWith({ price: 10 });
  for (const [index, stage] of stages.entries()) attempt(id, String(index + 1), stage);
  writeColumns(id, { status });
  const signing: unknown[] = [];
  registerSalesServices({ finishTseTransaction: async () => void signing.push(getReceipt(id)?.status) });
  await inTime(act(getReceipt(id)!)).catch(() => {});
  const attempts = listSumUpTransactionsForReceipt(id).reverse();
  expect([getReceipt(id)?.status, ...attempts.map(({ stage }) => stage), sent]).toEqual([...after, expected]);
  // Otherwise it could be changed, or paid once more, while the TSE signs it.
  expect(signing.every((status) => status === "pending")).toBe(true);
});

test("a reader that was offline when silence ended its payment is told to stop, since it may go on asking", async () => {
  isOnline = false;
  const { id } = openReceiptWith({});
  attempt(id, "1", "open");
  writeColumns(id, { status: "pending" });
  await pass(cardTiming.doubtMs);
  await expect(inTime(recheckPendingReceipt(id))).rejects.toMatchObject({ key: "checkout.lookIntoSumUp" });
  expect([getReceipt(id)?.status, stops]).toEqual(["open", 1]);
});
