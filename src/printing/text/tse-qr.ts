/*
 * Gathers what the fiscal QR code needs and has its text built, or names the reason why that can't
 * be done. Each value kept with the receipt goes before the one in the fallback, so both sources
 * may be mixed in one code. Callers tell the outcomes apart by whether `text` or `problem` is
 * present.
 */
import { errorMessage, trimmedText } from "../../base/values";
import type { CardPaymentDetails } from "../../payments/card-details";
import type { Receipt } from "../../sales/types";
import { buildReceiptProcessData, buildTseQrString } from "../../tse/process-data";
import { type PrintedReceipt, resolveReceiptPaymentMethod } from "./receipt-fields";

/** For receipts that were signed before they kept these values themselves. */
export interface TseFallback {
  cashRegisterId: string;
  publicKey: string;
  algorithm: string;
  timeFormat: string;
  signingTimeFormat: string;
}

/** The text of the fiscal QR code, or why there is none: a key of `print.tseQr`. */
export type TseQrText =
  | { text: string }
  | {
      problem: "missingStartData" | "missingFinishData" | "noPublicKey" | "missingCashRegisterId" | "buildFailed";
      message?: string;
    };

export function buildReceiptQrText(
  receipt: PrintedReceipt,
  payment: Partial<CardPaymentDetails> | null | undefined,
  fallback: Partial<TseFallback>,
): TseQrText {
  const { tseStart: start, tseFinish: finish, tseContext: context } = receipt;
  const clientId = trimmedText(context?.clientId) || trimmedText(fallback.cashRegisterId);
  const publicKey = trimmedText(context?.publicKey) || trimmedText(fallback.publicKey);
  // The first gap decides: a receipt with neither start nor finish reports `missingStartData`.
  if (!start) return { problem: "missingStartData" };
  if (!finish) return { problem: "missingFinishData" };
  if (!clientId) return { problem: "missingCashRegisterId" };
  if (!publicKey) return { problem: "noPublicKey" };
  const paymentClass = resolveReceiptPaymentMethod(receipt, payment);
  try {
    // Stored process data are used as they are, trimmed; they are built from the receipt only if
    // blank. The algorithm and the time formats may stay empty without counting as a problem.
    const text = buildTseQrString({
      clientId,
      processData: trimmedText(context?.processData) || buildReceiptProcessData(receipt as Receipt, paymentClass),
      start,
      finish,
      tssDetails: {
        publicKey,
        algorithm: context?.algorithm || fallback.algorithm || "",
        timeFormat: context?.timeFormat || fallback.timeFormat || "",
        signingTimeFormat: context?.signingTimeFormat || fallback.signingTimeFormat || "",
      },
    });
    return { text };
  } catch (error) {
    return { problem: "buildFailed", message: errorMessage(error) };
  }
}
