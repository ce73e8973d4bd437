/*
 * Tries the receipt panel by itself, in a gallery scene that is set up through the query. What the
 * panel asks of its screen is written line by line into a log element, and many tests compare that
 * log with the requests they expect. Some look only at its last lines; those that compare all of
 * it also show that nothing else was asked, so an extra step in such a test can change its result.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { SCANNER_PAUSE_MS } from "../src/widgets/scanner-pace";
import { findAccessibilityFaults } from "./harness/axe";
import { Cashier } from "./harness/cashier";
import { prepareGallery } from "./harness/gallery";
import { typeAsScanner } from "./harness/input";

const openGallery = prepareGallery();
const openReceipt = (query: string, options = {}) => openGallery(`scene=receipt&${query}`, options);

/** What the panel asked of its screen, one request a line. */
const readLog = async (page: Page) => ((await page.getByTestId("log").textContent()) ?? "").split("\n");

/**
 * Presses one key per character. The comma's button is named "Dezimalkomma", and exact keeps "1"
 * from also matching longer names that contain it.
 */
const pressKeys = async (page: Page, keys: string, press: "click" | "tap") => {
  for (const key of keys)
    await page.getByRole("button", { name: key === "," ? "Dezimalkomma" : key, exact: true })[press]();
};

// A rebate leaves 1.012, and a cashier can't be asked for more than the 1.01 on the screen.
test.each<{ how: string; enter: (page: Page, keys: string) => Promise<void> }>([
  { how: "mouse", enter: (page, keys) => pressKeys(page, keys, "click") },
  { how: "touch", enter: (page, keys) => pressKeys(page, keys, "tap") },
  { how: "keyboard", enter: (page, keys) => page.keyboard.type(keys) },
])("cash given by $how is compared to the cent", async ({ how, enter }) => {
  const page = await openReceipt("lines=1&price=1.15&rebate=12", { hasTouch: how === "touch" });
  const press = (testId: string) => page.getByTestId(testId)[how === "touch" ? "tap" : "click"]();
  const dialog = page.getByTestId("dialog-cash-checkout");
  const complete = page.getByTestId("dialog-cash-checkout-complete");
  await press("receipt-action-cash");
  expect(await complete.isEnabled()).toBe(true);
  // Before any key, the sale can be completed. 1 is less than 1.01, so the button goes off and a
  // dash stands for the change; 1,01 is enough, though it is below the unrounded 1.012.
  await enter(page, "1");
  expect(await complete.isEnabled()).toBe(false);
  await dialog.getByText("—").waitFor();
  await enter(page, ",01");
  expect(await complete.isEnabled()).toBe(true);
  await enter(page, "9");
  await dialog.getByRole("button", { name: "Preis löschen" }).click();
  await enter(page, "20");
  await dialog.getByText("18,99 €").waitFor();
  await press("dialog-cash-checkout-complete");
  expect(await dialog.count()).toBe(0);
  // Only the last three requests matter: 20 given less 1.01 leaves 18.99, the cash is handed on,
  // and the display is switched off after it.
  await expect
    .poll(async () => (await readLog(page)).slice(-3))
    .toEqual([
      '"display" {"visible":true,"total":1.01,"amountGiven":20,"change":18.99}',
      '"cash" 20',
      '"display" {"visible":false}',
    ]);
});

test("after a press beside the keys, digits still reach the cash given", async () => {
  const page = await openReceipt("lines=3");
  await page.getByTestId("receipt-action-cash").click();
  const keypad = (await page.getByTestId("price-editor-keypad").boundingBox())!;
  // This spot lies 5 pixels inside the keypad's lower right corner, beside the keys. If this press
  // or the one on the title bar kept the focus, a 7 would be lost and the amount would not reach
  // 77,00 €.
  await page.mouse.click(keypad.x + keypad.width - 5, keypad.y + keypad.height - 5);
  await page.keyboard.type("7");
  await page.getByTestId("pos-dialog-title-bar").click();
  await page.keyboard.type("7");
  await page.getByRole("dialog").getByText("77,00 €").waitFor();
});

