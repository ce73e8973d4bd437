/*
 * Plays a day of random sales on several tills at once and checks that what was stored, signed and
 * totalled agrees with what was typed. Each till gets a shop and servers of its own and a seeded
 * random source. TradingDay drives the page and notes every receipt in whole cents under the
 * number it expects the till to give it. When enough receipts exist, trade pays those still
 * parked, waits until the signing has settled, and compares the database and the signing unit's
 * log with those notes. The day is closed after that, because the closing is checked against the
 * same receipts.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { createBakeryCatalog } from "../peers/bakery/catalog";
import { DEMO_PAIRING_CODE } from "../peers/demo-cards";
import { startMailServer } from "../peers/mail-server";
import { startS3Bucket } from "../peers/s3-bucket";
import { startSumUp } from "../peers/sumup";
import type { ReaderHabits } from "../peers/sumup/card-reader";
import { SyncShop } from "../peers/sync/shop";
import { startSyncServer } from "../peers/sync-server";
import { verifyQrText } from "../peers/tse/verify-qr-text";
import { mapReceiptRow } from "../src/sales/receipt-rows";
import type { Receipt } from "../src/sales/types";
import { DB_NAME } from "../src/storage/schema-layout";
import { buildTseQrString } from "../src/tse/process-data";
import { Cashier, type Goods, listGoods } from "./harness/cashier";
import { closeDay, type ShopPeers, type Taking } from "./harness/day-takings";
import { createRandom, type Random } from "./harness/random";
import { type Shop, startShop } from "./harness/shop";

/** RECEIPTS=1000 SEED=7 gives another, longer day. */
const RECEIPTS = Number(process.env.RECEIPTS ?? 60);
/**
 * Till number i trades with SEED + i, and failure messages print that sum rather than this value.
 */
const SEED = Number(process.env.SEED ?? 1);
/** Each with a shop of its own; most of the day goes by with holding tiles and waiting for frames. */
const TILLS = 5;
/** A small one of many tills; the browser paints for all of them at once. */
const MONITOR = { width: 1024, height: 768 };
/** One of the tills; nothing but a finger presses there. */
const PHONE = { width: 390, height: 844 };
/**
 * Multiplied by RECEIPTS this is the time limit of the whole test, start and closing included: 60
 * × 20,000 ms are 20 minutes.
 */
const MS_PER_RECEIPT = 20_000;
/** One euro. */
const LEAST_CARD_PAYMENT = 10_000;
const SWIFT_READER: Partial<ReaderHabits> = { appears: [50, 200], authorises: [50, 200] };

/** What the cashier typed, in whole cents; the till's own arithmetic is not used. */
interface TypedLine {
  /**
   * Identifies the line within a receipt: equal names are merged while typing, and the comparison
   * with the stored lines sorts by it.
   */
  name: string;
  /**
   * Negative for goods given back and for cash taken out; the price stays positive in both cases.
   */
  qty: number;
  /**
   * Price of one piece before the rebate.
   */
  priceCents: number;
  taxRate: number;
  /**
   * Whole percent. Two pieces at 150 cents with 3 percent off make 2 × 150 × 97 = 29,100
   * hundredths of a cent, which is 2.91 euros.
   */
  rebatePct: number;
}

/**
 * What the till is expected to have stored for one receipt. Optional fields that are left out are
 * expected as null in the database.
 */
interface TypedReceipt {
  lines: TypedLine[];
  status: "paid" | "cancelled" | "parked";
  method?: "cash" | "card" | "invoice";
  /**
   * Left out when the exact amount was paid; the expected cash is then the total itself, or zero
   * if the total is negative.
   */
  givenCents?: number;
  customer?: string;
  /**
   * Number of the receipt whose goods this one takes back.
   */
  returnOf?: string;
}

/** Hundredths of a cent, so that rebates stay whole. */
const exactTotal = (lines: readonly TypedLine[]) =>
  lines.reduce((sum, { qty, priceCents, rebatePct }) => sum + qty * priceCents * (100 - rebatePct), 0);

