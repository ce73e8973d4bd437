/*
 * Builds two texts around a signed receipt: the process data that the TSE signs, and the QR string
 * that carries this data together with the signature and the key to check it. Sums are added up in
 * cents and turned into amounts at the end. The QR part accepts several spellings of its input
 * (plain or base64 process data, hexadecimal or base64 keys, times with or without a zone) and
 * throws where a time or the key can't be read.
 */
import { bytesToBase64 } from "../base/bytes";
import { toText } from "../base/values";
import { divideGrossByTaxRate, fromCents, roundToCents } from "../sales/money";
import { hasStatus, readPaymentMethod } from "../sales/receipt-state";
import { findTaxSlot, TAX_SLOT_RATES } from "../sales/tax-rates";
import type { Receipt } from "../sales/types";
import { decodeStrictBase64 } from "./strict-base64";
import type { TseFinishResult, TseStartResult } from "./types";

const NO_SALES = TAX_SLOT_RATES.map(() => 0);

export function formatProcessAmount(value: unknown): string {
  return roundToCents(value).toFixed(2);
}

function formatProcessData(slotSums: readonly number[], paid: number, paymentType: "Bar" | "Unbar"): string {
  return `Beleg^${slotSums.map(formatProcessAmount).join("_")}^${formatProcessAmount(paid)}:${paymentType}`;
}

export function buildCancelledReceiptProcessData(): string {
  return formatProcessData(NO_SALES, 0, "Bar");
}

export function buildInvoiceReceiptProcessData(): string {
  return formatProcessData(NO_SALES, 0, "Unbar");
}

/**
 * Cancelled is checked before invoice, so a cancelled invoice ends in `:Bar`. Otherwise 2 × 10.00
 * at 19 % and 5.00 at 7 % less 10 % give 2000 and 450 cents in the first two slots and 2450 in
 * total: `Beleg^20.00_4.50_0.00_0.00_0.00^24.50:Bar`.
 */
export function buildReceiptProcessData(
  receipt: Pick<Receipt, "status" | "lines">,
  paymentClass: string = "cash",
): string {
  if (hasStatus(receipt, "cancelled")) return buildCancelledReceiptProcessData();
  if (readPaymentMethod(paymentClass) === "invoice") return buildInvoiceReceiptProcessData();
  // A copy, because the loop writes to it and NO_SALES is shared between calls.
  const slotCents = [...NO_SALES];
  let paidCents = 0;
  for (const [rate, cents] of divideGrossByTaxRate(receipt.lines)) {
    const slot = findTaxSlot(rate);
    slotCents[slot] = (slotCents[slot] ?? 0) + cents;
    paidCents += cents;
  }
  return formatProcessData(slotCents.map(fromCents), fromCents(paidCents), paymentClass === "cash" ? "Bar" : "Unbar");
}

const PROCESS_TYPES = ["Kassenbeleg-V1", "Bestellung-V1", "SonstigerVorgang"];
/** Length of an uncompressed public point in bytes: it tells the curve and so the hash that signed. */
const HASH_BY_KEY_LENGTH: Record<number, string> = { 65: "SHA256", 97: "SHA384", 133: "SHA512" };

export interface TseQrInput {
  clientId: string;
  processData: string;
  start: TseStartResult;
  finish: TseFinishResult & { signedProcessType?: string };
  tssDetails: { publicKey: string; algorithm?: string; timeFormat?: string; signingTimeFormat?: string };
  timeFormatOverride?: string;
}

/** Text of the fiscal QR code, from which an auditor's app checks the signature. */
export function buildTseQrString(input: TseQrInput): string {
  const { clientId, start, finish, tssDetails } = input;
  const processType = readProcessType(finish);
  const publicKey = decodePublicKey(tssDetails.publicKey);
  // The order of the fields is part of the format: split at the semicolons, the signature is at
  // index 10 and the key at 11.
  return [
    "V0",
    clientId.trim(),
    processType,
    readProcessData(input.processData, processType),
    toText(start.transactionNumber ?? start.transaction_number),
    toText(finish.signatureCounter),
    formatLogTime(start.logTime),
    formatLogTime(finish.logTime),
    fitAlgorithm(tssDetails.algorithm ?? "", publicKey.length),
    readTimeFormat(input),
    toText(finish.signatureValue),
    bytesToBase64(publicKey),
  ].join(";");
}

function readProcessType(finish: TseQrInput["finish"]): string {
  const processType = finish.processType || finish.signedProcessType || "";
  return PROCESS_TYPES.includes(processType) ? processType : "Kassenbeleg-V1";
}

function readProcessData(processData: string, processType: string): string {
  // Plain process data is told by its `^`, which base64 doesn't have. Text that decodes to no
  // bytes is passed on as it is.
  if (!processData || processType === "SonstigerVorgang" || processData.includes("^")) return processData;
  const bytes = decodeStrictBase64(processData);
  return bytes.length ? Array.from(bytes, (byte) => String.fromCharCode(byte)).join("") : processData;
}

function formatLogTime(value: unknown): string {
  const text = toText(value).trim();
  const time = /(Z|[+-]\d{2}:\d{2})$/i.test(text) ? new Date(text) : readLocalTime(text);
  if (!time || Number.isNaN(time.getTime())) throw new Error(`could not parse logTime: ${toText(value)}`);
  return time.toISOString();
}

/** Times without a zone are the device's own. */
function readLocalTime(text: string): Date | null {
  // `Date` reads this form without a zone as local time. A fraction is padded to milliseconds,
  // `.5` to `.500`, and digits after the third are dropped. A date alone gives null, on which
  // formatLogTime throws.
  const match = /^(\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2})(?:\.(\d{1,3}))?/.exec(text);
  return match && new Date(`${match[1]}.${(match[2] ?? "").padEnd(3, "0")}`);
}

function decodePublicKey(text: string): Uint8Array {
  const key = text.trim();
  // Hexadecimal is tried first, since its digits are base64 characters too and would decode to
  // other bytes.
  const bytes = /^([0-9a-f]{2})+$/i.test(key)
    ? Uint8Array.from(key.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16))
    : decodeStrictBase64(key);
  if (bytes.length === 0) throw new Error("The TSE's public key is neither hexadecimal nor base64");
  return bytes;
}

function fitAlgorithm(algorithm: string, keyLength: number): string {
  const hash = HASH_BY_KEY_LENGTH[keyLength];
  // With a key of 97 bytes, `SHA256` in the name becomes `SHA384`; a length that isn't in the
  // table leaves the name alone.
  return hash ? algorithm.replace(/SHA\d+/i, hash) : algorithm;
}

function readTimeFormat({ timeFormatOverride, tssDetails }: TseQrInput): string {
  const { signingTimeFormat = "", timeFormat, publicKey } = tssDetails;
  if (timeFormatOverride) return timeFormatOverride;
  if (["unixTime", "utcTime"].includes(signingTimeFormat)) return signingTimeFormat;
  // A hexadecimal key of 64 digits or more gives unixTime whatever timeFormat says.
  return timeFormat === "unixTime" || /^[0-9a-f]{64,}$/i.test(publicKey) ? "unixTime" : "utcTime";
}
