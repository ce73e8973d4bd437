/*
 * Has a free text signed by the active TSE and files the signature as a paid receipt of 0.00.
 * signCustomTseProcess checks the text and reserves a receipt number, signAndStore starts and
 * finishes the transaction and then writes the receipt in one database transaction, and only after
 * that are listeners and the order sync told. The number is taken before the TSE is asked and
 * handed back if a later step up to the storing fails.
 */
import { toText } from "../base/values";
import { t } from "../i18n";
import { completeCashReceipt, createOpenReceipt, returnReceiptId, takeNextReceiptId } from "../sales/receipt-lifecycle";
import { readTransactionNumber, saveReceiptTseFinish, saveReceiptTseStart } from "../sales/receipt-queries";
import { getSalesServices } from "../sales/services";
import type { Receipt, ReceiptLine } from "../sales/types";
import { runInTransaction } from "../storage/database";
import { requireReserve, storeSurely } from "../storage/reserve";
import { isTseConfigured } from "../storage/settings/tse";
import { getActiveTse } from "./active-tse";
import { tseEngine } from "./engine";
import { buildReceiptTseContext, forThisDatabase, notifyReceiptTseDataChange } from "./receipt-signing";

export const SONSTIGER_VORGANG_PROCESS_TYPE = "SonstigerVorgang";
export const CUSTOM_SIGNATURE_DUMMY_PRODUCT_ID = "tse-custom-signature";

/**
 * processType and processData are what was signed, so the text is the normalized one and may
 * differ from what was typed.
 */
export interface CustomTseSignatureResult {
  receipt: Receipt;
  receiptId: string;
  transactionNumber: string;
  signatureCounter: string;
  signatureValue: string;
  logTime: string;
  processType: string;
  processData: string;
}

/**
 * A run of line breaks becomes a single space: "a\r\n\r\nb " gives "a b". Null and undefined give
 * an empty text, which the caller refuses.
 */
export function normalizeCustomProcessData(text?: string | null): string {
  return (text ?? "").replace(/[\r\n]+/g, " ").trim();
}

/** Signs a free text and keeps the signature in a paid receipt of 0.00. */
export async function signCustomTseProcess(input: {
  processData: string;
  dummyArticleName?: string;
}): Promise<CustomTseSignatureResult> {
  const processData = normalizeCustomProcessData(input.processData);
  if (!processData) throw new Error(t("tse.customSigEmptyError", "Enter processData text to sign."));
  // The QR text separates its fields with semicolons, so "a;b" would be read as two fields.
  if (processData.includes(";"))
    throw new Error(
      t("tse.semicolonError", "The character “;” isn't allowed: it makes the QR code on the receipt unreadable."),
    );
  if (!isTseConfigured()) throw new Error(t("errors.tseNotPaired", "No TSE connected"));
  // Stands before the number is taken and the TSE is asked, so that an error here leaves nothing
  // to undo.
  requireReserve();
  // A sale that begins meanwhile gets the next number.
  const id = takeNextReceiptId();
  let result: CustomTseSignatureResult;
  try {
    result = await signAndStore(id, processData, input.dummyArticleName);
  } catch (error) {
    // Also covers a failure to store after the TSE has signed: the number becomes free again,
    // although the TSE keeps its entry.
    returnReceiptId(id);
    throw error;
  }
  notifyReceiptTseDataChange({ startedIds: [id], finishedIds: [id] });
  getSalesServices()
    .requestOrderSync()
    .catch(() => {});
  // Neither this refresh nor the sync above is awaited, and their failures are dropped: the
  // signature is stored by now and the caller must not lose it.
  tseEngine.refresh().catch(() => {});
  return result;
}

async function signAndStore(id: string, processData: string, articleName?: string): Promise<CustomTseSignatureResult> {
  const processType = SONSTIGER_VORGANG_PROCESS_TYPE;
  // Held for the whole process, so that start, finish and the stored client id belong to the same
  // TSE.
  const tse = getActiveTse();
  // The start names only the process type; the text follows with the finish.
  const start = await forThisDatabase(tse.start(id, { processType }));
  const transactionNumber = readTransactionNumber(start);
  const context = buildReceiptTseContext(processData);
  const finish = await forThisDatabase(tse.finish(transactionNumber, { processType, processData }));
  const { signatureValue } = finish;
  // The order matters: the open receipt must exist before the start and finish are saved to it,
  // and completing it comes last. None of this runs before the finish has been answered, so a
  // failed signing leaves no receipt behind.
  const store = () => {
    const { currency } = createOpenReceipt(id);
    saveReceiptTseStart(id, { ...start, clientId: tse.clientId });
    saveReceiptTseFinish(id, { ...finish, processType }, { ...context, note: signatureValue });
    return completeCashReceipt({
      id,
      currency,
      total: 0,
      lines: [buildPlaceholderLine(processData, signatureValue, articleName)],
      cashGiven: 0,
      cashChange: 0,
      backupReason: "custom_tse_signature",
    });
  };
  // In a single transaction a failure while completing also undoes the open receipt and the saved
  // signature data.
  const receipt = storeSurely(() => runInTransaction(store));
  return {
    receipt,
    receiptId: id,
    transactionNumber,
    signatureCounter: toText(finish.signatureCounter),
    signatureValue,
    logTime: toText(finish.logTime),
    processType,
    processData,
  };
}

function buildPlaceholderLine(processData: string, signatureValue: string, articleName?: string): ReceiptLine {
  // A name of spaces alone falls back to the default too. With the name "Test" and the text "abc"
  // the line reads "Test: abc".
  const name = articleName?.trim() || t("tse.customSigDummyArticleName", "Sonstiger Vorgang");
  return {
    id: "line-1",
    productId: CUSTOM_SIGNATURE_DUMMY_PRODUCT_ID,
    sku: "",
    name: `${name}: ${processData}`,
    qty: 1,
    price: 0,
    taxRate: 0,
    rebatePct: 0,
    note: signatureValue,
  };
}
