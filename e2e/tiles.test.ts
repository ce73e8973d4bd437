/*
 * Presses tiles, keypad and catalog of a gallery page by finger, mouse, keyboard and made-up
 * pointer events, and checks which presses count. Touches go through a CDP session, which can
 * hold, slide and lift fingers step by step. The page's clock is paused before each test, and
 * touch moves it on while the finger is down, so hold times are exact. The page's log lists the
 * presses in order, followed by the amount: "cash 12.5" is one press on cash with 12.5 entered.
 */
import type { CDPSession, Locator, Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { prepareGallery } from "./harness/gallery";

let page: Page;
let finger: CDPSession;
const open = prepareGallery();

beforeEach(async () => {
  page = await open("scene=tiles", { viewport: { width: 1280, height: 800 }, hasTouch: true });
  finger = await page.context().newCDPSession(page);
  await page.getByTestId("hold").waitFor();
  // The page's own time stands still but for these tests: a short touch is short on a busy machine, too.
  await page.clock.install();
  // pauseAt can only move forward, so it aims a minute ahead of the present.
  await page.clock.pauseAt(Date.now() + 60_000);
});

/** Anything that would come late has come after it. */
const settle = () => page.clock.runFor(200);

/**
 * Touches 30 pixels inside the upper left corner. durationMs passes on the page's clock; realMs is
 * real waiting, for what the browser measures by itself; slideX moves the finger sideways before
 * it is lifted.
 */
async function touch(testId: string, durationMs: number, slideX = 0, realMs = 0): Promise<void> {
  const { x, y } = (await page.getByTestId(testId).boundingBox())!;
  const at = { x: x + 30, y: y + 30 };
  await finger.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints: [at] });
  await page.clock.runFor(durationMs);
  await page.waitForTimeout(realMs);
  if (slideX)
    await finger.send("Input.dispatchTouchEvent", { type: "touchMove", touchPoints: [{ ...at, x: at.x + slideX }] });
  await finger.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
}

const log = () => page.getByTestId("log").textContent();

test("a tile that must be held first: a tap or a short hold does nothing, nor does the release that arms it", async () => {
  const label = () => page.getByTestId("hold").getAttribute("aria-label");
  await touch("hold", 50);
  // The hold that arms the tile lies between 700 and 1100 ms: this one is too short, the next is
  // long enough.
  await touch("hold", 700);
  await expect.poll(label).toBe("Abbrechen");
  await touch("hold", 1100);
  await expect.poll(label).toBe("Jetzt tippen");
  await settle();
  // The amount stands alone, so lifting the finger after the long hold armed the tile but didn't
  // press it.
  expect(await log()).toBe("12.5");
  await touch("hold", 50);
  await expect.poll(log).toBe("confirmed 12.5");
  // Once confirmed, the tile is no longer armed and would have to be held again.
  expect(await label()).toBe("Abbrechen");
});

test("a press counts once, however long or by whatever means, and takes no focus from a field", async () => {
  const keyboard = page.getByTestId("price-editor-keyboard");
  // Events dispatched by script bring no click of their own, unlike a real touch, so the tile must
  // count the press from the pointer events alone.
  const send = (type: string) =>
    page.getByTestId("cash").evaluate((tile, type) => {
      const { x, y } = tile.getBoundingClientRect();
      const init = { bubbles: true, isPrimary: true, pointerType: "touch", clientX: x + 5, clientY: y + 5 };
      tile.dispatchEvent(new PointerEvent(type, init));
    }, type);
  const presses = [
    () => touch("cash", 1200),
    // The browser sees this one as long, too.
    () => touch("cash", 1200, 0, 1200),
    () => page.getByTestId("cash").click({ delay: 1200 }),
    // Some browsers end a long touch without a click.
    async () => {
      await send("pointerdown");
      await page.clock.runFor(600);
      await send("pointerup");
    },
  ];
  let expected = "";
  for (const press of presses) {
    await press();
    await settle();
    // One more "cash " for each way of pressing, so a press counted twice or not at all shows up
    // in its own round.
    expected += "cash ";
    await expect.poll(log).toBe(`${expected}12.5`);
    expect(await keyboard.evaluate((field) => field === document.activeElement)).toBe(true);
  }
  // A finger that slides 200 pixels before lifting presses nothing. Enter and Space count once
  // each, hence just two more entries.
  await touch("cash", 50, 200);
  await page.getByTestId("cash").press("Enter");
  await page.getByTestId("cash").press("Space");
  await settle();
  expect(await log()).toBe(`${expected}cash cash 12.5`);
});

test("of two fingers at once each press counts, once and in the order of their release", async () => {
  const at = async (control: Locator, id: number) => {
    const { x, y } = (await control.boundingBox())!;
    return { x: x + 10, y: y + 10, id };
  };
  const key = (name: string) => page.getByRole("button", { name, exact: true });
  const dispatch = (type: "touchStart" | "touchEnd", ...touchPoints: { x: number; y: number; id: number }[]) =>
    finger.send("Input.dispatchTouchEvent", { type, touchPoints });
  /** The second finger comes down before the first is up. */
  const roll = async (first: Locator, second: Locator) => {
    // The touchEnd that names finger 1 lifts it while finger 2 stays down; the empty one lifts
    // what is left.
    const [one, two] = [await at(first, 1), await at(second, 2)];
    await dispatch("touchStart", one);
    await dispatch("touchStart", one, two);
    await dispatch("touchEnd", one);
    await dispatch("touchEnd");
  };
  await roll(key("5"), key("0"));
  await roll(key("2"), key("5"));
  await roll(page.getByTestId("cash"), page.getByTestId("catalog"));
  await settle();
  // The first digit replaces the 12.5, then 5, 0, 2 and 5 line up in the order the fingers were
  // lifted.
  expect(await log()).toBe("cash catalog 5025");
  // A single finger after them still presses once.
  await key("1").tap();
  await settle();
  expect(await log()).toBe("cash catalog 50251");
});

test("an amount is entered on keypad and keyboard alike", async () => {
  await page.getByRole("button", { name: "7", exact: true }).tap();
  // Keypad and keyboard take turns within one amount: 7, then .2, then 5 make 7.25.
  await page.keyboard.type(".2");
  await page.getByRole("button", { name: "5", exact: true }).click();
  await expect.poll(log).toBe("7.25");
  await page.keyboard.press("Backspace");
  await expect.poll(log).toBe("7.2");
  await page.getByRole("button", { name: "Preis löschen" }).tap();
  await page.keyboard.type("12");
  await expect.poll(log).toBe("12");
});

test("the veil over the catalog takes the press", async () => {
  await page.getByTestId("park").tap();
  const catalog = (await page.getByTestId("catalog").boundingBox())!;
  // Tapped by coordinates, because a locator's tap would wait until nothing covers the catalog.
  await page.touchscreen.tap(catalog.x + 50, catalog.y + 50);
  await page.getByTestId("catalog-fog-layer-backdrop").waitFor({ state: "detached" });
  // The log is unchanged: the tap removed the veil and didn't reach the catalog beneath. The next
  // tap does.
  expect(await log()).toBe("12.5");
  await page.getByTestId("catalog").tap();
  await expect.poll(log).toBe("catalog 12.5");
});
