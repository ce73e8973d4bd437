/*
 * Drives the sales scene in a browser and checks what taps, scans, keys and screen readers get
 * from it. Each test opens the scene through open() and finds products by fixed ids: 1 is
 * Apfelsaft, 2 Brezel and 3 Käsekuchen. Expectations that may lag behind a click are polled, the
 * others are read once after something visible has been waited for.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { prepareGallery } from "./harness/gallery";
import { typeAsScanner } from "./harness/input";

const open = prepareGallery();

const tile = (page: Page, id: number) => page.getByTestId(`catalog-tile-product-${id}`);
/**
 * Returns the texts in page order, so one comparison checks the number, the order and the content
 * of the lines.
 */
const listLines = (page: Page) => page.locator('[data-testid^="receipt-line-"]').allTextContents();

test("the status tile opens what it says, also right after a day closing", async () => {
  const page = await open("scene=sales");
  const status = page.getByTestId("receipt-nav-status");
  await status.getByText("Abschluss fällig").waitFor();
  await status.click();
  await page.evaluate(() => (globalThis as unknown as { closeDay(): Promise<unknown> }).closeDay());
  await status.getByText("Info").waitFor();
  await status.click();
  // One word for each click, in order: the second must follow the new label and not repeat the
  // first action.
  await expect.poll(() => page.getByTestId("log").textContent()).toBe("recon info");
});

test("screen readers get the amounts that buttons show beside their names", async () => {
  const page = await open("scene=sales");
  for (let tap = 0; tap < 2; tap++) await tile(page, 2).click();
  await page.getByTestId("receipt-action-cash").click();
  await page.getByTestId("dialog-cash-checkout").waitFor();
  const devTools = await page.context().newCDPSession(page);
  // Asks the browser's accessibility tree, since a description is not part of the visible text.
  // Collapsing white space also turns a no-break space before the euro sign into a plain one.
  const readDescription = async (name: string) => {
    const { root } = await devTools.send("DOM.getDocument");
    const { nodes } = await devTools.send("Accessibility.queryAXTree", {
      nodeId: root.nodeId,
      accessibleName: name,
      role: "button",
    });
    return String(nodes[0]?.description?.value).replace(/\s+/g, " ");
  };
  expect(await readDescription("Gegeben")).toBe("5,00 €");
  // Closes the cash dialog, so that the next queries are about the sales screen itself.
  await page.keyboard.press("Escape");
  expect(await readDescription("Brezel")).toBe("2,50 €");
  expect(await readDescription("Brezel bearbeiten")).toBe("2 × 2,50 € 5,00 €");
  expect(await readDescription("+")).toContain("Position");
});

test("after a hit of the search, the next scan sells; what was searched for stays in its field", async () => {
  const page = await open("scene=sales");
  await page.getByTestId("pos-search").click();
  await page.keyboard.type("brez");
  await tile(page, 2).click();
  await typeAsScanner(page, "4006381333930\n");
  await expect
    .poll(() => listLines(page))
    .toEqual([expect.stringContaining("Brezel"), expect.stringContaining("Apfelsaft")]);
  expect(await page.getByTestId("catalog-search").inputValue()).toBe("brez");
});

test("on a phone the tile stays under the finger: quick taps sell, and press nothing else", async () => {
  const page = await open("scene=sales", { viewport: { width: 390, height: 844 }, hasTouch: true });
  for (const id of [1, 2, 3]) {
    // Measured once for both taps. If the first tap moved the tile, the second would miss it and
    // the line would not reach 2 ×.
    const { x, y } = (await tile(page, id).boundingBox())!;
    for (let tap = 0; tap < 2; tap++) await page.touchscreen.tap(x + 40, y + 40);
  }
  await expect
    .poll(() => listLines(page))
    .toEqual(["Apfelsaft", "Brezel", "Käsekuchen"].map((name) => expect.stringMatching(`${name}.*2 ×`)));
  await page.getByText("Summe 15,00 €").waitFor();
  expect(await page.getByRole("dialog").count()).toBe(0);
});

test("a message that comes again gets its full time again", async () => {
  const page = await open("scene=sales");
  await page.clock.install();
  // From here time moves only through runFor. At the check four seconds have passed since the
  // first click but two since the second, and a count of 1 also rules out a doubled message.
  await page.clock.pauseAt(Date.now() + 60_000);
  const add = page.getByTestId("catalog-tile-add-__add_line__");
  await page.evaluate(() => (globalThis as unknown as { disconnectTse(): void }).disconnectTse());
  await add.click();
  await page.clock.runFor(2_000);
  await add.click();
  await page.clock.runFor(2_000);
  expect(await page.getByText("Keine TSE verbunden").count()).toBe(1);
});