/** A sum that ends on half a cent may be rounded to either side. */
const isRounded = (amount: number, exact: number) => Math.abs(Math.round(amount * 100) * 100 - exact) <= 50;

/**
 * Acts as the cashier of one till and keeps the books alongside. A flow fills `lines`, finishes
 * the receipt on the page and files the lines under a receipt number through `keep`. The numbers
 * are predicted by counting, so each action that makes the till open a new receipt must also raise
 * `opened`, or every later entry is filed under a wrong number.
 */
class TradingDay {
  /**
   * Keyed by receipt number. Its size decides when the day is long enough; paying a parked receipt
   * replaces the entry and adds none.
   */
  readonly typed = new Map<string, TypedReceipt>();
  private readonly random: Random;
  private readonly goods = listGoods();
  /**
   * Lines of the receipt at hand. `typed` holds the same array, so a new receipt must get a new
   * array instead of emptying this one.
   */
  private lines: TypedLine[] = [];
  private opened = 0;
  /**
   * Counts the flows begun, including those that leave no receipt, and so points at the next flow
   * of the first round.
   */
  private served = 0;
  /**
   * Numbers of receipts still waiting for payment; the last one parked is taken first.
   */
  readonly parked: string[] = [];

  readonly cashier: Cashier;

  constructor(
    private readonly shop: Shop,
    seed: number,
  ) {
    const cashier = new Cashier(shop.till.page);
    this.cashier = cashier;
    this.random = createRandom(seed);
    const isPhone = cashier.page.viewportSize()?.width === PHONE.width;
    // On the phone no random number is drawn here, so the same seed leads to another day there
    // than on a monitor.
    cashier.usesFinger = () => isPhone || this.random.isLikely(0.4);
  }

  /**
   * An empty list has no item at any index, so the result is then undefined despite the type;
   * changeSomething relies on that.
   */
  private pick<Item>(items: readonly Item[]): Item {
    return items[this.random.below(items.length)]!;
  }

  /**
   * Goods sold twice on one receipt are expected as one line with a higher quantity. Price and
   * rebate of the first one stay, and an object already in `lines` is changed in place.
   */
  private add(line: Omit<TypedLine, "rebatePct">): void {
    const same = this.lines.find(({ name }) => name === line.name);
    if (same) same.qty += line.qty;
    else this.lines.push({ ...line, rebatePct: 0 });
  }

  private async sell(goods: Goods): Promise<void> {
    const { cashier } = this;
    if (goods.barcode && this.random.isLikely(0.8)) await cashier.scan(goods.barcode);
    else await cashier.tapGoods(goods);
    this.add({ qty: 1, ...goods });
    // Mandated options come along without a press, so they are noted here and left out of the rows
    // offered below.
    for (const option of goods.options) if (option.isMandated) this.add({ qty: 1, ...option });
    const offered = goods.options.filter(({ isMandated }) => !isMandated);
    // Without options to choose from there is no dialog to confirm, and pressing its button would
    // wait in vain.
    if (offered.length === 0) return;
    for (const [index, option] of offered.entries()) {
      if (!this.random.isLikely(0.3)) continue;
      // Rows are numbered among the offered options alone, hence the index into the filtered list.
      // The dialog is confirmed even if none was chosen.
      await cashier.press(`product-option-row-${index}`);
      this.add({ qty: 1, ...option });
    }
    await cashier.press("dialog-product-options-confirm");
  }

  /**
   * Scans a code that starts with 99 and expects a line named after the code itself. Its price, 50
   * to 2,049 cents, is typed by hand afterwards.
   */
  private async sellUnknown(): Promise<void> {
    const { cashier } = this;
    const name = `99${this.random.below(1e6)}`;
    const line = { name, qty: 1, priceCents: 50 + this.random.below(2_000), taxRate: 19 };
    await cashier.scan(name);
    await this.editLine(name, () => cashier.typeAmount(line.priceCents));
    this.add(line);
  }

  private async editLine(name: string, edit: () => Promise<void>): Promise<void> {
    const { cashier } = this;
    // The name must match exactly, since the name of one product may be contained in that of
    // another.
    await cashier.press(cashier.page.getByRole("button", { name: `${name} bearbeiten`, exact: true }));
    await edit();
    await cashier.press("dialog-receipt-line-close");
  }

