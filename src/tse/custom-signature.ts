import { t } from "../i18n";
import { toText } from "../platform/values";
import { completeCashReceipt, createOpenReceipt, peekNextReceiptId } from "../sales/receipt-lifecycle";
import { saveReceiptTseFinish, saveReceiptTseStart } from "../sales/receipt-queries";
import { getSalesServices } from "../sales/services";
import type { Receipt, ReceiptLine } from "../sales/types";
import { runInTransaction } from "../storage/database";
import { isTseConfigured } from "../storage/settings/tse";
import { getActiveTse } from "./active-tse";
import { tseEngine } from "./engine";
import { buildReceiptTseContext, notifyReceiptTseDataChange } from "./receipt-signing";

export const SONSTIGER_VORGANG_PROCESS_TYPE = "SonstigerVorgang";
export const CUSTOM_SIGNATURE_DUMMY_PRODUCT_ID = "tse-custom-signature";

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

export function normalizeCustomProcessData(text?: string | null): string {
  return (text ?? "").replace(/[\r\n]+/g, " ").trim();
}

/** Signs a free text and keeps the signature in a paid receipt of 0.00. A failed signing uses up no receipt number. */
export async function signCustomTseProcess(input: {
  processData: string;
  dummyArticleName?: string;
}): Promise<CustomTseSignatureResult> {
  const processType = SONSTIGER_VORGANG_PROCESS_TYPE;
  const processData = normalizeCustomProcessData(input.processData);
  if (!processData) throw new Error(t("tse.customSigEmptyError", "Enter processData text to sign."));
  if (!isTseConfigured()) throw new Error(t("errors.tseNotPaired", "No TSE connected"));

  const tse = getActiveTse();
  const start = await tse.start(peekNextReceiptId(), { processType });
  const transactionNumber = toText(start.transactionNumber ?? start.transaction_number).trim();
  if (!transactionNumber) {
    throw new Error(t("errors.tseMissingTransactionNumber", "TSE start response is missing transactionNumber."));
  }
  const context = buildReceiptTseContext(processData);
  const finish = await tse.finish(transactionNumber, { processType, processData });
  const { signatureValue } = finish;

  const receipt = runInTransaction(() => {
    const { id, currency } = createOpenReceipt();
    saveReceiptTseStart(id, start);
    saveReceiptTseFinish(id, { ...finish, processType }, { ...context, note: signatureValue });
    return completeCashReceipt({
      id,
      currency,
      total: 0,
      lines: [buildPlaceholderLine(processData, signatureValue, input.dummyArticleName)],
      cashGiven: 0,
      cashChange: 0,
    });
  });
  const { id } = receipt;
  notifyReceiptTseDataChange({ startedIds: [id], finishedIds: [id] });
  const services = getSalesServices();
  services.enqueueReceiptS3Backup(receipt, { reason: "custom_tse_signature" });
  services.requestOrderSync().catch(() => {});
  tseEngine.refresh().catch(() => {});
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
