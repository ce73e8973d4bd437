/*
 * Talks to the card service about the merchant's readers: pairing, listing, device status, and
 * starting, following or ending a checkout. Requests go out through the shared HTTP helpers, and
 * the answers are reduced to the fields declared here before callers see them. Lists pass through
 * the ownership filter, so a till works with its own readers even where several share one merchant
 * account. Pairing and listing also record the ids found, which keeps these readers the till's own
 * if its id changes later.
 */
import { errorMessage, type JsonRecord, toRecord, trimmedText } from "../base/values";
import { getDeployment } from "../platform/deployment";
import { getSumUpSettings } from "../storage/settings/sumup";
import { readNumber, readState, readText, unwrap } from "./answers";
import {
  merchantPath,
  requireSumUpConfig,
  SumUpHttpError,
  sumupDelete,
  sumupFetchWithApiKey,
  sumupGet,
  sumupPatch,
  sumupPost,
} from "./card-service";
import { redactSecret, sumupLog, sumupWarn } from "./log";
import {
  bearsFormerId,
  buildReaderOwnershipMetadata,
  filterReadersByOwnership,
  rememberOwnReaders,
} from "./reader-ownership";
import { readTransaction, type SumUpTransactionData } from "./transactions";

export interface SumUpReader {
  id: string;
  name?: string;
  /** Of the pairing: "processing" until the device has confirmed it, then "paired". */
  status?: string;
  device?: { model?: string; identifier?: string };
  metadata?: JsonRecord;
  serial_number?: string;
}

/** What the service knew of the device last: one that is offline keeps its old state. */
export interface SumUpReaderStatus {
  status?: string;
  state?: string;
  online?: boolean;
  battery_level?: number | null;
  battery_temperature?: number | null;
  connection_type?: string;
  firmware_version?: string;
  last_activity?: string | number;
}

export interface CheckoutRequest {
  /** In cents. */
  value: number;
  currency?: string;
  /**
   * Decimal places of the currency: 2 if left out, while an explicit 0 is kept.
   */
  minorUnit?: number;
  description?: string;
  returnUrl?: string;
  /** New for every attempt. */
  foreignTransactionId: string;
  tipRates?: readonly number[];
  tipTimeout?: number;
}

/**
 * Asks for the configuration at each call, not once at load, so the path is built with the
 * merchant code that is configured then.
 */
const pathOf = (...segments: string[]) =>
  merchantPath("v0.1", requireSumUpConfig().merchantCode, "readers", ...segments);

/**
 * Doesn't throw for a missing id but leaves it empty, so callers have to check: the list drops
 * such readers and createReader throws. The metadata is kept whole because an update of the
 * ownership mark sends it back with the other entries.
 */
function readReader(answer: unknown): SumUpReader {
  const { id, name, status, device, metadata, serial_number } = toRecord(answer);
  const { model, identifier } = toRecord(device);
  return {
    id: trimmedText(readText(id)),
    name: readText(name),
    status: readState(status),
    device: { model: readText(model), identifier: readText(identifier) },
    metadata: toRecord(metadata),
    serial_number: readText(serial_number),
  };
}

/** This till's own. An unreadable list is no empty one: the till would lose its reader. */
function readOwnReaders(answer: unknown): SumUpReader[] {
  // Missing `items` count as an empty list; anything else there that is not an array throws.
  // Readers without an id are dropped first, as no later request could address them.
  const { items } = toRecord(answer);
  if (items && !Array.isArray(items)) throw new Error("SumUp sent no readers");
  return filterReadersByOwnership(((items ?? []) as unknown[]).map(readReader).filter(({ id }) => id));
}

export async function listReaders(): Promise<SumUpReader[]> {
  const readers = readOwnReaders(unwrap(await sumupGet(pathOf()), "readers"));
  // These passed the filter because their id is in the till's own list, though their metadata
  // names another owner id. They are marked anew in the background: the list doesn't wait for it,
  // and a failed update is ignored, since the next listing finds the old mark and tries again.
  for (const { id, metadata } of readers.filter(bearsFormerId)) {
    void updateReader(id, { metadata: buildReaderOwnershipMetadata(metadata) }).catch(() => {});
  }
  // Whoever set the till up may have paired them from elsewhere.
  rememberOwnReaders(readers.map(({ id }) => id));
  return readers;
}

export async function createReader(reader: {
  pairingCode: string;
  name: string;
  metadata?: JsonRecord;
}): Promise<SumUpReader> {
  const answer = await sumupPost(pathOf(), {
    pairing_code: trimmedText(reader.pairingCode),
    name: trimmedText(reader.name),
    metadata: buildReaderOwnershipMetadata(reader.metadata),
  });
  const created = readReader(answer);
  // Without an id the reader could be neither remembered nor asked for a payment, so this counts
  // as a failed pairing.
  if (!created.id) throw new Error("SumUp sent no reader");
  rememberOwnReaders([created.id]);
  return created;
}

