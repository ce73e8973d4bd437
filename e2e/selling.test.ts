/*
 * Sells on a complete till, by scanner, tap and typed amount, against a TSE whose answers a test
 * can hold back to act in the middle of a checkout. A new shop is started for each test, sounds
 * are counted in beeps, and page errors fail the test at its end. The helpers look up cashier when
 * they are called, so after a restart takeTill() has to run before they are used again.
 */
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { Cashier, listGoods } from "./harness/cashier";
import { doubleClick, typeAsScanner } from "./harness/input";
import { type Shop, startShop } from "./harness/shop";

const GOODS = listGoods();
const ROLL = GOODS.find(({ name }) => name === "Tafelbrötchen")!;
/**
 * Has a barcode and no options, so a scan can sell it without a dialog asking for a choice.
 */
const JAM = GOODS.find(({ barcode, options }) => barcode && options.length === 0)!;
const BEEP = "beep";

let shop: Shop;
let cashier: Cashier;
let beeps: number;

const takeTill = () => {
  cashier = new Cashier(shop.till.page);
};

/**
 * Exact, because Playwright otherwise accepts part of a name in any case: "brötchen bearbeiten"
 * would also find "Tafelbrötchen bearbeiten".
 */
const lineOf = (name: string) => cashier.page.getByRole("button", { name: `${name} bearbeiten`, exact: true });
const message = (text: string) => cashier.page.getByText(text, { exact: true });

beforeEach(async () => {
  shop = await startShop();
  takeTill();
  beeps = 0;
  // Has to exist before the patch below calls it, under the very name used there. The patch
  // belongs to the loaded document, so a page loaded later no longer counts its sounds.
  await cashier.page.exposeFunction(BEEP, () => beeps++);
  await cashier.page.evaluate(() => {
    const { start } = AudioBufferSourceNode.prototype;
    AudioBufferSourceNode.prototype.start = function (...when) {
      (globalThis as unknown as { beep(): void }).beep();
      // Passes the call on with its own node and arguments, so the sound is still played.
      start.apply(this, when);
    };
  });
});

afterEach(async () => {
  expect(shop.till.pageErrors).toEqual([]);
  await shop.close();
});

