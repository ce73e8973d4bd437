/*
 * Measures a till in a busy shop in three ways: taps, scans and cash payments on short and long
 * receipts, the start up to the first line, and scans among 100,000 products. Each measurement
 * launches its own browser and prepares a shop, restarts the till in it, and closes both in the
 * end. Tap, scan and payment times are taken inside the page by the stopwatch, while starts are
 * timed from Node, since the page does not exist yet when they begin. Results become rows with a
 * limit beside the figures.
 */
import { setTimeout as pause } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { Cashier } from "../e2e/harness/cashier";
import { SyncShop } from "../peers/sync/shop";
import { startSyncServer } from "../peers/sync-server";
import { type BusyShopOptions, prepareBusyShop } from "./busy-shop";
import { installStopwatch, median, type Step, summarize } from "./stopwatch";

const LINE_COUNTS = [5, 200];
/**
 * Counted rounds. Round 0 comes on top, so the loops run 21 times and keep 20 payments and 100
 * taps and scans per receipt length.
 */
const ROUNDS = 20;
const PRESSES_A_ROUND = 5;
/** The cashier counts the money. */
const COUNTING_MS = 300;
/** Long enough for the page to come to rest: the work it does meanwhile must not pass for the TSE's. */
const TSE_MS = 50;
const SLOW_TSE_MS = 2_000;
const STEP_LIMIT_MS = 50;
/** Two frames. */
const SCAN_LIMIT_MS = 33;
/**
 * The keys are the numbers of products and of receipts, the values the limits for a start with
 * that many.
 */
const START_LIMITS_MS = { 10000: 1_200, 100000: 1_500 };
const STARTS = 5;
const SCANS = 60;
/** With so many goods, the page reads ahead for that long on a busy machine. */
const READING_AHEAD_MS = 25_000;

/**
 * A payment uses its parked receipt up, so each round needs one of its own.
 */
const payId = (lineCount: number, round: number) => `PAY-${lineCount}-${round}`;

/**
 * Taps and then scans on the receipt that is open. A step whose receipt text stays the same
 * throws, because its time would say nothing about a painted line.
 */
function timeLines(page: Page, barcodes: readonly string[]): Promise<{ taps: Step[]; scans: Step[] }> {
  return page.evaluate(
    async ({ barcodes, presses }) => {
      const getText = () => document.querySelector('[data-testid="receipt-panel"]')?.textContent;
      const times = async (act: (run: number) => void) => {
        const steps = [];
        for (let run = 0; run < presses; run++) {
          const before = getText();
          steps.push(await stopwatch.time(() => act(run)));
          if (getText() === before) throw new Error("The receipt shows no change");
        }
        return steps;
      };
      // Two tiles take turns: five presses go to tiles 0, 1, 0, 1, 0.
      const tiles = document.querySelectorAll<HTMLElement>('[data-testid^="catalog-tile-product-"]');
      return {
        taps: await times((run) => tiles[run % 2]!.click()),
        // Known goods count up, so that the receipt keeps its length.
        scans: await times((run) => stopwatch.scan(barcodes[run % barcodes.length]!)),
      };
    },
    { barcodes, presses: PRESSES_A_ROUND },
  );
}

