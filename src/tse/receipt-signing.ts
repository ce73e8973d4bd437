import { runExclusively } from "../base/run-exclusively";
import { errorMessage, toText } from "../base/values";
import { t } from "../i18n";
import { keepWindowDuring } from "../platform/keep-window";
import { paymentOf } from "../sales/period-metrics";
import {
  clearReceiptTseData,
  clearReceiptTseStart,
  getReceipt,
  getReceiptTseContext,
  listSignedMissingTseKey,
  readTransactionNumber,
  saveReceiptTseContext,
  saveReceiptTseFinish,
  saveReceiptTseStart,
  sendReceiptTseFinish,
  setMissedBackup,
  setReceiptTseError,
} from "../sales/receipt-queries";
import { RECEIPT_TSE_ERROR_NOT_OPEN, readReceipt } from "../sales/receipt-rows";
import { hasStatus } from "../sales/receipt-state";
import { getSalesServices } from "../sales/services";
import type { PaymentMethod, Receipt, ReceiptTseContext } from "../sales/types";
import { runInTransaction } from "../storage/database";
import { onDatabaseReplaced } from "../storage/database-replaced";
import { requireReserve, sendBefore, storeSurely } from "../storage/reserve";
import { getTseSettings, isTseConfigured } from "../storage/settings/tse";
import { getActiveTse } from "./active-tse";
import { buildReceiptProcessData } from "./process-data";
import { notifyReceiptTseDataChange } from "./receipt-data-change";
import { forgetRefusal, isReceiptRefusal } from "./refusals";
import { getAggregateStatus } from "./status";
import {
  isPresentTse,
  isStartedElsewhere,
  needsPresentSerial,
  noteSerialOfStart,
  waitForPresentSerial,
} from "./tse-serial";
import { keepAnswer, storeKeptAnswer } from "./unstored-answers";

export { notifyReceiptTseDataChange, onReceiptTseDataChange } from "./receipt-data-change";

/** How long a customer waits for the signature. The TSE may answer later: the receipt gets its signature then. */
const SALE_WAIT_MS = 5_000;
/** The same while the TSE is known not to answer. */
const SALE_WAIT_WITHOUT_TSE_MS = 1_000;
const NOT_OPEN_RESULTS = ["tse1_error_no_transaction", "tse1_error_transaction_number_not_found"];

type ReceiptOrId = Receipt | string;

function idOf(receipt: ReceiptOrId): string {
  return toText(typeof receipt === "object" ? receipt?.id : receipt).trim();
}

function logSkipped(step: string, reason: string): void {
  console.log(`[TSE] Skipping ${step}: ${reason}`);
}

const stepsUnderWay = new Set<Promise<unknown>>();

/** Starts and finishes of one receipt take turns, so that each finds on the receipt what the one before has stored. */
function inTurn<Result>(id: string, step: () => Promise<Result>): Promise<Result> {
  const turn = runExclusively(`receipt ${id}`, async () => {
    storeKeptAnswer(id);
    return step();
  });
  stepsUnderWay.add(turn);
  const forget = () => void stepsUnderWay.delete(turn);
  turn.then(forget, forget);
  return turn;
}

/** What the TSE is signing now is stored with its receipt afterwards. */
export async function waitForSigning(): Promise<void> {
  await Promise.allSettled(stepsUnderWay);
}

const runningStarts = new Set<Promise<unknown>>();

/** A transaction under way may exist on the TSE before its number is stored with the receipt. */
export async function waitForRunningStarts(): Promise<void> {
  await Promise.allSettled(runningStarts);
}

let databaseCount = 0;
onDatabaseReplaced(() => {
  databaseCount++;
});

/** Receipt numbers begin anew in a new database: an answer for the old one would land on another sale. */
export async function forThisDatabase<Answer>(request: Promise<Answer>): Promise<Answer> {
  const askedFrom = databaseCount;
  await Promise.allSettled([request]);
  if (databaseCount !== askedFrom) throw new Error("The database was replaced while the TSE was at work");
  return request;
}

/** `isRepeated`: an earlier start may have reached the TSE and only its answer was lost. */
export async function startReceiptTseTransaction(
  receipt: ReceiptOrId,
  { isRepeated = false } = {},
): Promise<Receipt | null> {
  const id = idOf(receipt);
  if (!id) {
    logSkipped("start transaction", "receipt has no id");
    return typeof receipt === "object" ? receipt : null;
  }
  return inTurn(id, () => startInTurn(id, isRepeated));
}

function startInTurn(id: string, isRepeated: boolean): Promise<Receipt | null> {
  const start = startTransaction(id, isRepeated);
  runningStarts.add(start);
  return start.finally(() => runningStarts.delete(start));
}

