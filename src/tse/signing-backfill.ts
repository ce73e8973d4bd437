/*
 * Makes up for missing TSE signatures: starts for open or parked receipts and finishes for paid
 * ones. Both backfills take a limited list of due receipts without those resting after a refusal,
 * and sign them one after another. A refusal concerns a single receipt and lets the run go on,
 * whereas other trouble ends it. Separately, a transaction left open can be closed once no receipt
 * awaits its finish.
 */
import type { IsCurrent } from "../base/single-run";
import { errorMessage, toText } from "../base/values";
import { t } from "../i18n";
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
import { isReceiptRefusal, listRestingReceipts, noteRefusal } from "./refusals";
import { getAggregateStatus } from "./status";
import type { OpenTseTransaction, TseFinishResult } from "./types";
import { storeKeptAnswers } from "./unstored-answers";

const RECEIPTS_PER_RUN = 100;

function listDue(list: (options: { limit: number }) => string[]): string[] {
  if (!isTseConfigured()) return [];
  const resting = listRestingReceipts();
  // The limit is raised by the number of resting receipts so that they can't crowd out due ones.
  // With 3 resting, up to 103 ids are read, and 100 are left even if all 3 were among them.
  return list({ limit: RECEIPTS_PER_RUN + resting.size })
    .filter((id) => !resting.has(id))
    .slice(0, RECEIPTS_PER_RUN);
}

type Step = "start" | "finish";

/** Stops at the first trouble of the whole TSE, which the next receipts would only meet again. */
async function signEach(step: Step, ids: string[], isWanted: IsCurrent, sign: (id: string) => Promise<unknown>) {
  if (ids.length) console.log(`[TSE] Backfilling ${step} transactions for ${ids.length} receipt(s)`);
  for (const id of ids) {
    // Asked before each receipt, so a run that is no longer wanted ends between two receipts and
    // not in the middle of a signature.
    if (!isWanted()) break;
    try {
      await sign(id);
    } catch (error) {
      console.error(`[TSE] Backfill ${step} failed for ${id}:`, errorMessage(error));
      // Receipts after this one are left for a later run. Only a refusal is noted under its
      // receipt, so general trouble isn't blamed on the one that happened to meet it.
      if (!isReceiptRefusal(error)) break;
      noteRefusal(id, error);
    }
  }
}

const always = () => true;

export async function ensureMissingReceiptTseStarts(isWanted: IsCurrent = always): Promise<string[]> {
  const startedIds: string[] = [];
  await signEach("start", listDue(listOpenOrParkedMissingTseStart), isWanted, async (id) => {
    const receipt = await startReceiptTseTransaction(id, { isRepeated: true });
    // A call can end without an error and still bring neither number nor log time; such a receipt
    // isn't reported as started.
    if (receipt?.tseTransactionNumber || receipt?.tseStart?.logTime) startedIds.push(id);
  });
  return startedIds;
}

/** A receipt whose transaction the TSE no longer holds is marked and doesn't keep the others from their signatures. */
export async function ensureMissingReceiptTseFinishes(isWanted: IsCurrent = always): Promise<{
  finishedIds: string[];
  notOpenErrorIds: string[];
}> {
  const finishedIds: string[] = [];
  const notOpenErrorIds: string[] = [];
  await signEach("finish", listDue(listPaidMissingTseFinish), isWanted, async (id) => {
    try {
      await retryReceiptTseFinish(id);
      finishedIds.push(id);
    } catch (error) {
      // Other errors go on to signEach, which decides whether the run continues. This one is dealt
      // with here, so the next receipt follows.
      if (!isTseNotOpenTransactionError(error)) throw error;
      console.error(`[TSE] Backfill finish failed for ${id}:`, errorMessage(error));
      // Reads the receipt again and reports it only if it now carries the mark.
      if (isReceiptTseNotOpenError(getReceipt(id))) notOpenErrorIds.push(id);
    }
  });
  return { finishedIds, notOpenErrorIds };
}

/** Closes a transaction that no receipt needs any more, with the processData of a cancelled receipt. */
export async function finalizeOpenTseTransactionWithZero(transaction: OpenTseTransaction): Promise<TseFinishResult> {
  const transactionNumber = toText(transaction.transactionNumber).trim();
  if (!transactionNumber) throw new Error(t("receipt.tseFinishFailed", "TSE finish failed"));
  if (!isTseConfigured()) throw new Error(t("errors.tseNotPaired", "No TSE connected"));
  // This and the next step have to precede the check below. A start still running or an answer not
  // yet stored may belong to a receipt that the query can't connect with the transaction yet, and
  // closing it would take that receipt's signature away.
  await waitForRunningStarts();
  storeKeptAnswers();
  if (isTseTransactionAwaitingFinish(transactionNumber)) {
    throw new Error(t("tse.finalizeReceiptNotSigned", "A receipt of this till still needs this transaction."));
  }
  // The transaction's own client goes first; the till's configured id serves only if that is
  // blank.
  const clientId = toText(transaction.clientId).trim() || getTseSettings().cashRegisterId.trim();
  const processData = buildCancelledReceiptProcessData();
  // Used for the log line only; the TSE that finishes the transaction is chosen by getActiveTse.
  const { activeType } = getAggregateStatus();
  console.log("[TSE] Finalize open transaction with zero:", { transactionNumber, clientId, processData, activeType });
  return getActiveTse(clientId).finish(transactionNumber, { processData });
}
