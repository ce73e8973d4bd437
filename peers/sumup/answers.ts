/*
 * Shapes what the card payment service answers: refusals, the first fault in a checkout's body,
 * and a payment told as a transaction. Refusals take two forms, a problem document under its own
 * content type or plain JSON with an errors member. Nothing is kept here; the foreign ids already
 * used and the payment come in as arguments.
 */
import type { PeerAnswer } from "../peer";
import type { ReaderPayment } from "./card-reader";

type Body = Record<string, unknown>;

export function problem(status: number, title: string, detail: string): PeerAnswer {
  // The type follows from the title: "Reader Offline" ends in reader-offline.
  const type = `https://developer.sumup.com/problem/${title.toLowerCase().replaceAll(" ", "-")}`;
  return {
    status,
    headers: { "Content-Type": "application/problem+json" },
    body: JSON.stringify({ type, title, status, detail }),
  };
}

export const notFound = (detail = "Resource not found") => problem(404, "Not Found", detail);
export const readerOffline = () => problem(422, "Reader Offline", "The device is offline.");
export const refuseFields = (errors: Record<string, string[]>): PeerAnswer => ({ status: 422, json: { errors } });
/** Such answers come in an older form. */
export const readerBusy = (): PeerAnswer => ({
  status: 422,
  json: { errors: { type: "READER_BUSY", detail: "There is a pending checkout for the device." } },
});

export function findFaultyFields(
  body: Body,
  usedForeignIds: ReadonlySet<string>,
): Record<string, string[]> | undefined {
  const amount = (body.total_amount ?? {}) as Body;
  // The value counts minor units and must be a JSON number: 1050 passes, the text "1050" does not.
  if (!Number.isInteger(amount.value) || Number(amount.value) <= 0) return { total_amount: ["must be greater than 0"] };
  if (amount.minor_unit !== 2 || !/^[A-Z]{3}$/.test(String(amount.currency))) return { total_amount: ["is invalid"] };
  const affiliate = (body.affiliate ?? {}) as Body;
  const foreignId = String(affiliate.foreign_transaction_id ?? "");
  if (!affiliate.key || !affiliate.app_id || !foreignId || foreignId.length > 128) {
    return { affiliate: ["is incomplete"] };
  }
  // Comes after the check for completeness, so an empty id is never looked up.
  if (usedForeignIds.has(foreignId)) return { affiliate: ["foreign_transaction_id has already been taken"] };
  if (body.return_url !== undefined && !/^https:\/\/[^/]/.test(String(body.return_url))) {
    return { return_url: ["must be an https address"] };
  }
}

/**
 * The stage shows only once endedAtMs is set; until then, even during authorising, the status is
 * PENDING. An amountMinor of 1050 becomes 10.5.
 */
export function describeTransaction(payment: ReaderPayment, merchantCode: string): PeerAnswer {
  return {
    json: {
      id: payment.transactionId,
      transaction_code: payment.transactionCode,
      client_transaction_id: payment.clientTransactionId,
      foreign_transaction_id: payment.foreignTransactionId,
      merchant_code: merchantCode,
      amount: payment.amountMinor / 100,
      currency: payment.currency,
      status: payment.endedAtMs ? payment.stage : "PENDING",
      entry_mode: "CONTACTLESS",
      card: { last_4_digits: "4242", type: "VISA" },
    },
  };
}
