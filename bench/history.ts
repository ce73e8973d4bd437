/*
 * Measures the list of receipts and the closing of a day on a till with 50,000 receipts, of which
 * the last 500 are still open. Both measurements start a shop, fill its database during a restart
 * and then click in the page until the expected element is there. The history reads without
 * changing anything, while each closing uses up the open receipts, which are therefore set free
 * again in the database before the next round.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import { chromium } from "playwright-core";
import { startShop } from "../e2e/harness/shop";
import { DB_NAME } from "../src/storage/schema-layout";
import { installStopwatch, type Step, summarize } from "./stopwatch";

const RECEIPTS = 50_000;
/**
 * Decides how many receipts stay open in the filled database, and is also the count that the
 * closing dialog must show.
 */
const SINCE_CLOSING = 500;
const ROUNDS = 20;
/** So long the list waits for another key before it searches. */
const TYPING_PAUSE_MS = 80;
const OPENING_LIMIT_MS = 50;
const HITS_LIMIT_MS = 100;
const NO_HIT_LIMIT_MS = 250;
const CLOSINGS = 6;
const CLOSING_LIMIT_MS = 1_000;

/** Some years of a bakery, the last day not closed yet. */
export function fillYears(dataFolder: string): void {
  // Writes to the file directly, which is why both measurements pass this function to restart
  // instead of calling it beside a running till.
  const file = new Database(join(dataFolder, DB_NAME));
  const names = ["Tafelbrötchen", "Roggenmischbrot", "Laugenbrezel", "Apfelkuchen"];
  // Four lines of 7 each add up to the total of 28 that every receipt carries.
  const lines = names.map((name, at) => ({
    id: `line-${at}`,
    productId: String(at),
    name,
    price: 7,
    qty: 1,
    taxRate: 7,
    rebatePct: 0,
  }));
  file.exec("INSERT INTO reconciliations (id, created_at) VALUES (1, '2026-01-01T20:00:00.000Z')");
  const signature = JSON.stringify({ signatureValue: "x".repeat(128), signatureCounter: "1", logTime: "1" });
  // Receipts follow one another by a minute. The last has the number 49,999 and begins one minute
  // before now; it is paid 30 seconds later, so no receipt lies in the future.
  const startS = Math.floor(Date.now() / 1000) - RECEIPTS * 60;
  // A CASE without ELSE yields NULL. Numbers 0 to 49,499 thus belong to reconciliation 1, and the
  // 500 from 49,500 on belong to none. One statement writes them all, with json_each giving a row
  // per number.
  file
    .prepare(
      `INSERT INTO receipts (id, status, total, lines_json, created_at, completed_at, payment_method, reconciliation_id,
         synced, tse_transaction_number, tse_start_json, tse_finish_json, tse_context_json)
       SELECT 'A-' || value, 'paid', 28, @lines, strftime('%Y-%m-%dT%H:%M:%fZ', @start + value * 60, 'unixepoch'),
         strftime('%Y-%m-%dT%H:%M:%fZ', @start + value * 60 + 30, 'unixepoch'), 'cash',
         CASE WHEN value < @closed THEN 1 END, '1', value, @signature, @signature, @signature
       FROM json_each(@numbers)`,
    )
    .run({
      lines: JSON.stringify(lines),
      start: startS,
      closed: RECEIPTS - SINCE_CLOSING,
      signature,
      numbers: JSON.stringify(Array.from({ length: RECEIPTS }, (_, number) => number)),
    });
  file.close();
}

