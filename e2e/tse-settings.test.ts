/*
 * Drives the settings form for the TSE in a real browser, against peers that play a cloud TSE and
 * a printer with a TSE. Each test starts its own till through `openForm`, which also sets the
 * `page` that the short helpers read, so none of them works before it. The cloud peer lives for
 * the whole run, as its certificate goes into every till. The tests compare what the form shows
 * with the peers' own state and with the files in the till's downloads, and take pictures on the
 * way.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { type CloudTsePeer, startCloudTse } from "../peers/cloud-tse";
import { type PrinterTsePeer, startPrinterTse } from "../peers/printer-tse";
import { openTillFolder } from "../peers/till-folder";
import { closeDatabase } from "../src/storage/database";
import {
  type EpsonPrinterConfig,
  normalizeEpsonPrinterConfig,
  savePrinterSettings,
} from "../src/storage/settings/printer";
import { saveTseSettings } from "../src/storage/settings/tse";
import { findAccessibilityFaults } from "./harness/axe";
import { type Size, screenshot } from "./harness/screenshot";
import { startTill, type Till } from "./harness/till";

const SIZES: Size[] = [
  { width: 1280, height: 800 },
  { width: 800, height: 1280 },
  { width: 800, height: 450 },
  { width: 390, height: 844 },
];

let cloud: CloudTsePeer;
let printer: PrinterTsePeer;
let till: Till;
let page: Page;

beforeAll(async () => {
  cloud = await startCloudTse();
});

afterEach(async () => {
  // The first test has no printer, and a test may fail before its till has started, hence the
  // `?.`.
  await till?.close();
  await printer?.close();
});

afterAll(() => cloud?.close());

const press = (testId: string) => page.getByTestId(testId).click();
const pressButton = (name: string) => page.getByRole("button", { name, exact: true }).click();
const fill = (label: string, text: string) => page.getByRole("textbox", { name: label, exact: true }).fill(text);
/**
 * Waits until the text is visible and fails at the time limit, so a bare call is a check in
 * itself. The same text may stand in several places: the first will do.
 */
const message = (text: string | RegExp) => page.getByText(text, { exact: true }).first().waitFor();

const PINS = { puk: "123456", adminPin: "11111", timeAdminPin: "22222" };

/** Stored behind the till's back, then the page starts anew. */
async function openFormWithPrinters(addresses: Record<string, string>, port: number): Promise<void> {
  // Has to come first: it starts the till, and only then is there a data folder to write to.
  await openForm();
  openTillFolder(till.dataFolder);
  // The name serves as id too; as keys of one object, the names can't clash.
  savePrinterSettings({
    printers: Object.entries(addresses).map(([name, ip]) =>
      normalizeEpsonPrinterConfig({ id: name, name, transport: "network", ip }),
    ) as EpsonPrinterConfig[],
  });
  saveTseSettings({ epsonPort: String(port) });
  // This process lets go of the till's database before the page reads the new settings.
  closeDatabase();
  await page.reload();
  await press("pos-settings");
  await press("settings-section-tse");
}

async function openForm(): Promise<void> {
  till = await startTill({ deployment: { tseCaCertificate: cloud.caCertificate } });
  page = till.page;
  await press("pos-settings");
  await press("settings-section-tse");
}

/**
 * Checks accessibility at the size that the page has now; `sizes` counts for the pictures alone.
 */
async function checkLook(name: string, sizes = SIZES): Promise<void> {
  expect(await findAccessibilityFaults(page), name).toEqual([]);
  await screenshot(page, `tse-${name}`, sizes);
}

const savedArchive = () => readdirSync(till.downloadsFolder).find((name) => name.endsWith(".tar"));