/** Without the time that the TSE takes to answer: it is what the page first asks of the host. */
async function timePayment(cashier: Cashier): Promise<Step> {
  await cashier.press("receipt-action-cash");
  await cashier.get("dialog-cash-checkout-complete").waitFor();
  // Outside the measured time, which begins with the click on the button that completes the
  // payment.
  await pause(COUNTING_MS);
  return cashier.page.evaluate(async () => {
    const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`);
    // Kept so that the replacement below can put it back and pass the data on.
    const { send } = WebSocket.prototype;
    let waitMs = 0;
    WebSocket.prototype.send = function (data) {
      // Only the first message sent after the click is timed. The original returns before anything
      // else, and later messages go out as usual.
      WebSocket.prototype.send = send;
      const sentMs = performance.now();
      // Listening starts before the data goes out, so the answer can't be missed. `timeStamp` and
      // `performance.now()` count from the same origin and may be subtracted.
      this.addEventListener("message", ({ timeStamp }) => (waitMs = timeStamp - sentMs), { once: true });
      send.call(this, data);
    };
    const { scriptMs, paintedMs } = await stopwatch.time(
      () => find("dialog-cash-checkout-complete")!.click(),
      () => find("panel-receipt-detail") !== null,
    );
    // If the receipt is painted after 110 ms and the answer took 70, 40 remain. Without a message
    // sent, nothing is taken off.
    return { scriptMs, paintedMs: paintedMs - waitMs };
  });
}

/** Short and long receipts take turns, so that neither profits from a quieter moment; the first round warms up. */
export async function measureSelling() {
  // Names of parked receipts with their line counts. One `LINES-` receipt per length serves all
  // rounds, as it is parked again each time; with 21 for payment that makes 22 per length and 44
  // in all.
  const parked: Record<string, number> = {};
  for (const count of LINE_COUNTS) {
    parked[`LINES-${count}`] = count;
    for (let round = 0; round <= ROUNDS; round++) parked[payId(count, round)] = count;
  }
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  const shop = await prepareBusyShop({ browser, parked });
  try {
    const { page } = await shop.restart();
    await installStopwatch(page);
    const cashier = new Cashier(page);
    await page.locator('[data-testid^="catalog-tile-category-"]').first().click();
    await page.locator('[data-testid^="catalog-tile-product-"]').first().waitFor();
    // The till starts the TSE's transactions of the parked receipts.
    while (shop.tse.unit.openTransactions.size < Object.keys(parked).length) await pause(100);

    const barcodes = shop.goods.slice(0, 3).map(({ barcode }) => barcode);
    const steps = LINE_COUNTS.map(() => ({ taps: [] as Step[], scans: [] as Step[], payments: [] as Step[] }));
    // Runs `act` for each length in each round and files what it returns under that length. An
    // `act` returns only the kinds of steps it has measured; the others count as empty.
    const takeTurns = async (act: (lineCount: number, round: number) => Promise<Partial<(typeof steps)[number]>>) => {
      for (let round = 0; round <= ROUNDS; round++) {
        for (const [at, lineCount] of LINE_COUNTS.entries()) {
          const { taps = [], scans = [], payments = [] } = await act(lineCount, round);
          // The round has run in full and only its times are dropped.
          if (round === 0) continue;
          steps[at]!.taps.push(...taps);
          steps[at]!.scans.push(...scans);
          steps[at]!.payments.push(...payments);
        }
      }
    };
    // Payments need the TSE's answer, so this delay is the part that `timePayment` takes off
    // again.
    shop.tse.setFaults({ delayMs: TSE_MS });
    await takeTurns(async (lineCount, round) => {
      await cashier.openParked(payId(lineCount, round));
      const payment = await timePayment(cashier);
      // The panel has to go, since `timePayment` takes its presence for the end of a payment.
      await cashier.press("panel-receipt-detail-close");
      return { payments: [payment] };
    });
    // Set only after the payments are through. A line that waited for this answer would take 2
    // seconds and miss its limit by far.
    shop.tse.setFaults({ delayMs: SLOW_TSE_MS });
    await takeTurns(async (lineCount) => {
      await cashier.openParked(`LINES-${lineCount}`);
      const lines = await timeLines(page, barcodes);
      // Puts the receipt back under its name for the next round.
      await cashier.press("receipt-action-park");
      return lines;
    });
    return LINE_COUNTS.flatMap((count, at) => [
      summarize(`Tile tap → line painted, ${count} lines`, steps[at]!.taps, STEP_LIMIT_MS),
      summarize(`Scan → line painted, ${count} lines`, steps[at]!.scans, count > 5 ? STEP_LIMIT_MS : SCAN_LIMIT_MS),
      summarize(`Cash complete → receipt painted, ${count} lines`, steps[at]!.payments, STEP_LIMIT_MS),
    ]);
  } finally {
    await shop.close();
    await browser.close();
  }
}

/** From the start of the till's process to the first line on a receipt, in a browser that is open. */
export async function measureStart() {
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  try {
    const rows = [];
    // Object keys are strings, hence the conversion to numbers; whole-number keys come in
    // ascending order, so the small shop goes first.
    for (const [size, limitMs] of Object.entries(START_LIMITS_MS)) {
      const times = await timeStarts({ browser, productCount: Number(size), receiptCount: Number(size) });
      const step = `Start → first line, ${size} products and receipts`;
      // Of five values the 95th percentile is the largest one, as 4.75 rounds up to the fifth.
      rows.push({ step, medianMs: median(times), p95Ms: Math.max(...times), limitMs });
    }
    return rows;
  } finally {
    await browser.close();
  }
}

/**
 * Each start scans another product and ends when its name stands on the receipt. The shop is
 * prepared once, outside the measured times.
 */
async function timeStarts(options: BusyShopOptions): Promise<number[]> {
  const shop = await prepareBusyShop(options);
  try {
    const times: number[] = [];
    // The first one warms up.
    for (const { barcode, name } of shop.goods.slice(0, STARTS + 1)) {
      const startMs = performance.now();
      const { page } = await shop.restart();
      await new Cashier(page).scan(barcode);
      await page.getByTestId("receipt-panel").getByText(name, { exact: true }).waitFor();
      times.push(performance.now() - startMs);
      // Comes after the time is taken and before the next clock starts, so closing counts for
      // neither start.
      await shop.till.close();
    }
    return times.slice(1);
  } finally {
    await shop.close();
  }
}

/** In the till of a chain whose server has nothing new. */
export async function measureScanning() {
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  const syncServer = await startSyncServer({ shop: new SyncShop() });
  // Used for products and receipts alike.
  const size = 100_000;
  const shop = await prepareBusyShop({ browser, syncServer, productCount: size, receiptCount: size });
  try {
    const { page } = await shop.restart();
    await installStopwatch(page);
    await page.locator("[data-testid^=catalog-tile-category-]").first().waitFor();
    await pause(READING_AHEAD_MS);
    const measured = await page.evaluate(
      async ({ barcodes, rounds }) => {
        const wait = (durationMs: number) => new Promise((resolve) => setTimeout(resolve, durationMs));
        // Matches the beginning of the test id, which lets one call find a category tile without
        // knowing the rest of its id.
        const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid^="${testId}"]`);
        const steps: Record<"alone" | "afterTap", Step[]> = { alone: [], afterTap: [] };
        const scan = async (kind: keyof typeof steps, round: number) => {
          const before = find("receipt-panel")?.textContent;
          // Each begins with a frame, as where one step follows the other.
          await new Promise(requestAnimationFrame);
          const step = await stopwatch.time(() => stopwatch.scan(barcodes[round % barcodes.length]!));
          if (find("receipt-panel")?.textContent === before) throw new Error("The receipt shows no change");
          // The first scans warm up.
          if (round >= barcodes.length) steps[kind].push(step);
          await wait(250);
        };
        // Each round scans the same product twice, once at rest and once after a tap. With three
        // barcodes, rounds 0 to 2 warm up and 57 times of each kind remain.
        for (let round = 0; round < rounds; round++) {
          await scan("alone", round);
          // Goes back if a back tile is there and otherwise into the first category, so there is a
          // tile to tap whichever view is open.
          (find("catalog-tile-back-") ?? find("catalog-tile-category-"))!.click();
          // Short on purpose: the scan should meet the work that the tap has set off.
          await wait(20);
          await scan("afterTap", round);
        }
        return steps;
      },
      { barcodes: shop.goods.slice(0, 3).map(({ barcode }) => barcode), rounds: SCANS },
    );
    return [
      summarize(`Scan → line painted, ${size} products and receipts`, measured.alone, SCAN_LIMIT_MS),
      summarize("The same right after a tap on a category", measured.afterTap, SCAN_LIMIT_MS),
    ];
  } finally {
    await shop.close();
    await syncServer.close();
    await browser.close();
  }
}