async function startTransaction(id: string, isRepeated: boolean): Promise<Receipt | null> {
  const stored = getReceiptTseContext(id);
  if (stored?.transactionNumber) {
    console.log("[TSE] Receipt already has open TSE transaction from DB", stored.transactionNumber, stored.tseStart);
    return stored.receipt;
  }
  if (!isTseConfigured()) throw new Error(t("errors.tseNotPaired", "No TSE connected"));
  // Without room for its number, a transaction would stay open on the TSE, which holds only so many.
  requireReserve();
  const tse = getActiveTse();
  const lost = stored && isRepeated ? await forThisDatabase(tse.findLostStart(stored.receipt)) : null;
  const start = lost ?? (await forThisDatabase(tse.start(id)));
  readTransactionNumber(start);
  if (tse.isStillActive()) noteSerialOfStart(toText(start.serialNumber));
  const store = () => {
    const receipt = saveReceiptTseStart(id, { ...start, clientId: tse.clientId });
    forgetRefusal(id);
    notifyReceiptTseDataChange({ startedIds: [id] });
    return receipt;
  };
  try {
    return storeSurely(store);
  } catch (error) {
    if (!isReceiptRefusal(error)) keepAnswer(id, store, error);
    throw error;
  }
}

/** Signs a receipt that is being paid or cancelled. False: there was nothing to sign with. */
export async function finishReceiptTseTransaction(
  receipt: ReceiptOrId,
  paymentClass: PaymentMethod = "cash",
  { isOnlyIfOpen = false } = {},
): Promise<boolean> {
  const id = idOf(receipt);
  let hasSaleGoneOn = false;
  const signing = inTurn(id, () => finishInTurn(id, paymentClass, () => hasSaleGoneOn, isOnlyIfOpen));
  const followUp = (isSigned: boolean) => {
    if (hasSaleGoneOn && isSigned) notifyReceiptTseDataChange({ finishedIds: [id] });
  };
  signing.then(followUp).catch((error) => {
    if (hasSaleGoneOn) console.error(`[TSE] Late finish failed for ${id}:`, errorMessage(error));
  });
  const limitMs = getAggregateStatus().lastError ? SALE_WAIT_WITHOUT_TSE_MS : SALE_WAIT_MS;
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      hasSaleGoneOn = true;
      reject(new Error(`The TSE has not signed receipt ${id} within ${limitMs} ms; it is signed later`));
    }, limitMs);
    signing.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

async function finishInTurn(
  id: string,
  paymentClass: PaymentMethod,
  isLate: () => boolean,
  isOnlyIfOpen = false,
): Promise<boolean> {
  const step = "finish transaction";
  let stored = getReceiptTseContext(id);
  if (!stored) return skip(step, "receipt not found in database");
  if (isOnlyIfOpen && stored.receipt.status !== "open") return skip(step, `receipt ${id} is not open any more`);
  if (!stored.transactionNumber) return skip(step, `receipt ${id} has no stored TSE transactionNumber`);
  if (!isTseConfigured()) return skip(step, "TSE not configured");
  const { tseFinish } = stored.receipt;
  if (tseFinish && isSignatureValid(stored.receipt, paymentClass)) return true;
  if (!tseFinish && needsPresentSerial(stored.tseStart)) await waitForPresentSerial();
  const isElsewhere = !tseFinish && isStartedElsewhere(stored.tseStart);
  if (isElsewhere && isCompleted(stored.receipt)) {
    // The other TSE may have signed it already.
    throw new Error(`This TSE has no open transaction for receipt ${id}: it was started on another one`);
  }
  // Signed, but never completed, and changed since, or left behind on another TSE: the sale needs a new signature.
  if (tseFinish || isElsewhere) stored = await startAnew(id);
  try {
    await signInTransaction(stored, paymentClass, isLate);
  } catch (error) {
    // The same, but the till never heard of that signature: the power failed while the TSE was signing.
    const isChangedSince = stored.receipt.tseContext && !isSignatureValid(stored.receipt, paymentClass);
    if (!isChangedSince || !isTseNotOpenTransactionError(error)) throw error;
    await signInTransaction(await startAnew(id), paymentClass, isLate);
  }
  return true;
}

type StoredContext = NonNullable<ReturnType<typeof getReceiptTseContext>>;

async function startAnew(id: string): Promise<StoredContext> {
  clearReceiptTseData(id);
  await startInTurn(id, false);
  const stored = getReceiptTseContext(id);
  if (!stored) throw tseFinishFailed();
  return stored;
}

async function signInTransaction(
  { receipt, transactionNumber, tseStart }: StoredContext,
  paymentClass: PaymentMethod,
  isLate: () => boolean,
): Promise<void> {
  const { id } = receipt;
  const processData = readReceipt(() => buildReceiptProcessData(receipt, paymentClass));
  const context = buildReceiptTseContext(processData);
  requireReserve();
  // If the till ends before it hears of the signature, this tells later what was signed. A database that doesn't take
  // it wouldn't take the signature either. An earlier note stays: the TSE may have signed that and refuse this.
  storeSurely(() => saveReceiptTseContext(id, receipt.tseContext ?? context));
  const request = getActiveTse().finish(toText(transactionNumber), { processData });
  console.log("[TSE] Using stored start data for finish:", { receiptId: id, transactionNumber, tseStart });
  console.log("[TSE] Finish processData:", processData);
  // A signature whose answer finds no page can't be fetched later.
  const finish = await forThisDatabase(keepWindowDuring(request));
  forgetRefusal(id);
  const save = () => saveReceiptTseFinish(id, finish, context);
  const storeLate = () => {
    if (isCompleted(getReceipt(id) ?? receipt)) withLateBackup(id, save);
    else save();
    notifyReceiptTseDataChange({ finishedIds: [id] });
  };
  const keep = (error: unknown) => keepAnswer(id, storeLate, error);
  if (!isLate()) {
    const send = () => keepWindowDuring(sendReceiptTseFinish(id, finish, context));
    sendBefore(send, save).catch(keep);
    return;
  }
  try {
    storeSurely(() => withLateBackup(id, save));
  } catch (error) {
    keep(error);
    throw error;
  }
}

