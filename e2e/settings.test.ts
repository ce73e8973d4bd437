/*
 * Works through the settings of a till in a browser: shop data, an own language, themes, the admin
 * PIN and names for screen readers. openSection() starts the till and fills the shared till and
 * page, which the other helpers read, so each test calls it first. Reloading then separates what
 * was stored from what was merely on the screen. Downloads and uploads go through real files and
 * the browser's file chooser.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { findAccessibilityFaults } from "./harness/axe";
import { startTill, type Till } from "./harness/till";

let till: Till;
let page: Page;

// The question mark covers a first start that failed, when there is no till to close yet.
afterEach(() => till?.close());

async function openSection(section: string): Promise<void> {
  till = await startTill();
  page = till.page;
  await page.getByTestId("pos-settings").click();
  await page.getByTestId(`settings-section-${section}`).click();
}

/**
 * Keeps the running till and loads only its page again, so what is still there afterwards was
 * stored.
 */
async function reopenSection(section: string): Promise<void> {
  await page.reload();
  await page.getByTestId("pos-settings").click();
  await page.getByTestId(`settings-section-${section}`).click();
}

const press = (testId: string) => page.getByTestId(testId).click();
const message = (text: string) => page.getByText(text, { exact: true }).waitFor();

async function upload(kind: string, fileText: string): Promise<void> {
  // Waits for the chooser before the click that opens it, or the event could pass unheard.
  const chooser = page.waitForEvent("filechooser");
  await press(`custom-upload-custom-${kind}`);
  await (await chooser).setFiles({ name: "file.json", mimeType: "application/json", buffer: Buffer.from(fileText) });
}

test("the shop's data survive a reload, and a change of language redraws the page but keeps what is typed", async () => {
  await openSection("baseinfo");
  await page.getByLabel("Firma").fill("  Bäckerei Sonnental ");
  // The blank at the end belongs to the prefix and is kept, as "B 001" shows below, while the
  // company name loses its outer blanks.
  await page.getByLabel("Präfix").fill("B ");
  // Even a count of places this large must leave the page able to draw its preview.
  await page.getByLabel("Anzahl Stellen").fill("999999999");
  await page.getByText("B 0").waitFor();
  await page.getByLabel("Anzahl Stellen").fill("3");
  await page.getByLabel("Währung").fill("Taler");
  await press("base-info-save");
  await message("Die Währung hat drei Buchstaben, zum Beispiel EUR.");
  // Accepted with its leading blank and small letters, and shown as EUR once saved, whereas
  // "Taler" was refused.
  await page.getByLabel("Währung").fill(" euro");

  // Whoever leaves without saving is asked, whichever way they go.
  for (const leave of [
    () => press("settings-section-tse"),
    () => press("settings-back"),
    () => page.keyboard.press("Escape"),
  ]) {
    // Staying has to keep the form as it was: the next way out starts from it, and the save after
    // the loop stores its values.
    await leave();
    await press("unsaved-stay");
  }
  await press("base-info-save");
  await message("Gespeichert");
  expect([await page.getByLabel("Firma").inputValue(), await page.getByLabel("Währung").inputValue()]).toEqual([
    "Bäckerei Sonnental",
    "EUR",
  ]);

  // Typed but not saved. The change of language must keep it, and the reload further down must
  // lose it.
  await page.getByLabel("Ort", { exact: true }).fill("Freiburg");
  await press("language-en");
  await page.getByRole("heading", { name: "Settings" }).waitFor();
  expect(await page.getByLabel("City").inputValue()).toBe("Freiburg");
  expect(await page.getByText("Einstellungen").count()).toBe(0);
  expect(await page.locator("html").getAttribute("lang")).toBe("en");

  await reopenSection("baseinfo");
  expect(await page.getByLabel("Company").inputValue()).toBe("Bäckerei Sonnental");
  expect(await page.getByLabel("City").inputValue()).toBe("");
  // Three places with the prefix "B " give "B 001" for the first receipt.
  expect(await page.getByText("Next: ").innerText()).toMatch(/Next: B 001$/);
  expect(till.pageErrors).toEqual([]);
});

