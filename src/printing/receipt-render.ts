/*
 * Gathers what a receipt or report needs for drawing into one plain request, so that the renderer
 * need not look anything up in the till. Stored receipt, card payment, shop data, template, locale
 * and TSE details are read at the moment of the call. renderReceiptBitmap builds such a request
 * and draws it at once; callers may also build it here and hand it to the renderer themselves. The
 * renderer and the template lookups are passed on from here as well.
 */
import { errorMessage, toText } from "../base/values";
import { getLocale } from "../i18n";
import type { CardPaymentDetails } from "../payments/card-details";
import { getSumUpTransactionForReceipt } from "../payments/transaction-store";
import { getReceipt } from "../sales/receipt-queries";
import { attachReturnMeta } from "../sales/returns";
import type { Receipt, ReceiptReturnMeta, ReconciliationReport, ReturnedLine } from "../sales/types";
import { type BaseInfoSettings, getBaseInfoSettings } from "../storage/settings/base-info";
import { getTseSettings } from "../storage/settings/tse";
import { getTseStatus } from "../tse/service";
import {
  type ReceiptRenderRequest,
  type ReceiptRenderResult,
  type ReconciliationRenderRequest,
  renderPaidReceipt,
} from "./render/render-paper";
import { utcOffsetMinutesAt } from "./text/clock";
import type { PrintedReceipt } from "./text/receipt-fields";
import { getPaidReceiptTemplateFor, getStoredReconciliationTemplate } from "./text/templates";

export { RECEIPT_BITMAP_WIDTH } from "./render/raster";
export {
  type ReceiptRenderRequest,
  type ReceiptRenderResult,
  type ReconciliationRenderRequest,
  renderPaidReceipt,
  renderReconciliation,
} from "./render/render-paper";
export { getPaidReceiptTemplateFor, getStoredReconciliationTemplate } from "./text/templates";

/**
 * For the payment, missing and null differ: missing starts a lookup by the receipt's id, null
 * prints none.
 */
export interface ReceiptRenderInput {
  receipt?: Receipt | null;
  /** Missing: the receipt's own card payment is looked up. */
  payment?: Partial<CardPaymentDetails> | null;
  /** Missing: the shop's stored data. */
  baseInfo?: Partial<BaseInfoSettings>;
}

/** The receipt as it is stored now, whatever copy the caller holds. */
export function buildReceiptRenderRequest(input: ReceiptRenderInput): ReceiptRenderRequest {
  const { id } = input.receipt ?? {};
  // The caller's copy may be older than the database, for example from before the signature. It
  // serves when it has no id or the id isn't stored.
  const stored = (id && getReceipt(id)) || input.receipt;
  const receipt = stored ? withoutScreenData(stored) : null;
  // Without an id there is nothing to look up, and an undefined payment ends as null in the
  // request.
  const payment = input.payment === undefined && id ? getSumUpTransactionForReceipt(id) : input.payment;
  const baseInfo = input.baseInfo ?? getBaseInfoSettings();
  // These describe the TSE as it is at this moment and are not taken from the receipt.
  const { publicKey, algorithm, timeFormat, signingTimeFormat } = getTseStatus();
  return {
    locale: getLocale(),
    utcOffsetMinutes: utcOffsetMinutesAt(receipt?.completedAt || receipt?.createdAt),
    receipt,
    payment: payment ? pickTexts(payment, ["transactionCode", "cardType", "cardLast4", "entryMode"]) : null,
    template: getPaidReceiptTemplateFor(receipt),
    baseInfo: {
      ...pickTexts(baseInfo, ["company", "locationName", "address", "zip", "city", "revenueTaxId"]),
      currency: baseInfo.currency ?? "EUR",
    },
    tse: { cashRegisterId: getTseSettings().cashRegisterId, publicKey, algorithm, timeFormat, signingTimeFormat },
  };
}

/**
 * Unlike a receipt, the report is used just as the caller passes it, without a fresh read.
 */
export function buildReconciliationRenderRequest(report: ReconciliationReport): ReconciliationRenderRequest {
  return {
    locale: getLocale(),
    report,
    template: getStoredReconciliationTemplate(),
  };
}

/**
 * Being async, it also turns an error thrown while building the request into a rejection.
 */
export async function renderReceiptBitmap(input: ReceiptRenderInput): Promise<ReceiptRenderResult> {
  return renderPaidReceipt(buildReceiptRenderRequest(input));
}

/** Pictures and what only the till's own screens need would make the request heavy. */
function withoutScreenData(receipt: Receipt & Partial<Pick<ReceiptReturnMeta, "returnReceipts">>): PrintedReceipt {
  // The names before the rest are taken out in order to be left behind; other return data that
  // attachReturnMeta adds, such as hasReturns, travels on.
  const { returnReceipts, canReturn, reconciliationId, lines, ...printed } = attachReturnMeta(
    receipt,
    receipt.returnReceipts ?? [],
  );
  // Receipt and lines are new objects, so the caller's copy keeps its pictures and product ids.
  return {
    ...printed,
    lines: lines.map(({ imageUri, productId, returnedFromLineId, ...line }) => line as ReturnedLine),
  };
}

/**
 * The result has each of the names, even those that the source lacks, and nothing else from the
 * source: a shop with just a city still gets a company text.
 */
function pickTexts<Name extends string>(source: Partial<Record<Name, unknown>>, names: Name[]): Record<Name, string> {
  return Object.fromEntries(names.map((name) => [name, toText(source[name])])) as Record<Name, string>;
}

export function toReceiptRenderError(value: unknown): Error {
  // The same object is returned, so its stack and class survive.
  if (value instanceof Error && value.message) return value;
  const text = errorMessage(value);
  // An object without a message would read "[object Object]", which helps nobody at the till.
  return new Error(text && text !== "[object Object]" ? text : "Receipt render failed");
}