function skip(step: string, reason: string): false {
  logSkipped(step, reason);
  return false;
}

/** A paid receipt never changes; an open one may have, after a crash between its signature and its completion. */
function isSignatureValid(receipt: Receipt, paymentClass: PaymentMethod): boolean {
  return (
    receipt.status === "paid" || receipt.tseContext?.processData === buildReceiptProcessData(receipt, paymentClass)
  );
}

/** To be taken before the TSE is asked: afterwards the till may already have another one. */
export function buildReceiptTseContext(processData: string): ReceiptTseContext {
  const { publicKey, algorithm, timeFormat, signingTimeFormat } = getAggregateStatus();
  const { cashRegisterId } = getTseSettings();
  return { clientId: cashRegisterId, processData, publicKey, algorithm, timeFormat, signingTimeFormat };
}

/** Receipts that were signed before the first poll had told the TSE's public key. */
export function completeReceiptContexts(): string[] {
  const { publicKey, algorithm, timeFormat, signingTimeFormat } = getAggregateStatus();
  const signed = publicKey ? listSignedMissingTseKey() : [];
  const completable = signed.filter(({ tseStart }) => tseStart && isPresentTse(tseStart));
  return completable.map(({ id, tseContext }) => {
    const context = { ...tseContext, publicKey, algorithm, timeFormat, signingTimeFormat };
    withLateBackup(id, () => saveReceiptTseContext(id, context));
    return id;
  });
}

/** For receipts that were backed up without their signature: the new backup is stored together with it. */
function withLateBackup(id: string, save: () => void): void {
  const reason = "tse_finish_backfill";
  try {
    runInTransaction(() => {
      save();
      const receipt = getReceipt(id);
      if (receipt) getSalesServices().enqueueReceiptS3Backup(receipt, { reason });
    });
  } catch {
    // On a full disk there may be room for the signature alone.
    runInTransaction(() => {
      save();
      setMissedBackup(id, reason);
    });
  }
}

function tseFinishFailed(): Error {
  return new Error(t("receipt.tseFinishFailed", "TSE finish failed"));
}

export function retryReceiptTseFinish(receiptOrId: ReceiptOrId): Promise<Receipt> {
  const id = idOf(receiptOrId);
  return inTurn(id, () => retryInTurn(id));
}

async function retryInTurn(id: string): Promise<Receipt> {
  const receipt = id ? getReceipt(id) : null;
  if (!receipt || !isCompleted(receipt)) throw tseFinishFailed();
  if (!getReceiptTseContext(id)?.transactionNumber) await startInTurn(id, true);
  try {
    const isSigned = await finishInTurn(id, paymentOf(receipt), () => true);
    const signed = isSigned ? getReceipt(id) : null;
    if (!signed?.tseFinish) throw tseFinishFailed();
    return signed;
  } catch (error) {
    if (isTseNotOpenTransactionError(error) && !getReceipt(id)?.tseFinish) {
      setReceiptTseError(id, RECEIPT_TSE_ERROR_NOT_OPEN);
    }
    throw error;
  }
}

/** Gives up the receipt's old transaction, which the TSE no longer holds, and signs the receipt in a new one. */
export function restartReceiptTseFinish(receiptOrId: ReceiptOrId): Promise<Receipt> {
  const id = idOf(receiptOrId);
  return inTurn(id, async () => {
    if (!id) throw tseFinishFailed();
    if (!getReceipt(id)?.tseFinish) {
      clearReceiptTseStart(id);
      setReceiptTseError(id, null);
    }
    return retryInTurn(id);
  });
}

export function isTseNotOpenTransactionError(error: unknown): boolean {
  const { tseResult } = (error ?? {}) as { tseResult?: unknown };
  if (NOT_OPEN_RESULTS.includes(toText(tseResult).toLowerCase())) return true;
  const message = errorMessage(error).toLowerCase();
  return ["no open transaction", ...NOT_OPEN_RESULTS].some((words) => message.includes(words));
}

export function isReceiptTseNotOpenError(receipt: Pick<Receipt, "tseError"> | null | undefined): boolean {
  return receipt?.tseError?.toLowerCase() === RECEIPT_TSE_ERROR_NOT_OPEN;
}

const isCompleted = (receipt: Pick<Receipt, "status">) => hasStatus(receipt, "paid", "cancelled");

export function isPaidMissingTseFinish(receipt: Pick<Receipt, "status" | "tseFinish"> | null | undefined): boolean {
  return Boolean(receipt && isCompleted(receipt) && !receipt.tseFinish);
}