  /** Only goods without a deposit: its line follows the quantity of theirs. */
  private async changeSomething(): Promise<void> {
    const { cashier } = this;
    const hasDeposit = (name: string) =>
      name.startsWith("Pfand") ||
      this.goods.some((goods) => goods.name === name && goods.options.some((o) => o.isMandated));
    // A receipt may consist of nothing but goods with a deposit and the deposits themselves; then
    // nothing is changed.
    const line = this.pick(this.lines.filter(({ name }) => !hasDeposit(name)));
    if (!line) return;
    const pressTimes = async (label: string, times: number) => {
      for (let time = 0; time < times; time++) {
        await cashier.press(cashier.page.getByRole("button", { name: label, exact: true }));
      }
    };
    const steps = 1 + this.random.below(4);
    // `line` is the very object in `lines`, so changing it here also changes what is expected of
    // the receipt. One to four presses raise the quantity or the rebate by one each.
    await this.editLine(line.name, async () => {
      switch (this.random.below(3)) {
        case 0:
          line.priceCents = 10 + this.random.below(3_000);
          await cashier.typeAmount(line.priceCents);
          break;
        case 1:
          line.qty += steps;
          await pressTimes("Menge erhöhen", steps);
          break;
        default:
          line.rebatePct += steps;
          await pressTimes("Rabatt erhöhen", steps);
      }
    });
  }

  /**
   * Opens a new receipt and enters one to five sales, as the countdown includes zero. Smoothing
   * comes last because its amount depends on the final total; a price changed after it would make
   * the noted amount wrong.
   */
  private async fill(): Promise<void> {
    this.lines = [];
    this.opened++;
    if (this.random.isLikely(0.3)) await this.cashier.press("receipt-nav-start");
    for (let count = this.random.below(5); count >= 0; count--) {
      if (this.random.isLikely(0.08)) await this.sellUnknown();
      else await this.sell(this.pick(this.goods));
    }
    if (this.random.isLikely(0.4)) await this.changeSomething();
    if (this.random.isLikely(0.15)) await this.smooth();
  }

  private async smooth(): Promise<void> {
    // Half a cent goes to either side, and the rest to the next euro with it.
    if (Math.abs(exactTotal(this.lines) % 100) === 50) return;
    const total = this.cashier.get("receipt-total-smooth");
    // The total can be pressed only while it has the role of a button; otherwise the receipt stays
    // as it is and no line is noted.
    if ((await total.getAttribute("role")) !== "button") return;
    // An exact total of 12,345 is rounded to 123 cents, 23 past the euro, so 77 are missing to the
    // next one.
    const missing = 100 - (Math.round(exactTotal(this.lines) / 100) % 100);
    // The added line is expected at the highest tax rate found on the receipt.
    const taxRate = Math.max(...this.lines.map((line) => line.taxRate));
    await this.cashier.press(total);
    this.lines.push({ name: "Summe glätten", qty: 1, priceCents: missing, taxRate, rebatePct: 0 });
  }

  /**
   * Files the current lines under the latest number unless another is given. The array is shared
   * and not copied, and an entry already there, such as that of a parked receipt, is replaced.
   */
  private keep(receipt: Omit<TypedReceipt, "lines">, id = this.latestId): void {
    this.typed.set(id, { lines: this.lines, ...receipt });
  }

  /**
   * The twelfth receipt is R-00012. Thanks to the leading zeros, sorting the numbers as text gives
   * the order in which they were opened, up to 99,999.
   */
  get latestId(): string {
    return `R-${String(this.opened).padStart(5, "0")}`;
  }

