/*
 * Turns category, product and customer records from the server into flat records of text, numbers
 * and "0"/"1" flags. The small pick functions look a value up under several field names in order
 * of preference, and the converters are built from them. Options and articles are normalized
 * first, then kept as JSON text beside their counts. The check for unreadable amounts works on the
 * raw row, apart from the conversion.
 */
import { trimmedText } from "../../base/values";
import { ROOT_CATEGORY_PARENT_ID } from "../../storage/schema-layout";
import { isAmountOrMissing, toFiniteNumber } from "../money";
import type { Customer, SyncCategoryRow, SyncCustomerRow, SyncProductRow } from "../types";
import { listEntries, normalizeArticleList, normalizeOptionsList } from "./catalog-lists";

/** Records of the shop's server in the form of the tables; the server's versions name some fields differently. */

type SyncRow = Readonly<Record<string, unknown>>;

/** The first field that is there; an empty one counts as there. */
function pick(row: SyncRow, ...names: string[]): unknown {
  // The loose comparison skips null and undefined but keeps 0, false and "". With tax_rate 0 and
  // tax 19, the answer is 0.
  const name = names.find((candidate) => row[candidate] != null);
  return name && row[name];
}

/**
 * Passes over empty text as well, so imghash "" falls through to imgsrc. The number 0 becomes "0"
 * and counts as filled.
 */
function pickFilled(row: SyncRow, ...names: string[]): string {
  return names.map((name) => String(row[name] ?? "")).find(Boolean) ?? "";
}

function pickText(row: SyncRow, ...names: string[]): string {
  return String(pick(row, ...names) ?? "");
}

function pickNumber(row: SyncRow, ...names: string[]): number {
  return toFiniteNumber(pick(row, ...names));
}

/**
 * Compares strictly: true, 1 and "1" give "1"; the text "true", 2 or a missing field give "0".
 */
function pickFlag(row: SyncRow, ...names: string[]): "0" | "1" {
  return [true, 1, "1"].includes(pick(row, ...names) as boolean) ? "1" : "0";
}

export function toCategoryRecord(row: SyncCategoryRow) {
  return {
    id: pickText(row, "_id"),
    name: pickText(row, "name"),
    parent_id: String(row.pid ?? ROOT_CATEGORY_PARENT_ID),
    sort: pickNumber(row, "sort"),
    imghash: pickFilled(row, "imghash", "imgsrc").trim(),
    last_changed: String(row.lastChanged ?? "0"),
  };
}

const AMOUNT_FIELDS = ["price", "tax_rate", "tax", "taxRate", "d_price"];

/** The first amount of a product or its options that is given and no number. */
export function findUnreadableAmount(row: SyncProductRow): string | undefined {
  for (const part of [row, ...listEntries(row.optionslist)] as SyncRow[]) {
    const field = AMOUNT_FIELDS.find((name) => !isAmountOrMissing(part[name]));
    // JSON keeps the quotes, so a price of "abc" is reported as price "abc" and can be told from
    // other types.
    if (field) return `${field} ${JSON.stringify(part[field])}`;
  }
  return undefined;
}

export function toProductRecord(row: SyncProductRow) {
  // Normalized once, so that the stored JSON and the fallback for its count come from the same
  // list.
  const options = normalizeOptionsList(row.optionslist);
  const articles = normalizeArticleList(row.articlelist);
  return {
    id: pickText(row, "_id", "id"),
    sku: pickText(row, "sku").trim(),
    barcode: pickText(row, "barcode"),
    name: pickText(row, "name"),
    price: pickNumber(row, "price"),
    tax_rate: pickNumber(row, "tax_rate", "tax"),
    ...categoryColumns(row),
    imghash: pickFilled(row, "imghash", "imgsrc").trim(),
    last_changed: String(row.lastChanged ?? "0"),
    is_parent: pickFlag(row, "is_parent", "isParent"),
    parent: pickFilled(row, "parent", "parentArticleId") || "0",
    variants: pickText(row, "variants"),
    is_composite_product: pickFlag(row, "isCompositeProduct", "is_composite_product"),
    deposit: pickFlag(row, "deposit"),
    deposit_name: pickText(row, "deposit_name"),
    d_price: pickNumber(row, "d_price"),
    use_stock: pickFlag(row, "use_stock"),
    stock: pickNumber(row, "stock", "quantity"),
    optionslist_id: pickText(row, "optionslistId", "optionslist_id") || null,
    options_count: countOr(options.length, pick(row, "optionsCount", "options_count")),
    optionslist: JSON.stringify(options),
    articlelist_id: pickText(row, "articlelistId", "articlelist_id") || null,
    articlelist_count: countOr(articles.length, pick(row, "articleListCount", "articlelistCount", "articlelist_count")),
    articlelist: JSON.stringify(articles),
  };
}

/**
 * The first field that holds an array supplies the list, even an empty one. With categories_id "5"
 * and listed ids 7 and 9, the primary category is 5 while the JSON lists 7 and 9. Without listed
 * ids the JSON holds just the primary one, and with neither it is an empty array.
 */
function categoryColumns(row: SyncProductRow): { category_id: string; categories: string } {
  const listed = [row.categoryIds, row.categories].find(Array.isArray) ?? [];
  const ids = listed.map((entry: SyncRow | null) => pickText(entry ?? {}, "id", "categoryId", "category_id"));
  const primary = pickFilled(row, "categories_id") || ids[0] || "";
  const all = ids.some(Boolean) ? ids.filter(Boolean) : [primary].filter(Boolean);
  return { category_id: primary, categories: JSON.stringify(all.map((categoryId) => ({ categoryId }))) };
}

/**
 * A count sent by the server wins over the length of the list: "3" beside an empty list gives 3.
 * Blank text needs its own test because Number("") is 0, which would pass for a real count.
 */
function countOr(listed: number, count: unknown): number {
  const isNumber = count != null && String(count).trim() !== "" && Number.isFinite(Number(count));
  return isNumber ? Number(count) : listed;
}

export function toCustomerRecord(row: SyncCustomerRow): Customer {
  return {
    id: pickText(row, "_id", "id", "customerNumber", "number"),
    number: trimmedText(pick(row, "customerNumber", "number")),
    name: trimmedText(pick(row, "lastname", "name")),
    firstname: trimmedText(row.firstname),
    email: trimmedText(row.email),
    phone: trimmedText(row.phone),
    note: trimmedText(row.note),
  };
}
