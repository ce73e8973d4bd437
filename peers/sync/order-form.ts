/*
 * Checks an uploaded order strictly and describes the first fault found in a short text. Names and
 * their order come first, then the values; only after checkTexts has shown that the order is a
 * record with the expected members does findOrderFault take it apart. The server also uses
 * hasMembers for queries and other bodies, so a change to it affects every endpoint.
 */
import { isRecord } from "../../src/base/values";

/** The members of an uploaded order, in their order on the wire; a question mark stands behind those that may be missing. */
const ORDER_MEMBERS = [
  "orderId",
  "externalId",
  "note",
  "creationDate",
  "shippingName",
  "currencyIso",
  "languageIso",
  "paymentMethodName",
  "externalOrderNumber",
  "comment",
  "customerNumber?",
  "orderItems",
  "payments",
  "totalNet",
  "totalGross",
  "amountGiven",
  "amountBack",
  "settings",
  "type",
];
const ITEM_MEMBERS = [
  "orderItemId",
  "externalId",
  "priceNet",
  "priceGross",
  "vat",
  "quantity",
  "totalPriceNet",
  "totalPriceGross",
  "name",
  "sku",
  "unit",
  "type",
  "discountPercent",
  "purchasePriceNet",
  "note",
  "isReturn",
];
const PAYMENT_MEMBERS = ["paymentId", "paymentMethodName", "amount", "transactionId"];
/**
 * These members may hold something other than text; checkTexts passes over them and findOrderFault
 * looks into them itself.
 */
const LISTS = ["orderItems", "payments", "settings"];
/**
 * "12" and "12.50" pass; "12.5", "12,50" and "-3.00" do not.
 */
const MONEY = /^\d+(\.\d\d)?$/;

/** The names that are there must be the expected ones in their order. */
export function hasMembers(names: readonly string[], expected: readonly string[]): boolean {
  // An optional name is wanted only if it was sent. For mandantId and "search?", the names
  // [mandantId] pass, while [search, mandantId] fail because of their order.
  const wanted = expected
    .filter((name) => !name.endsWith("?") || names.includes(name.slice(0, -1)))
    .map((name) => name.replace("?", ""));
  return names.join() === wanted.join();
}

function checkTexts(record: unknown, members: readonly string[], what: string): string | undefined {
  if (!isRecord(record) || !hasMembers(Object.keys(record), members)) return `${what}: wrong members`;
  const wrong = Object.entries(record).find(([name, value]) => !LISTS.includes(name) && typeof value !== "string");
  return wrong && `${what}: ${wrong[0]} is no text`;
}

/** What is wrong with an order; undefined when it can be booked. */
export function findOrderFault(order: unknown): string | undefined {
  const fault = checkTexts(order, ORDER_MEMBERS, "order");
  if (fault) return fault;
  const { orderItems, payments, settings, creationDate, ...texts } = order as Record<string, unknown>;
  if (!Array.isArray(orderItems) || !Array.isArray(payments) || payments.length !== 1) return "order: wrong lists";
  // Compares the exact JSON, so a further member or the number 1 instead of the text is a fault.
  if (JSON.stringify(settings) !== '{"deliver":"1"}') return "order: wrong settings";
  if (!/^\d+-\d\d-\d\d \d\d:\d\d:\d\d$/.test(String(creationDate))) return "order: wrong creationDate";
  if (!["BAR", "KARTE", "Rechnung"].includes(String(texts.paymentMethodName))) return "order: wrong payment method";
  const amounts = ["totalNet", "totalGross", "amountGiven", "amountBack"].map((name) => texts[name]);
  // String() lets a number through here; for the payment's amount, the text check below still
  // refuses it.
  if (![...amounts, payments[0]?.amount].every((amount) => MONEY.test(String(amount)))) return "order: wrong amount";
  // The payment's fault comes before those of the items, and of these the first counts. An empty
  // list of items gives no fault.
  return (
    checkTexts(payments[0], PAYMENT_MEMBERS, "payment") ??
    orderItems.map((item) => checkTexts(item, ITEM_MEMBERS, "item")).find(Boolean)
  );
}