  /**
   * Pays the current lines in cash, for the latest receipt or for a parked one named by `id`.
   * `rest` adds further fields to the note, such as the receipt given back.
   */
  private async payCash(id = this.latestId, rest: Partial<TypedReceipt> = {}): Promise<void> {
    // Rounding up covers a till that rounds half a cent upwards. Returns and withdrawals have a
    // negative total, so nothing is due and no amount is typed.
    const dueCents = Math.max(0, Math.ceil(exactTotal(this.lines) / 100));
    const isExact = dueCents === 0 || this.random.isLikely(0.3);
    // The next multiple of five euros above the sum due: 1,234 cents are paid with 1,500, and 500
    // with 1,000, so there is always some change.
    const givenCents = isExact ? undefined : Math.ceil((dueCents + 1) / 500) * 500;
    await this.cashier.payCash(givenCents);
    this.keep({ status: "paid", method: "cash", givenCents, ...rest }, id);
  }

  /**
   * Leaves the paid receipt by its button or by a click near the lower right corner. Either way
   * has to end where a new receipt can be started, and the next flow counts on that.
   */
  private async leave(): Promise<void> {
    const { cashier } = this;
    if (this.random.isLikely(0.5)) await cashier.press("panel-receipt-detail-close");
    else {
      const { width, height } = cashier.page.viewportSize()!;
      await cashier.page.mouse.click(width - 10, height - 20);
    }
    await cashier.get("receipt-nav-start").waitFor();
  }

  /**
   * The weights add up to 124, so a plain cash sale comes up in 55 of 124 draws. The order matters
   * in the first round: parking stands directly before the payment of a parked receipt, which
   * would otherwise find none.
   */
  private readonly flows: [weight: number, flow: () => Promise<void>][] = [
    [
      55,
      async () => {
        await this.fill();
        await this.payCash();
        await this.leave();
      },
    ],
    [
      10,
      async () => {
        const { cashier } = this;
        const customer = String(10_000 + this.random.below(999));
        await this.fill();
        await cashier.press("receipt-assign-customer");
        await cashier.get("assign-customer-search").fill(customer);
        await cashier.press("dialog-assign-customer-typed");
        await cashier.press("receipt-assign-customer");
        await cashier.holdAndConfirm("dialog-deliver-invoice");
        // The receipt is noted only after its detail panel has appeared, and leaving needs that
        // panel too.
        await cashier.get("panel-receipt-detail").waitFor();
        this.keep({ status: "paid", method: "invoice", customer });
        await this.leave();
      },
    ],
    [
      10,
      async () => {
        await this.fill();
        await this.cashier.holdAndConfirm("receipt-action-cancel");
        await this.cashier.get("receipt-nav-start").waitFor();
        this.keep({ status: "cancelled" });
      },
    ],
    [
      10,
      async () => {
        await this.fill();
        await this.cashier.press("receipt-action-park");
        this.keep({ status: "parked" });
        // The number stays reserved for this receipt; paying it later does not raise `opened`.
        this.parked.push(this.latestId);
      },
    ],
    [
      8,
      async () => {
        const id = this.parked.pop();
        if (id) await this.payParked(id);
      },
    ],
    [
      7,
      async () => {
        const { cashier } = this;
        const isDeposit = this.random.isLikely(0.5);
        const priceCents = 100 * (1 + this.random.below(200));
        await cashier.press("pos-reconciliation");
        await cashier.press(isDeposit ? "cash-deposit" : "cash-withdrawal");
        // This flow does not go through fill, so the new receipt has to be counted here.
        this.opened++;
        const name = isDeposit ? "Einlage" : "Entnahme";
        await this.editLine(name, () => cashier.typeAmount(priceCents));
        // A withdrawal is a quantity of minus one at a positive price, which makes the total
        // negative. Paying it then expects zero given and the amount as change.
        this.lines = [{ name, qty: isDeposit ? 1 : -1, priceCents, taxRate: 0, rebatePct: 0 }];
        await this.payCash();
        await this.leave();
      },
    ],
    [
      10,
      async () => {
        await this.fill();
        await this.payCash();
        await this.giveBack(this.latestId);
      },
    ],
    [
      6,
      async () => {
        await this.fill();
        // Sums below one euro are paid in cash instead: 95 cents are 9,500 here and stay below the
        // limit of 10,000.
        if (exactTotal(this.lines) < LEAST_CARD_PAYMENT) return this.payCash().then(() => this.leave());
        await this.cashier.press("receipt-action-sumup");
        await this.cashier.get("panel-receipt-detail").waitFor();
        this.keep({ status: "paid", method: "card" });
        await this.leave();
      },
    ],
    [
      5,
      async () => {
        const { cashier } = this;
        await this.fill();
        await this.payCash();
        // Remembered now, because giveBack opens another receipt and latestId then names that one.
        const returnOf = this.latestId;
        await this.leave();
        await cashier.press("receipt-nav-all");
        await cashier.press(`receipt-row-${returnOf}`);
        await this.giveBack(returnOf);
      },
    ],
    [3, () => this.payAcrossPowerCut()],
  ];