describe("scanner", () => {
  test("what no product fits is a line without a price, heard each time", async () => {
    await cashier.scan("4711");
    await cashier.scan("4711");
    // Two scans of the same unknown code share one line, and the question mark stands where the
    // price would be.
    await expect.poll(() => lineOf("4711").textContent()).toContain("2 × ?");
    await expect.poll(() => beeps).toBe(2);
    const [row, panel] = await Promise.all([lineOf("4711").boundingBox(), cashier.get("receipt-side").boundingBox()]);
    expect(row!.width).toBe(panel!.width);
    await cashier.press("receipt-action-cash");
    await cashier.press("dialog-cash-checkout-complete");
    await message('Vor dem Kassieren Preis für "4711" festlegen').waitFor();
  });

  test("an item scanned while a checkout waits for the TSE is refused aloud, and the receipt is paid as it was", async () => {
    await cashier.tapGoods(ROLL);
    // Waits until no TSE note from the first item shows, so that what is held back next belongs to
    // the checkout.
    await expect.poll(() => cashier.page.getByText("Warten auf TSE…").count()).toBe(0);
    const letTseGo = shop.tse.hold();
    await cashier.press("receipt-action-cash");
    await cashier.press("dialog-cash-checkout-complete");
    await cashier.scan(JAM.barcode);
    await message("Beleg kann im aktuellen Status nicht geändert werden").waitFor();
    await expect.poll(() => beeps).toBe(1);
    // Read once, without polling: the refusal has already been shown and heard, so a line would be
    // there by now.
    await expect(lineOf(JAM.name).count()).resolves.toBe(0);
    letTseGo();
    // The price of the one roll. A jam that had slipped in would have raised the sum.
    await cashier.get("panel-receipt-detail").getByText("Summe 0,45 €").waitFor();
  });

  test("neither a key brushed before nor a code that lost its Enter goes into the next code", async () => {
    // Passes a time 600 ms back and no newline at the end: a stray 5, then a code without its
    // Enter. The full scan that follows must start from nothing.
    await typeAsScanner(cashier.page, `5${JAM.barcode}`, Date.now() - 600);
    await cashier.scan(JAM.barcode);
    await expect.poll(() => lineOf(JAM.name).textContent()).toContain("1 ×");
    expect(beeps).toBe(0);
  });

  test("digits never sell beneath an open dialog, nor afterwards", async () => {
    await cashier.tapGoods(ROLL);
    // Digits are typed before each dialog opens, and a whole scan and more digits while it is
    // open. Were the pieces kept and joined, 47 and 11 would make the unknown code 4711.
    for (const open of ["receipt-action-cash", "receipt-assign-customer", "pos-reconciliation"]) {
      await cashier.page.keyboard.type("47");
      await cashier.press(open);
      await cashier.page.getByRole("dialog").waitFor();
      await cashier.scan(JAM.barcode);
      await cashier.page.keyboard.type("11");
      await cashier.page.keyboard.press("Escape");
      await cashier.page.getByRole("dialog").waitFor({ state: "detached" });
    }
    await cashier.scan(JAM.barcode);
    await lineOf(JAM.name).waitFor();
    // The roll and one jam from the last scan. The three scans beneath the dialogs have added
    // nothing.
    await expect(cashier.page.locator('[data-testid^="receipt-line-"]').count()).resolves.toBe(2);
    await expect(lineOf(JAM.name).textContent()).resolves.toContain("1 ×");
  });

  test("a code is lost as a whole, and aloud, when what covered the catalog goes while it is scanned", async () => {
    await cashier.tapGoods(ROLL);
    await cashier.payCash();
    await cashier.press("panel-receipt-detail-close");
    await cashier.press("receipt-nav-last");
    await cashier.get("panel-receipt-detail").waitFor();
    await cashier.page.evaluate((code) => {
      const half = code.length / 2;
      // Sends all keys in one go, so nothing can come between them and the click. With 13 digits
      // the panel closes before the eighth key, and six digits and Enter arrive after it.
      for (const [index, key] of [...code, "Enter"].entries()) {
        if (index === Math.ceil(half)) {
          document.querySelector<HTMLElement>('[data-testid="panel-receipt-detail-close"]')!.click();
        }
        document.body.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
      }
    }, JAM.barcode);
    await expect.poll(() => beeps).toBe(1);
    await cashier.get("receipt-nav-start").waitFor();
    await cashier.scan(JAM.barcode);
    await lineOf(JAM.name).waitFor();
    await expect(cashier.page.locator('[data-testid^="receipt-line-"]').count()).resolves.toBe(1);
  });

  test("the next customer's goods can be scanned while the receipt just paid still shows", async () => {
    await cashier.tapGoods(ROLL);
    await cashier.payCash(2_000);
    await cashier.scan(JAM.barcode);
    // Looks inside the receipt panel, so the jam has to stand on the receipt being filled. That
    // the roll has no line any more shows that the scan began a new one.
    await cashier
      .get("receipt-panel")
      .getByRole("button", { name: `${JAM.name} bearbeiten`, exact: true })
      .waitFor();
    await expect(lineOf(ROLL.name).count()).resolves.toBe(0);
    expect(beeps).toBe(0);
  });
});

test("who closes the window while the TSE signs is asked first, and afterwards no more", async () => {
  const { page } = cashier;
  // Tells whether the window really closed: true for closed, false when the page asked first. Both
  // events are awaited before the close starts, or a quick one could be missed. Dismissing the
  // question keeps the page open for the rest of the test.
  const isLeft = async () => {
    const asked = page.waitForEvent("dialog").then((dialog) => dialog.dismiss());
    const closed = page.waitForEvent("close");
    void page.close({ runBeforeUnload: true });
    return Promise.race([asked.then(() => false), closed.then(() => true)]);
  };
  await cashier.tapGoods(ROLL);
  await expect.poll(() => cashier.page.getByText("Warten auf TSE…").count()).toBe(0);
  const letTseGo = shop.tse.hold();
  await cashier.press("receipt-action-cash");
  await cashier.press("dialog-cash-checkout-complete");
  expect(await isLeft()).toBe(false);
  letTseGo();
  await cashier.get("panel-receipt-detail").getByText("Summe 0,45 €").waitFor();
  // Has to come last, since the page is gone afterwards.
  expect(await isLeft()).toBe(true);
});

