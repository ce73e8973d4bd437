/*
 * Plays a card payment service with its readers behind an HTTP interface. A device waits with a
 * pairing code, pairing turns it into a record and a running reader, and a checkout starts a
 * payment on that reader. The reader reports the end of the payment, which fills the ledger and
 * sends the webhooks, while lookups read the same payment objects. The state lives in the closure
 * of one call, so two services don't share anything. Mishaps change what the caller gets to see,
 * not what was charged.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { type Answer, type Peer, type PeerAnswer, type ReceivedRequest, startPeer } from "./peer";
import {
  describeTransaction,
  findFaultyFields,
  notFound,
  problem,
  readerBusy,
  readerOffline,
  refuseFields,
} from "./sumup/answers";
import {
  type CardInsertion,
  type CardReader,
  createCardReader,
  type ReaderHabits,
  type ReaderPayment,
  USUAL_HABITS,
} from "./sumup/card-reader";
import { createTimers } from "./timers";

const PAIRING_CODE_LIFE_MS = 5 * 60_000;

/** A device that shows a code and waits to be paired. */
export interface WaitingDevice {
  pairingCode: string;
  /** Otherwise each pairing gets a new one, as with the real service. */
  readerId?: string;
  /** How long the device takes to confirm; until then its pairing is "processing". */
  confirmsMs?: number;
}

export interface Charge {
  foreignTransactionId: string;
  amountMinor: number;
  description: string;
  readerId: string;
}

export interface SumUpOptions {
  port?: number;
  merchantCode?: string;
  apiKey?: string;
  devices?: readonly WaitingDevice[];
  habits?: Partial<ReaderHabits>;
  /** The service may leave out the checkout's own id and know no status by it. */
  hasCheckoutIds?: boolean;
  /** Readers with an older firmware don't tell what they do. */
  hasReaderStates?: boolean;
  /** Each payment's card comes by itself so long after the reader asked for it. */
  presentsAfterMs?: number;
  /** Takes the messages that the service sends to a checkout's return address. */
  sendWebhook?: (json: string) => void;
}

/** What goes wrong beyond the faults of every peer. */
export interface SumUpMishaps {
  /** The next so many accepted checkouts get no answer. */
  unansweredCheckouts: number;
  /** For so long after its end, the lookup knows nothing of a payment: a fault of the real service. */
  hidesEndedForMs: number;
  webhooks: "once" | "twice" | "never";
  /** Puts something else into the answers to paths that end so; of an answer in `data`, into that. */
  garbled: { pathEnd: string; fields: Record<string, unknown> } | null;
}

export interface SumUpPeer extends Peer {
  merchantCode: string;
  apiKey: string;
  /** Every successful charge, written when the bank agreed. */
  ledger: Charge[];
  readers: ReadonlyMap<string, CardReader>;
  /** Of one more device that waits to be paired. */
  showPairingCode(): string;
  /** Whether a reader was asking for one. */
  present(card?: CardInsertion): boolean;
  setMishaps(mishaps: Partial<SumUpMishaps>): void;
  /** All devices that are still being paired say yes. */
  confirmPairings(): void;
}

/**
 * Sent to clients as it is, which is why its time fields are spelled as in the JSON.
 */
interface ReaderRecord {
  id: string;
  name: string;
  status: "processing" | "paired";
  device: { identifier: string; model: string };
  metadata: Record<string, unknown>;
  created_at: string;
  updated_at: string;
}

/**
 * Also the base for setMishaps, so it must not be modified; changes are made on copies.
 */
const NO_MISHAPS: SumUpMishaps = { unansweredCheckouts: 0, hidesEndedForMs: 0, webhooks: "once", garbled: null };

