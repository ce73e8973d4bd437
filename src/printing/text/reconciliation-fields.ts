/*
 * Turns a closing's report into one string per placeholder of the reconciliation template. Most
 * fields are a whole line, made by the small helpers at the top of buildReconciliationFields from
 * a translated label and a formatted value. The figures come from the report as they are; nothing
 * is added up again here. Lists such as cancelled receipts and tax rows become a single field with
 * their line breaks inside, because the template has no repeating blocks for them.
 */
import { trimmedText } from "../../base/values";
import { tFor } from "../../i18n";
import { toFiniteNumber } from "../../sales/money";
import type { Receipt, Reconciliation, ReconciliationReport } from "../../sales/types";
import type { ReadClock } from "./clock";
import {
  doubleRule,
  dropInvisible,
  formatTextAmount,
  pairLine,
  rule,
  TAX_AMOUNT_COL_WIDTH,
  TAX_RATE_COL_WIDTH,
  textCurrencySymbol,
  tripleColumnLine,
  wrapPairLine,
} from "./columns";
import type { Fields } from "./markup";

/**
 * A longer count isn't cut; it moves its label to the right, while pairLine still aligns the
 * amount with the edge of the paper.
 */
const COUNT_WIDTH = 3;
const CANCELLED_ID_WIDTH = 10;

/** What a closing's paper and text show; the preview's sample has no whole receipts. */
export type PrintedReport = Omit<ReconciliationReport, "firstReceipt" | "lastReceipt" | "cancelled"> & {
  firstReceipt: ReceiptMark | null;
  lastReceipt: ReceiptMark | null;
  cancelled: { id: string; reason: string; gross: number }[];
};
/**
 * A whole Receipt fits this type too, so a real report can be passed where a PrintedReport is
 * expected.
 */
type ReceiptMark = Pick<Receipt, "id" | "completedAt"> & { createdAt?: string };

export interface ReportSource {
  report: PrintedReport;
  locale: string;
  /**
   * Turns stored times into date and time; the caller chooses it, and with it the time zone of the
   * closing.
   */
  readClock: ReadClock;
}