test("a turned tablet keeps the open dialog and what was typed into it, with every key in sight", async () => {
  const page = await openReceipt("lines=3", { viewport: { width: 1024, height: 700 } });
  await page.getByTestId("receipt-action-cash").click();
  await page.keyboard.type("500");
  const complete = page.getByTestId("dialog-cash-checkout-complete");
  // No box counts as infinitely far right, so the poll goes on instead of passing while the button
  // isn't laid out.
  const getRightEdge = async () => {
    const box = await complete.boundingBox();
    return box ? box.x + box.width : Number.POSITIVE_INFINITY;
  };
  for (const size of [
    { width: 700, height: 1024 },
    { width: 390, height: 844 },
    { width: 844, height: 390 },
  ]) {
    await page.setViewportSize(size);
    await expect.poll(getRightEdge).toBeLessThan(size.width);
    await page.getByRole("dialog").getByText("500,00 €").waitFor();
  }
  await complete.click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
});

test("each change of a line goes to the receipt at once; without a price key it stays unpriced", async () => {
  const page = await openReceipt("lines=4");
  const line = page.getByRole("button", { name: "Geschenkkorb nach Wunsch bearbeiten" });
  await line.click();
  // x is no price key. The log compared below starts with the quantity, so this press must leave
  // no request.
  await page.keyboard.type("x");
  await page.getByRole("button", { name: "Menge verringern" }).click();
  await page.getByRole("button", { name: "Menge erhöhen" }).click();
  await page.getByRole("button", { name: "Rabatt erhöhen" }).click();
  await page.keyboard.type("25");
  await page.getByRole("radio", { name: "7 Prozent Steuer" }).click();
  await page.getByTestId("receipt-line-name").fill("");
  await page.getByText("Bitte einen Namen eingeben.").waitFor();
  await page.getByTestId("receipt-line-name").fill("Korb");
  // A line that isn't an update keeps its prefix and makes JSON.parse throw, so the log may hold
  // nothing else.
  const patches = (await readLog(page)).map((entry) => JSON.parse(entry.replace('"update" ', "")));
  // The quantity goes to -1 and straight back to 1, never through 0. Each digit is a request of
  // its own, so 25 arrives as 2 and then 25.
  expect(patches).toEqual([
    { qty: -1 },
    { qty: 1 },
    { rebatePct: 1 },
    { price: 2 },
    { price: 25 },
    { taxRate: 7 },
    { name: "" },
    { name: "Korb" },
  ]);
  await page.getByTestId("dialog-receipt-line-close").click();
  const renamed = page.getByRole("button", { name: "Korb bearbeiten" });
  // 25 less the 1 percent rebate is 24.75.
  await renamed.getByText("24,75 €", { exact: true }).waitFor();
  // Nothing is sold without a name.
  await renamed.click();
  await page.getByTestId("receipt-line-name").fill("");
  await page.keyboard.press("Escape");
  await renamed.waitFor();
});

test("a change that is refused doesn't stay in the line's editor", async () => {
  const page = await openReceipt("lines=1&price=10&refusing");
  await page.locator("[data-testid^=receipt-line-]").first().click();
  const dialog = page.getByRole("dialog");
  const amount = dialog.getByTestId("price-editor-display").locator("input");
  await page.getByRole("button", { name: "Menge verringern" }).click();
  // After each refusal the editor is back at 10, and the next digit starts anew: the requests are
  // 9 and then 8, where a kept 9 would have led to 98.
  for (const key of ["9", "8"]) {
    await page.keyboard.type(key);
    expect(await amount.inputValue()).toBe("10,00 €");
  }
  expect((await readLog(page)).slice(-3)).toEqual([
    '"update" {"qty":-1}',
    '"update" {"price":9}',
    '"update" {"price":8}',
  ]);
  await dialog.getByText("1", { exact: true }).first().waitFor();
  expect(await dialog.getByText("-1", { exact: true }).count()).toBe(0);
});