  private async giveBack(returnOf: string): Promise<void> {
    await this.cashier.holdAndConfirm("receipt-return");
    this.opened++;
    // Copies with the sign of the quantity turned. The old line objects belong to the note on the
    // original sale and must stay as they are.
    this.lines = this.lines.map((line) => ({ ...line, qty: -line.qty }));
    await this.payCash(this.latestId, { returnOf });
    await this.leave();
  }

  /** The power fails before the till has stored what the TSE has just signed, or at any moment of a payment. */
  private async payAcrossPowerCut(): Promise<void> {
    const { shop, cashier } = this;
    const { tse } = shop;
    // Length of the log before this receipt; growth beyond it shows that the unit has signed
    // something for it.
    const signs = tse.unit.log.length;
    const moment = this.pick(["start", "finish", "any"]);
    // Set before the first line is entered, so that it strikes the signature that starts the
    // transaction. For "finish" it is set after the start has been logged and before the payment.
    if (moment === "start") tse.setMishap("silent-after-signing");
    await this.fill();
    if (moment === "finish") {
      // Its start may still be on the way.
      await expect.poll(() => tse.unit.log.length).toBeGreaterThan(signs);
      tse.setMishap("silent-after-signing");
    }
    if (moment !== "start") await cashier.beginCashPayment();
    if (moment === "any") await cashier.page.waitForTimeout(this.random.below(60));
    else await expect.poll(() => tse.unit.log.length).toBeGreaterThan(signs + (moment === "finish" ? 1 : 0));
    const { page } = await shop.restart(() => tse.setMishap("none"));
    // The restart brings a new page, and the cashier would otherwise go on pressing in the old
    // one.
    cashier.page = page;
    // Both outcomes are allowed: the payment was stored before the cut, or the receipt is still
    // open and gets paid now. The database decides which of them is noted.
    const isPaid = readReceipts(shop.till.dataFolder).some(
      ({ id, status }) => id === this.latestId && status === "paid",
    );
    if (isPaid) this.keep({ status: "paid", method: "cash" });
    else {
      await this.payCash();
      await this.leave();
    }
  }

  async payParked(id: string): Promise<void> {
    await this.cashier.openParked(id);
    // Brings back the lines noted when parking, since the payment computes the sum due from them.
    this.lines = this.typed.get(id)!.lines;
    await this.payCash(id);
    await this.leave();
  }

  /** Each kind once, then as they come. */
  async serveNext(): Promise<void> {
    // Past the last flow the index finds nothing and the empty array leaves `due` undefined; from
    // then on a flow is drawn from a list that holds each one as often as its weight.
    const [, due] = this.flows[this.served++] ?? [];
    const flow = due ?? this.pick(this.flows.flatMap(([weight, flow]) => Array(weight).fill(flow)));
    await flow();
  }
}

/**
 * Reads what is on disk through a connection of its own, apart from the till's. The rows are
 * fetched completely before the file is closed and mapped afterwards.
 */
function readReceipts(dataFolder: string): Receipt[] {
  const file = new Database(join(dataFolder, DB_NAME), { readonly: true });
  const rows = file.prepare("SELECT * FROM receipts ORDER BY id").all();
  file.close();
  return rows.map((row) => mapReceiptRow(row as Parameters<typeof mapReceiptRow>[0])!);
}

