/*
 * Checks in a real browser that a till's data and settings survive being carried elsewhere: as a
 * database file, as a QR code and as a mailed backup. The tests work through the settings pages
 * and then read the SQLite file directly, so that they judge what was stored as well as what is
 * shown. Whatever a test starts is registered in a shared list and closed after it in reverse
 * order.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { chromium, type Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { startMailServer } from "../peers/mail-server";
import { startSyncServer } from "../peers/sync-server";
import { decodePngDataUrlToCanvas } from "../src/printing/render/png-canvas";
import { findAccessibilityFaults } from "./harness/axe";
import { BROWSER } from "./harness/browser";
import { Cashier, listGoods } from "./harness/cashier";
import { screenshot } from "./harness/screenshot";
import { startShop } from "./harness/shop";
import { startTill, type Till } from "./harness/till";

/**
 * Filled by the tests as soon as something runs, so that it is also closed when a later step
 * fails.
 */
const cleanUps: (() => unknown)[] = [];
afterEach(async () => {
  // `splice(0)` empties the list for the next test. Running backwards closes a till before the
  // server it talks to, and the browser before the folder with its film is deleted.
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

/**
 * Starts from the sales view. Within the settings the section's own button is pressed instead, as
 * `pos-settings` belongs to that view.
 */
async function openSection(page: Page, section: string): Promise<void> {
  await page.getByTestId("pos-settings").click();
  await page.getByTestId(`settings-section-${section}`).click();
}

async function choose(page: Page, testId: string, path: string): Promise<void> {
  // The wait must begin before the click, or the event could pass unnoticed. It is therefore
  // awaited only afterwards.
  const chooser = page.waitForEvent("filechooser");
  await page.getByTestId(testId).click();
  await (await chooser).setFiles(path);
}

/**
 * Returns the rows of every table by table name, so that two states of a database can be compared
 * as a whole. Table names cannot be bound as parameters and are put into the query text.
 */
function readTables(path: string): Record<string, unknown[]> {
  const database = new Database(path, { readonly: true });
  const tables = database.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all() as string[];
  const rows = Object.fromEntries(tables.map((table) => [table, database.prepare(`SELECT * FROM ${table}`).all()]));
  database.close();
  return rows;
}

/**
 * Turns the rows of the settings table into one object from key to value.
 */
const readSettings = (folder: string) =>
  Object.fromEntries(
    (readTables(join(folder, "orvane.db")).settings as { key: string; value: string }[]).map(({ key, value }) => [
      key,
      value,
    ]),
  );

test("after export, reset and import the till is as before, and a picture picked as database changes nothing", async () => {
  const shop = await startShop();
  cleanUps.push(shop.close);
  const { page, dataFolder, downloadsFolder, pageErrors } = shop.till;
  const cashier = new Cashier(page);
  const live = join(dataFolder, "orvane.db");
  // Goods with a barcode and without options: one scan is enough to sell them, and no dialog gets
  // in the way.
  const jam = listGoods().find(({ barcode, options }) => barcode && options.length === 0)!;
  await cashier.scan(jam.barcode);
  await cashier.payCash();
  await cashier.press("panel-receipt-detail-close");
  // Leaves a second receipt open, so that the export holds one paid and one unfinished receipt.
  await cashier.scan(jam.barcode);
  // A paid receipt counts once its finish is signed, an open one once its start is. Without this
  // wait a signature could arrive after the export, and the comparisons with the live database
  // would fail.
  const countSigned = () =>
    (readTables(live).receipts as Record<string, unknown>[]).filter(({ status, tse_finish_json, tse_start_json }) =>
      status === "paid" ? tse_finish_json : tse_start_json,
    ).length;
  await expect.poll(countSigned).toBe(2);
  await openSection(page, "importexport");

  await page.getByTestId("database-export").click();
  await page.getByText("Speicherort").waitFor();
  const exported = join(downloadsFolder, "orvane-backup.db");
  const before = readTables(exported);
  expect(before.receipts).toHaveLength(2);

  const picture = join(dataFolder, "bild.png");
  // A few bytes that are no SQLite file are enough to be refused.
  writeFileSync(picture, "\x89PNG");
  await choose(page, "database-import", picture);
  await page.getByText("Diese Datei ist keine Datenbank der Kasse. Es wurde nichts geändert.").waitFor();
  // The refused import must leave every table alone, not just the receipts.
  expect(readTables(live)).toEqual(before);

  await page.getByTestId("database-reset").click();
  await page.getByTestId("database-reset-confirm").click();
  await page.getByTestId("settings-back").click();
  await openSection(page, "importexport");
  await page.getByText("Richten Sie als Nächstes die TSE neu ein").waitFor();
  expect(readTables(live).receipts).toEqual([]);
  await screenshot(page, "database-reset-in-settings");

  // This import runs through without a question, as the emptied till has no receipts that the file
  // lacks. The one further down has to be confirmed.
  await choose(page, "database-import", exported);
  await page.getByText("Datenbank importiert").waitFor();
  await page.getByText("braucht diese hier noch: einen anderen Präfix der Belegnummern").waitFor();
  await screenshot(page, "database-imported");
  expect(readTables(live)).toEqual(before);
  await page.getByTestId("settings-back").click();
  // The unfinished receipt is back on the sales view and can be paid, so the import restored the
  // work at hand as well.
  await page.getByTestId("receipt-panel").getByText(jam.name).first().waitFor();
  await cashier.payCash();
  await cashier.press("panel-receipt-detail-close");
  await cashier.scan(jam.barcode);
  await cashier.payCash();

  await openSection(page, "importexport");
  // By now three receipts are paid. The exported file knows the first as paid and the second as
  // open, and it lacks the third, so the question speaks of 2.
  const paid = readTables(live).receipts;
  // Used twice: the first question is closed and must change nothing, the second is confirmed.
  const askForImport = async () => {
    await choose(page, "database-import", exported);
    await page.getByText("Belege dieser Kasse, die in der Datei fehlen: 2").waitFor();
  };
  await askForImport();
  await screenshot(page, "database-import-question");
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await page.getByTestId("dialog-import-confirm-close").click();
  await page.getByText("Import abgebrochen").waitFor();
  expect(readTables(live).receipts).toEqual(paid);
  await askForImport();
  await page.getByTestId("import-confirm").click();
  await page.getByText("Datenbank importiert").waitFor();
  // Back to the two receipts of the export; the later payment and the third receipt are gone.
  expect(readTables(live).receipts).toHaveLength(2);
  await page.getByTestId("settings-back").click();
  await cashier.press("receipt-action-park");
  await cashier.scan(jam.barcode);
  // The database holds two receipts, yet the next is number 4 and not 3: R-00003 was given out
  // before the import and must not be used again.
  await page.getByTestId("receipt-panel").getByText("R-00004").waitFor();
  expect(pageErrors).toEqual([]);
});

/** A video of one picture, as Chromium's simulated camera shows it. */
function filmPng(path: string, film: string): void {
  const [width, height] = [1280, 720];
  // The picture is read from disk and decoded to pixels, as the film needs raw brightness values
  // and not PNG data.
  const png = decodePngDataUrlToCanvas(readFileSync(path).toString("base64"));
  const { data } = png.getContext()!.getImageData();
  const light = Buffer.alloc(width * height, 200);
  // Centres the picture, halves rounded down. It has to fit into 1280 × 720, since a larger one
  // would give negative offsets and land in the wrong places.
  const [left, top] = [(width - png.width) >> 1, (height - png.height) >> 1];
  for (let y = 0; y < png.height; y++) {
    // Takes the first of the four bytes of each pixel as brightness, which is enough for a black
    // and white code.
    for (let x = 0; x < png.width; x++) light[(top + y) * width + left + x] = data[(y * png.width + x) * 4]!;
  }
  // Two colour planes at a quarter of the size each make half as many bytes as the brightness
  // plane: 460,800 after 921,600. The value 128 means no colour.
  const colour = Buffer.alloc((width * height) / 2, 128);
  // One header and one frame at ten frames per second, with the brightness first and the colour
  // planes after it.
  writeFileSync(film, Buffer.concat([Buffer.from(`YUV4MPEG2 W${width} H${height} F10:1\nFRAME\n`), light, colour]));
}

/**
 * Feeds settings in as JSON text through the chooser that also takes the picture of a code. The
 * import section must be open, and nothing is applied yet: the caller presses the button for that.
 */
async function loadQrSettings({ page, dataFolder }: Till, settings: object): Promise<void> {
  const file = join(dataFolder, "qr.json");
  writeFileSync(file, JSON.stringify({ orvanesettings: 1, ...settings }));
  await page.getByTestId("settings-qr-import").click();
  await choose(page, "settings-qr-file", file);
}

test("settings travel as a QR code, read from its picture and by the camera", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kolvani-"));
  // Registered first and therefore run last, when the browser that reads the film from this folder
  // has been closed.
  cleanUps.push(() => rmSync(folder, { recursive: true }));
  const source = await startTill();
  cleanUps.push(source.close);
  await openSection(source.page, "baseinfo");
  // Umlauts, an eszett and an ampersand show whether the text passes through the code unharmed.
  await source.page.getByLabel("Firma").fill("Bäckerei Ährengold & Söhne");
  await source.page.getByTestId("base-info-save").click();
  await source.page.getByTestId("settings-section-importexport").click();
  await source.page.getByTestId("settings-qr-export").click();
  await source.page.getByTestId("settings-qr-code").waitFor();
  expect(await findAccessibilityFaults(source.page)).toEqual([]);
  await source.page.getByTestId("settings-qr-share").click();
  await source.page.getByText("Speicherort:").waitFor();
  const code = join(source.downloadsFolder, "orvane-settings-qr.png");

  const film = join(folder, "code.y4m");
  // The film has to exist before the browser starts, because its path is one of the launch
  // arguments.
  filmPng(code, film);
  // The flags replace the camera with the film and grant access to it without a prompt that nobody
  // would answer.
  const browser = await chromium.launch({
    ...BROWSER,
    args: [
      ...BROWSER.args,
      "--use-fake-device-for-media-stream",
      "--use-fake-ui-for-media-stream",
      `--use-file-for-fake-video-capture=${film}`,
    ],
  });
  cleanUps.push(() => browser.close());
  // Each way gets a fresh till, so the second cannot pass on the settings that the first has
  // stored.
  for (const load of ["file", "scan"]) {
    const target = await startTill({ browser });
    cleanUps.push(target.close);
    await openSection(target.page, "importexport");
    await target.page.getByTestId("settings-qr-import").click();
    if (load === "file") await choose(target.page, "settings-qr-file", code);
    else await target.page.getByTestId("settings-qr-scan").click();
    await target.page.getByTestId("settings-qr-group-baseinfo").waitFor();
    await screenshot(target.page, `settings-qr-${load}`);
    await target.page.getByTestId("settings-qr-apply").click();
    await target.page.getByText("Einstellungen aus QR importiert").waitFor();
    expect(readSettings(target.dataFolder).company).toBe("Bäckerei Ährengold & Söhne");
    expect(target.pageErrors).toEqual([]);
  }
});

test("a QR code that leads to another server gets that one no login, and a wrong value is named", async () => {
  const own = await startSyncServer();
  const foreign = await startSyncServer();
  const shop = await startShop({ syncServer: own });
  cleanUps.push(own.close, foreign.close, shop.close);
  const { page, dataFolder, pageErrors } = shop.till;
  // Waits until the till has really talked to its own server; the redirect below is then tried on
  // a connection in use.
  await expect.poll(() => own.requests.length).toBeGreaterThan(0);
  await openSection(page, "importexport");
  // A port goes up to 65,535, so this one must be refused with the name of the setting.
  await loadQrSettings(shop.till, { smtpport: 99999999 });
  await page.getByTestId("settings-qr-apply").click();
  await page.getByText("falschen Wert für „smtpport“: Gültigen Port eingeben").waitFor();
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await screenshot(page, "settings-qr-wrong-value");
  await page.keyboard.press("Escape");

  const { url, caCertificate: synccert } = foreign;
  // Host, port and certificate lead to a server that does run, so a till that sent its login there
  // would show up in that server's requests.
  await loadQrSettings(shop.till, { synchost: "localhost", syncport: new URL(url).port, synccert });
  await page.getByTestId("settings-qr-apply").click();
  await page.getByText("Einstellungen aus QR importiert").waitFor();
  await page.getByTestId("settings-section-sync").click();
  await page.getByTestId("sync-pair").waitFor();
  await screenshot(page, "settings-qr-other-server");
  // No request at all may have reached the other server. The stored token is emptied as well, and
  // the page offers pairing again.
  expect(foreign.requests).toEqual([]);
  expect(readSettings(dataFolder)).toMatchObject({ synchost: "localhost", syncauthtoken: "" });
  expect(pageErrors).toEqual([]);
});

test("a settings QR code tells what card payments still need, and its language waits for a tap", async () => {
  const till = await startTill();
  cleanUps.push(till.close);
  const { page } = till;
  await openSection(page, "importexport");
  await loadQrSettings(till, { sumupmerchantcode: "MDEMO123", sumupapikey: "sup_sk_1", language: "en" });
  // The hint appears before the settings are applied, while the cashier can still decide.
  await page.getByText("einmal speichern und ein Terminal koppeln").waitFor();
  await screenshot(page, "settings-qr-sumup");
  await page.getByTestId("settings-qr-apply").click();
  await page.getByTestId("settings-section-baseinfo").click();
  // After applying, English is marked as chosen while the labels are still German; the tap below
  // switches them.
  expect(await page.getByTestId("language-en").getAttribute("aria-pressed")).toBe("true");
  await page.getByText("Belegnummern", { exact: true }).waitFor();
  await screenshot(page, "settings-qr-language");
  await page.getByTestId("language-en").click();
  await page.getByText("Receipt numbers", { exact: true }).waitFor();
  // Back to German, so that the second round shows the other way: there, saving the base data
  // brings the new language without a tap on it.
  await page.getByTestId("language-de").click();
  await page.getByTestId("settings-section-importexport").click();
  await loadQrSettings(till, { language: "en" });
  await page.getByTestId("settings-qr-apply").click();
  await page.getByTestId("settings-section-baseinfo").click();
  await page.getByTestId("base-info-save").click();
  await page.getByText("Receipt numbers", { exact: true }).waitFor();
});

test("a test mail goes out with what stands in the fields, and a refused login says what to do", async () => {
  const mail = await startMailServer();
  cleanUps.push(mail.close);
  const till = await startTill({ deployment: mail.deployment });
  cleanUps.push(till.close);
  const { page } = till;
  await openSection(page, "email");
  // The keys are the endings of the fields' test ids, which lets the loop below fill them all by
  // name.
  const fields = { emailSender: "kasse@laden.example", smtpHost: mail.host, smtpPort: "587", smtpUser: mail.user };
  const receivers = { backupEmailReceiver: "buero@laden.example" };
  // The password is trimmed here on purpose, which makes the server refuse the first attempt.
  for (const [name, text] of Object.entries({ ...fields, smtpPassword: mail.password.trim(), ...receivers })) {
    await page.getByTestId(`email-${name}`).fill(text);
  }
  // Nothing has been saved before this press, so the mail must use what stands in the fields.
  await page.getByTestId("email-test-backup").click();
  await page.getByText("Der Mailserver lehnt die Anmeldung ab.").waitFor();
  await screenshot(page, "email-failure");
  // Blanks belong to this password.
  await page.getByTestId("email-smtpPassword").fill(mail.password);
  await page.getByTestId("email-test-backup").click();
  await page.getByText("orvane-backup-slim.db per E-Mail gesendet").waitFor();
  const [received] = mail.mails;
  expect(received).toMatchObject({ subject: "Kolvani Datenbanksicherung", receivers: ["buero@laden.example"] });
  const { content } = received!.attachments[0]!;
  // The mailed copy leaves the shop, so the password just typed must not be found anywhere in its
  // bytes.
  expect(content.includes(mail.password)).toBe(false);

  const copy = join(till.dataFolder, "copy.db");
  writeFileSync(copy, content);
  await page.getByTestId("settings-section-importexport").click();
  // Importing the attachment shows that it is a database the till accepts; the notice afterwards
  // asks for the TSE to be set up again.
  await choose(page, "database-import", copy);
  await page.getByText("Richten Sie als Nächstes die TSE neu ein.").waitFor();
  await screenshot(page, "database-imported-mail");
  expect(till.pageErrors).toEqual([]);
});
