/*
 * Turns a receipt into the order that is uploaded to the shop's server, and reads from the answer
 * whether it was accepted. `buildOrderPayload` converts the lines one by one, leaves out those
 * that are no article, and adds the payment and the totals. Calculations run on signed, unrounded
 * numbers, and `moneyText` drops sign and surplus decimals only when a value is written out.
 * Nothing is stored here: the order worker sends the payload and marks the receipt.
 */
import { toRecord, toText, trimmedText } from "../base/values";
import { clampRebatePct, normalizeTaxRatePct, receiptLineTotal, receiptTotal, toFiniteNumber } from "../sales/money";
import { readPaymentMethod } from "../sales/receipt-state";
import type { PaymentMethod, Receipt, ReceiptLine } from "../sales/types";

/** Receipts as the shop's server books them. All values are texts, and amounts have no sign: `isReturn` tells it. */

const INVOICE = "Rechnung";
/**
 * Typed by `PaymentMethod`, so a new method doesn't compile until it has a name here.
 */
const PAYMENT_METHOD_NAMES: Record<PaymentMethod, string> = { cash: "BAR", card: "KARTE", invoice: INVOICE };
const DEFAULT_SHIPPING_NAME = "Selbstabholung";

export interface SyncOrderItem {
  orderItemId: string;
  externalId: string;
  priceNet: string;
  priceGross: string;
  vat: string;
  quantity: string;
  totalPriceNet: string;
  totalPriceGross: string;
  name: string;
  sku: string;
  unit: string;
  type: string;
  discountPercent: string;
  purchasePriceNet: string;
  note: string;
  isReturn: "0" | "1";
}

/**
 * The receipt's id fills `orderId`, `externalId` and `externalOrderNumber` alike; an order number
 * of the receipt's own goes into `note`.
 */
export interface SyncOrderPayload {
  orderId: string;
  externalId: string;
  note: string;
  creationDate: string;
  shippingName: string;
  currencyIso: string;
  languageIso: string;
  paymentMethodName: string;
  externalOrderNumber: string;
  comment: string;
  customerNumber?: string;
  orderItems: SyncOrderItem[];
  payments: { paymentId: string; paymentMethodName: string; amount: string; transactionId: string }[];
  totalNet: string;
  totalGross: string;
  amountGiven: string;
  amountBack: string;
  settings: { deliver: "1" };
  type: string;
}

/**
 * -3.5 becomes "3.50", and zero is written as "0" without decimals.
 */
function moneyText(amount: unknown): string {
  const value = Math.abs(toFiniteNumber(amount));
  return value === 0 ? "0" : value.toFixed(2);
}

/**
 * Takes the tax out of a gross total: 119 at 19 % gives 119 / 1.19 = 100. The sign stays, which
 * the sum in `totalNet` relies on.
 */
const netTotal = (line: ReceiptLine) => receiptLineTotal(line) / (1 + normalizeTaxRatePct(line.taxRate) / 100);

/** In the device's own time. */
export function formatOrderDate(value: string | null | undefined): string {
  // A missing value becomes an invalid date here and leaves as an empty text below.
  const date = new Date(value ?? "");
  if (Number.isNaN(date.getTime())) return "";
  const pad = (part: number) => String(part).padStart(2, "0");
  // `getMonth` counts from 0, so January needs the 1 to become "01".
  const day = [date.getFullYear(), pad(date.getMonth() + 1), pad(date.getDate())];
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(pad);
  return `${day.join("-")} ${time.join(":")}`;
}

/** Null for what is no article: money put into the drawer or taken out, and lines without a quantity. */
function receiptLineToOrderItem(line: ReceiptLine, sku = "", isReturn = false): SyncOrderItem | null {
  const quantity = toFiniteNumber(line.qty);
  if (quantity === 0 || line.cashMovement) return null;
  const taxRatePct = normalizeTaxRatePct(line.taxRate);
  const rebatePct = clampRebatePct(line.rebatePct);
  // The price of one piece after the rebate, tax included: 10.00 with 25 % off gives 7.50. At 19 %
  // tax, `priceGross` is then "7.50", while `priceNet` keeps its decimals (6.3025…).
  const price = Math.abs(toFiniteNumber(line.price)) * (1 - rebatePct / 100);
  return {
    orderItemId: line.id,
    externalId: line.id,
    priceNet: String(price / (1 + taxRatePct / 100)),
    priceGross: moneyText(price),
    vat: taxRatePct.toFixed(2),
    quantity: String(Math.round(quantity * 1000) / 1000),
    totalPriceNet: moneyText(netTotal(line)),
    totalPriceGross: moneyText(receiptLineTotal(line)),
    name: trimmedText(line.name),
    sku: sku.trim(),
    unit: "Stk",
    type: "0",
    discountPercent: String(Math.round(rebatePct)),
    purchasePriceNet: "0.0",
    note: trimmedText(line.note),
    isReturn: isReturn ? "1" : "0",
  };
}

