/*
 * Turns the report of one closing into CSV text: a line of column names and a line of values. A
 * single table pairs each name with the function that reads its value, so both lines come from the
 * same entries and stay in step.
 */
import type { ReconciliationReport } from "../../sales/types";

type Cell = string | number | null | undefined;

/**
 * The order of the entries is the order of the columns. The names go into the header unescaped, so
 * they must stay free of commas, quotes and line breaks.
 */
const COLUMNS: Record<string, (report: ReconciliationReport) => Cell> = {
  reconciliation_id: ({ reconciliation }) => reconciliation.id,
  created_at: ({ reconciliation }) => reconciliation.createdAt,
  location_name: ({ locationName }) => locationName,
  cash_register_id: ({ cashRegisterId }) => cashRegisterId,
  serial: ({ serial }) => serial,
  currency: ({ currency }) => currency,
  sales_count: ({ salesCount }) => salesCount,
  sales_net: ({ salesNet }) => salesNet,
  sales_gross: ({ salesGross }) => salesGross,
  returns_count: ({ returnsCount }) => returnsCount,
  returns_net: ({ returnsNet }) => returnsNet,
  returns_gross: ({ returnsGross }) => returnsGross,
  net_total: ({ netTotal }) => netTotal,
  tax_total: ({ taxTotal }) => taxTotal,
  gross_total: ({ grossTotal }) => grossTotal,
  cash_gross: ({ cashGross }) => cashGross,
  card_gross: ({ paymentTotals }) => paymentTotals.card,
  cash_balance_old: ({ cashBalanceOld }) => cashBalanceOld,
  cash_balance_new: ({ cashBalanceNew }) => cashBalanceNew,
  first_receipt_id: ({ firstReceipt }) => firstReceipt?.id,
  last_receipt_id: ({ lastReceipt }) => lastReceipt?.id,
};

/**
 * Null and undefined give an empty cell, while 0 stays "0". Quotes inside a quoted cell are
 * doubled: A "B", C becomes "A ""B"", C".
 */
function formatCell(value: Cell): string {
  const text = String(value ?? "");
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

/** The names of the columns and one line of values, for the bookkeeper's own programs. */
export function buildReconciliationCsv(report: ReconciliationReport): string {
  const values = Object.values(COLUMNS).map((read) => formatCell(read(report)));
  return `${Object.keys(COLUMNS).join(",")}\n${values.join(",")}\n`;
}
