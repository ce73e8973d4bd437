/*
 * Turns the cloud TSE's HTTP interface into typed calls for details, open transactions, the
 * archive and signing. Reading calls go through read and the two signing calls through
 * sendTransaction; both hand the request to tseRequest, which looks after the token, and turn a
 * non-2xx answer into a TseHttpError. What comes back is then picked apart leniently, so a caller
 * must check that a member it depends on is really there.
 */
import { isRecord, type JsonRecord, toRecord, toText } from "../../base/values";
import type { TseArchive } from "../archive-reader";
import { readArchive } from "../archive-thread";
import { RECEIPT_PROCESS_TYPE, type TransactionData } from "../epson/epson-transactions";
import type { OpenTseTransaction, TseDeviceInfo, TseFinishResult, TseStartResult } from "../types";
import { type CloudConnection, tseRequest } from "./cloud-binding";
import { describeHttpFailure, tseBaseUrl } from "./cloud-http";

export type TssDetails = Pick<
  TseDeviceInfo,
  | "serial"
  | "leafCertificate"
  | "publicKey"
  | "algorithm"
  | "timeFormat"
  | "signingTimeFormat"
  | "signatureCounter"
  | "transactionCounter"
>;

export type TseInfo = Pick<
  TseDeviceInfo,
  "maxNumberClients" | "maxNumberTransactions" | "currentNumberOfTransactions" | "registeredClients"
>;

/**
 * Throws on the HTTP status alone. The body is returned unchecked, and each caller brings it into
 * shape.
 */
async function read(connection: CloudConnection, path: string, what: string, isDownload = false): Promise<unknown> {
  const result = await tseRequest(connection, path, { isDownload });
  if (!result.ok) throw describeHttpFailure(result, what);
  return result.body;
}

/**
 * Takes the names in order of preference and skips empty values: for "serial", "serialNumber" an
 * answer with only serialNumber "A1" gives "A1". If no name yields a text, the result is "".
 */
function firstText(answer: JsonRecord, ...names: string[]): string {
  return names.map((name) => toText(answer[name])).find(Boolean) ?? "";
}

export async function fetchTssDetails(connection: CloudConnection): Promise<TssDetails> {
  const details = toRecord(await read(connection, "/tssdetails", "Failed to load TSE details"));
  return {
    serial: firstText(details, "serial", "serialNumber"),
    leafCertificate: toText(details.leafCertificate),
    publicKey: toText(details.publicKey),
    algorithm: toText(details.algorithm),
    timeFormat: toText(details.timeFormat),
    signingTimeFormat: toText(details.signingTimeFormat),
    signatureCounter: firstText(details, "signatureCounter", "signature_counter"),
    transactionCounter: firstText(
      details,
      "transactionCounter",
      "transaction_counter",
      "transactionNumber",
      "transaction_number",
    ),
  };
}

export async function fetchTseInfo(connection: CloudConnection): Promise<TseInfo> {
  const info = toRecord(await read(connection, "/info", "Failed to load TSE info"));
  return {
    maxNumberClients: toText(info.maxNumberClients),
    maxNumberTransactions: toText(info.maxNumberTransactions),
    currentNumberOfTransactions: toText(info.currentNumberOfTransactions),
    registeredClients: toText(info.registeredClients),
  };
}

/**
 * Accepts a bare array or an object that holds the array under either name, tried in that order: {
 * transactions: [a] } gives [a]. An answer without an array counts as no open transactions, and
 * the entries themselves aren't checked.
 */
export function normalizeOpenTransactions(body: unknown): OpenTseTransaction[] {
  const { openTransactions, transactions } = toRecord(body);
  return [body, openTransactions, transactions].find(Array.isArray) ?? [];
}

export async function fetchOpenTransactions(connection: CloudConnection): Promise<OpenTseTransaction[]> {
  return normalizeOpenTransactions(await read(connection, "/transactions", "Failed to list open transactions"));
}

export async function exportCloudTseTar(connection: CloudConnection): Promise<TseArchive> {
  const json = await read(connection, "/export", "Failed to export Cloud TSE TAR archive", true);
  // The cast holds because a successful download comes back from httpJson as bytes, and read has
  // already thrown for other answers.
  return readArchive({ json: json as Uint8Array });
}

async function sendTransaction(
  connection: CloudConnection,
  method: "POST" | "PUT",
  path: string,
  body: JsonRecord,
  what: string,
  reasonMembers?: readonly string[],
): Promise<JsonRecord> {
  // Serves the log only, as tseRequest builds its own address from the same connection.
  const url = `${tseBaseUrl(connection.serverHost, connection.serverPort)}${path}`;
  // Not awaited yet: tseRequest runs as far as handing over the request before it returns its
  // promise, so the log lines below are written while the request is under way.
  const answering = tseRequest(connection, path, {
    method,
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  });
  // The customer waits for the answer, not for the log.
  console.log("[TSE] →", method, url);
  // Bodies are logged but headers aren't, because the bearer token travels in a header.
  console.log("[TSE]   request body:", JSON.stringify(body, null, 2));
  const result = await answering;
  console.log("[TSE] ←", method, url, `HTTP ${result.status}`);
  console.log("[TSE]   response body:", JSON.stringify(result.body, null, 2));
  if (!result.ok) throw describeHttpFailure(result, what, reasonMembers);
  // An empty body was parsed to null and becomes {} here, so a 2xx answer can yield a result
  // without a single member.
  return isRecord(result.body) ? result.body : {};
}

/**
 * An empty processType falls back to the receipt type just as a missing one does. The register id
 * and the receipt's id are trimmed, while processData is sent exactly as given.
 */
export function startTseTransaction(
  connection: CloudConnection,
  clientId: string,
  externalTransactionId: string,
  { processType, processData = "" }: TransactionData = {},
): Promise<TseStartResult> {
  const body = {
    clientId: clientId.trim(),
    processType: processType || RECEIPT_PROCESS_TYPE,
    processData,
    externalTransactionId: externalTransactionId.trim(),
  };
  return sendTransaction(connection, "POST", "/transaction", body, "Failed to start TSE transaction");
}

export function finishTseTransaction(
  connection: CloudConnection,
  clientId: string,
  transactionNumber: string,
  { processType, processData = "" }: TransactionData = {},
): Promise<TseFinishResult> {
  // Encoding keeps the number within one path segment: "7/1" is sent as "7%2F1".
  const path = `/transaction/${encodeURIComponent(transactionNumber.trim())}`;
  const body = { clientId: clientId.trim(), processType: processType || RECEIPT_PROCESS_TYPE, processData };
  // Here message wins over error_description when the service sends both, the reverse of
  // describeHttpFailure's default order.
  const reasons = ["message", "error_description"];
  return sendTransaction(connection, "PUT", path, body, "Failed to finish TSE transaction", reasons);
}