test("a cloud TSE is bound, read, used for a free text and an open transaction, and unbound", async () => {
  await openForm();
  await message(/^Drucker-IP unter Einstellungen/);
  await checkLook("no-printer");

  const { hostname, port } = new URL(cloud.url);
  await pressButton("Cloud-TSE");
  // One above the highest port, 65535. The empty PIN is reported along with it, the missing host
  // only on the next try, when the other fields are filled.
  await fill("TSE-Server-Port", "65536");
  await pressButton("Speichern & verbinden");
  await message("Gültigen Port eingeben (1–65535)");
  await message("EAS-Code (Bind-PIN) ist erforderlich");
  expect(await page.getByText("TSE-Server-Host ist erforderlich").count()).toBe(0);
  await checkLook("cloud-errors");
  // The blanks around port and host are meant: binding must succeed in spite of them.
  await fill("TSE-Server-Port", ` ${port} `);
  await fill("EAS-Code (Bind-PIN)", "1");
  await fill("Kassen-Seriennummer", "KASSE-1");
  await pressButton("Speichern & verbinden");
  await message("TSE-Server-Host ist erforderlich");
  await fill("TSE-Server-Host", ` ${hostname} `);
  await pressButton("Speichern & verbinden");
  await page.getByText("Die Cloud-TSE lehnt die Anmeldung ab").waitFor();
  await fill("EAS-Code (Bind-PIN)", cloud.bindPin);
  await pressButton("Speichern & verbinden");
  // The bound form shows the PIN as dots, one for each character.
  await message("•".repeat(cloud.bindPin.length));

  const serial = cloud.unit.serial.toString("hex").toUpperCase();
  await message(serial);
  await pressButton("PEM anzeigen");
  await page.getByText("-----BEGIN CERTIFICATE-----").waitFor();
  // Started at the unit itself, past the till. The till can learn of this open transaction only by
  // asking for the status, so the button has to be pressed before the list shows it.
  const { transactionNumber } = cloud.unit.start("KASSE-1", "Kassenbeleg-V1", "", "R-LEFT");
  await pressButton("Status aktualisieren");
  await message("Offene Transaktionen (1)");
  await checkLook("cloud-bound");
  await press(`tse-finalize-zero-${transactionNumber}`);
  await expect.poll(() => page.getByText("R-LEFT").count()).toBe(0);
  // The row's disappearance alone would not prove it: the unit must have closed the transaction as
  // well.
  expect(cloud.unit.openTransactions.size).toBe(0);

  // From here the peer drops what it gets. The fault has to be lifted again before the free text
  // is signed below.
  cloud.setFaults({ drop: true });
  await pressButton("Status aktualisieren");
  await message(/^Cloud-TSE nicht erreichbar/);
  cloud.setFaults({});

  const processData = page.getByTestId("tse-custom-sig-process-data-input");
  // Sent empty at first: that must give a message in place of a signature.
  await press("tse-custom-sig-submit-btn");
  await message("Bitte einen Text für processData eingeben.");
  await processData.fill("Schublade geöffnet");
  await processData.press("Enter");
  const result = page.getByTestId("tse-custom-sig-result");
  await result.getByText("(Schublade geöffnet)").waitFor();
  // The field is emptied after a signature, so a second Enter can't sign the same text again.
  expect(await processData.inputValue()).toBe("");
  expect(cloud.unit.log.at(-1)).toMatchObject({ processType: "SonstigerVorgang", processData: "Schublade geöffnet" });
  await result.scrollIntoViewIfNeeded();
  await checkLook("signed");

  await press("tse-unbind");
  await checkLook("disconnect");
  // Closing the dialog must not unbind: the serial number has to be there still. Only the confirm
  // button does it.
  await press("dialog-tse-disconnect-close");
  await message(serial);
  await press("tse-unbind");
  await press("tse-disconnect-confirm");
  await page.getByLabel("TSE-Server-Host", { exact: true }).waitFor();
  // The register's serial number outlives the unbinding, so the till can be bound again under the
  // same name.
  expect(await page.getByLabel("Kassen-Seriennummer", { exact: true }).inputValue()).toBe("KASSE-1");
  expect(till.pageErrors).toEqual([]);
});