interface OrderPayloadOptions {
  /** For lines that don't carry their article number. */
  resolveSku?: (productId: string) => string | null;
  languageIso?: string;
}

export function buildOrderPayload(receipt: Receipt, options: OrderPayloadOptions = {}): SyncOrderPayload {
  const { resolveSku, languageIso = "de" } = options;
  const { id, lines } = receipt;
  const returnOf = trimmedText(receipt.returnOf);
  const orderNumber = trimmedText(receipt.externalOrderNumber);
  const customerNumber = trimmedText(receipt.customerNumber);
  // Empty parts drop out and equal ones appear once. A return of A1 with order number B7 and the
  // note "damaged" gives "Storno: A1 / Auftrag: B7 / damaged".
  const notes = [
    returnOf && `Storno: ${returnOf}`,
    orderNumber && orderNumber !== id && `Auftrag: ${orderNumber}`,
    trimmedText(receipt.note),
  ];
  // A payment method that can't be read is booked as cash.
  const paymentMethodName = PAYMENT_METHOD_NAMES[readPaymentMethod(trimmedText(receipt.paymentMethod)) ?? "cash"];
  const isInvoice = paymentMethodName === INVOICE;
  // Nothing has been paid yet on an invoice, so the payment, `amountGiven` and `amountBack` are
  // "0"; what is owed still stands in the totals.
  const amount = isInvoice ? "0" : moneyText(receipt.total);
  const toItem = (line: ReceiptLine) => {
    // The number on the line itself goes first; the lookup runs only without one and needs a
    // product id.
    const sku = trimmedText(line.sku) || (line.productId && resolveSku?.(line.productId)) || "";
    // A receipt that returns another marks all its items as returns; otherwise a negative quantity
    // marks just its own line, so one order can hold both.
    return receiptLineToOrderItem(line, sku, returnOf !== "" || line.qty < 0);
  };
  // Net amounts are added up before the sign is dropped, so returned goods lower the total: lines
  // of 119 and -59.50 at 19 % give 100 - 50, written "50.00". Without a recorded `cashGiven`, the
  // amount paid counts as given.
  return {
    orderId: id,
    externalId: id,
    note: [...new Set(notes.filter(Boolean))].join(" / "),
    creationDate: formatOrderDate(receipt.completedAt ?? receipt.createdAt),
    shippingName: DEFAULT_SHIPPING_NAME,
    currencyIso: receipt.currency.trim(),
    languageIso,
    paymentMethodName,
    externalOrderNumber: id,
    comment: "",
    ...(customerNumber && { customerNumber }),
    orderItems: lines.map(toItem).filter((item) => item !== null),
    payments: [{ paymentId: "", paymentMethodName, amount, transactionId: "" }],
    totalNet: moneyText(lines.reduce((sum, line) => sum + netTotal(line), 0)),
    totalGross: moneyText(receiptTotal(receipt)),
    amountGiven: isInvoice ? "0" : receipt.cashGiven === null ? amount : moneyText(receipt.cashGiven),
    amountBack: isInvoice ? "0" : moneyText(receipt.cashChange),
    settings: { deliver: "1" },
    type: "0",
  };
}

/** Whether the server's answer accepts the receipt. */
export function orderResultIsOk(response: unknown, receiptId: string): boolean {
  // Anything but a list counts as not accepted, and the order worker then tries the receipt again
  // later.
  if (!Array.isArray(response)) return false;
  const entries = response.map(toRecord);
  // The entry that names this receipt decides; if none does, the first one stands in for it.
  const own = entries.find(({ externalOrderId }) => toText(externalOrderId) === receiptId) ?? entries[0];
  return toText(own?.status).toUpperCase() === "OK";
}