test("a code scanned into an amount or a name is taken back, also from a line without a price", async () => {
  const page = await openReceipt("lines=4");
  const scan = () => typeAsScanner(page, "4006381333931\n");
  await page.getByRole("button", { name: "Geschenkkorb nach Wunsch bearbeiten" }).click();
  await scan();
  // The last request has to undo what the code's digits did to the price. For a line without one
  // that means null, not 0.
  await expect.poll(async () => (await readLog(page)).at(-1)).toBe('"update" {"price":null}');
  await page.getByTestId("receipt-line-name").fill("Korb");
  await scan();
  await expect.poll(async () => (await readLog(page)).at(-1)).toBe('"update" {"name":"Korb"}');
  await page.getByTestId("dialog-receipt-line-close").click();
  await page.getByTestId("receipt-action-cash").click();
  // A pause has to follow, or the 77 could be taken for the start of the scanned code and removed
  // with it.
  await page.keyboard.type("77");
  // A scanner's own pause is shorter.
  await page.waitForTimeout(SCANNER_PAUSE_MS);
  await scan();
  await page.getByRole("dialog").getByText("77,00 €").waitFor();
  // The scanner's Enter must not take the focus away from the amount.
  await page.keyboard.type("5");
  await page.getByRole("dialog").getByText("775,00 €").waitFor();
});

test("a free line starts the same each time, with the name ready to be typed over", async () => {
  const page = await openReceipt("lines=0");
  // The first pass adds a line, the second ends at an empty name, where adding is off. Both must
  // start from "Artikel", so nothing of the first entry may be left over.
  for (const name of ["  Strauß ", ""]) {
    await page.getByTestId("free").click();
    const field = page.getByTestId("receipt-line-name");
    expect(await field.inputValue()).toBe("Artikel");
    // The focus is polled because it may come after the dialog. The name has to be selected too,
    // or "Korb" would extend "Artikel" instead of replacing it.
    await expect.poll(() => field.evaluate((input) => input === document.activeElement)).toBe(true);
    await page.keyboard.type("Korb");
    expect(await field.inputValue()).toBe("Korb");
    await field.fill(name);
    await page.getByTestId("price-editor-keyboard").pressSequentially("12,5");
    const add = page.getByTestId("dialog-custom-line-add");
    if (name) await add.click();
    else expect(await add.isEnabled()).toBe(false);
  }
  await page.getByTestId("dialog-custom-line-close").click();
  expect(await page.getByRole("button", { name: "Strauß bearbeiten", exact: true }).textContent()).toContain("12,50");
});

test("options come in the order of the list, whatever was ticked first", async () => {
  const page = await openReceipt("lines=0");
  await page.getByTestId("options").click();
  // Row 2 is pressed twice and so ends unticked. Rows 1 and 0 remain, pressed in that order, yet
  // the log gives row 0's "Hafermilch" first.
  for (const row of [1, 2, 0, 2]) await page.getByTestId(`product-option-row-${row}`).click();
  await page.getByTestId("dialog-product-options-confirm").click();
  expect(await readLog(page)).toEqual(['["Hafermilch","Espresso-Shot"]']);
  await page.getByTestId("options").click();
  expect(await page.getByRole("checkbox", { checked: true }).count()).toBe(0);
});