test("a printer's new TSE is chosen, set up, exported, set to the right time and disconnected", async () => {
  printer = await startPrinterTse();
  // Only "Theke" leads to the peer. The form starts with the other printer, which nobody answers
  // for, and that brings the message about the unreachable one.
  await openFormWithPrinters({ "Küche im ersten Obergeschoss": "127.0.0.2", Theke: printer.host }, printer.port);
  await message(`Drucker auf Port ${printer.port} nicht erreichbar`);
  await checkLook("printer-offline");
  await page.setViewportSize({ width: 390, height: 844 });
  // The long name must not push its button out of the card on a narrow window: the button's right
  // edge, `x + width`, has to lie left of the card's.
  const longButton = await page.getByRole("button", { name: /^Küche/ }).boundingBox();
  const card = await page.getByTestId("epson-tse-section").boundingBox();
  expect(longButton!.x + longButton!.width).toBeLessThan(card!.x + card!.width);
  await page.setViewportSize({ width: 1280, height: 800 });
  await pressButton(`Theke (${printer.host})`);
  await message("Epson-TSE erkannt");

  await press("epson-tse-activate-btn");
  await message("PUK ist für die Ersteinrichtung einer nicht initialisierten TSE erforderlich");
  await checkLook("printer-errors");
  await page.getByTestId("epson-tse-client-id").fill(" KASSE-2 ");
  await page.getByTestId("epson-tse-puk").fill(PINS.puk);
  await page.getByTestId("epson-tse-admin-pin").fill(PINS.adminPin);
  await page.getByTestId("epson-tse-time-admin-pin").fill(PINS.timeAdminPin);

  // Unplugged while it is being set up: the new PINs are in force, and the till must still know them.
  printer.setDelay(300);
  await press("epson-tse-activate-btn");
  // First wait until the set-up has reached the printer, then until another call follows it.
  // Closing the peer now hits the till after the new PINs took effect but before it has finished.
  // The delay of 300 ms keeps each call the last one long enough to be seen.
  await expect.poll(() => printer.calls.at(-1)).toBe("SetUp");
  await expect.poll(() => printer.calls.at(-1)).not.toBe("SetUp");
  await printer.close();
  await message("The printer closed the connection");
  await message(`Drucker auf Port ${printer.port} nicht erreichbar`);
  // The same unit on the same port: the printer comes back with the PINs and the state that it had
  // when it went away.
  printer = await startPrinterTse({ port: printer.port, unit: printer.unit });
  await press("epson-tse-probe-btn");
  // A wrong PIN costs one of the tries that the TSE allows, and the form must tell how many are
  // left.
  await page.getByTestId("epson-tse-admin-pin").fill("99999");
  await press("epson-tse-activate-btn");
  await message("PIN oder PUK ist falsch. Versuche, bis die TSE sie sperrt: 2");
  await page.reload();
  await press("pos-settings");
  await press("settings-section-tse");
  await page.getByTestId("epson-tse-client-id").fill("KASSE-2");
  // The reload has emptied the form, so this value comes from storage. It is the PIN of the set-up
  // that broke off, not the wrong one typed since.
  expect(await page.getByTestId("epson-tse-admin-pin").inputValue()).toBe(PINS.adminPin);
  await press("epson-tse-activate-btn");
  await message("Epson-Drucker-TSE aktiviert");
  await message("Aktiv (Epson-Drucker-TSE)");
  expect([...printer.unit.clients]).toEqual(["KASSE-2"]);
  await checkLook("printer-active");

  await press("epson-tse-sync-time-btn");
  await message("TSE-Zeit synchronisiert");
  // Its dialog belongs to the browser; without it the archive goes to the downloads.
  await page.evaluate(() => Object.assign(window, { showSaveFilePicker: undefined }));
  await press("epson-tse-export-tar-btn");
  await page.getByText(/^TAR-Archiv exportiert/).waitFor();
  await message(`Downloads/${savedArchive()}`);
  // The file must equal the unit's own export byte for byte.
  expect(readFileSync(join(till.downloadsFolder, savedArchive()!)).equals(printer.unit.signing.exportTar())).toBe(true);

  await press("tse-print-tax-registration-btn");
  // With the printer's TSE the dialog has no field for the BSI number; the next test, on a till
  // without a TSE, fills it in.
  expect(await page.getByTestId("tse-tax-reg-bsi-id").count()).toBe(0);
  await press("tse-tax-reg-print-btn");
  await page.getByTestId("tse-tax-reg-error").waitFor();
  await press("dialog-tse-tax-registration-close");

  await press("epson-tse-disconnect-btn");
  await press("tse-disconnect-confirm");
  await message("Epson-Drucker-TSE getrennt");
  // The printer is still there and its TSE is found again, now as one that could be activated
  // anew, with the client's name kept.
  await message("Epson-TSE erkannt");
  expect(await page.getByTestId("epson-tse-client-id").inputValue()).toBe("KASSE-2");
  expect(till.pageErrors).toEqual([]);
});

test("the sheet for the tax office follows the entries, and is shared as picture and text", async () => {
  await openForm();
  await press("tse-print-tax-registration-btn");
  await page.getByTestId("tse-tax-reg-missing-hint").waitFor();
  await page.getByTestId("tse-tax-reg-device-count").fill("1a23456");
  // Letters go first, then the rest is cut to four digits: "1a23456" becomes "123456", then
  // "1234". Cut first, it would have ended as "123".
  expect(await page.getByTestId("tse-tax-reg-device-count").inputValue()).toBe("1234");
  await page.getByTestId("tse-tax-reg-bsi-id").fill("BSI-K-TR-0781-2025");
  const picture = page.getByTestId("tse-tax-reg-preview").locator("img");
  // Read after the BSI number was entered. The picture is drawn anew some time after an entry, so
  // the test polls until its source differs from this one.
  const before = await picture.getAttribute("src");
  await pressButton("Abmeldung");
  await page.getByTestId("tse-tax-reg-decommissioning-reason").fill("Diebstahl");
  await expect.poll(() => picture.getAttribute("src")).not.toBe(before);
  expect(await page.getByTestId("tse-tax-reg-print-btn").isDisabled()).toBe(true);

  await press("tse-tax-reg-share-btn");
  // `innerText` waits for the success message, so both files are written before they are read
  // below.
  const places = await page.getByTestId("tse-tax-reg-success").innerText();
  expect(places).toContain(join(till.downloadsFolder, "kassenmeldung-146a-ao.png"));
  const text = readFileSync(join(till.downloadsFolder, "kassenmeldung-146a-ao.txt"), "utf8");
  expect(text).toContain("[X] Ausserbetriebnahme / Abmeldung");
  expect(text).toContain("1234 (alle gemeinsam melden)");
  expect(text).toContain("Grund Ausserbetriebnahme: Diebstahl");
  await press("dialog-tse-tax-registration-close");

  // An open dialog keeps the layout that it opened with.
  for (const size of SIZES) {
    // The size is set while no dialog is open, and the dialog is closed at the end of each round,
    // so that the next one opens in its own layout. For the same reason `checkLook` gets just this
    // one size.
    await page.setViewportSize(size);
    await press("tse-print-tax-registration-btn");
    await checkLook("tax-registration", [size]);
    await press("tse-tax-reg-share-btn");
    await page.getByTestId("tse-tax-reg-success").waitFor();
    await checkLook("tax-registration-shared", [size]);
    await press("dialog-tse-tax-registration-close");
  }
});
