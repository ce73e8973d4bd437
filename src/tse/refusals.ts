import { errorMessage } from "../base/values";
import { UnreadableReceiptError } from "../sales/receipt-rows";
import { TseHttpError } from "./cloud/cloud-http";
import { EpsonTseError } from "./epson/epson-requests";
import { getAggregateStatus, publishTseSnapshot } from "./status";

/** The reason may go away, such as too many open transactions; but each attempt keeps other receipts waiting. */
const PAUSE_MS = 10 * 60_000;

/** Login, clock, self-test and a TSE in other hands concern every receipt. */
const WHOLE_TSE_RESULT = /AUTHENTICAT|NOT_REGISTERED|NO_CHALLENGE|TIME_SET|SELF_TEST|IN_USE|BUSY/;
/** What the device host or the request itself objects to. */
const REQUEST_CODES = ["REQUEST_TOO_LONG", "ERROR_PARMETER", "ERROR_PARAMETER", "INVALID_TRANSACTION_NUMBER"];

/** Whether the trouble is with this receipt alone. All other would only meet the next one too. */
export function isReceiptRefusal(error: unknown): boolean {
  if (error instanceof UnreadableReceiptError) return true;
  if (error instanceof EpsonTseError) return !WHOLE_TSE_RESULT.test(error.tseResult);
  if (error instanceof TseHttpError) return error.status < 500 && ![401, 429].includes(error.status);
  return REQUEST_CODES.includes(String((error as { code?: unknown } | null)?.code));
}

export function noteRefusal(receiptId: string, error: unknown): void {
  const refusal = { receiptId, message: errorMessage(error), refusedAt: Date.now() };
  publishTseSnapshot({ refusals: [...withoutRefusal(receiptId), refusal] });
}

export function forgetRefusal(receiptId: string): void {
  const refusals = withoutRefusal(receiptId);
  if (refusals.length < getAggregateStatus().refusals.length) publishTseSnapshot({ refusals });
}

/** For the query that finds receipts without signature: those that rest must not fill up its list. */
export function listRestingReceipts(): Set<string> {
  const resting = getAggregateStatus().refusals.filter(({ refusedAt }) => Date.now() - refusedAt < PAUSE_MS);
  return new Set(resting.map(({ receiptId }) => receiptId));
}

function withoutRefusal(receiptId: string) {
  return getAggregateStatus().refusals.filter((refusal) => refusal.receiptId !== receiptId);
}
