/*
 * Tries printing against a receipt printer and a label printer that run as peers: setting them up,
 * comparing a printout with the screen, and printing from the browser build. The peers start once
 * and keep their printouts and state from test to test, while each test opens a till of its own.
 * addPrinter puts that till into the shared variables, which the small helpers and afterEach read,
 * so it has to run before the helpers are used.
 */
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { type LabelPrinterPeer, startLabelPrinter } from "../peers/label-printer";
import { type ReceiptPrinterPeer, startReceiptPrinter } from "../peers/receipt-printer";
import { drawPaper } from "../peers/receipt-printer/print-unit";
import { decodePngDataUrlToCanvas } from "../src/printing/render/png-canvas";
import { findAccessibilityFaults } from "./harness/axe";
import { Cashier, listGoods } from "./harness/cashier";
import { doubleClick } from "./harness/input";
import { screenshot } from "./harness/screenshot";
import { startShop } from "./harness/shop";
import { startTill, type Till } from "./harness/till";

let printer: ReceiptPrinterPeer;
let labels: LabelPrinterPeer;
let till: Till;
let page: Page;
let close: () => Promise<void>;

beforeAll(async () => {
  [printer, labels] = await Promise.all([startReceiptPrinter(), startLabelPrinter()]);
});
afterEach(() => close?.());
afterAll(async () => {
  await printer?.close();
  await labels?.close();
});

const pressButton = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
const fill = (label: string, text: string) => page.getByLabel(label, { exact: true }).first().fill(text);
const message = (text: string | RegExp) => page.getByText(text, { exact: true }).first().waitFor();

/**
 * A function, as the ports are known only once beforeAll has started the peer.
 */
function deployPrinter() {
  const { rawPort, webPort, securePort } = printer;
  return { printerRawPort: rawPort, printerHttpPort: webPort, printerHttpsPort: securePort };
}

/**
 * Takes a shop as it is, or a bare till along with its close. Closing goes through what was
 * opened, because a shop also has to end its TSE and remove its folder.
 */
async function addPrinter(opened: { till: Till; close(): Promise<void> }): Promise<void> {
  till = opened.till;
  page = till.page;
  close = () => opened.close();
  await page.getByTestId("pos-settings").click();
  await page.getByTestId("settings-section-printer").click();
  await fill("Druckername", "Theke");
  await fill("Drucker-IP", "127.0.0.1");
  await pressButton("Drucker hinzufügen");
  await message("Drucker hinzugefügt");
}

test("printers are added, tuned, watched and tried in the settings", async () => {
  const opened = await startTill({ deployment: deployPrinter() });
  // Printers let no page read their model and serial number.
  const identified = opened.page.waitForResponse(
    (response) => response.url().includes("getDeviceList") && response.ok(),
  );
  await addPrinter({ till: opened, close: opened.close });
  // The wait was set up before addPrinter, as the answer may come while the printer is being
  // added. Its URL has the till's own origin, so the page asked its host and not the printer.
  expect((await identified).url()).toContain(new URL(opened.address).origin);
  // Nothing is filled in anew here, so this press also shows that adding a printer empties the
  // form.
  await pressButton("Drucker hinzufügen");
  await message("Gültige IPv4-Adresse eingeben");
  await pressButton("Hoch");
  await page.getByText("IP · 127.0.0.1 · Druckintensität: Hoch").waitFor();

  await page.getByTestId("zpl-transport-tcp").click();
  await page.getByTestId("zpl-input-name").fill("Regal");
  await page.getByTestId("zpl-input-host").fill("127.0.0.1");
  await page.getByTestId("zpl-input-port").fill(String(labels.port));
  await page.getByTestId("zpl-add-printer-button").click();
  await page.getByTestId("zpl-printers-list").getByText("Online").waitFor();
  await pressButton("Testetikett");
  await message("Testetikett an Regal gesendet");
  expect(labels.labels[0]).toContain("Regal (TCP)");
  await page.getByText("Testetikett an Regal gesendet").waitFor({ state: "detached" });

  expect(await findAccessibilityFaults(page)).toEqual([]);
  await screenshot(page, "printers-labels");
  await page.getByRole("heading", { name: "Eingerichtete Drucker" }).scrollIntoViewIfNeeded();
  await screenshot(page, "printers-list");
  expect(till.pageErrors).toEqual([]);
});

test("a sold receipt is printed as it lies on the screen, once however often it is pressed", async () => {
  await addPrinter(await startShop({ deployment: deployPrinter() }));
  await page.getByTestId("settings-back").click();
  const cashier = new Cashier(page);
  const goods = listGoods().filter(({ barcode, options }) => barcode && options.length === 0);
  for (const { barcode } of goods.slice(0, 3)) await cashier.scan(barcode);
  await cashier.payCash(5000);
  // At 500 ms a printout, the second press falls into the first one's printing.
  printer.unit.change({ printMs: 500 });
  await doubleClick(page.getByTestId("receipt-print"));
  await message("Beleg an den Drucker gesendet");
  // The unit is shared, so this count and the index 0 below hold only as long as no earlier test
  // prints a receipt.
  expect(printer.unit.printouts).toHaveLength(1);

  const paper = page.locator('img[src^="data:image/png"]').last();
  const pixels = decodePngDataUrlToCanvas((await paper.getAttribute("src"))!)
    .getContext()!
    .getImageData();
  const printed = decodePngDataUrlToCanvas(Buffer.from(drawPaper(printer.unit.printouts[0]!)).toString("base64"));
  // Decoded pixels are compared, since equal pictures may be encoded as different PNG bytes.
  // Buffer.compare gives 0 only for equal length and content.
  expect(Buffer.compare(printed.getContext()!.getImageData().data as Buffer, pixels.data as Buffer)).toBe(0);

  printer.unit.change({ isCoverOpen: true });
  await page.getByTestId("receipt-print").click();
  await message(/Der Druckerdeckel ist offen/);
  await screenshot(page, "printers-cover-open");
  // The next test prints on the same unit and needs the cover closed.
  printer.unit.change({ isCoverOpen: false });
  expect([...printer.errors, ...till.pageErrors]).toEqual([]);
});

test("without a device host, the page prints through the printer's own web service", async () => {
  const opened = await startTill({ build: "browser", deployment: deployPrinter() });
  await addPrinter({ till: opened, close: opened.close });
  await page.getByTestId("settings-section-tse").click();
  await page.getByTestId("tse-print-tax-registration-btn").click();
  // The receipt test has left a printout on the shared unit, so only the difference counts.
  const before = printer.unit.printouts.length;
  await page.getByTestId("tse-tax-reg-print-btn").click();
  await expect.poll(() => printer.unit.printouts.length).toBe(before + 1);
  expect(till.pageErrors).toEqual([]);
});