test("an own language is edited key by key, saved, loaded, and a bad file changes nothing", async () => {
  await openSection("baseinfo");
  await press("language-custom");
  await press("custom-edit-custom-language");
  const keys = page.getByTestId("custom-language-keys");
  // The list draws just a part of its keys at a time. That is why the test scrolls to the end to
  // see a late key appear.
  expect(await keys.getByRole("button").count()).toBeLessThan(200);
  await keys.evaluate((list) => {
    list.scrollTop = list.scrollHeight;
  });
  await keys.getByText("customerDisplay.tapToCloseReceipt").waitFor();
  await keys.evaluate((list) => {
    // Back to the top, as the row of common.save may not be drawn while the list stands at its
    // end.
    list.scrollTop = 0;
  });

  await page.getByRole("button", { name: "Edit: common.save", exact: true }).click();
  // Blanks alone are refused and the dialog stays open. The next value is accepted and loses its
  // outer blanks.
  await page.getByTestId("custom-key-value").fill("  ");
  await press("custom-key-save");
  await message("Invalid key path");
  await page.getByTestId("custom-key-value").fill(" Sichern ");
  await press("custom-key-save");
  await press("dialog-custom-language-close");
  await expect.poll(() => page.getByTestId("base-info-save").innerText()).toBe("Sichern");

  await press("custom-download-current-custom-language");
  await message("Custom downloaded");
  const file = readFileSync(join(till.downloadsFolder, "orvane-language-custom.json"), "utf8");
  // The file holds the changed key alone and not the whole catalog, because toEqual allows no
  // further keys.
  expect(JSON.parse(file)).toEqual({ orvaneLanguage: 1, catalog: { common: { save: "Sichern" } } });

  await upload("language", "{");
  await message("Invalid JSON");
  // Proper JSON this time, but a number where a text belongs, so it fails at the second check and
  // gets another message.
  await upload("language", '{"common":{"save":5}}');
  await message("Invalid file format");
  // Loads the stored language again, to show that neither bad file has replaced it.
  await reopenSection("baseinfo");
  expect(await page.getByTestId("base-info-save").innerText()).toBe("Sichern");

  await upload("language", file.replace("Sichern", "Ablegen"));
  await expect.poll(() => page.getByTestId("base-info-save").innerText()).toBe("Ablegen");

  await press("custom-edit-custom-language");
  await page.getByRole("button", { name: "Delete: common.save", exact: true }).click();
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  // Without its own text the key falls back to the English one.
  await expect.poll(() => page.getByTestId("base-info-save").innerText()).toBe("Save");
});

