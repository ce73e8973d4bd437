/*
 * Rebuilds the three parts of a received state member by member, so that the display gets the
 * types it expects whatever was sent. Members that are missing or of the wrong kind become empty
 * text, zero, null or an empty list, and a part that cannot be used at all becomes null. Each
 * rebuilt part is then compared with the one on show, which is kept if both say the same.
 */
import { isRecord, type JsonRecord, listRecords, toNumberOrNull, toRecord, toText, trimmedText } from "../base/values";
import { toFiniteNumber } from "../sales/money";
import type {
  CustomerDisplayCheckoutState,
  CustomerDisplayLineSnapshot,
  CustomerDisplayPaidReceiptState,
  CustomerDisplayReceiptSnapshot,
  CustomerDisplayState,
} from "../storage/app-state";

/** What another till sent, made safe to draw: nothing in it is certain. */

type ShownState = Pick<CustomerDisplayState, "remoteReceipt" | "remoteCheckout" | "remotePaidReceipt">;

/** Parts that say the same as before stay the same records, so that nothing on the display moves. */
export function readShownState(event: JsonRecord, shown: ShownState): ShownState {
  return {
    remoteReceipt: keepIfSame(shown.remoteReceipt, readReceipt(event.receipt)),
    remoteCheckout: keepIfSame(shown.remoteCheckout, readCheckout(event.checkout)),
    remotePaidReceipt: keepIfSame(shown.remotePaidReceipt, readPaidReceipt(event.paidReceipt)),
  };
}

function keepIfSame<Part>(shown: Part, received: Part): Part {
  // Compares the parts as JSON text, which works because the readers below write their members in
  // a fixed order. A paid receipt's request is passed on as received, so the same content in
  // another order would count as new.
  return JSON.stringify(shown) === JSON.stringify(received) ? shown : received;
}

const textOrNull = (value: unknown): string | null => trimmedText(value) || null;

function readReceipt(value: unknown): CustomerDisplayReceiptSnapshot | null {
  // No record means no receipt. A record with bad members still gives one: lines of "rubbish"
  // become an empty list and a total of "x" becomes 0.
  if (!isRecord(value)) return null;
  return {
    id: toText(value.id),
    currency: trimmedText(value.currency),
    total: toFiniteNumber(value.total),
    rebateSaved: toFiniteNumber(value.rebateSaved),
    rebatePct: toFiniteNumber(value.rebatePct),
    customerNumber: textOrNull(value.customerNumber),
    externalOrderNumber: textOrNull(value.externalOrderNumber),
    taxes: listRecords(value.taxes).map(({ rate, amount }) => ({
      rate: toFiniteNumber(rate),
      amount: toFiniteNumber(amount),
    })),
    lines: listRecords(value.lines).map(readLine),
  };
}

function readLine(line: JsonRecord): CustomerDisplayLineSnapshot {
  // Amounts that are missing stay null, as the sender uses null for a line without a price;
  // quantity and rates fall back to 0.
  return {
    id: toText(line.id),
    productId: textOrNull(line.productId),
    sku: textOrNull(line.sku),
    imghash: textOrNull(line.imghash),
    name: toText(line.name),
    qty: toFiniteNumber(line.qty),
    unitPrice: toNumberOrNull(line.unitPrice),
    basePrice: toNumberOrNull(line.basePrice),
    rebatePct: toFiniteNumber(line.rebatePct),
    taxRate: toFiniteNumber(line.taxRate),
    grossTotal: toNumberOrNull(line.grossTotal),
    total: toNumberOrNull(line.total),
  };
}

function readCheckout(value: unknown): CustomerDisplayCheckoutState | null {
  const checkout = toRecord(value);
  const receipt = {
    receiptId: toText(checkout.receiptId),
    currency: trimmedText(checkout.currency),
    total: toFiniteNumber(checkout.total),
  };
  // The mode decides which members are read. With neither "cash" nor "card" there is no checkout,
  // which also covers null and an empty list.
  if (checkout.mode === "cash") {
    const { amountGiven, change } = checkout;
    return { mode: "cash", ...receipt, amountGiven: toFiniteNumber(amountGiven), change: toNumberOrNull(change) };
  }
  if (checkout.mode !== "card") return null;
  const { canModifyTotal, processing } = checkout;
  // The defaults differ: the total can be changed unless the sender says false, and processing is
  // off unless it says true.
  return { mode: "card", ...receipt, canModifyTotal: canModifyTotal !== false, processing: processing === true };
}

/** One that names no receipt could not be dismissed, and one without a request has no paper. */
function readPaidReceipt(value: unknown): CustomerDisplayPaidReceiptState | null {
  const { receiptId, paymentMethod, renderRequest } = toRecord(value);
  // Checked after conversion to text, so an id sent as a number is accepted as well. The request
  // is passed on unread.
  if (!toText(receiptId) || !isRecord(renderRequest)) return null;
  return { receiptId: toText(receiptId), paymentMethod: toText(paymentMethod), renderRequest };
}
