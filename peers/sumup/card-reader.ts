import { randomUUID } from "node:crypto";
import { createTimers } from "../timers";

/** Milliseconds, from the shortest to the longest. */
export type Span = readonly [shortestMs: number, longestMs: number];

/** How a reader behaves; nothing here is promised by the service, so a till must live with all of it. */
export interface ReaderHabits {
  /** From the accepted checkout to the question for the card. */
  appears: Span;
  /** From the card to the bank's answer. No terminate ends a payment that has come so far. */
  authorises: Span;
  /** From an accepted terminate until the reader learns of it. */
  hearsTerminate: Span;
  /** After a payment ended without a card, it refuses the next one for so long. */
  recovers: Span;
  /** A customer who walked away is given up after it. */
  patienceMs: number;
  /** What the service says of a payment that ended without a card; "missing": nothing, for ever. */
  untouchedAs: "CANCELLED" | "FAILED" | "missing";
  random: () => number;
}

export const USUAL_HABITS: ReaderHabits = {
  appears: [200, 2_000],
  authorises: [500, 2_000],
  hearsTerminate: [50, 300],
  recovers: [0, 2_000],
  patienceMs: 60_000,
  untouchedAs: "missing",
  random: Math.random,
};

export interface CheckoutOrder {
  clientTransactionId: string;
  checkoutId: string;
  foreignTransactionId: string;
  amountMinor: number;
  currency: string;
  description: string;
  returnUrl: string;
}

export interface ReaderPayment extends CheckoutOrder {
  readerId: string;
  stage: "accepted" | "waiting" | "authorising" | "SUCCESSFUL" | "FAILED" | "CANCELLED";
  /** The service has a transaction from then on. */
  isKnown: boolean;
  transactionId: string;
  transactionCode: string;
  endedAtMs: number;
}

export interface CardInsertion {
  needsPin?: boolean;
  isDeclined?: boolean;
}

/** Amounts by which the real service's test accounts decline. */
const DECLINED_AMOUNTS = new Set([1100, 4251, 4254, 4255, 4291]);

export interface CardReader {
  readonly id: string;
  readonly habits: ReaderHabits;
  readonly payment: ReaderPayment | null;
  isOnline(): boolean;
  /** As the service reports it. No state stands for a card that is being authorised. */
  getState(): string;
  /** Null: the reader is busy. */
  startCheckout(order: CheckoutOrder): ReaderPayment | null;
  terminate(): void;
  /** False: the reader asks for no card. */
  present(card?: CardInsertion): boolean;
  /** The customer presses the red key. */
  cancel(): void;
  /** Without a network, a payment that waits for its card ends; one that is being authorised goes on. */
  setOnline(isOnline: boolean): void;
  close(): void;
}

export function createCardReader(
  id: string,
  habits: ReaderHabits,
  events: { onWaiting(reader: CardReader): void; onEnd(payment: ReaderPayment): void },
): CardReader {
  const { later, close } = createTimers();
  let payment: ReaderPayment | null = null;
  let isOnline = true;
  let asksForPin = false;
  let busyUntilMs = 0;

  const pick = ([shortest, longest]: Span) => shortest + habits.random() * (longest - shortest);
  const isAsking = () => payment?.stage === "accepted" || payment?.stage === "waiting";

  function end(ended: ReaderPayment, stage: "SUCCESSFUL" | "FAILED" | "CANCELLED"): void {
    ended.stage = stage;
    ended.endedAtMs = Date.now();
    asksForPin = false;
    events.onEnd(ended);
  }

  function giveUp(): void {
    if (!payment || !isAsking()) return;
    payment.isKnown = habits.untouchedAs !== "missing";
    busyUntilMs = Date.now() + pick(habits.recovers);
    end(payment, habits.untouchedAs === "FAILED" ? "FAILED" : "CANCELLED");
  }

  const reader: CardReader = {
    id,
    habits,
    get payment() {
      return payment;
    },
    isOnline: () => isOnline,
    getState() {
      if (payment?.stage !== "waiting") return "IDLE";
      return asksForPin ? "WAITING_FOR_PIN" : "WAITING_FOR_CARD";
    },
    startCheckout(order) {
      if (isAsking() || payment?.stage === "authorising" || Date.now() < busyUntilMs) return null;
      const started: ReaderPayment = {
        ...order,
        readerId: id,
        stage: "accepted",
        isKnown: false,
        transactionId: randomUUID(),
        transactionCode: `T${randomUUID().replaceAll("-", "").slice(0, 9).toUpperCase()}`,
        endedAtMs: 0,
      };
      payment = started;
      later(pick(habits.appears), () => {
        if (started.stage !== "accepted") return;
        started.stage = "waiting";
        events.onWaiting(reader);
      });
      later(habits.patienceMs, () => payment === started && giveUp());
      return started;
    },
    terminate() {
      later(pick(habits.hearsTerminate), giveUp);
    },
    present({ needsPin = false, isDeclined = false } = {}) {
      const presented = payment;
      if (presented?.stage !== "waiting" || !isOnline) return false;
      const authorise = () => {
        if (presented.stage !== "waiting") return;
        presented.stage = "authorising";
        presented.isKnown = true;
        const stage = isDeclined || DECLINED_AMOUNTS.has(presented.amountMinor) ? "FAILED" : "SUCCESSFUL";
        later(pick(habits.authorises), () => end(presented, stage));
      };
      asksForPin = needsPin;
      if (needsPin) later(pick(habits.authorises), authorise);
      else authorise();
      return true;
    },
    cancel: giveUp,
    setOnline(next) {
      isOnline = next;
      if (!isOnline) giveUp();
    },
    close,
  };
  return reader;
}