test("a theme applies at once and survives a reload; own colours are edited, saved and loaded", async () => {
  await openSection("ui");
  // A function, so that each poll reads anew. The browser reports computed colours as rgb(),
  // whatever notation was entered.
  const background = () =>
    page.getByTestId("settings-screen").evaluate((screen) => getComputedStyle(screen).backgroundColor);
  await press("theme-gruvbox");
  await expect.poll(background).toBe("rgb(40, 40, 40)");
  await press("tile-size-small");
  await reopenSection("ui");
  expect(await background()).toBe("rgb(40, 40, 40)");
  expect(await page.getByTestId("tile-size-small").getAttribute("aria-pressed")).toBe("true");

  await press("theme-custom");
  await press("custom-edit-custom-theme");
  await press("custom-theme-key-background");
  const hex = page.getByTestId("custom-color-hex");
  await hex.fill("#12");
  await press("custom-color-save");
  await message("Gültige Farbe eingeben (z. B. #RRGGBB)");
  await hex.fill("#fa0");
  // The arrow key must write the colour into the field as six capital digits. The typed "#fa0"
  // would not match the pattern below.
  await page.getByRole("slider", { name: "Hue" }).press("ArrowRight");
  const picked = await hex.inputValue();
  expect(picked).toMatch(/^#(?!FA0)[0-9A-F]{6}$/);
  await hex.fill("#fa0");
  await press("custom-color-save");
  // Each digit of the short form counts twice: #fa0 is #ffaa00, hence 255, 170, 0.
  await expect.poll(background).toBe("rgb(255, 170, 0)");

  await press("dialog-custom-theme-close");
  await press("custom-download-current-custom-theme");
  await message("Eigene Farben heruntergeladen");
  const file = readFileSync(join(till.downloadsFolder, "orvane-theme-custom.json"), "utf8");
  const { palette } = JSON.parse(file);
  // The short form is kept, in capitals. The other colours are in the file too, though only one
  // was edited.
  expect(palette).toMatchObject({ background: "#FA0", primary: "#00A070", elevation: { level0: "transparent" } });

  // A bare colour without the structure of the downloaded file is refused, and the colour on the
  // screen stays.
  await upload("theme", JSON.stringify({ background: "#000000" }));
  await message("Ungültiges Dateiformat");
  expect(await background()).toBe("rgb(255, 170, 0)");
  // The downloaded file with one colour exchanged: #FFEEDD gives 255, 238, 221.
  await upload("theme", file.replace("#FA0", "#FFEEDD"));
  await expect.poll(background).toBe("rgb(255, 238, 221)");

  await press("custom-edit-custom-theme");
  await press("custom-theme-key-background");
  await press("custom-color-reset");
  await expect.poll(background).toBe("rgb(238, 244, 243)");
  expect(till.pageErrors).toEqual([]);
});

test("a PIN is never shown again, and guards the settings once their switch is on", async () => {
  await openSection("admin");
  expect(await page.getByTestId("admin-remove-pin").count()).toBe(0);
  await page.getByTestId("admin-pin-input").fill("  ");
  // A PIN of blanks alone can't be saved. The blanks around 4711 are dropped, since the plain
  // digits open the settings later.
  expect(await page.getByTestId("admin-save-pin").isDisabled()).toBe(true);
  await page.getByTestId("admin-pin-input").fill(" 4711 ");
  await press("admin-save-pin");
  await message("Admin-PIN gespeichert");
  // The field is emptied on saving, so the PIN can't be read from it.
  expect(await page.getByTestId("admin-pin-input").inputValue()).toBe("");
  await page.getByTestId("admin-require-settings-switch").getByText("Einstellungen").click();
  await message("Admin-Einstellungen gespeichert");

  // The reload shows that both the PIN and the switch were stored, as the settings now ask before
  // they open.
  await page.reload();
  await press("pos-settings");
  await page.getByTestId("dialog-admin-pin-input").fill("4711");
  await press("dialog-admin-pin-submit");
  await press("settings-section-admin");
  expect(await page.getByTestId("admin-require-settings-switch").getAttribute("aria-checked")).toBe("true");
  await press("admin-remove-pin");
  await message("Admin-PIN entfernt");
  // The switch was still on when the PIN was removed. Without a PIN the settings must open
  // directly, or nobody could get in.
  await page.reload();
  await press("pos-settings");
  await page.getByTestId("settings-screen").waitFor();
});

test("every section and dialog is named for screen readers", async () => {
  await openSection("admin");
  expect(await findAccessibilityFaults(page)).toEqual([]);

  await press("settings-section-baseinfo");
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await press("language-custom");
  await press("custom-edit-custom-language");
  await page.getByRole("button", { name: "Edit: common.save", exact: true }).click();
  // Checked with the key editor on top of the language dialog. Escape closes one of them at a
  // time, so the next check sees the language dialog alone.
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await page.keyboard.press("Escape");
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await page.keyboard.press("Escape");

  await press("settings-section-ui");
  await press("theme-custom");
  await press("custom-edit-custom-theme");
  expect(await findAccessibilityFaults(page)).toEqual([]);
  // The colour editor opens from within the theme dialog, so it gets a check of its own.
  await press("custom-theme-key-primary");
  expect(await findAccessibilityFaults(page)).toEqual([]);
});
