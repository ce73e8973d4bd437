/*
 * Walks through a catalog of 10,000 products in a real browser and times four things: opening a
 * category, going back, typing a search and scrolling the results. The products are seeded into a
 * temporary folder before the till starts on it. The whole walk runs inside the page in one call,
 * so no round trip to Node falls into a measured step. Its order matters, since the scrolling
 * works on the results that the last search leaves behind.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { startTill } from "../e2e/harness/till";
import { seedBakery } from "../peers/bakery/seed";
import { installStopwatch, percentile95, type Step, summarize } from "./stopwatch";

const PRODUCTS = 10_000;
const STEP_LIMIT_MS = 50;
/** Two frames at 60 Hz: one that is lost is hardly seen. */
const FRAME_LIMIT_MS = 34;
/** Before a cashier touches anything, the page has read ahead. */
const IDLE_MS = 4_000;

/** The catalog as a cashier uses it, until the browser has painted, on the page's own clock. */
export async function measureBrowsing() {
  const dataFolder = mkdtempSync(join(tmpdir(), "kolvani-browsing-"));
  await seedBakery(dataFolder, PRODUCTS);
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM, args: ["--no-sandbox"] });
  const till = await startTill({ browser, dataFolder });
  try {
    const { page } = till;
    await installStopwatch(page);
    await page.locator("[data-testid^=catalog-tile-category-]").first().waitFor();
    await page.waitForTimeout(IDLE_MS);
    const measured = await page.evaluate(async () => {
      const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
      const pause = (durationMs: number) => new Promise((resolve) => setTimeout(resolve, durationMs));
      const get = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`)!;
      // Matches by the start of the test id: without a kind it finds every tile, with "category"
      // the category tiles alone. It queries anew on each call, because the tiles change with
      // every step.
      const listTiles = (kind = "") => [
        ...document.querySelectorAll<HTMLElement>(`[data-testid^="catalog-tile-${kind}"]`),
      ];
      // The joined ids serve as a fingerprint of what is shown, order included.
      const listIds = () =>
        listTiles()
          .map(({ dataset }) => dataset.testid)
          .join();
      // A tap that leaves the same tiles would give a fine but worthless time, so it stops the
      // run. Typing turns this check off, as one more letter may well keep the same hits.
      const timeStep = async (steps: Step[], act: () => void, changesTiles = true) => {
        const before = listIds();
        steps.push(await stopwatch.time(act));
        if (changesTiles && listIds() === before) throw new Error("The catalog shows no change");
        // As a cashier does between two taps.
        await pause(250);
      };

      const opened: Step[] = [];
      const left: Step[] = [];
      // Counted once at the top level, since inside a category the same query would count that
      // category's own tiles.
      const topCount = listTiles("category").length;
      for (let at = 0; at < topCount; at++) {
        await timeStep(opened, () => listTiles("category")[at]!.click());
        for (let inner = 0; inner < 5 && inner < listTiles("category").length; inner++) {
          // Counts from the end: inner 0 takes the last category tile, inner 4 the fifth from
          // last. The loop's second condition keeps the index inside shorter lists.
          await timeStep(opened, () =>
            listTiles("category")
              .at(-1 - inner)!
              .click(),
          );
          // Returns to the category opened by the outer loop, so that the next inner index points
          // into the same list.
          await timeStep(left, () => get("catalog-tile-back-back").click());
        }
        await timeStep(left, () => get("catalog-tile-back-back").click());
      }

      get("pos-search").click();
      await pause(300);
      const field = get("catalog-search") as HTMLInputElement;
      // The prototype's own setter goes past any value property that a UI library may have put on
      // the element itself, so the library can still notice the change when the event arrives.
      const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!;
      const type = (text: string) => {
        setValue.call(field, text);
        field.dispatchEvent(new Event("input", { bubbles: true }));
      };
      const typed: Step[] = [];
      for (const word of ["brot", "schoko", "laugen", "muffin", "kaffee", "dinkel"]) {
        // Each word grows letter by letter: "brot" is typed as "b", "br", "bro" and "brot", which
        // makes four steps.
        for (let length = 1; length <= word.length; length++) {
          await timeStep(typed, () => type(word.slice(0, length)), false);
        }
      }

      type("klassik");
      await pause(500);
      // Climbs from the first tile to the nearest ancestor that scrolls vertically.
      let scroller = listTiles()[0]!;
      while (!/auto|scroll/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement!;
      const frames: number[] = [];
      // Starts the clock on a frame, so the first interval is a full one as well.
      let lastMs = await nextFrame();
      // A quick flick: some 2,400 pixels a second.
      while (frames.length < 300) {
        scroller.scrollTop += 40;
        const nowMs = await nextFrame();
        frames.push(nowMs - lastMs);
        lastMs = nowMs;
      }
      return { opened, left, typed, frames };
    });
    return [
      summarize("Category tapped → painted", measured.opened, STEP_LIMIT_MS),
      summarize("Back tapped → painted", measured.left, STEP_LIMIT_MS),
      summarize("Search key → results painted", measured.typed, STEP_LIMIT_MS),
      { step: "Frame while scrolling", p95Ms: percentile95(measured.frames), limitMs: FRAME_LIMIT_MS },
    ];
  } finally {
    // The folder goes last, when no till works in it any more.
    await till.close();
    await browser.close();
    rmSync(dataFolder, { recursive: true, force: true });
  }
}