async function untilGoodsCame({ till }: Shop): Promise<void> {
  const file = new Database(join(till.dataFolder, DB_NAME), { readonly: true });
  // One prepared statement is run again at every poll and yields the bare count. Selling starts
  // when the whole catalogue has arrived, since the cashier picks from all goods.
  const products = file.prepare("SELECT COUNT(*) FROM products").pluck();
  await expect.poll(() => products.get()).toBe(createBakeryCatalog().products.length);
  file.close();
}

function expectAsTyped(receipt: Receipt, typed: TypedReceipt): void {
  const { status, paymentMethod, total, lines, cashGiven, cashChange, customerNumber, returnOf } = receipt;
  expect({ status, method: paymentMethod, customer: customerNumber, returnOf }).toEqual({
    status: typed.status,
    method: typed.method ?? null,
    customer: typed.customer ?? null,
    returnOf: typed.returnOf ?? null,
  });
  // Stored prices are in euros; rounding to cents removes the error of the floating-point
  // multiplication.
  const stored = lines.map(({ name, qty, price, taxRate, rebatePct }) => {
    return { name, qty, priceCents: Math.round(Number(price) * 100), taxRate, rebatePct };
  });
  const byName = (a: TypedLine, b: TypedLine) => a.name.localeCompare(b.name);
  // Lines made from goods carry further fields at run time, such as options, which would spoil the
  // comparison. The order of the lines is not compared: both sides are sorted by name.
  const wanted = typed.lines.map(({ name, qty, priceCents, taxRate, rebatePct }) => {
    return { name, qty, priceCents, taxRate, rebatePct };
  });
  expect(stored.sort(byName)).toEqual(wanted.sort(byName));
  expect(total, "total").toSatisfy((amount: number) => isRounded(amount, exactTotal(typed.lines)));
  if (typed.method !== "cash") return;
  const given = typed.givenCents === undefined ? Math.max(0, total) : typed.givenCents / 100;
  expect(cashGiven).toBe(given);
  // Compared in cents: 15.00 given for 12.34 must return 266. For a return of 12.34 nothing is
  // given and the change is 1,234.
  expect(Math.round(cashChange! * 100)).toBe(Math.round(given * 100) - Math.round(total * 100));
}

/** Once and no more, whatever the till knows of it. */
function expectOneSignature({ unit }: Shop["tse"], { id, tseFinish, tseError }: Receipt): void {
  // The receipt number identifies the start; the finishing entry is then found through the
  // transaction number the unit gave that start.
  const starts = unit.log.filter((entry) => entry.externalTransactionId === id);
  const numbers = new Set(starts.map(({ transactionNumber }) => transactionNumber));
  const signed = unit.log.filter(
    (entry) => entry.operation === "FinishTransaction" && numbers.has(entry.transactionNumber),
  );
  expect([starts.length, signed.length], "starts and signatures").toEqual([1, 1]);
  // With a stored finish the error must be null. Without one it must be "not_open", although the
  // unit's log does hold the signature.
  expect(tseFinish ? null : "not_open", "mark of a lost signature").toBe(tseError);
}

/** The signed text must say what was sold, not only be signed. */
function expectSigned({ tseStart, tseFinish, tseContext, total, ...receipt }: Receipt): void {
  const { clientId, processData, ...tssDetails } = tseContext!;
  const text = buildTseQrString({ clientId, processData, start: tseStart!, finish: tseFinish!, tssDetails });
  expect(verifyQrText(text)).toBe(true);
  const [kind, slots, payment] = processData.split("^") as [string, string, string];
  const { status, paymentMethod } = receipt;
  // Invoices and cancelled receipts are signed with a payment of zero, the latter as cash. A cash
  // sale of 12.34 gives "12.34:Bar", an invoice "0.00:Unbar" and a cancelled receipt "0.00:Bar".
  const paid = status === "paid" && paymentMethod !== "invoice" ? total.toFixed(2) : "0.00";
  const isCash = status === "cancelled" || paymentMethod === "cash";
  expect([kind, payment]).toEqual(["Beleg", `${paid}:${isCash ? "Bar" : "Unbar"}`]);
  const slotSum = slots.split("_").reduce((sum, slot) => sum + Number(slot), 0);
  expect(slotSum.toFixed(2), "sum of the tax slots").toBe(Number(paid).toFixed(2));
}