/** The card service with its readers: strict in what it accepts, and as unreliable as the real one may be. */
export async function startSumUp(options: SumUpOptions = {}): Promise<SumUpPeer> {
  const { merchantCode = "MKOLVANI", apiKey = "sup_sk_demo", hasCheckoutIds = true } = options;
  const { hasReaderStates = true, presentsAfterMs } = options;
  // Keyed by pairing code, with the moment from which the code's life is counted.
  const devices = new Map<string, WaitingDevice & { shownAtMs: number }>();
  for (const device of options.devices ?? []) letWait(device);
  const records = new Map<string, ReaderRecord>();
  // Has the same ids as the records: pairing adds to both maps and deleting removes from both.
  const readers = new Map<string, CardReader>();
  // Payments stay here when their reader is deleted, so a transaction can still be looked up
  // afterwards.
  const payments: ReaderPayment[] = [];
  const usedForeignIds = new Set<string>();
  const ledger: Charge[] = [];
  const timers = createTimers();
  let mishaps = NO_MISHAPS;

  function letWait(device: WaitingDevice): void {
    // A device that shows a code already waiting takes the place of the earlier one, and its time
    // starts anew.
    devices.set(device.pairingCode, { ...device, shownAtMs: Date.now() });
  }

  function sendWebhooks(payment: ReaderPayment): void {
    if (!payment.returnUrl || mishaps.webhooks === "never") return;
    // Built once, before the loop: with "twice" both messages carry the same id and time, as a
    // repeated delivery would. Each end other than SUCCESSFUL is reported as failed.
    const json = JSON.stringify({
      id: randomUUID(),
      event_type: "solo.transaction.updated",
      timestamp: new Date().toISOString(),
      payload: {
        client_transaction_id: payment.clientTransactionId,
        merchant_code: merchantCode,
        status: payment.stage === "SUCCESSFUL" ? "successful" : "failed",
      },
    });
    for (let sent = mishaps.webhooks === "twice" ? 2 : 1; sent > 0; sent--) options.sendWebhook?.(json);
  }

  function startReader(id: string): CardReader {
    return createCardReader(
      id,
      { ...USUAL_HABITS, ...options.habits },
      {
        // Compared with undefined because 0 is a valid delay, with which the card comes as soon as
        // the timer fires.
        onWaiting: (reader) => presentsAfterMs !== undefined && timers.later(presentsAfterMs, () => reader.present()),
        // The ledger is written before the webhooks go out, so whoever reacts to a message finds
        // the charge there.
        onEnd(payment) {
          if (payment.stage === "SUCCESSFUL") {
            const { foreignTransactionId, amountMinor, description, readerId } = payment;
            ledger.push({ foreignTransactionId, amountMinor, description, readerId });
          }
          sendWebhooks(payment);
        },
      },
    );
  }

  function pair(body: Record<string, unknown>): PeerAnswer {
    const { pairing_code: code, name, metadata = {} } = body;
    // Checked before the code is looked up, so a request with a bad name doesn't use up the
    // pairing code.
    if (typeof name !== "string" || !name || name.length > 500) return refuseFields({ name: ["is invalid"] });
    const device = devices.get(String(code));
    if (!device || Date.now() - device.shownAtMs > PAIRING_CODE_LIFE_MS) {
      return notFound("No device waits with this pairing code.");
    }
    // From here on the code is spent, and a second pairing with it finds no device.
    devices.delete(device.pairingCode);
    const now = new Date().toISOString();
    // Without a fixed id the reader gets "rdr_" and the first 26 of a UUID's 32 hex digits. A
    // confirmation time of 0 counts like none, so the record is paired at once.
    const record: ReaderRecord = {
      id: device.readerId ?? `rdr_${randomUUID().replaceAll("-", "").slice(0, 26).toUpperCase()}`,
      name,
      status: device.confirmsMs ? "processing" : "paired",
      device: { identifier: `U${Math.floor(Math.random() * 1e9)}`, model: "virtual-solo" },
      metadata: metadata as Record<string, unknown>,
      created_at: now,
      updated_at: now,
    };
    records.set(record.id, record);
    readers.set(record.id, startReader(record.id));
    if (device.confirmsMs) {
      // Changes the very object that the map holds, so the next request for the reader shows the
      // new status.
      timers.later(device.confirmsMs, () => {
        record.status = "paired";
      });
    }
    return { status: 201, json: record };
  }

  function checkOut(reader: CardReader, body: Record<string, unknown>): PeerAnswer | "unanswered" {
    const faulty = findFaultyFields(body, usedForeignIds);
    if (faulty) return refuseFields(faulty);
    const { total_amount: amount, affiliate } = body as Record<string, Record<string, unknown>>;
    // Noted before the reader is asked, so a checkout that then fails because the reader is
    // offline or busy has used up its id as well.
    usedForeignIds.add(String(affiliate!.foreign_transaction_id));
    if (!reader.isOnline()) return readerOffline();
    const payment = reader.startCheckout({
      clientTransactionId: randomUUID(),
      checkoutId: randomUUID(),
      foreignTransactionId: String(affiliate!.foreign_transaction_id),
      amountMinor: Number(amount!.value),
      currency: String(amount!.currency),
      description: String(body.description ?? ""),
      returnUrl: String(body.return_url ?? ""),
    });
    // The reader returned no payment, so nothing is added to the list and no unanswered checkout
    // is counted.
    if (!payment) return readerBusy();
    payments.push(payment);
    // By now the payment is running and listed, so the caller misses the answer but not the
    // charge. With a count of 2, the next two accepted checkouts stay unanswered and the third is
    // answered.
    if (mishaps.unansweredCheckouts > 0) {
      mishaps = { ...mishaps, unansweredCheckouts: mishaps.unansweredCheckouts - 1 };
      return "unanswered";
    }
    const ids = { client_transaction_id: payment.clientTransactionId };
    return { status: 201, json: { data: hasCheckoutIds ? { ...ids, checkout_id: payment.checkoutId } : ids } };
  }

  function describeCheckout(readerId: string, checkoutId: string): PeerAnswer {
    const payment = payments.find((each) => each.readerId === readerId && each.checkoutId === checkoutId);
    if (!payment || !hasCheckoutIds) return notFound("The checkout does not exist.");
    // The stage is told only after the end, in lower case: SUCCESSFUL becomes "successful", and
    // everything before it is "pending".
    const status = payment.endedAtMs ? payment.stage.toLowerCase() : "pending";
    const { clientTransactionId: client_transaction_id } = payment;
    return { json: { data: { checkout_id: checkoutId, client_transaction_id, status } } };
  }

  function findTransaction(query: URLSearchParams): PeerAnswer {
    // Maps each query name to the payment field that it searches; a name outside this table is
    // refused with 400.
    const fields: Record<string, keyof ReaderPayment> = {
      id: "transactionId",
      transaction_code: "transactionCode",
      foreign_transaction_id: "foreignTransactionId",
      client_transaction_id: "clientTransactionId",
    };
    // Repeated names are listed separately by keys(), so giving the same id twice is refused like
    // giving two different ones.
    const [name = "", ...others] = [...query.keys()];
    const field = fields[name];
    if (!field || others.length > 0) {
      return { status: 400, json: { error_code: "INVALID", message: "Exactly one id is required" } };
    }
    const payment = payments.find((each) => each[field] === query.get(name));
    // With 3,000 ms, a payment that ended 2,000 ms ago is hidden and one that ended 3,000 ms ago
    // is found. A running payment has no end and is not hidden by this.
    const isHidden = payment?.endedAtMs && Date.now() - payment.endedAtMs < mishaps.hidesEndedForMs;
    // A hidden payment gets the same answer as an unknown one, so the caller can't distinguish
    // them.
    if (!payment?.isKnown || isHidden) {
      return { status: 404, json: { error_code: "NOT_FOUND", message: "Resource not found" } };
    }
    return describeTransaction(payment, merchantCode);
  }

  function workOnReader(request: ReceivedRequest, id: string, action: string): PeerAnswer | "unanswered" {
    const record = records.get(id);
    const reader = readers.get(id);
    if (!record || !reader) return notFound();
    const { method } = request;
    // Parsed on demand, because requests such as GET and DELETE are handled without reading a
    // body.
    const readBody = () => JSON.parse(request.body.toString()) as Record<string, unknown>;
    if (method === "GET" && action === "") return { json: record };
    if (method === "PATCH" && action === "") {
      // The new time comes last and wins over one in the body. Assigning into the existing record
      // keeps it the object that a pending confirmation will change.
      Object.assign(record, readBody(), { updated_at: new Date().toISOString() });
      return { json: record };
    }
    if (method === "DELETE" && action === "") {
      // Closed while it is still at hand; once it is out of the map, closing the service no longer
      // reaches it.
      reader.close();
      records.delete(id);
      readers.delete(id);
      return { status: 200 };
    }
    if (method === "GET" && action === "/status") {
      const status = reader.isOnline() ? "ONLINE" : "OFFLINE";
      return {
        json: {
          data: {
            status,
            ...(hasReaderStates && { state: reader.getState() }),
            battery_level: 87,
            connection_type: "Wi-Fi",
            firmware_version: "3.3.39.0",
            last_activity: new Date().toISOString(),
          },
        },
      };
    }
    if (method === "POST" && action === "/checkout") return checkOut(reader, readBody());
    if (method === "POST" && action === "/terminate") {
      // An offline reader can't be told to stop, so the caller gets the offline answer and the
      // payment is left alone.
      if (!reader.isOnline()) return readerOffline();
      reader.terminate();
      return { status: 202 };
    }
    // "/checkout/abc" gives "abc"; a further slash matches nothing and ends in not found.
    const checkoutId = /^\/checkout\/([^/]+)$/.exec(action)?.[1];
    return method === "GET" && checkoutId ? describeCheckout(id, checkoutId) : notFound();
  }

  function work(request: ReceivedRequest): PeerAnswer | "unanswered" {
    const { method, headers } = request;
    // The host is a mere filler, since URL can't parse a path without a base.
    const { pathname, searchParams } = new URL(request.path, "http://service");
    if (headers.authorization !== `Bearer ${apiKey}`) {
      return problem(401, "Unauthorized", "Authentication credentials are missing or invalid.");
    }
    if (pathname.endsWith("/")) return notFound("The path ends in a slash.");
    // Compared in full, so a content type with a charset after it is refused as well.
    if (["POST", "PATCH"].includes(method) && headers["content-type"] !== "application/json") {
      return problem(400, "Bad Request", "Content-Type must be application/json.");
    }
    // A path of another shape leaves the merchant empty and is answered as an unknown merchant.
    const [, resource = "", merchant = "", rest = ""] =
      /^\/(v0\.1|v2\.1)\/merchants\/([^/]+)\/(.+)$/.exec(pathname) ?? [];
    if (decodeURIComponent(merchant) !== merchantCode) {
      return notFound("The merchant does not exist.");
    }
    if (resource === "v2.1" && rest === "transactions" && method === "GET") return findTransaction(searchParams);
    if (resource === "v0.1" && rest === "readers") {
      if (method === "POST") return pair(JSON.parse(request.body.toString()));
      return { json: { items: [...records.values()] } };
    }
    // "readers/r1/checkout/abc" gives the id "r1" and the action "/checkout/abc"; "readers/r1"
    // gives an empty action, which stands for the record itself.
    const [, id, action = ""] = /^readers\/([^/]+)(\/.+)?$/.exec(rest) ?? [];
    return resource === "v0.1" && id ? workOnReader(request, decodeURIComponent(id), action) : notFound();
  }

  function garble({ path }: ReceivedRequest, answered: PeerAnswer): PeerAnswer {
    const json = answered.json as Record<string, unknown> | undefined;
    const { pathname } = new URL(path, "http://service");
    if (!json || !mishaps.garbled || !pathname.endsWith(mishaps.garbled.pathEnd)) return answered;
    const { fields } = mishaps.garbled;
    // The extra fields are spread last and so replace those of the same name. The status stays,
    // and the result is a new object, so a reader's record isn't altered.
    return { ...answered, json: json.data ? { data: { ...json.data, ...fields } } : { ...json, ...fields } };
  }

  const answer: Answer = (request, response) => {
    const answered = work(request);
    if (answered !== "unanswered") return garble(request, answered);
    // Reached after the checkout has been carried out: the connection breaks, though the payment
    // goes on.
    response.destroy();
  };

  const peer = await startPeer({ name: "card service", answer, port: options.port });
  return {
    ...peer,
    merchantCode,
    apiKey,
    ledger,
    readers,
    showPairingCode() {
      // Four random bytes make eight hex digits, which can be paired for five minutes.
      const pairingCode = randomBytes(4).toString("hex").toUpperCase();
      letWait({ pairingCode });
      return pairingCode;
    },
    confirmPairings() {
      // A confirmation timer still running later sets the same value again, which changes nothing.
      for (const record of records.values()) record.status = "paired";
    },
    // Stops at the first reader that takes the card, so one card isn't presented to two waiting
    // readers.
    present: (card) => [...readers.values()].some((reader) => reader.present(card)),
    setMishaps(next) {
      // Starts from the defaults, not from the current mishaps: whatever a call leaves out is
      // switched off again.
      mishaps = { ...NO_MISHAPS, ...next };
    },
    async close() {
      // The timers end first, so no delayed card comes to a reader that is already closed.
      timers.close();
      for (const reader of readers.values()) reader.close();
      await peer.close();
    },
  };
}
