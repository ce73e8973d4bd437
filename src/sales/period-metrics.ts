/*
 * Computes the figures of a closing period from its receipts and the old cash balance. Paid
 * receipts are split into business, which is sales and returns by card or cash, and cash
 * movements; paid invoices count in neither. Gross amounts are summed from whole cents per
 * receipt, while net and tax come from tax rows built over many receipts at once. Cancelled
 * receipts are listed but enter no sum.
 */
import { cashMovementOf } from "./cash-movement-lines";
import { divideGrossByTaxRate, fromCents, receiptTotal, roundToCents, taxRowOf, toCents } from "./money";
import { hasStatus, readPaymentMethod } from "./receipt-state";
import type { CashMovementKind, PaymentMethod, PeriodMetrics, Receipt, TaxRow } from "./types";

export function paymentOf(receipt: Receipt): PaymentMethod {
  // A receipt without a readable payment method counts as cash and so moves the drawer's balance.
  return readPaymentMethod(receipt.paymentMethod) ?? "cash";
}

/** What was really paid: whole cents for each receipt, so that the sums equal the drawer and the card payments. */
function grossOf(receipt: Receipt): number {
  return roundToCents(receiptTotal(receipt));
}

function sum(amounts: readonly number[]): number {
  // Rounding after adding removes binary dust: 0.1 + 0.2 becomes 0.3 again.
  return roundToCents(amounts.reduce((total, amount) => total + amount, 0));
}

function taxRowsOf(receipts: readonly Receipt[]): TaxRow[] {
  const centsByRate = new Map<number, number>();
  // Three receipts of 0.10 at 19 % make 30 cents with 0.05 tax; taxed one by one they would give 3
  // × 0.02 = 0.06.
  for (const [rate, cents] of receipts.flatMap(({ lines }) => [...divideGrossByTaxRate(lines)])) {
    centsByRate.set(rate, (centsByRate.get(rate) ?? 0) + cents);
  }
  return [...centsByRate].sort(([a], [b]) => a - b).map(([rate, cents]) => taxRowOf(rate, cents));
}

function netOf(receipts: readonly Receipt[]): number {
  return sum(taxRowsOf(receipts).map(({ net }) => net));
}

/** With its sign: a movement that an older version let flip still leaves the right cash in the drawer. */
function movedCash(receipt: Receipt): number {
  // Lines that come to 0 leave the amount to the stored total.
  return grossOf(receipt) || roundToCents(receipt.total);
}

export function computePeriodMetrics(receipts: readonly Receipt[], cashBalanceOld: number): PeriodMetrics {
  const paid = receipts.filter((receipt) => hasStatus(receipt, "paid"));
  const business = paid.filter((receipt) => paymentOf(receipt) !== "invoice" && cashMovementOf(receipt) === null);
  const movements = (kind: CashMovementKind) =>
    paid.filter((receipt) => paymentOf(receipt) === "cash" && cashMovementOf(receipt) === kind);
  // A receipt of exactly 0 counts as a sale, so each business receipt falls on one side.
  const sales = business.filter((receipt) => grossOf(receipt) >= 0);
  const returns = business.filter((receipt) => grossOf(receipt) < 0);
  const [salesGross, returnsGross] = [sum(sales.map(grossOf)), sum(returns.map(grossOf))];
  const grossTotal = roundToCents(salesGross + returnsGross);
  const taxRows = taxRowsOf(business);
  // The tax office wants the totals to be those of the rows; what rounding leaves between sales and returns stays there.
  const netTotal = sum(taxRows.map(({ net }) => net));
  // The returns' net is later taken as the rest, so that both sides add up to the total. At 19 %,
  // a sale of 0.10 has net 0.08 and a return of -0.03 leaves a total net of 0.06, so the returns
  // show -0.02, though alone they would round to -0.03.
  const salesNet = netOf(sales);
  const paidBy = (payment: string) => sum(business.filter((entry) => paymentOf(entry) === payment).map(grossOf));
  const paymentTotals = { cash: paidBy("cash"), card: paidBy("card") };
  const deposits = sum(movements("deposit").map(movedCash));
  // Withdrawals carry a minus and are reported as positive: -30 becomes 30. Subtracting from 0
  // keeps an empty period at 0 instead of -0.
  const withdrawals = fromCents(0 - toCents(sum(movements("withdrawal").map(movedCash))));
  const cashBalance = roundToCents(cashBalanceOld + paymentTotals.cash + deposits - withdrawals);
  // Covers all paid receipts, invoices and cash movements too. The times are compared as texts,
  // which needs one common ISO form.
  const byCompletion = paid
    .map((receipt) => ({ receipt, time: receipt.completedAt ?? receipt.createdAt }))
    .sort((a, b) => (a.time < b.time ? -1 : a.time > b.time ? 1 : 0));
  return {
    firstReceipt: byCompletion[0]?.receipt ?? null,
    lastReceipt: byCompletion.at(-1)?.receipt ?? null,
    salesCount: sales.length,
    salesNet,
    salesGross,
    returnsCount: returns.length,
    returnsNet: roundToCents(netTotal - salesNet),
    returnsGross,
    netTotal,
    taxTotal: roundToCents(grossTotal - netTotal),
    grossTotal,
    cancelled: receipts
      .filter((receipt) => hasStatus(receipt, "cancelled"))
      .map((receipt) => ({
        id: receipt.id,
        reason: "",
        net: netOf([receipt]),
        gross: grossOf(receipt),
      })),
    cashBalanceOld,
    cashGross: paymentTotals.cash,
    deposits,
    depositsCount: movements("deposit").length,
    withdrawals,
    withdrawalsCount: movements("withdrawal").length,
    nonCashChange: 0,
    tips: 0,
    cashBalance,
    cashCounted: cashBalance,
    cashDifference: 0,
    cashBalanceNew: cashBalance,
    taxRows,
    paymentTotals,
    paymentTotal: roundToCents(paymentTotals.cash + paymentTotals.card),
  };
}
