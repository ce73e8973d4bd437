/*
 * Works out a day's sums from the receipts a test remembers and compares them with what each party
 * tells after the closing. closeDay first checks the dialog, then creates the closing, and only
 * then looks at bucket, mails, orders and card ledger. What arrives in its own time is polled for,
 * and contents are read after that. Amounts are compared as whole cents, with addUp as the common
 * yardstick.
 */
import { expect } from "vitest";
import type { MailServerPeer } from "../../peers/mail-server";
import type { S3BucketPeer } from "../../peers/s3-bucket";
import type { SumUpPeer } from "../../peers/sumup";
import type { SyncServerPeer } from "../../peers/sync-server";
import type { Receipt, ReconciliationReport } from "../../src/sales/types";
import type { Cashier } from "./cashier";

/**
 * Polls look again every 200 ms.
 */
const WAIT = { interval: 200 };

/** A receipt as the cashier remembers it. */
export interface Taking {
  id: string;
  /**
   * Signed: below zero for a return or for money taken out of the drawer.
   */
  cents: number;
  status: "paid" | "cancelled";
  /**
   * A paid receipt without a method would count in the turnover but in neither cash, card nor
   * drawer.
   */
  method?: "cash" | "card" | "invoice";
  /**
   * True for money put into or taken out of the drawer, which is kept out of the turnover.
   */
  isMovement: boolean;
}

export interface ShopPeers {
  syncServer: SyncServerPeer;
  s3Bucket: S3BucketPeer;
  mailServer: MailServerPeer;
  cards: SumUpPeer;
}

const sum = (takings: readonly Taking[]) => takings.reduce((total, { cents }) => total + cents, 0);
/**
 * Rounding removes binary fractions: 1.15 * 100 gives 114.99999999999999, which becomes 115.
 */
const toCents = (amount: unknown) => Math.round(Number(amount) * 100);

/**
 * Example: a cash sale of 500, a card return of -200 and a cash deposit of 1000 give sales 500,
 * returns -200, total 300, cash 500, card -200, deposits 1000 and drawer 1500.
 */
function addUp(takings: readonly Taking[]) {
  // Cancelled receipts drop out of every sum here, though closeDay still counts them among the
  // receipts to be closed.
  const paid = takings.filter(({ status }) => status === "paid");
  // Receipts paid by invoice are left out of the turnover, and so out of sales, returns and their
  // counts.
  const turnover = paid.filter(({ method, isMovement }) => method !== "invoice" && !isMovement);
  const movements = paid.filter(({ isMovement }) => isMovement);
  // A receipt of zero cents counts as a sale.
  const sales = turnover.filter(({ cents }) => cents >= 0);
  const returns = turnover.filter(({ cents }) => cents < 0);
  return {
    sales: sum(sales),
    salesCount: sales.length,
    returns: sum(returns),
    returnsCount: returns.length,
    total: sum(turnover),
    cash: sum(turnover.filter(({ method }) => method === "cash")),
    card: sum(turnover.filter(({ method }) => method === "card")),
    deposits: sum(movements.filter(({ cents }) => cents > 0)),
    withdrawals: Math.abs(sum(movements.filter(({ cents }) => cents < 0))),
    drawer: sum(paid.filter(({ method }) => method === "cash")),
  };
}

/**
 * Writes the minus as the sign "−", not a hyphen, and groups in the German way: -123450 becomes
 * "−1.234,50 €".
 */
const formatMoney = (cents: number) =>
  `${cents < 0 ? "−" : ""}${(Math.abs(cents) / 100).toLocaleString("de-DE", { minimumFractionDigits: 2 })} €`;

