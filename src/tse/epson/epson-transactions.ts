/*
 * Starts, finishes and lists transactions on the TSE and exports its archive. Start and finish
 * hand their request to runWithTimeAdminAutoAuth as a function, so the login decides when it is
 * sent. The export sets the clock first, then announces, reads and finalizes the archive inside
 * one admin login, and that order has to stay. The answers are turned into text fields for the
 * callers.
 */
import { base64ToBytes, base64ToHex, utf8ToBase64 } from "../../base/bytes";
import { toNumberOrNull, toText } from "../../base/values";
import type { TseArchive } from "../archive-reader";
import { readArchive } from "../archive-thread";
import type { OpenTseTransaction, TseFinishResult, TseStartResult } from "../types";
import { epsonSyncTime, runAsAdmin, runWithTimeAdminAutoAuth, type TimeAdminLogin } from "./epson-login";
import { type EpsonEndpoint, epsonOperate } from "./epson-requests";

/**
 * Goes with the three requests of the export: ArchiveExport, GetExportData and FinalizeExport.
 */
const ADMINISTRATOR = { userId: "Administrator" };
const EXPORT_TIMEOUT_MS = 30_000;
export const RECEIPT_PROCESS_TYPE = "Kassenbeleg-V1";

/**
 * What is left out differs by step: a start sends an empty processType, while a finish puts
 * RECEIPT_PROCESS_TYPE in its place.
 */
export interface TransactionData {
  processType?: string;
  processData?: string;
}

export async function epsonStartTransaction(
  endpoint: EpsonEndpoint,
  login: TimeAdminLogin,
  { processType = "", processData = "" }: TransactionData = {},
): Promise<TseStartResult> {
  const output = await runWithTimeAdminAutoAuth(endpoint, login, () =>
    epsonOperate(endpoint, "StartTransaction", {
      clientId: login.clientId.trim(),
      processData: utf8ToBase64(processData),
      processType,
      additionalData: "",
    }),
  );
  const transactionNumber = toText(output.transactionNumber);
  // Without its number the transaction could not be finished later, so such an answer counts as a
  // failure although the request went through.
  if (!transactionNumber.trim()) throw new Error("Epson StartTransaction response missing transactionNumber");
  const signature = toText(output.signature);
  return {
    transactionNumber,
    logTime: toText(output.logTime),
    serialNumber: base64ToHex(toText(output.serialNumber)),
    serialNumberBase64: toText(output.serialNumber),
    signatureCounter: toText(output.signatureCounter),
    signatureValue: signature,
    signature,
  };
}

export async function epsonFinishTransaction(
  endpoint: EpsonEndpoint,
  login: TimeAdminLogin,
  transactionNumber: string,
  { processType, processData = "" }: TransactionData,
): Promise<TseFinishResult> {
  // The number is kept as text elsewhere but sent as a number: " 12 " goes out as 12, and "abc" is
  // refused before any login or request.
  const number = Number.parseInt(transactionNumber.trim(), 10);
  if (Number.isNaN(number)) {
    const error = new Error(`Invalid Epson TSE transactionNumber: ${transactionNumber}`);
    throw Object.assign(error, { code: "INVALID_TRANSACTION_NUMBER" });
  }
  // An empty string falls back as well. The result carries the type that was really sent, so the
  // caller need not know the default.
  const signedProcessType = processType || RECEIPT_PROCESS_TYPE;
  const output = await runWithTimeAdminAutoAuth(endpoint, login, () =>
    epsonOperate(endpoint, "FinishTransaction", {
      clientId: login.clientId.trim(),
      transactionNumber: number,
      processData: utf8ToBase64(processData),
      processType: signedProcessType,
      additionalData: "",
    }),
  );
  const signature = toText(output.signature);
  return {
    logTime: toText(output.logTime),
    signatureCounter: toText(output.signatureCounter),
    signatureValue: signature,
    signature,
    processType: signedProcessType,
  };
}

/**
 * Needs no login, unlike start and finish. A blank client id gives an empty list without asking
 * the TSE, and so does an answer without a list.
 */
export async function epsonGetStartedTransactions(
  endpoint: EpsonEndpoint,
  clientId: string,
): Promise<OpenTseTransaction[]> {
  const id = clientId.trim();
  if (!id) return [];
  const { startedTransactionNumberList } = await epsonOperate(endpoint, "GetStartedTransactionList", { clientId: id });
  if (!Array.isArray(startedTransactionNumberList)) return [];
  return startedTransactionNumberList.map((number) => ({
    transactionNumber: toText(number),
    clientId: id,
    state: "ACTIVE",
  }));
}

export interface TarExportProgress {
  chunkIndex: number;
  tarExportSize: number;
}

export interface EpsonTarExportRequest extends TimeAdminLogin {
  adminPin: string;
  deleteData?: boolean;
  onProgress?: (progress: TarExportProgress) => void;
}

/**
 * The rest pattern splits the admin PIN from the TimeAdmin login, since the clock is set with the
 * one and the archive read with the other. Missing PINs or a missing client id are refused before
 * the first request.
 */
export async function epsonExportTarArchive(
  endpoint: EpsonEndpoint,
  { adminPin, deleteData = false, onProgress, ...login }: EpsonTarExportRequest,
): Promise<TseArchive> {
  if (!adminPin.trim()) throw new Error("Admin PIN is required for TAR archive export");
  if (!login.timeAdminPin.trim() || !login.clientId.trim()) {
    throw new Error("POS Client ID and TimeAdmin PIN are required for TAR export");
  }
  await epsonSyncTime(endpoint, login);
  const exportArchive = async () => {
    const announced = await epsonOperate(endpoint, "ArchiveExport", ADMINISTRATOR, EXPORT_TIMEOUT_MS);
    const tarExportSize = toNumberOrNull(announced.tarExportSize) ?? 0;
    const parts = await readExportData(endpoint, tarExportSize, onProgress);
    // A failed reading is held back here instead of thrown, so that FinalizeExport is still sent,
    // with deleteData false. The reason is thrown after that.
    const [reading] = await Promise.allSettled([readArchive({ parts, tarExportSize })]);
    // The TSE may forget its data only once they have arrived whole.
    const input = { ...ADMINISTRATOR, deleteData: deleteData && reading.status === "fulfilled" };
    await epsonOperate(endpoint, "FinalizeExport", input, EXPORT_TIMEOUT_MS);
    if (reading.status === "rejected") throw reading.reason;
    return reading.value;
  };
  return runAsAdmin(endpoint, adminPin, login.secretKey, exportArchive, login.isAutomatic);
}

async function readExportData(
  endpoint: EpsonEndpoint,
  tarExportSize: number,
  onProgress?: (progress: TarExportProgress) => void,
): Promise<Uint8Array[]> {
  const parts: Uint8Array[] = [];
  // Counts from 1, so the first progress report already says 1. The announced size is only passed
  // on; the end comes from the TSE's answers.
  for (let chunkIndex = 1; ; chunkIndex++) {
    const output = await epsonOperate(endpoint, "GetExportData", ADMINISTRATOR, EXPORT_TIMEOUT_MS);
    const data = toText(output.exportData);
    if (data) parts.push(base64ToBytes(data));
    onProgress?.({ chunkIndex, tarExportSize });
    // Checked after the push, because the answer that says EXPORT_COMPLETE may still carry data.
    // An answer without data ends the loop too, whatever its status.
    if (!data || output.exportStatus === "EXPORT_COMPLETE") return parts;
  }
}
