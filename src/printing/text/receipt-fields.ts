/*
 * Turns a receipt, its card payment and the shop's details into the strings that fill a receipt
 * template. buildReceiptValues works from one ReceiptSource, takes total and tax rows from the
 * receipt's lines, and pads the columns to the paper's 48 characters. The payment method steers
 * much of it: an invoice shows nothing as paid and its sum as open. Amounts and words follow the
 * source's locale, and no state is kept between calls.
 */
import { trimmedText } from "../../base/values";
import { tFor } from "../../i18n";
import { type CardPaymentDetails, formatCardLabel, formatEntryMode } from "../../payments/card-details";
import {
  clampRebatePct,
  normalizeTaxRatePct,
  receiptLineTotal,
  receiptTaxRows,
  receiptTotal,
  roundQty,
  roundToCents,
  toFiniteNumber,
} from "../../sales/money";
import { hasStatus, readPaymentMethod } from "../../sales/receipt-state";
import type { PaymentMethod, Receipt, ReceiptLine } from "../../sales/types";
import type { BaseInfoSettings } from "../../storage/settings/base-info";
import type { ReadClock } from "./clock";
import { dropInvisible, formatTaxTableLine, formatTextAmount, textCurrencySymbol } from "./columns";
import type { TemplateValues } from "./markup";

/** A shop may not have entered them. */
const SHOP_FIELDS = ["customer", "location", "address", "zip", "city", "taxId"];
/**
 * A position fills the paper exactly: 35 for the name, 8 for the total, a blank and 4 for the rate
 * make 48. The sum line has the same grid with the currency symbol in place of the rate, so a
 * change to one width needs another to give way.
 */
const POS_NAME_WIDTH = 35;
const POS_TOTAL_WIDTH = 8;
const TAX_RATE_WIDTH = 4;
const SYMBOL_WIDTH = 4;

/**
 * Nearly everything may be absent, so code that reads it has to cope with a missing id, time,
 * currency or list of lines.
 */
export type PrintedReceipt = Partial<Omit<Receipt, "lines">> & { lines?: ReceiptLine[]; hasReturns?: boolean };

export interface ReceiptSource {
  receipt: PrintedReceipt;
  payment?: Partial<CardPaymentDetails> | null;
  baseInfo: Partial<BaseInfoSettings>;
  locale: string;
  readClock: ReadClock;
}

/** A receipt may know of a card payment that failed before the customer paid cash. */
export function resolveReceiptPaymentMethod(receipt: PrintedReceipt, payment?: object | null): PaymentMethod {
  // A recorded method wins. Without one, a paid receipt that has no card payment counts as cash,
  // and whatever remains counts as card, even a receipt that isn't paid yet.
  const method = readPaymentMethod(receipt.paymentMethod);
  if (method) return method;
  return !payment && hasStatus(receipt, "paid") ? "cash" : "card";
}

/** The values of receipt templates, for paper and text alike. */
export function buildReceiptValues(source: ReceiptSource): TemplateValues {
  const { receipt, baseInfo, locale, readClock } = source;
  const label = (key: string, values?: Record<string, string>) => tFor(locale, key, values);
  const amount = (value: number) => formatTextAmount(value, locale);
  // An empty currency on the receipt falls through to the shop's, and without either the symbol is
  // that of the euro.
  const symbol = textCurrencySymbol(receipt.currency || baseInfo.currency);
  const lines = receipt.lines ?? [];
  // Computed from the lines rather than read from the receipt's own total, so it rests on the same
  // lines as the tax rows below.
  const total = receiptTotal({ lines });
  const isInvoice = resolveReceiptPaymentMethod(receipt, source.payment) === "invoice";
  // 12.5 becomes "12,50" right-aligned in 8 characters, a blank, and the symbol right-aligned in
  // 4: 13 characters that complete the 35 of the label.
  const sum = (value: number) => `${amount(value).padStart(POS_TOTAL_WIDTH)} ${symbol.padStart(SYMBOL_WIDTH)}`;
  // The built-in template wraps the sum line in H2. This value closes that tag before its line
  // break and opens it again, so the template's own closing tag ends the second line.
  const openSum = `</H2><BR><H2>${label("print.openAmount").padEnd(POS_NAME_WIDTH)}${sum(total)}`;

  const taxRows = receiptTaxRows(lines);
  // On an invoice the whole tax table, its total row included, prints zero amounts.
  const formatTaxRow = (name: string, ...amounts: [number, number, number]) =>
    formatTaxTableLine(name, ...(amounts.map((value) => amount(isInvoice ? 0 : value)) as [string, string, string]));
  // Adding fractions leaves residue, as 0.1 + 0.2 gives 0.30000000000000004, hence the rounding.
  // The total row's tax is total minus this net, so its three amounts agree: 11.90 with a net of
  // 10.00 leaves 1.90.
  const net = roundToCents(taxRows.reduce((all, row) => all + row.net, 0));

  const { date, time } = readClock(receipt.completedAt?.trim() || receipt.createdAt);
  // An empty number makes the whole field empty, so that its label doesn't print alone.
  const customerNumber = trimmedText(receipt.customerNumber);
  const orderNumber = trimmedText(receipt.externalOrderNumber);
  return {
    optional: SHOP_FIELDS,
    fields: {
      receipt_heading: label("print.receiptHeading"),
      return_note: buildReturnNote(receipt, locale),
      customer_no_line: customerNumber && label("receipt.customerNo", { number: customerNumber }),
      order_no_line: orderNumber && label("receipt.orderNo", { number: orderNumber }),
      currency: symbol,
      total: amount(total),
      money_total: `${amount(total)} ${symbol}`,
      sum_amount: amount(total).padStart(POS_TOTAL_WIDTH),
      sum_label: label(isInvoice ? "print.paidAmount" : "print.sum").padEnd(POS_NAME_WIDTH),
      sum_right: isInvoice ? sum(0) + openSum : sum(total),
      payment_method: describePaymentMethod(source),
      payment_info: describePayment(source),
      receipt_no_label: label("print.receiptNo"),
      receipt_no: receipt.id ?? "",
      date_label: label("print.date"),
      date,
      time,
      branch_label: label("print.branch"),
      customer: trimmedText(baseInfo.company),
      location: trimmedText(baseInfo.locationName),
      address: trimmedText(baseInfo.address),
      zip: trimmedText(baseInfo.zip),
      city: trimmedText(baseInfo.city),
      taxId: trimmedText(baseInfo.revenueTaxId),
      tax_table_header: formatTaxTableLine(
        label("print.taxRateHeader"),
        label("print.net"),
        label("print.tax"),
        label("print.gross"),
      ),
      tax_total_row: formatTaxRow(label("print.totalRow"), net, total - net, total),
    },
    blocks: {
      position: lines.map((line) => ({
        pos_name: describeLine(line, locale),
        pos_total: amount(receiptLineTotal(line)).padStart(POS_TOTAL_WIDTH),
        pos_tax: `${normalizeTaxRatePct(line.taxRate)}%`.padStart(TAX_RATE_WIDTH),
      })),
      taxrows: taxRows.map((row) => ({ tax_row: formatTaxRow(`${row.rate}%`, row.net, row.tax, row.gross) })),
    },
  };
}

