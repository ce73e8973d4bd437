import { errorMessage, isRecord, type JsonRecord, toRecord, toText, trimmedText } from "../base/values";
import { getDeployment } from "../platform/deployment";
import { getSumUpSettings } from "../storage/settings/sumup";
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
  minorUnit?: number;
  description?: string;
  returnUrl?: string;
  /** New for every attempt. */
  foreignTransactionId: string;
  tipRates?: readonly number[];
  tipTimeout?: number;
}

const pathOf = (...segments: string[]) =>
  merchantPath("v0.1", requireSumUpConfig().merchantCode, "readers", ...segments);

/** Newer answers wrap what they say in `data`. */
function unwrap(answer: unknown, what: string): JsonRecord {
  if (!isRecord(answer)) throw new Error(`SumUp sent no ${what}`);
  return isRecord(answer.data) ? answer.data : answer;
}

export async function listReaders(): Promise<SumUpReader[]> {
  const readers = filterReadersByOwnership<SumUpReader>(unwrap(await sumupGet(pathOf()), "readers").items);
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
  const created = (await sumupPost(pathOf(), {
    pairing_code: trimmedText(reader.pairingCode),
    name: trimmedText(reader.name),
    metadata: buildReaderOwnershipMetadata(reader.metadata),
  })) as SumUpReader;
  rememberOwnReaders([created.id]);
  return created;
}

export const getReader = async (readerId: string) => (await sumupGet(pathOf(readerId))) as SumUpReader | null;
export const updateReader = (readerId: string, changes: JsonRecord) => sumupPatch(pathOf(readerId), changes);
export const deleteReader = (readerId: string) => sumupDelete(pathOf(readerId));

export async function getReaderStatus(readerId: string, signal?: AbortSignal): Promise<SumUpReaderStatus> {
  return unwrap(await sumupGet(pathOf(readerId, "status"), undefined, signal), "reader status");
}

/** Only a public https address is accepted for the service's messages. */
function resolveReturnUrl(given: string | undefined): string | undefined {
  const url = trimmedText(given || getSumUpSettings().webhook);
  return URL.canParse(url) && new URL(url).protocol === "https:" ? url : undefined;
}

/** Accepted is not paid: the reader asks for the card afterwards. */
export async function createCheckout(readerId: string, request: CheckoutRequest): Promise<JsonRecord> {
  const { affiliateKey } = requireSumUpConfig();
  const returnUrl = resolveReturnUrl(request.returnUrl);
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
  return unwrap(answer, "checkout");
}

/** The newer of the service's two records of a payment: "pending", "successful", "failed" or "cancelled". */
export async function getCheckoutStatus(readerId: string, checkoutId: string): Promise<string> {
  return toText(unwrap(await sumupGet(pathOf(readerId, "checkout", checkoutId)), "checkout status").status);
}

/** Passed on to the reader, with no word on whether it came in time. */
export const terminateCheckout = (readerId: string) => sumupPost(pathOf(readerId, "terminate"), {});

export async function verifySumUpCredentials(merchantCode: string, apiKey: string): Promise<SumUpReader[]> {
  const merchant = merchantCode.trim();
  const key = apiKey.trim();
  const known = { merchantCode: merchant || "(empty)", apiKey: redactSecret(key) };
  const path = merchantPath("v0.1", merchant, "readers");
  sumupLog("[SumUp] verify credentials start", { ...known, probe: `GET ${path}` });
  try {
    const readers = filterReadersByOwnership<SumUpReader>(toRecord(await sumupFetchWithApiKey(path, key)).items);
    const readerIds = readers.map(({ id }) => id).filter(Boolean);
    sumupLog("[SumUp] verify credentials ok (readers)", {
      merchantCode: merchant,
      readerCount: readers.length,
      readerIds,
    });
    return readers;
  } catch (error) {
    const { status = null, body = null } = error instanceof SumUpHttpError ? error : {};
    sumupWarn("[SumUp] verify credentials failed", { ...known, status, message: errorMessage(error), body });
    throw error;
  }
}
