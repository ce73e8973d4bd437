/*
 * Plays a cloud signing service for a till. startPeer hands requests to answer, which applies the
 * mishap that is set and otherwise leaves them to work; work checks the token and routes to bind,
 * a reader, start or finish. A till has to bind first, since its token names the client that later
 * requests are checked against. The log and the open transactions belong to the unit, which can
 * outlive the peer, while tokens, clients and switches live in the closure of startCloudTse.
 */
import { randomBytes } from "node:crypto";
import type { ServerResponse } from "node:http";
import { createServerIdentity, type ServerIdentity } from "./certificates";
import { type Peer, type PeerAnswer, type ReceivedRequest, startPeer } from "./peer";
import { createSigningUnit, formatLogTime, type SignedEntry, type SigningUnit } from "./tse/signing-unit";

const MAX_CLIENTS = 100;
/**
 * Limits the transactions open at once, not those signed in total: while 512 are open, start
 * refuses another with 409.
 */
const MAX_TRANSACTIONS = 512;
const PROCESS_TYPES = ["Kassenbeleg-V1", "Bestellung-V1", "SonstigerVorgang"];

/** How the next transaction requests go wrong after the TSE has signed them, or before they say anything. */
export type CloudTseMishap = "none" | "stall" | "drop-after-signing" | "silent-after-signing";

export interface CloudTsePeer extends Peer {
  unit: SigningUnit;
  caCertificate: string;
  bindPin: string;
  /** Every token handed out so far is refused from now on. */
  expireTokens(): void;
  setMishap(mishap: CloudTseMishap): void;
  /** Off at first: a receipt whose signature was lost is signed anew under the id that it had. */
  setRefusesUsedIds(isOn: boolean): void;
}

export interface CloudTseOptions {
  port?: number;
  bindPin?: string;
  /** That of a stopped peer brings its TSE back as it was. */
  unit?: SigningUnit;
  /**
   * Without it each start creates a new authority, so a client that trusts the certificate of an
   * earlier start needs that identity passed in again.
   */
  identity?: ServerIdentity;
}

function refuse(status: number, message: string): PeerAnswer {
  return { status, json: { message } };
}

/**
 * Exactly two decimals after a point and at least one digit before it: -0.50 fits, while .50 and
 * 1,00 don't.
 */
const AMOUNT = "-?\\d+\\.\\d{2}";
/**
 * Five amounts joined by underscores, then a single payment, as in
 * Beleg^1.07_2.38_0.00_0.00_0.00^3.45:Bar.
 */
const RECEIPT_DATA = new RegExp(`^Beleg\\^(${AMOUNT}(?:_${AMOUNT}){4})\\^(${AMOUNT}):(?:Bar|Unbar)$`);

/** What an auditor can add up: the amounts by tax rate give the payment. */
function isReceiptData(processData: string): boolean {
  // Text that doesn't match leaves both parts empty. They would add up to 0 on either side and
  // count as equal, so the result also demands that slots isn't empty.
  const [, slots = "", paid = ""] = RECEIPT_DATA.exec(processData) ?? [];
  // Whole cents keep the comparison exact, since 1.1 * 100 gives 110.00000000000001. For the
  // amounts 1.07 and 2.38 it adds 107 and 238, which equals the 345 of a payment of 3.45.
  const cents = (amount: string) => Math.round(Number(amount) * 100);
  return slots !== "" && slots.split("_").reduce((sum, slot) => sum + cents(slot), 0) === cents(paid);
}

function describeEntry(entry: SignedEntry, serial: string) {
  return {
    transactionNumber: entry.transactionNumber,
    signatureCounter: entry.signatureCounter,
    signatureValue: entry.signature.toString("base64"),
    logTime: formatLogTime(entry),
    serialNumber: serial,
    processType: entry.processType,
  };
}

