/*
 * Asks a printer for its TSE and flattens the answers into one snapshot. The probe tries the
 * transport first, and when that finds a TSE it reads the storage info and then, if wanted, the
 * certificate. Both answers meet in buildEpsonTseSnapshot, which sends no request of its own. A
 * storage read that fails rejects the whole probe, while a certificate read that fails leaves the
 * fields taken from it empty.
 */
import { base64ToHex, base64ToUtf8 } from "../../base/bytes";
import { errorMessage, type JsonRecord, toNumberOrNull, toRecord, toText } from "../../base/values";
import type { EpsonTseProbe } from "../../platform/epson-tse";
import { describeLeafCertificate } from "../certificate";
import type { EpsonTseSnapshot } from "../types";
import {
  type EpsonEndpoint,
  epsonOperate,
  PROBE_TIMEOUT_MS,
  probeEpsonTseTransport,
  resolveEpsonPort,
} from "./epson-requests";

const STORAGE_INFO_TIMEOUT_MS = 10_000;
const CERTIFICATE_TIMEOUT_MS = 15_000;

/**
 * The snapshot is null whenever the probe ends before the storage info is read, and storageInfo is
 * then absent. Otherwise storageInfo holds the answer as it came, beside the snapshot made from
 * it.
 */
export interface EpsonTseProbeResult extends EpsonTseProbe {
  storageInfo?: JsonRecord;
  snapshot: EpsonTseSnapshot | null;
}

export function epsonGetStorageInfo(endpoint: EpsonEndpoint, timeoutMs = STORAGE_INFO_TIMEOUT_MS): Promise<JsonRecord> {
  return epsonOperate(endpoint, "GetStorageInfo", {}, timeoutMs);
}

export async function epsonGetLogMessageCertificate(
  endpoint: EpsonEndpoint,
  timeoutMs = CERTIFICATE_TIMEOUT_MS,
): Promise<string> {
  // The certificate arrives as text wrapped in Base64, so it is trimmed and decoded once to get
  // the text that describeLeafCertificate takes.
  const { logMessageCertificate } = await epsonOperate(endpoint, "GetLogMessageCertificate", {}, timeoutMs);
  return base64ToUtf8(toText(logMessageCertificate).trim());
}

/**
 * Both answers may be left out: the snapshot then still names host and port, and the certificate
 * fields are empty strings.
 */
export function buildEpsonTseSnapshot(
  { host, port }: EpsonEndpoint,
  storageInfo: JsonRecord = {},
  certificatePem = "",
): EpsonTseSnapshot {
  const tse = toRecord(storageInfo.tseInformation);
  const smart = toRecord(storageInfo.smartInformation);
  // A blank algorithm gets the default before the certificate is described, so the description and
  // the snapshot work with the same value.
  const algorithm = toText(tse.signatureAlgorithm).trim() || "ecdsa-plain-SHA384";
  const certificate = certificatePem ? describeLeafCertificate(certificatePem, { algorithm }) : null;
  const serialBase64 = toText(tse.serialNumber).trim();
  return {
    epsonHost: host.trim(),
    epsonPort: String(resolveEpsonPort(port)),
    serial: base64ToHex(serialBase64),
    serialBase64,
    vendorType: toText(tse.vendorType ?? "TSE1"),
    bsiCertId: toText(tse.tseDescription),
    brand: certificate?.organization ?? "",
    bsiModuleCert: certificate?.serialNumber ?? "",
    certIssuer: certificate?.issuer ?? "",
    leafCertificate: certificatePem,
    publicKey: toText(tse.tsePublicKey),
    algorithm,
    timeFormat: "unixTime",
    signingTimeFormat: "unixTime",
    signatureCounter: toText(toNumberOrNull(tse.createdSignatures)),
    createdSignatures: toNumberOrNull(tse.createdSignatures),
    remainingSignatures: toNumberOrNull(tse.remainingSignatures),
    maxSignatures: toNumberOrNull(tse.maxSignatures),
    registeredClients: toText(tse.registeredClients),
    maxNumberClients: toText(tse.maxRegisteredClients),
    currentNumberOfTransactions: toText(tse.startedTransactions),
    maxNumberTransactions: toText(tse.maxStartedTransactions),
    tseInitializationState: toText(tse.tseInitializationState),
    tseHealth: toText(smart.tseHealth),
    isReplacementNeeded: Boolean(smart.isReplacementNeeded),
    hasPassedSelfTest: Boolean(tse.hasPassedSelfTest),
    isTSEUnlocked: Boolean(tse.isTSEUnlocked),
    hasValidTime: Boolean(tse.hasValidTime),
    timeUntilNextSelfTest: toNumberOrNull(tse.timeUntilNextSelfTest),
    certificateExpirationDate: toText(tse.certificateExpirationDate),
    tarExportSize: toNumberOrNull(tse.tarExportSize),
    tseCapacity: toNumberOrNull(tse.tseCapacity),
    tseCurrentSize: toNumberOrNull(tse.tseCurrentSize),
    cdcId: toText(tse.cdcId),
  };
}

/**
 * The empty string on failure is what buildEpsonTseSnapshot takes for "no certificate", so the
 * rest of the TSE's state can still be shown.
 */
async function readCertificateSoftly(endpoint: EpsonEndpoint): Promise<string> {
  try {
    return await epsonGetLogMessageCertificate(endpoint);
  } catch (error) {
    console.warn("[EpsonTSE] GetLogMessageCertificate soft-failed:", errorMessage(error));
    return "";
  }
}

export async function probePrinterForEpsonTse(
  endpoint: EpsonEndpoint,
  timeoutMs = PROBE_TIMEOUT_MS,
  includeCertificate = true,
): Promise<EpsonTseProbeResult> {
  // Spread first in both early answers, so what the transport did find out replaces these values:
  // a printer that answers but has no free TSE keeps printerReachable true.
  const missing = { printerReachable: false, printerDeviceOk: false, tseAvailable: false, snapshot: null };
  if (!endpoint.host.trim()) return { ...missing, code: "NO_PRINTER_IP" };
  const { printerReachable, printerDeviceOk, tseAvailable, code } = await probeEpsonTseTransport(endpoint, timeoutMs);
  if (!printerReachable || !tseAvailable) {
    return { ...missing, printerReachable, printerDeviceOk, code: code || "DEVICE_OPEN_ERROR" };
  }
  // A short probe limit doesn't cut this read short: with 500 ms it still gets 10,000, and with
  // 20,000 it gets those. The certificate read keeps to its own 15,000 ms.
  const storageInfo = await epsonGetStorageInfo(endpoint, Math.max(timeoutMs, STORAGE_INFO_TIMEOUT_MS));
  const certificatePem = includeCertificate ? await readCertificateSoftly(endpoint) : "";
  const snapshot = buildEpsonTseSnapshot(endpoint, storageInfo, certificatePem);
  return { printerReachable, printerDeviceOk, tseAvailable, code: "OK", storageInfo, snapshot };
}
