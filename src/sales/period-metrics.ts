import { cashMovementOf } from "./cash-movement-lines";
import {
  fromCents,
  normalizeTaxRatePct,
  receiptLineTaxAmount,
  receiptLineTotal,
  receiptTotal,
  roundToCents,
  toCents,
} from "./money";
import type { CashMovementKind, PaymentMethod, PeriodMetrics, Receipt, TaxRow } from "./types";

interface Figures {
  count: number;
  net: number;
  gross: number;
}

function hasStatus(receipt: Receipt, status: string): boolean {
  return receipt.status.toLowerCase() === status;
}

export function paymentOf(receipt: Receipt): PaymentMethod {
  const method = (receipt.paymentMethod ?? "").toLowerCase();
  if (method === "card") return "card";
  return method === "invoice" || method === "rechnung" ? "invoice" : "cash";
}

/** What was really paid: whole cents for each receipt, so that the sums equal the drawer and the card payments. */
function grossOf(receipt: Receipt): number {
  return roundToCents(receiptTotal(receipt));
}

function netOf(receipt: Receipt): number {
  return grossOf(receipt) - receipt.lines.reduce((sum, line) => sum + receiptLineTaxAmount(line), 0);
}

function sum(amounts: readonly number[]): number {
  return roundToCents(amounts.reduce((total, amount) => total + amount, 0));
}

function figuresOf(receipts: readonly Receipt[]): Figures {
  return { count: receipts.length, net: sum(receipts.map(netOf)), gross: sum(receipts.map(grossOf)) };
}

function taxRowsOf(receipts: readonly Receipt[]): TaxRow[] {
  const rates = new Map<number, { tax: number; gross: number }>();
  for (const line of receipts.flatMap((receipt) => receipt.lines)) {
    const gross = receiptLineTotal(line);
    if (gross === 0) continue;
    const rate = normalizeTaxRatePct(line.taxRate);
    const row = rates.get(rate) ?? { tax: 0, gross: 0 };
    rates.set(rate, { tax: row.tax + receiptLineTaxAmount(line), gross: row.gross + gross });
  }
  return [...rates]
    .sort(([a], [b]) => a - b)
    .map(([rate, { tax, gross }]) => {
      const net = roundToCents(gross - tax);
      return { rate, net, tax: roundToCents(roundToCents(gross) - net), gross: roundToCents(gross) };
    });
}

/** With its sign: a movement that an older version let flip still leaves the right cash in the drawer. */
function movedCash(receipt: Receipt): number {
  return grossOf(receipt) || roundToCents(receipt.total);
}

export function computePeriodMetrics(receipts: readonly Receipt[], cashBalanceOld: number): PeriodMetrics {
  const paid = receipts.filter((receipt) => hasStatus(receipt, "paid"));
  const business = paid.filter((receipt) => paymentOf(receipt) !== "invoice" && cashMovementOf(receipt) === null);
  const movements = (kind: CashMovementKind) =>
    paid.filter((receipt) => paymentOf(receipt) === "cash" && cashMovementOf(receipt) === kind);
  const sales = figuresOf(business.filter((receipt) => grossOf(receipt) >= 0));
  const returns = figuresOf(business.filter((receipt) => grossOf(receipt) < 0));
  const netTotal = roundToCents(sales.net + returns.net);
  const grossTotal = roundToCents(sales.gross + returns.gross);
  const paidBy = (payment: string) => sum(business.filter((entry) => paymentOf(entry) === payment).map(grossOf));
  const paymentTotals = { cash: paidBy("cash"), card: paidBy("card") };
  const deposits = sum(movements("deposit").map(movedCash));
  const withdrawals = fromCents(0 - toCents(sum(movements("withdrawal").map(movedCash))));
  const cashBalance = roundToCents(cashBalanceOld + paymentTotals.cash + deposits - withdrawals);
  const byCompletion = paid
    .map((receipt) => ({ receipt, time: receipt.completedAt ?? receipt.createdAt }))
    .sort((a, b) => (a.time < b.time ? -1 : a.time > b.time ? 1 : 0));
  return {
    firstReceipt: byCompletion[0]?.receipt ?? null,
    lastReceipt: byCompletion.at(-1)?.receipt ?? null,
    salesCount: sales.count,
    salesNet: sales.net,
    salesGross: sales.gross,
    returnsCount: returns.count,
    returnsNet: returns.net,
    returnsGross: returns.gross,
    netTotal,
    taxTotal: roundToCents(grossTotal - netTotal),
    grossTotal,
    cancelled: receipts
      .filter((receipt) => hasStatus(receipt, "cancelled"))
      .map((receipt) => ({
        id: receipt.id,
        reason: "",
        net: roundToCents(netOf(receipt)),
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
    taxRows: taxRowsOf(business),
    paymentTotals,
    paymentTotal: roundToCents(paymentTotals.cash + paymentTotals.card),
  };
}