export async function startCloudTse(options: CloudTseOptions = {}): Promise<CloudTsePeer> {
  const { bindPin = "50739264", unit = createSigningUnit(65) } = options;
  const identity = options.identity ?? (await createServerIdentity());
  const serial = unit.serial.toString("hex").toUpperCase();
  // Binding again adds a token and leaves the client's earlier ones valid until expireTokens.
  const clientByToken = new Map<string, string>();
  const clients = new Set<string>();
  let mishap: CloudTseMishap = "none";
  let refusesUsedIds = false;

  function bind({ headers, body }: ReceivedRequest): PeerAnswer {
    const encoded = /^Basic (\S+)$/.exec(headers.authorization ?? "")?.[1] ?? "";
    const credentials = Buffer.from(encoded, "base64").toString();
    // The last colon separates the PIN, so a client id may contain colons itself: a:b:50739264
    // gives the id a:b.
    const separator = credentials.lastIndexOf(":");
    const clientId = credentials.slice(0, separator);
    if (headers["content-type"] !== "application/x-www-form-urlencoded") return refuse(415, "Form content expected");
    if (body.toString() !== "grant_type=client_credentials") return refuse(400, "Unsupported grant type");
    if (!clientId || clientId.length > 30 || credentials.slice(separator + 1) !== bindPin) {
      return { status: 401, json: { error: "invalid_client", error_description: "Cash register id or PIN is wrong" } };
    }
    const token = randomBytes(24).toString("hex");
    clientByToken.set(token, clientId);
    clients.add(clientId);
    return { json: { access_token: token, token_type: "Bearer" } };
  }

  // Returns a text when something is wrong and an object otherwise; start and finish tell them
  // apart by typeof and turn the text into a 400. A missing external id becomes an empty text
  // here, because only start insists on one.
  function readTransaction({ headers, body }: ReceivedRequest, clientId: string) {
    if (headers["content-type"] !== "application/json") return "JSON content expected";
    const request = JSON.parse(body.toString()) as Record<string, unknown>;
    const { processType, processData } = request;
    if (request.clientId !== clientId) return "The token belongs to another client";
    if (!PROCESS_TYPES.includes(String(processType))) return "Unknown processType";
    if (typeof processData !== "string") return "processData must be a text";
    return { processType: String(processType), processData, externalId: String(request.externalTransactionId ?? "") };
  }

  function start(request: ReceivedRequest, clientId: string): PeerAnswer {
    const transaction = readTransaction(request, clientId);
    if (typeof transaction === "string") return refuse(400, transaction);
    if (!transaction.externalId) return refuse(400, "externalTransactionId is missing");
    // Checked before the unit signs, so that a refused request leaves no entry in its log.
    if (unit.openTransactions.size >= MAX_TRANSACTIONS) return refuse(409, "Too many open transactions");
    const { processType, processData, externalId } = transaction;
    // Looks through the whole log and not just the open transactions, so an id stays used after
    // its transaction has ended.
    if (refusesUsedIds && unit.log.some((entry) => entry.externalTransactionId === externalId)) {
      return refuse(409, `externalTransactionId ${externalId} is used`);
    }
    return { json: describeEntry(unit.start(clientId, processType, processData, externalId), serial) };
  }

  function finish(request: ReceivedRequest, clientId: string, transactionNumber: number): PeerAnswer {
    const transaction = readTransaction(request, clientId);
    if (typeof transaction === "string") return refuse(400, transaction);
    const { processType, processData } = transaction;
    // A receipt's amounts have to add up; for the other types it is enough that the data isn't
    // blank. start accepts empty data, as the content need only be known at the end.
    if (processType === "Kassenbeleg-V1" ? !isReceiptData(processData) : !processData.trim()) {
      return refuse(400, `processData doesn't fit ${processType}`);
    }
    const entry = unit.finish(clientId, transactionNumber, processType, processData);
    return entry
      ? { json: describeEntry(entry, serial) }
      : refuse(404, `No open transaction with number ${transactionNumber}`);
  }

  // Functions, so that each request sees the unit as it is at that moment. The 0 within Math.max
  // gives an empty log the transaction counter 0 instead of -Infinity.
  const readers: Record<string, () => unknown> = {
    "/tssdetails": () => ({
      serial,
      leafCertificate: unit.certificatePem,
      publicKey: unit.publicKey.toString("hex"),
      algorithm: unit.algorithm,
      timeFormat: "unixTime",
      signingTimeFormat: "unixTime",
      signatureCounter: unit.log.length,
      transactionCounter: Math.max(0, ...unit.log.map((entry) => entry.transactionNumber)),
    }),
    "/info": () => ({
      maxNumberClients: MAX_CLIENTS,
      maxNumberTransactions: MAX_TRANSACTIONS,
      currentNumberOfTransactions: unit.openTransactions.size,
      registeredClients: clients.size,
    }),
    "/transactions": () =>
      [...unit.openTransactions].map(([transactionNumber, open]) => ({ transactionNumber, state: "ACTIVE", ...open })),
    "/export": () => {
      const tar = unit.exportTar();
      // An odd length puts the extra byte into the second half: 5 bytes become 2 and 3. Each half
      // is encoded by itself, so a reader must decode both before joining them.
      const half = Math.floor(tar.length / 2);
      return {
        tarExportSize: tar.length,
        chunks: [tar.subarray(0, half), tar.subarray(half)].map((part) => part.toString("base64")),
      };
    },
  };

  function work(request: ReceivedRequest): PeerAnswer {
    const { method, path, headers } = request;
    if (headers.accept !== "application/json") return refuse(406, "Accept must be application/json");
    // Comes before the token check because a client that binds has no token yet.
    if (method === "POST" && path === "/oauth/token") return bind(request);
    const clientId = clientByToken.get(/^Bearer (\S+)$/.exec(headers.authorization ?? "")?.[1] ?? "");
    if (!clientId) return { status: 401, json: { error_description: "The token is unknown or has expired" } };
    const reader = readers[path];
    if (method === "GET" && reader) return { json: reader() };
    if (method === "POST" && path === "/transaction") return start(request, clientId);
    // Stays a text until the call, so that number 0 also reaches finish, which answers 404 if no
    // such transaction is open.
    const number = /^\/transaction\/(\d+)$/.exec(path)?.[1];
    return method === "PUT" && number ? finish(request, clientId, Number(number)) : refuse(404, "Unknown address");
  }

  function answer(request: ReceivedRequest, response: ServerResponse): PeerAnswer | undefined {
    // Hits every request that gets here, binding and reading included, and before work, so nothing
    // is signed. The client gets a status and the start of a JSON object that never ends.
    if (mishap === "stall") {
      response.writeHead(200, { "Content-Type": "application/json" }).write("{");
      return;
    }
    // Runs before the mishap is looked at: the unit has signed and logged the entry although the
    // client won't learn of it.
    const answered = work(request);
    const isSigning = request.path.startsWith("/transaction") && request.method !== "GET";
    if (mishap === "none" || !isSigning) return answered;
    // The other remaining mishap, silent-after-signing, leaves the connection alone and returns
    // nothing either.
    if (mishap === "drop-after-signing") response.destroy();
  }

  const peer = await startPeer({ name: "cloud TSE", answer, identity, port: options.port });
  return {
    ...peer,
    unit,
    caCertificate: identity.caCertificate,
    bindPin,
    // The clients stay counted as registered; each needs to bind again for a new token.
    expireTokens: () => clientByToken.clear(),
    // Stays in force until it is set again, also for repeated attempts.
    setMishap(next) {
      mishap = next;
    },
    setRefusesUsedIds(isOn) {
      refusesUsedIds = isOn;
    },
  };
}