/** The name gives way to the rebate: "−12%" cut to "−1" would be another rebate. */
function describeLine(line: ReceiptLine, locale: string): string {
  // Shop systems have names of several lines, which would break the columns.
  const name = dropInvisible(trimmedText(line.name)).replace(/[\r\n\t]+/g, " ") || tFor(locale, "print.item");
  const rebate = clampRebatePct(line.rebatePct);
  // The percentage has a decimal comma in every locale: 12.5 becomes "12,5".
  const pct = String(roundToCents(rebate)).replace(".", ",");
  const rebateText = rebate > 0 ? ` ${tFor(locale, "print.lineRebate", { pct })}` : "";
  // The quantity is part of the text that is cut. A rebate text of 6 characters leaves 29 for
  // quantity and name together.
  const start = `${roundQty(toFiniteNumber(line.qty))}x ${name}`.slice(0, POS_NAME_WIDTH - rebateText.length);
  // Trimming first avoids a double blank where the cut fell behind a word; padding then brings
  // short names to full width, so that the total starts in its column.
  return (start.trimEnd() + rebateText).padEnd(POS_NAME_WIDTH);
}

/** Brings its own line break. */
function buildReturnNote(receipt: PrintedReceipt, locale: string): string {
  const centre = (note: string) => `<C>${note}<BR></C>`;
  const id = trimmedText(receipt.returnOf);
  // The first match wins: a cancelled receipt shows only that, even if it is a return as well. A
  // plain receipt still gets a line break, which keeps the height of the header the same with and
  // without a note.
  if (hasStatus(receipt, "cancelled")) return centre("STORNO");
  if (id) return centre(tFor(locale, "receipt.returnOf", { id }));
  return receipt.hasReturns ? centre(tFor(locale, "receipt.hasReturns")) : "<BR>";
}

const PAYMENT_LABELS: Record<PaymentMethod, string> = {
  cash: "print.cashPayment",
  card: "print.cardPayment",
  invoice: "print.invoicePayment",
};

function describePaymentMethod({ receipt, payment, locale }: ReceiptSource): string {
  // resolveReceiptPaymentMethod answers "card" for an open receipt too; without this check such a
  // receipt would name a payment that nobody made.
  const isKnown = Boolean(receipt.paymentMethod || payment) || hasStatus(receipt, "paid");
  return isKnown ? tFor(locale, PAYMENT_LABELS[resolveReceiptPaymentMethod(receipt, payment)]) : "";
}

function describePayment({ receipt, payment, locale }: ReceiptSource): string {
  const method = resolveReceiptPaymentMethod(receipt, payment);
  if (method === "cash") {
    // Only null and undefined are left out: change of 0 still prints as "0,00".
    const paid = [
      ["receipt.cashGiven", receipt.cashGiven],
      ["receipt.cashChange", receipt.cashChange],
    ] as const;
    return paid
      .filter(([, value]) => value != null)
      .map(([key, value]) => tFor(locale, key, { amount: formatTextAmount(value, locale) }))
      .join("  ");
  }
  if (method !== "card" || !payment) return "";
  // Parts without a value drop out, and the others are joined by newlines. readMarkup starts a new
  // line at each of them, so no tag is needed here.
  const code = trimmedText(payment.transactionCode);
  return [
    code && `${tFor(locale, "print.transaction")} ${code}`,
    formatCardLabel(payment.cardType, payment.cardLast4),
    formatEntryMode(payment.entryMode),
  ]
    .filter(Boolean)
    .join("\n");
}