/** The values of the reconciliation template, for paper and text alike. */
export function buildReconciliationFields({ report, locale, readClock }: ReportSource): Fields {
  // Keys are given without their prefix: "sales" looks up "recon.sales".
  const label = (key: string, values?: Record<string, unknown>) => tFor(locale, `recon.${key}`, values);
  const amount = (value: unknown) => formatTextAmount(value, locale);
  const amountLine = (key: string, value: unknown) => pairLine(label(key), amount(value));
  // The count is padded to 3 and followed by a blank, so labels start in the fifth column: 7 sales
  // begin with "7", three blanks and the label. Fractions of a count are dropped, not rounded.
  const countLine = (count: unknown, key: string, value: unknown) =>
    pairLine(`${String(Math.trunc(toFiniteNumber(count)) + 0).padEnd(COUNT_WIDTH)} ${label(key)}`, amount(value));
  const symbol = textCurrencySymbol(report.currency);

  // A missing time shows as "-". Text that the clock can't read comes back as the date with an
  // empty time, and so stands alone without a comma.
  const formatTime = (timestamp: string | null | undefined) => {
    const { date, time } = readClock(timestamp);
    return [date || "-", time].filter(Boolean).join(", ");
  };
  // Brings its own line break, so that without a receipt the whole line disappears instead of
  // leaving an empty one.
  const receiptLine = (key: string, receipt: ReceiptMark | null) =>
    receipt
      ? `${pairLine(label(key, { id: receipt.id }), formatTime(receipt.completedAt || receipt.createdAt))}<BR>`
      : "";
  const lastReportLine = (previous: Reconciliation | null) =>
    previous
      ? pairLine(label("lastReport", { id: previous.id }), formatTime(previous.createdAt))
      : label("lastReportNone").replaceAll("—", "-");
  // The columns take 6 + 3 × 12 = 42 of the 48 characters. Unlike formatTaxTableLine this cuts
  // nothing, so a longer name or amount pushes the rest to the right.
  const taxLine = (name: string, ...columns: string[]) =>
    name.padEnd(TAX_RATE_COL_WIDTH) + columns.map((column) => column.padStart(TAX_AMOUNT_COL_WIDTH)).join("");
  // A way of payment with a total of 0 gets no row at all.
  const paymentLine = (key: string, value: number) => (value ? `${amountLine(key, value)}<BR>` : "");

  // The names are the contract with stored templates: fillTemplate writes nothing for a name it
  // doesn't find, so renaming one silently empties that place. Some fields, such as tips_line and
  // cash_counted_line, don't occur in the built-in template but are there for edited ones. Those
  // that can be empty or hold several rows end in their own line break.
  return {
    report_title: label("reportTitle"),
    company_line: pairLine(label("company"), dropInvisible(report.company)),
    location_line: pairLine(label("location"), dropInvisible(report.locationName)),
    tax_id_line: pairLine(label("taxId"), report.revenueTaxId),
    report_no_line: label("reportNo", { id: report.reconciliation.id }).trimEnd(),
    date_line: pairLine(label("date"), formatTime(report.reconciliation.createdAt)),
    cash_register_line: pairLine(label("cashRegister"), trimmedText(report.cashRegisterId) || "—"),
    serial_line: wrapPairLine(label("serial"), trimmedText(report.serial) || "—"),
    last_report_line: lastReportLine(report.previousReconciliation),
    receipt_from_line: receiptLine("receiptFrom", report.firstReceipt),
    receipt_to_line: receiptLine("receiptTo", report.lastReceipt),
    rule: rule(),
    double_rule: doubleRule(),
    currency: symbol,
    net_sales_heading: pairLine(label("netSalesHeading"), symbol),
    sales_line: countLine(report.salesCount, "sales", report.salesNet),
    returns_line: countLine(-Math.abs(toFiniteNumber(report.returnsCount)), "returns", report.returnsNet),
    net_total_line: amountLine("netTotal", report.netTotal),
    taxes_line: amountLine("taxes", report.taxTotal),
    gross_total_line: amountLine("grossTotal", report.grossTotal),
    cancelled_heading: label("cancelledHeading"),
    cancelled_columns_line: tripleColumnLine(
      label("cancelledId"),
      CANCELLED_ID_WIDTH,
      label("cancelledReason"),
      label("cancelledGross"),
    ),
    cancelled_rows: report.cancelled
      .map(({ id, reason, gross }) => {
        // Numbers with a prefix are longer than their column; cut, they would all look the same.
        const columns = reason ? tripleColumnLine(`#${id}`, CANCELLED_ID_WIDTH, reason, amount(gross)) : "";
        return `${columns || pairLine(`#${id}`, amount(gross))}<BR>`;
      })
      .join(""),
    cash_heading: label("cashHeading"),
    cash_balance_old_line: amountLine("cashBalanceOld", report.cashBalanceOld),
    cash_gross_line: amountLine("cashGross", report.cashGross),
    deposits_line: countLine(report.depositsCount, "deposits", report.deposits),
    withdrawals_line: countLine(report.withdrawalsCount, "withdrawals", report.withdrawals),
    non_cash_change_line: amountLine("nonCashChange", report.nonCashChange),
    tips_line: amountLine("tips", report.tips),
    cash_balance_line: amountLine("cashBalance", report.cashBalance),
    cash_counted_line: amountLine("cashCounted", report.cashCounted),
    cash_difference_line: amountLine("cashDifference", report.cashDifference),
    cash_balance_new_line: amountLine("cashBalanceNew", report.cashBalanceNew),
    tax_breakdown_heading: label("taxBreakdownHeading"),
    tax_header_line: taxLine(label("taxRate"), label("net"), label("tax"), label("gross")),
    tax_rows: report.taxRows
      .map(
        ({ rate, net, tax, gross }) =>
          `${taxLine(`${Math.trunc(rate)}%`, amount(net), amount(tax), amount(gross))}<BR>`,
      )
      .join(""),
    tax_total_line: taxLine(
      label("total"),
      amount(report.netTotal),
      amount(report.taxTotal),
      amount(report.grossTotal),
    ),
    payment_breakdown_heading: label("paymentBreakdownHeading"),
    payment_rows:
      paymentLine("paymentCash", report.paymentTotals.cash) + paymentLine("paymentCard", report.paymentTotals.card),
    payment_total_line: amountLine("total", report.paymentTotal),
    note_heading: label("noteHeading"),
  };
}