/** Until the browser has painted the answer. */
export async function measureHistory() {
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  const shop = await startShop({ browser });
  try {
    const { page } = await shop.restart(() => fillYears(shop.till.dataFolder));
    await installStopwatch(page);
    await page.getByTestId("receipt-nav-all").waitFor();
    await page.waitForTimeout(2_000);
    const measured = await page.evaluate(async (rounds) => {
      const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`);
      const hasRow = () => document.querySelector('[data-testid^="receipt-row-"]') !== null;
      const pause = (durationMs: number) => new Promise((resolve) => setTimeout(resolve, durationMs));
      // Uses the prototype's setter, so that a value property placed on the field by a UI library
      // is not involved and the event afterwards still counts as a change.
      const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!;
      // The clock starts before the text is set and therefore includes the list's wait for another
      // key.
      const search = (text: string, isDone: () => boolean) =>
        stopwatch.time(() => {
          const field = find("receipts-search-field")!;
          setValue.call(field, text);
          field.dispatchEvent(new Event("input", { bubbles: true }));
        }, isDone);
      const opened: Step[] = [];
      const found: Step[] = [];
      const missed: Step[] = [];
      // The first round warms up.
      for (let round = 0; round <= rounds; round++) {
        const steps = [await stopwatch.time(() => find("receipt-nav-all")!.click(), hasRow)];
        await pause(100);
        find("receipts-search")!.click();
        await pause(100);
        // The second word has 3 to 10 letters, from "apf" to "apfelkuche", depending on the round.
        // Successive searches thus differ, yet all of them match the filled receipts.
        steps.push(await search(`brezel ${"apfelkuchen".slice(0, 3 + (round % 8))}`, hasRow));
        await pause(100);
        const isEmpty = () => find("panel-receipts")!.textContent!.includes("Keine passenden Belege.");
        // No filled receipt contains this word. The round's number makes it a new text each time,
        // and the message about missing hits ends the clock.
        steps.push(await search(`brezel pizza${round}`, isEmpty));
        // Closes the list, or its rows would still be there when the next round waits for the
        // first row.
        find("panel-receipts-close")!.click();
        await pause(100);
        // The loop runs 21 times for 20 counted rounds.
        if (round === 0) continue;
        // Relies on the order in which the steps were taken: opened, found, missed.
        for (const [at, list] of [opened, found, missed].entries()) list.push(steps[at]!);
      }
      return { opened, found, missed };
    }, ROUNDS);
    // Takes off the 80 ms of waiting: a search painted after 130 ms counts as 50. Opening the list
    // has no such wait and is left as it is.
    const afterPause = (steps: Step[]) =>
      steps.map((step) => ({ ...step, paintedMs: step.paintedMs - TYPING_PAUSE_MS }));
    return [
      summarize(`List opened among ${RECEIPTS} receipts`, measured.opened, OPENING_LIMIT_MS),
      summarize("Search with hits, after the pause in typing", afterPause(measured.found), HITS_LIMIT_MS),
      summarize("Search without a hit, after the pause in typing", afterPause(measured.missed), NO_HIT_LIMIT_MS),
    ];
  } finally {
    await shop.close();
    await browser.close();
  }
}

/** From the press to the report on the screen. */
export async function measureClosing() {
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  const shop = await startShop({ browser });
  try {
    const { page } = await shop.restart(() => fillYears(shop.till.dataFolder));
    await installStopwatch(page);
    const closings: Step[] = [];
    while (closings.length < CLOSINGS) {
      await page.getByTestId("pos-reconciliation").click();
      // Also proves that the last round's receipts are open again. With any other count the text
      // never appears and the wait fails.
      await page.getByText(`Belege für Abschluss: ${SINCE_CLOSING}`).waitFor();
      const closing = await page.evaluate(() => {
        const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`);
        return stopwatch.time(
          () => find("reconciliation-create")!.click(),
          () => find("reconciliation-report") !== null,
        );
      });
      closings.push(closing);
      // Must come before the dialog is opened again, so that the next round finds the same 500
      // receipts.
      reopenLastDay(shop.till.dataFolder);
      await page.getByTestId("dialog-pos-reconciliation-close").click();
    }
    return [summarize(`Day with ${SINCE_CLOSING} receipts closed → report`, closings, CLOSING_LIMIT_MS)];
  } finally {
    await shop.close();
    await browser.close();
  }
}

/**
 * Frees the receipts of the newest reconciliation but keeps its row, so the next closing can be
 * told apart as the newest one. It needs a closing to have taken place: straight after filling,
 * the newest is number 1, and its 49,500 receipts would be opened instead.
 */
function reopenLastDay(dataFolder: string): void {
  const file = new Database(join(dataFolder, DB_NAME));
  file.exec(`UPDATE receipts SET reconciliation_id = NULL
    WHERE reconciliation_id = (SELECT MAX(id) FROM reconciliations)`);
  file.close();
}
