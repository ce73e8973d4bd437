import { t } from "../i18n";
import { errorMessage, toText } from "../platform/values";
import {
  getReceipt,
  isTseTransactionAwaitingFinish,
  listOpenOrParkedMissingTseStart,
  listPaidMissingTseFinish,
} from "../sales/receipt-queries";
import { getTseSettings, isTseConfigured } from "../storage/settings/tse";
import { getActiveTse } from "./active-tse";
import { buildCancelledReceiptProcessData } from "./process-data";
import {
  isReceiptTseNotOpenError,
  isTseNotOpenTransactionError,
  retryReceiptTseFinish,
  startReceiptTseTransaction,
  waitForRunningStarts,
} from "./receipt-signing";
import { getAggregateStatus } from "./status";
import type { OpenTseTransaction, TseFinishResult } from "./types";

/** Stops at the first failure: the next ones would only wait for the same TSE. */
export async function ensureMissingReceiptTseStarts(): Promise<string[]> {
  const ids = isTseConfigured() ? listOpenOrParkedMissingTseStart() : [];
  const startedIds: string[] = [];
  if (ids.length) console.log(`[TSE] Backfilling start transactions for ${ids.length} receipt(s)`);
  for (const id of ids) {
    try {
      const receipt = await startReceiptTseTransaction(id);
      if (receipt?.tseTransactionNumber || receipt?.tseStart?.logTime) startedIds.push(id);
    } catch (error) {
      console.error(`[TSE] Backfill start failed for ${id}:`, errorMessage(error));
      break;
    }
  }
  return startedIds;
}

/** A receipt whose transaction the TSE no longer holds is marked and doesn't keep the others from their signatures. */
export async function ensureMissingReceiptTseFinishes(): Promise<{
  finishedIds: string[];
  notOpenErrorIds: string[];
}> {
  const ids = isTseConfigured() ? listPaidMissingTseFinish() : [];
  const finishedIds: string[] = [];
  const notOpenErrorIds: string[] = [];
  if (ids.length) console.log(`[TSE] Backfilling finish transactions for ${ids.length} receipt(s)`);
  for (const id of ids) {
    try {
      await retryReceiptTseFinish(id);
      finishedIds.push(id);
    } catch (error) {
      console.error(`[TSE] Backfill finish failed for ${id}:`, errorMessage(error));
      if (!isTseNotOpenTransactionError(error)) break;
      if (isReceiptTseNotOpenError(getReceipt(id))) notOpenErrorIds.push(id);
    }
  }
  return { finishedIds, notOpenErrorIds };
}

/** Closes a transaction that no receipt needs any more, with the processData of a cancelled receipt. */
export async function finalizeOpenTseTransactionWithZero(transaction: OpenTseTransaction): Promise<TseFinishResult> {
  const transactionNumber = toText(transaction.transactionNumber).trim();
  if (!transactionNumber) throw new Error(t("receipt.tseFinishFailed", "TSE finish failed"));
  if (!isTseConfigured()) throw new Error(t("errors.tseNotPaired", "No TSE connected"));
  await waitForRunningStarts();
  if (isTseTransactionAwaitingFinish(transactionNumber)) {
    throw new Error(t("tse.finalizeReceiptNotSigned", "A receipt of this till still needs this transaction."));
  }
  const clientId = toText(transaction.clientId).trim() || getTseSettings().cashRegisterId.trim();
  const processData = buildCancelledReceiptProcessData();
  const { activeType } = getAggregateStatus();
  console.log("[TSE] Finalize open transaction with zero:", { transactionNumber, clientId, processData, activeType });
  return getActiveTse(clientId).finish(transactionNumber, { processData });
}