/** Closes the day in its dialog. Screen, bucket, mails, shop's server and card service must tell the same sums. */
export async function closeDay(cashier: Cashier, takings: readonly Taking[], peers: ShopPeers): Promise<void> {
  const day = addUp(takings);
  await cashier.press("pos-reconciliation");
  const dialog = cashier.get("dialog-pos-reconciliation");
  await dialog.getByText(`Belege für Abschluss: ${takings.length}`, { exact: true }).waitFor();
  // Line breaks and no-break spaces become plain spaces too, so a label and its amount compare as
  // one phrase.
  const shown = (await dialog.innerText()).replace(/\s+/g, " ");
  for (const [label, cents] of [
    [`Verkäufe (${day.salesCount})`, day.sales],
    [`Retouren (${day.returnsCount})`, day.returns],
    ["Bruttogesamt:", day.total],
    ["BAR", day.cash],
    ["KARTE", day.card],
    ["Kassenbestand", day.drawer],
  ] as const) {
    expect(shown).toContain(`${label} ${formatMoney(cents)}`);
  }
  await cashier.press("reconciliation-create");
  await cashier.get("reconciliation-report").waitFor();

  await expectInBucket(peers.s3Bucket, takings);
  await expectMailed(peers.mailServer, day);
  const paid = takings.filter(({ status }) => status === "paid");
  const { orders } = peers.syncServer.shop;
  // Only paid receipts may reach the shop's server. Both sides are sorted, as the order of arrival
  // doesn't count.
  await expect.poll(() => [...orders.keys()].sort(), WAIT).toEqual(paid.map(({ id }) => id).sort());
  for (const { id, cents, isMovement } of paid) {
    const { totalGross, orderItems } = orders.get(id)!;
    // Orders carry no sign: a return of -200 is expected as 200.
    expect(toCents(totalGross), id).toBe(Math.abs(cents));
    // Money put into the drawer is nothing that was sold.
    expect((orderItems as unknown[]).length === 0, id).toBe(isMovement);
  }
  const charged = peers.cards.ledger.map(({ description, amountMinor }) => [description, amountMinor]);
  // Nothing is sorted here, so the takings must be listed in the order in which the cards were
  // charged.
  expect(charged).toEqual(paid.filter(({ method }) => method === "card").map(({ id, cents }) => [id, cents]));
  expect(peers.syncServer.faults).toEqual([]);
  expect(await cashier.get("reconciliation-warnings").count()).toBe(0);
  await cashier.press("dialog-pos-reconciliation-close");
}

async function expectInBucket({ objects }: S3BucketPeer, takings: readonly Taking[]): Promise<void> {
  const listKeys = (type: string) => [...objects.keys()].filter((key) => key.includes(`/${type}_`));
  // An archive has its description beside it.
  await expect.poll(() => [listKeys("reconciliation").length, listKeys("tsetar").length], WAIT).toEqual([1, 2]);
  const read = (key: string) => JSON.parse(objects.get(key)!.bytes.toString());
  // The poll above has made sure that there is exactly one such key.
  const { report, receipts } = read(listKeys("reconciliation")[0]!) as {
    report: ReconciliationReport;
    receipts: Receipt[];
  };
  const day = addUp(takings);
  expect({
    sales: toCents(report.salesGross),
    salesCount: report.salesCount,
    returns: toCents(report.returnsGross),
    returnsCount: report.returnsCount,
    total: toCents(report.grossTotal),
    cash: toCents(report.paymentTotals.cash),
    card: toCents(report.paymentTotals.card),
    deposits: toCents(report.deposits),
    withdrawals: toCents(report.withdrawals),
    drawer: toCents(report.cashBalanceNew),
  }).toEqual(day);
  // Each tax row is rounded to cents before adding, and the rows together must give the turnover.
  expect(report.taxRows.reduce((total, { gross }) => total + toCents(gross), 0)).toBe(day.total);
  expect(receipts.map(({ id }) => id).sort()).toEqual(takings.map(({ id }) => id).sort());
  // Reads the bucket afresh on each poll. Archives are skipped because they are not JSON; files
  // without a receipt add only undefined.
  const backedUp = () =>
    new Set([...objects.keys()].filter((key) => !key.endsWith(".tar")).map((key) => read(key).receipt?.id));
  // Polling for the list of missing receipts makes a failure show which ones they are.
  await expect.poll(() => takings.filter(({ id }) => !backedUp().has(id)), WAIT).toEqual([]);
}

async function expectMailed({ mails }: MailServerPeer, day: ReturnType<typeof addUp>): Promise<void> {
  await expect.poll(() => mails.length, WAIT).toBe(2);
  const files = mails.flatMap(({ attachments }) => attachments);
  // The first line of the CSV holds the column names, the second the values.
  const [names, values] = files
    .find(({ filename }) => filename?.endsWith(".csv"))!
    .content.toString()
    .split("\n")
    .map((line) => line.split(","));
  // Looked up by name, so column order is free; an unknown name gives NaN and fails the
  // comparison.
  const cell = (name: string) => toCents(values![names!.indexOf(name)]);
  expect(["gross_total", "cash_gross", "card_gross", "cash_balance_new"].map(cell)).toEqual([
    day.total,
    day.cash,
    day.card,
    day.drawer,
  ]);
  expect(files.map(({ filename }) => filename?.split(".").at(-1)).sort()).toEqual([
    "csv",
    "db",
    "png",
    "tar",
    "txt",
    "txt",
  ]);
}