export const getReader = async (readerId: string) => readReader(await sumupGet(pathOf(readerId)));
export const updateReader = (readerId: string, changes: JsonRecord) => sumupPatch(pathOf(readerId), changes);
export const deleteReader = (readerId: string) => sumupDelete(pathOf(readerId));

export async function getReaderStatus(readerId: string, signal?: AbortSignal): Promise<SumUpReaderStatus> {
  // The signal lets whoever watches a reader drop the question midway, as happens when its next
  // payment is about to start.
  const answer = unwrap(await sumupGet(pathOf(readerId, "status"), undefined, signal), "reader status");
  const { last_activity } = answer;
  return {
    status: readState(answer.status),
    state: readState(answer.state),
    online: answer.online === true,
    battery_level: readNumber(answer.battery_level),
    battery_temperature: readNumber(answer.battery_temperature),
    connection_type: readText(answer.connection_type),
    firmware_version: readText(answer.firmware_version),
    last_activity: typeof last_activity === "number" ? last_activity : readText(last_activity),
  };
}

/** Only a public https address is accepted for the service's messages. */
function resolveReturnUrl(given: string | undefined): string | undefined {
  // An empty argument falls back to the webhook from the settings. An address that doesn't parse,
  // or uses another scheme, gives undefined: the checkout then goes out without a return address
  // instead of failing.
  const url = trimmedText(given || getSumUpSettings().webhook);
  return URL.canParse(url) && new URL(url).protocol === "https:" ? url : undefined;
}

/** Accepted is not paid: the reader asks for the card afterwards. */
export async function createCheckout(readerId: string, request: CheckoutRequest): Promise<SumUpTransactionData> {
  const { affiliateKey } = requireSumUpConfig();
  const returnUrl = resolveReturnUrl(request.returnUrl);
  // The amount is a whole number of minor units: value 1250 with minor_unit 2 means 12.50.
  // Optional fields are left out altogether when empty, so no tip rates, an empty list of them or
  // a timeout of 0 send nothing. A blank app id is replaced by the affiliate key.
  const answer = await sumupPost(pathOf(readerId, "checkout"), {
    total_amount: { currency: request.currency || "EUR", minor_unit: request.minorUnit ?? 2, value: request.value },
    affiliate: {
      key: affiliateKey,
      app_id: getDeployment().sumUpAppId.trim() || affiliateKey,
      foreign_transaction_id: request.foreignTransactionId,
    },
    ...(request.description && { description: request.description }),
    ...(returnUrl && { return_url: returnUrl }),
    ...(request.tipRates?.length && { tip_rates: request.tipRates }),
    ...(request.tipTimeout && { tip_timeout: request.tipTimeout }),
  });
  return readTransaction(unwrap(answer, "checkout"));
}

/** The newer of the service's two records of a payment: "pending", "successful", "failed" or "cancelled". */
export async function getCheckoutStatus(readerId: string, checkoutId: string): Promise<string> {
  const { status } = unwrap(await sumupGet(pathOf(readerId, "checkout", checkoutId)), "checkout status");
  return readState(status) ?? "";
}

/** Passed on to the reader, with no word on whether it came in time. */
export const terminateCheckout = (readerId: string) => sumupPost(pathOf(readerId, "terminate"), {});

/**
 * Tries the given merchant code and key rather than the configured ones, so they can be checked
 * before they are saved. Unlike listReaders, it neither adds to the till's list of own readers nor
 * renews their marks. A failure is logged and thrown on, for the caller to show.
 */
export async function verifySumUpCredentials(merchantCode: string, apiKey: string): Promise<SumUpReader[]> {
  const merchant = merchantCode.trim();
  const key = apiKey.trim();
  const known = { merchantCode: merchant || "(empty)", apiKey: redactSecret(key) };
  const path = merchantPath("v0.1", merchant, "readers");
  sumupLog("[SumUp] verify credentials start", { ...known, probe: `GET ${path}` });
  try {
    const readers = readOwnReaders(await sumupFetchWithApiKey(path, key));
    const readerIds = readers.map(({ id }) => id);
    sumupLog("[SumUp] verify credentials ok (readers)", {
      merchantCode: merchant,
      readerCount: readers.length,
      readerIds,
    });
    return readers;
  } catch (error) {
    // Just an HTTP error brings a status and a body; for others, such as an unreadable list, both
    // are logged as null.
    const { status = null, body = null } = error instanceof SumUpHttpError ? error : {};
    sumupWarn("[SumUp] verify credentials failed", { ...known, status, message: errorMessage(error), body });
    throw error;
  }
}