test("a listed customer can be chosen by anybody, a new number only by the administrator", async () => {
  const page = await openReceipt("lines=1&pin=1234&customers=5000");
  const search = page.getByTestId("assign-customer-search");
  const assignTyped = page.getByTestId("dialog-assign-customer-typed");
  await page.getByTestId("receipt-assign-customer").click();
  // A customer in the list shows a "·" before the number. None may appear here, as number and name
  // have to fit the same customer; 14322 with "nowak zof" does find one below.
  await search.fill(" 14321 NOWAK ");
  expect(await page.getByTestId("dialog-assign-customer").getByText("·").count()).toBe(0);
  await search.fill("nowak");
  await page.getByRole("button", { name: "Nummer „nowak“ zuweisen" }).waitFor();
  await search.fill("14322 nowak zof");
  await page.getByRole("button", { name: "Zofia Nowak · 14322" }).click();
  await page.getByText("Kunde 14322").waitFor();

  await page.getByTestId("receipt-assign-customer").click();
  await search.fill(" N-1 ");
  expect(await assignTyped.isEnabled()).toBe(false);
  // The gallery page has this function on window, and the PIN is the one from the query. The
  // dialog stays open meanwhile, so its button has to follow the change of rights.
  await page.evaluate(() => (window as unknown as { elevateToAdmin: (pin: string) => void }).elevateToAdmin("1234"));
  await assignTyped.click();
  await page.getByText("Kunde N-1").waitFor();

  await page.getByTestId("receipt-assign-customer").click();
  await new Cashier(page).holdAndConfirm("dialog-deliver-invoice");
  // Assigning customers leaves nothing in this log, so the invoice is its only line.
  expect(await readLog(page)).toEqual(['"invoice"']);
});

test("a new line comes into sight on a long receipt, above the total", async () => {
  const page = await openReceipt("lines=200");
  await page.getByTestId("add").click();
  const [line, total] = [page.locator("[data-testid^=receipt-line-]").last(), page.getByTestId("receipt-total-smooth")];
  await expect
    .poll(async () => {
      // Both boxes are read anew at each poll, as the list may still be scrolling. The line is in
      // sight once its lower edge is at or above the total's upper edge.
      const [lineBox, totalBox] = [await line.boundingBox(), await total.boundingBox()];
      return lineBox!.y > 0 && lineBox!.y + lineBox!.height <= totalBox!.y;
    })
    .toBe(true);
});

test("every key and button of the dialogs is in sight without scrolling", async () => {
  const windows: [width: number, height: number, ...openers: string[]][] = [
    [1024, 600, "receipt-action-cash", "free"],
    [750, 840, "receipt-action-cash", "free"],
    [390, 800, "receipt-action-cash", "free"],
    [740, 360, "receipt-action-cash"],
  ];
  for (const [width, height, ...openers] of windows) {
    const page = await openReceipt("lines=1", { viewport: { width, height } });
    for (const opener of openers) {
      await page.getByTestId(opener).click();
      // For each part inside the dialog that can scroll, this is the height hidden from sight: 0
      // when the content fits, 40 when 640 pixels of content have 600.
      const hidden = await page
        .getByRole("dialog")
        .evaluate((dialog) =>
          [...dialog.querySelectorAll("*")]
            .filter((part) => /auto|scroll/.test(getComputedStyle(part).overflowY))
            .map((part) => part.scrollHeight - part.clientHeight),
        );
      // Math.max of an empty list is -Infinity, so this also fails when a dialog has no scrollable
      // part at all.
      expect(Math.max(...hidden), `${opener} at ${width} x ${height}`).toBe(0);
      await page.keyboard.press("Escape");
    }
  }
});

test("panel and dialogs can be used without seeing them", async () => {
  const page = await openReceipt("lines=5&customer");
  // The text goes into the failure message and tells which dialog was being checked.
  const check = async (what: string) => expect(await findAccessibilityFaults(page), what).toEqual([]);
  await check("panel");
  for (const testId of ["receipt-action-cash", "receipt-assign-customer", "free", "options"]) {
    await page.getByTestId(testId).click();
    await check(testId);
    // The open dialog has to go before the next opener is pressed.
    await page.keyboard.press("Escape");
  }
  await page.getByRole("button", { name: "Laugenbrezel bearbeiten" }).click();
  await check("line");
});