test("who double-clicks presses nothing that the first click has brought there", async () => {
  const [category] = GOODS.find(({ name }) => name === "Baguette")!.path;
  const coffee = GOODS.find(({ name }) => name === "Kaffee zum Mitnehmen")!;
  // The first click brings the options dialog. It must still be open for the confirm below, so the
  // second click may not have pressed anything in it.
  await doubleClick(cashier.get(`catalog-tile-product-${coffee.id}`));
  await cashier.press("dialog-product-options-confirm");
  await lineOf(coffee.name).waitFor();
  await doubleClick(cashier.get(`catalog-tile-category-${category}`));
  await cashier.get("catalog-crumb-1").waitFor();
  // One level deep, not two: the second click did not enter a category that appeared under the
  // pointer.
  await expect(cashier.get("catalog-crumb-2").count()).resolves.toBe(0);
  await cashier.tapGoods(ROLL);
  await cashier.get(`catalog-tile-product-${ROLL.id}`).dblclick();
  // One tap and both clicks of the double click. A tile that stays in place must count each of
  // them.
  await expect.poll(() => lineOf(ROLL.name).textContent()).toContain("3 ×");

  await cashier.press("receipt-action-cash");
  const selecting = cashier.page.evaluate(
    () => new Promise((resolve) => document.addEventListener("selectstart", resolve, { once: true })),
  );
  const isSelecting = selecting.then(() => true);
  await doubleClick(cashier.get("dialog-cash-checkout-complete"));
  await cashier.get("panel-receipt-detail").waitFor();
  // That nothing was selected cannot be awaited, so it is raced against a further round trip to
  // the page. A selection that had begun before would have settled first and given true.
  expect(await Promise.race([isSelecting, cashier.page.evaluate(() => false)])).toBe(false);
});

test("a free line whose price was typed into its name can't be sold for nothing", async () => {
  await cashier.press("catalog-tile-add-__add_line__");
  await cashier.get("receipt-line-name").fill("3,50");
  await cashier.press("dialog-custom-line-add");
  // The typed amount remains a name. The line has no price, and the checkout below is refused for
  // that reason.
  await expect.poll(() => lineOf("3,50").textContent()).toContain("?");
  await cashier.press("receipt-action-cash");
  await cashier.press("dialog-cash-checkout-complete");
  await message('Vor dem Kassieren Preis für "3,50" festlegen').waitFor();
});

