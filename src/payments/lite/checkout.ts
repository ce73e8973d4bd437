/*
 * Takes a card payment through the device's own module. What can be refused at once is checked
 * first; the rest runs inside the receipt's turn, where an earlier payment is settled, the login
 * made sure of and the attempt begun before the module is asked to charge. payOnModule then turns
 * the module's answer into applyPaid or recordUnpaid, so the attempt doesn't stay open after an
 * answer or an error.
 */
import { errorMessage, toText, trimmedText } from "../../base/values";
import { t } from "../../i18n";
import type { MerchantSdkCheckoutResult } from "../../platform/sumup-merchant";
import { receiptTotal, roundToCents } from "../../sales/money";
import type { Receipt } from "../../sales/types";
import { getSumUpSettings } from "../../storage/settings/sumup";
import { beginAttempt, type CardCheckoutOptions, requireMinimumTotal, requirePayable } from "../attempt";
import { CardPaymentError } from "../card-errors";
import { applyPaid, type CardPaymentResult, recordUnpaid } from "../payment-result";
import { inReceiptTurn } from "../receipt-turns";
import { settleBeforeCharge } from "../settlement";
import { LITE_READER_ID, type SumUpTransaction } from "../transaction-store";
import { isPaidStatus, type SumUpTransactionData } from "../transactions";
import {
  checkoutMerchantSdk,
  isMerchantSdkLoggedIn,
  isMerchantSdkNativeAvailable,
  loginMerchantSdk,
  prepareMerchantCheckout,
} from "./merchant-sdk";

async function logIn(affiliateKey: string, onProgress: CardCheckoutOptions["onProgress"]): Promise<void> {
  if (await isMerchantSdkLoggedIn()) return;
  onProgress?.(t("checkout.startingLitePayment", "Starting Lite/Air payment…"));
  await loginMerchantSdk(affiliateKey);
  // Asked again because loginMerchantSdk also accepts a result that merely reports success, while
  // a payment needs the module itself to say it is logged in.
  if (await isMerchantSdkLoggedIn()) return;
  throw new CardPaymentError("checkout.liteNotLoggedIn", "SumUp SDK is not logged in — open Settings → SumUp");
}

function mapLiteResultToTransaction(result: MerchantSdkCheckoutResult, attemptId: string): SumUpTransactionData {
  const { transactionInfo: info = {} } = result;
  const status = toText(result.status).toUpperCase();
  // The code may stand in the result itself or in its transactionInfo; the first one filled is
  // used, and serves as both id and transaction_code below.
  const code = trimmedText(result.transactionCode || info.transactionCode);
  return {
    status: isPaidStatus(status) ? "SUCCESSFUL" : status,
    id: code,
    transaction_code: code,
    client_transaction_id: attemptId,
    card: { last_4_digits: trimmedText(info.last4Digits), type: trimmedText(info.cardType) },
    entry_mode: trimmedText(info.entryMode) || "chip",
    merchant_code: toText(info.merchantCode),
  };
}

/** The module shows its own screens, and its answer is the outcome: there is nothing to ask again. */
async function payOnModule(receipt: Receipt, attempt: SumUpTransaction): Promise<CardPaymentResult> {
  let result: MerchantSdkCheckoutResult;
  try {
    result = await checkoutMerchantSdk({
      total: roundToCents(receiptTotal(receipt)),
      currency: attempt.currency,
      foreignTransactionId: attempt.id,
      title: receipt.id,
    });
  } catch (error) {
    // An error from the module counts as unpaid: the attempt is closed as FAILED before the
    // cashier sees the error.
    recordUnpaid(attempt, { status: "FAILED", error: errorMessage(error) });
    throw error;
  }
  const status = toText(result?.status).toUpperCase();
  if (isPaidStatus(status)) return applyPaid(attempt, mapLiteResultToTransaction(result, attempt.id));
  // Matches "canceled" as well as "CANCELLED". Whatever is neither paid nor cancelled, a missing
  // status included, is recorded as FAILED.
  const isCancelled = status.startsWith("CANCEL");
  recordUnpaid(attempt, { ...result, status: isCancelled ? "CANCELLED" : "FAILED" });
  if (isCancelled) throw new CardPaymentError("checkout.litePaymentCancelled", "Lite/Air payment cancelled");
  // The module's own words, such as a reason for the refusal, come before the general message.
  if (result?.message) throw new Error(result.message);
  throw new CardPaymentError("checkout.litePaymentFailed", "Lite/Air payment failed");
}

export async function checkoutReceiptLite(receipt: Receipt, options: CardCheckoutOptions): Promise<CardPaymentResult> {
  const { onProgress, onPollingStart } = options;
  requirePayable(receipt);
  if (!isMerchantSdkNativeAvailable()) {
    throw new CardPaymentError("checkout.liteNativeUnavailable", "Lite/Air native module is unavailable");
  }
  const affiliateKey = getSumUpSettings().affiliateKey.trim();
  if (!affiliateKey) {
    throw new CardPaymentError("checkout.liteAffiliateRequired", "Affiliate key is required for Lite/Air payments");
  }
  // No signal: a payment on the module's own screen can't be taken back.
  return inReceiptTurn(receipt.id, undefined, async () => {
    // One on a reader of the card service may have been left open before the till changed to this one.
    const earlier = await settleBeforeCharge(receipt.id);
    // The earlier payment has paid the receipt, so the card must not be charged again.
    if (earlier) return earlier;
    await logIn(affiliateKey, onProgress);
    // Preparing is optional: if it fails, the payment goes ahead all the same.
    await prepareMerchantCheckout().catch(() => {});
    requireMinimumTotal(receipt);
    onProgress?.(t("checkout.savingReceipt", "Saving receipt…"));
    // One id serves as the attempt's id, as its clientTransactionId and, in payOnModule, as the
    // foreignTransactionId that the module receives, so all three lead to the same attempt.
    const id = `sumup-lite-${crypto.randomUUID()}`;
    // Begun only after the login, so a failed login leaves no attempt behind, but before the
    // module can charge, so that a charge has an attempt to belong to.
    const attempt = beginAttempt(receipt, { id, readerId: LITE_READER_ID, clientTransactionId: id });
    onPollingStart?.(receipt.id);
    onProgress?.(t("checkout.startingLitePayment", "Starting Lite/Air payment…"));
    return payOnModule(receipt, attempt);
  });
}
