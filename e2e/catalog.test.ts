/*
 * Browses the goods of a bakery by touch and keyboard in windows of several sizes. Each test calls
 * `start`, which fills a temporary folder, starts a till on it and sets the shared variables. The
 * tile locators and the finger gesture read the running till, so they work only after that call.
 * Afterwards the till is closed and its folder deleted.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { seedBakery } from "../peers/bakery/seed";
import { screenshot } from "./harness/screenshot";
import { startTill, type Till } from "./harness/till";

let till: Till;
let dataFolder: string;

/**
 * The folder is filled before the till starts, so the goods are there when it first reads its
 * data. Waiting for the tile "Brot" means that a test can tap at once. Without a product count,
 * seedBakery decides how many there are.
 */
async function start(viewport: { width: number; height: number }, productCount?: number) {
  dataFolder = mkdtempSync(join(tmpdir(), "kolvani-catalog-"));
  await seedBakery(dataFolder, productCount);
  till = await startTill({ dataFolder, viewport, hasTouch: true });
  await tile("Brot").waitFor();
  return till.page;
}

afterEach(async () => {
  // The till goes first, since it works on the files in the folder. The question mark covers a
  // start that failed before there was a till.
  await till?.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

/**
 * Finds the tiles that are in the document at that moment, not all goods of the category. The test
 * of the large category counts on this difference.
 */
const tiles = () => till.page.locator("[data-testid^=catalog-tile-]");
/**
 * Without `exact`, "Brot" would also match "Brot 2", because Playwright otherwise accepts a part
 * of the name.
 */
const tile = (name: string) => till.page.getByRole("button", { name, exact: true });

interface Point {
  x: number;
  y: number;
}

/** Playwright only taps. Without a rest at its end, the finger flings the page. */
async function drag(from: Point, to: Point, restMs = 0) {
  // Touches are sent through the browser's debugging protocol, which Playwright offers for
  // Chromium only.
  const finger = await till.context.newCDPSession(till.page);
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", touchPoints: Point[]) =>
    finger.send("Input.dispatchTouchEvent", { type, touchPoints });
  // The point at a share of the way: from y = 700 to y = 200, a part of 0.1 gives 650. The ten
  // moves thus go 650, 600 and so on down to 200.
  const pointAt = (part: number) => ({ x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part });
  await touch("touchStart", [from]);
  for (let step = 1; step <= 10; step++) await touch("touchMove", [pointAt(step / 10)]);
  await till.page.waitForTimeout(restMs);
  // Repeats the last position after the rest, so the browser sees a finger that has stopped. With
  // no rest the finger lifts while still moving.
  if (restMs > 0) await touch("touchMove", [to]);
  await touch("touchEnd", []);
}

test("categories are browsed by finger, and the way back leads to where the cashier was", async () => {
  const page = await start({ width: 390, height: 844 }, 3000);
  await screenshot(page, "catalog");
  await tile("Brot").tap();
  await tile("Brot 2").tap();
  const getScrollTop = () => page.getByTestId("main-view").evaluate((view) => view.scrollTop);
  // The finger travels 500 pixels upwards and then rests. The check asks for just over 300, as a
  // browser uses up part of the way before it starts to scroll.
  await drag({ x: 200, y: 700 }, { x: 200, y: 200 }, 200);
  await expect.poll(getScrollTop).toBeGreaterThan(300);
  // At once: it may still be rolling.
  const scrolledTo = await page.getByTestId("catalog-crumb-1").evaluate((crumb: HTMLElement) => {
    const { scrollTop } = document.querySelector('[data-testid="main-view"]')!;
    crumb.click();
    return scrollTop;
  });
  await tile("Vollkorn & Saaten").waitFor();
  await tile("Brot 2").tap();
  // Going back into the category must restore the very position read at the click. It is polled
  // because the view is filled and scrolled after the tap.
  await expect.poll(getScrollTop).toBe(scrolledTo);

  // Turning the tablet leaves the cashier in the same category.
  await page.setViewportSize({ width: 844, height: 390 });
  await tile("Zurück").waitFor();
  expect(await page.getByTestId("catalog-crumb-2").textContent()).toBe("Brot 2");
  expect(till.pageErrors).toEqual([]);
});

test("a finger that slips sideways neither leaves the till nor presses anything", async () => {
  const page = await start({ width: 390, height: 844 }, 3000);
  const url = page.url();
  await tile("Brot").tap();
  for (const control of [tile("Brot 2"), page.getByTestId("catalog-crumb-1")]) {
    const { x, y } = (await control.boundingBox())!;
    // Starts 10 pixels inside the control and moves 200 to the right without a rest, the gesture
    // that some browsers take as "back". The address is compared afterwards to notice that, and
    // the tile is looked for to show that the view has stayed.
    await drag({ x: x + 10, y: y + 10 }, { x: x + 210, y: y + 10 });
    // The browser's way back takes a moment.
    await page.waitForTimeout(500);
    expect(page.url()).toBe(url);
    await tile("Brot 2").waitFor();
  }
});

test("a large category is drawn only where it is in sight, down to its last tile", async () => {
  const page = await start({ width: 1280, height: 800 }, 3000);
  await page.getByTestId("pos-search").tap();
  await page.keyboard.type("klassik");
  await expect.poll(() => tiles().count()).toBeGreaterThan(30);
  expect(await tiles().count()).toBeLessThan(80);
  // Climbs three parents up from a tile to the element that scrolls.
  const grid = tiles().first().locator("xpath=../../..");
  await grid.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  // Reads all labels in one call inside the page. Asked one by one, tiles could be exchanged
  // between two questions while the list is being redrawn.
  const names = () => tiles().evaluateAll((all) => all.map((element) => element.ariaLabel!));
  await expect.poll(async () => (await names()).at(-1)).toMatch(/^Z/);
  // Still below 80 at the end of the list, so tiles that went out of sight were removed and not
  // merely added to.
  expect((await names()).length).toBeLessThan(80);
});

test("variants are picked in a dialog, and the keyboard's Escape leaves it and then the search", async () => {
  const page = await start({ width: 1024, height: 600 });
  await page.getByTestId("pos-search").click();
  await page.keyboard.type("cappu");
  await tile("Cappuccino").tap();
  const dialog = page.getByRole("dialog", { name: "Cappuccino" });
  await dialog.getByRole("button", { name: "Cappuccino groß" }).waitFor();
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  // The search text is unchanged, so the first Escape closed the dialog alone. The next one goes
  // to the search field itself.
  expect(await page.getByTestId("catalog-search").inputValue()).toBe("cappu");
  await page.getByTestId("catalog-search").press("Escape");
  await tile("Brot").waitFor();
  expect(await page.getByTestId("catalog-search").count()).toBe(0);
});