test("on a phone the way to pay stays in sight beside a long receipt, its goods and messages, and then the change", async () => {
  await cashier.page.setViewportSize({ width: 390, height: 844 });
  for (const { barcode } of GOODS.filter(({ barcode }) => barcode).slice(0, 20)) await cashier.scan(barcode);
  // Not by clicks: they would scroll to what they press.
  const isPressable = (testId: string) =>
    cashier.get(testId).evaluate((control) => {
      // Takes whatever lies at the middle of the control. Something covering it gives false, and
      // so does a place outside the window, where elementFromPoint returns null.
      const { x, y, width, height } = control.getBoundingClientRect();
      return control.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
  // The browser limits scrollTop to what is possible, so 1e5 means the very end of the page.
  for (const top of [0, 1e5]) {
    await cashier.get("main-view").evaluate((page, scrollTop) => Object.assign(page, { scrollTop }), top);
    expect(await isPressable("receipt-total-smooth")).toBe(true);
    expect(await isPressable("receipt-action-cash")).toBe(true);
  }
  await cashier.scan("4711");
  await cashier.get("main-view").evaluate((page) => Object.assign(page, { scrollTop: 0 }));
  await pay();
  await message('Vor dem Kassieren Preis für "4711" festlegen').waitFor();
  expect(await isPressable("receipt-action-cash")).toBe(true);
  // Removes the line without a price, which would block the payment that follows.
  await lineOf("4711").click();
  await cashier.press("dialog-receipt-line-delete");
  await cashier.payCash();
  const change = await cashier.get("receipt-change").boundingBox();
  const bar = await cashier.get("main-view").boundingBox();
  // The change lies below the upper edge of the view, so it has not been scrolled out at the top.
  expect(change!.y).toBeGreaterThan(bar!.y);
  // The goods rise into the place of the long receipt, all of them.
  await cashier.press("panel-receipt-detail-close");
  await cashier.get("catalog-tile-add-__add_line__").waitFor();
});

/**
 * May stand below a test that uses it, because test bodies run after the whole module has been
 * evaluated.
 */
const pay = async () => {
  await cashier.press("receipt-action-cash");
  await cashier.press("dialog-cash-checkout-complete");
};

/** What the cashier did before the power went; each step goes on where the restarted till stands. */
const MOMENTS: [moment: string, act: () => Promise<unknown>, line?: [at: number, text: string]][] = [
  ["receipt started", () => cashier.press("receipt-nav-start")],
  ["item tapped", () => cashier.tapGoods(ROLL), [0, ROLL.name]],
  ["item scanned", () => cashier.scan(JAM.barcode), [1, JAM.name]],
  ["unknown code scanned", () => cashier.scan("4711"), [2, "4711"]],
  ["line open", () => cashier.press(lineOf("4711"))],
  ["price typed", () => cashier.press(lineOf("4711")).then(() => cashier.typeAmount(250)), [2, "1 × 2,50"]],
  ["cash dialog open", () => cashier.press("receipt-action-cash")],
  ["cash typed", () => cashier.press("receipt-action-cash").then(() => cashier.typeAmount(5_000))],
  ["TSE is signing", pay],
];

// Goes through the moments on one and the same receipt. Each act changes it, the till is
// restarted, and the receipt has to come back with its number and with all lines gathered so far.
test("killed at any moment of a sale, the till shows the receipt as it was, or paid", async () => {
  const lines: string[] = [];
  const restart = async () => {
    await shop.restart();
    takeTill();
  };
  // Does nothing until the signing moment puts the real release in its place, so the loop can call
  // it each time.
  let letTseGo = () => {};
  for (const [moment, act, line] of MOMENTS) {
    const { requests } = shop.tse;
    const isSigning = moment === "TSE is signing";
    if (isSigning) letTseGo = shop.tse.hold();
    const asked = requests.length;
    await act();
    // Only requests made after the act count. The PUT shows that the TSE has been asked, so the
    // restart falls into the signing and not before it.
    if (isSigning) await expect.poll(() => requests.slice(asked).some(({ method }) => method === "PUT")).toBe(true);
    // Writes the text to a fixed position, so "1 × 2,50" replaces "4711" at position 2. Moments
    // without a line expect the receipt unchanged.
    if (line) lines[line[0]] = line[1];
    await restart();
    // Released only after the restart, so the till goes down while its answer is still held back.
    letTseGo();
    await cashier.get("receipt-panel").getByText("R-00001").waitFor();
    await expect(cashier.page.locator('[data-testid^="receipt-line-"]').allTextContents(), moment).resolves.toEqual(
      lines.map((text) => expect.stringContaining(text)),
    );
  }
  await pay();
  await cashier.get("panel-receipt-detail").waitFor();
  // Neither the interrupted checkout nor the repeated one may leave a transaction open in the TSE.
  await expect.poll(() => shop.tse.unit.openTransactions.size, { message: "signed" }).toBe(0);
  // One more restart, so the paid receipt has to come from storage and not from the memory of the
  // page.
  await restart();
  await cashier.press("receipt-nav-last");
  await cashier.get("panel-receipt-detail").getByText("R-00001").waitFor();
});

test("all amounts are in the shop's currency as soon as it is saved", async () => {
  const { page } = cashier;
  await cashier.press("pos-settings");
  await page.getByLabel("Währung").fill("CHF");
  await cashier.press(page.getByRole("button", { name: "Speichern", exact: true }));
  await cashier.press("settings-back");
  await cashier.scan(JAM.barcode);
  // Finds amounts with the word after them, or a euro sign on its own. "3,90 €" and a lone "€"
  // both fail the check for CHF. A page without amounts gives null, which fails as well.
  const readAmounts = async () => (await page.locator("body").innerText()).match(/\d,\d\d\s*\S+|€/g);
  const isSwiss = (amount: string) => amount.endsWith("CHF");
  await message("Summe 3,90 CHF").waitFor();
  expect((await readAmounts())?.every(isSwiss)).toBe(true);
  await cashier.press(lineOf(JAM.name));
  await cashier.get("price-editor-display").waitFor();
  // The same check with the price editor open, and below with the cash dialog, as each shows
  // amounts of its own.
  expect((await readAmounts())?.every(isSwiss)).toBe(true);
  await page.keyboard.press("Escape");
  await cashier.press("receipt-action-cash");
  await cashier.get("dialog-cash-checkout-complete").waitFor();
  expect((await readAmounts())?.every(isSwiss)).toBe(true);
});