async function trade(shop: Shop, peers: ShopPeers, seed: number): Promise<void> {
  const { tse } = shop;
  await untilGoodsCame(shop);
  const day = new TradingDay(shop, seed);
  // With 60 receipts on 5 tills each till makes at least 12. The first round of flows makes 10, so
  // every flow gets its turn; a much smaller RECEIPTS ends the day before that. A flow with a
  // return adds two and may overshoot by one.
  while (day.typed.size < RECEIPTS / TILLS) {
    await day.serveNext().catch(async (error) => {
      await shop.till.page.screenshot({ path: `test-results/trading-day-failure-${seed}.png` });
      throw new Error(`After ${day.latestId} (SEED=${seed})`, { cause: error });
    });
  }
  for (const id of day.parked) await day.payParked(id);

  await expect.poll(() => tse.unit.openTransactions.size).toBe(0);
  // A signature that was lost in the last power cut is marked by the next poll.
  const listPending = () =>
    readReceipts(shop.till.dataFolder).filter(({ tseFinish, tseError }) => !tseFinish && !tseError);
  // Receipts must be read after this wait, or one whose signature is still on its way would fail
  // the checks below.
  await expect.poll(listPending).toEqual([]);
  const receipts = readReceipts(shop.till.dataFolder);
  // Equal lists mean that no receipt is missing, none is extra and no number was skipped.
  expect(receipts.map(({ id }) => id)).toEqual([...day.typed.keys()].sort());
  for (const receipt of receipts) {
    try {
      expectAsTyped(receipt, day.typed.get(receipt.id)!);
      expectOneSignature(tse, receipt);
      // A receipt marked with a lost signature has no finish from which the signed text could be
      // built.
      if (receipt.tseFinish) expectSigned(receipt);
    } catch (error) {
      throw new Error(`${receipt.id} (SEED=${seed}): ${JSON.stringify(receipt.lines)}`, { cause: error });
    }
  }
  // Status and method come from what was typed, but the amount is the till's own total, because
  // half a cent may have gone either way.
  const takings = receipts.map(({ id, total }): Taking => {
    const { status, method, lines } = day.typed.get(id)!;
    const isMovement = lines.some(({ name }) => ["Einlage", "Entnahme"].includes(name));
    return { id, cents: Math.round(total * 100), status: status as Taking["status"], method, isMovement };
  });
  await closeDay(day.cashier, takings, peers);
  expect(shop.till.pageErrors).toEqual([]);
}

async function startPeers(): Promise<ShopPeers> {
  return {
    syncServer: await startSyncServer({ shop: new SyncShop({ catalog: createBakeryCatalog() }) }),
    s3Bucket: await startS3Bucket(),
    mailServer: await startMailServer(),
    cards: await startSumUp({
      devices: [{ pairingCode: DEMO_PAIRING_CODE }],
      habits: SWIFT_READER,
      presentsAfterMs: 50,
    }),
  };
}

test(
  `${RECEIPTS} random receipts by mouse, finger and scanner are stored and signed as they were typed, and add up everywhere`,
  async () => {
    const shops: { shop: Shop; peers: ShopPeers }[] = [];
    try {
      // One after the other: their settings are written through this process's only database.
      while (shops.length < TILLS) {
        const peers = await startPeers();
        const viewport = shops.length === 0 ? PHONE : MONITOR;
        // Monitors get touch as well, since four in ten presses there are meant to be made by
        // finger.
        shops.push({ peers, shop: await startShop({ ...peers, hasTouch: true, viewport }) });
      }
      await Promise.all(shops.map(({ shop, peers }, till) => trade(shop, peers, SEED + till)));
    } finally {
      // The shop goes first so that its till does not lose its servers while still running.
      for (const { shop, peers } of shops) {
        await shop.close();
        for (const peer of Object.values(peers)) await peer.close();
      }
    }
  },
  RECEIPTS * MS_PER_RECEIPT,
);
