/*
 * Sells goods at a till with a cloud TSE and reads the QR code back from the receipt's picture,
 * first with the template as it comes and then with one saved in the settings. Both tests share
 * one shop and run in order: the first closes its receipt before the second goes to the settings,
 * and the saved template holds for the sale after it.
 */
import jsQR from "jsqr";
import { afterAll, beforeAll, expect, test } from "vitest";
import { verifyQrText } from "../peers/tse/verify-qr-text";
import { decodePngDataUrlToCanvas } from "../src/printing/render/png-canvas";
import { Cashier, listGoods } from "./harness/cashier";
import { screenshot } from "./harness/screenshot";
import { type Shop, startShop } from "./harness/shop";

let shop: Shop;
let cashier: Cashier;

beforeAll(async () => {
  shop = await startShop();
  cashier = new Cashier(shop.till.page);
});
afterAll(() => shop?.close());

async function sell() {
  const goods = listGoods().filter(({ barcode, options }) => barcode && options.length === 0);
  for (const { barcode } of goods.slice(0, 3)) await cashier.scan(barcode);
  await cashier.payCash(5000);
  const paper = shop.till.page.locator('img[src^="data:image/png"]').last();
  await paper.waitFor({ state: "attached" });
  const { data, width, height } = decodePngDataUrlToCanvas((await paper.getAttribute("src"))!)
    .getContext()!
    .getImageData();
  // jsQR returns null when it finds no code; the caller then gets an empty text instead of a
  // failure here.
  return { height, qrText: jsQR(Uint8ClampedArray.from(data), width, height)?.data ?? "" };
}

test("a paid receipt lies on the screen as paper whose QR code an auditor can verify", async () => {
  const { qrText } = await sell();
  expect(verifyQrText(qrText)).toBe(true);
  await screenshot(shop.till.page, "paper-view");
  await cashier.press("panel-receipt-detail-close");
});

test("a template is previewed as it is being edited, and drawn once it is saved", async () => {
  const { page, pageErrors } = shop.till;
  await cashier.press("pos-settings");
  await cashier.press("settings-section-printer");
  const readPreview = async (field: string) => {
    await cashier.press(`receipt-template-preview-${field}`);
    const source = await cashier.get("dialog-receipt-template-preview").locator("img").getAttribute("src");
    await screenshot(page, `template-preview-${field}`);
    await cashier.press("dialog-receipt-template-preview-close");
    return source;
  };
  const before = await readPreview("receiptTemplate");
  await screenshot(page, "template-editors");
  await cashier.get("template-receiptTemplate").fill("<C>Vielen Dank!</C><BR><TSEQR/>");
  // Nothing is saved yet, so the preview has to follow the editor's text. Pictures are compared by
  // their src.
  expect(await readPreview("receiptTemplate")).not.toBe(before);
  expect(await readPreview("returnReceiptTemplate")).not.toBe(before);
  await readPreview("reconciliationTemplate");
  await cashier.press(page.getByRole("button", { name: "Speichern", exact: true }));
  await page.getByText("Druckereinstellungen gespeichert", { exact: true }).waitFor();

  await cashier.press("settings-back");
  const { height, qrText } = await sell();
  // A line of thanks and the QR code make a short paper, so the height tells that the sale was
  // drawn with the saved template.
  expect(height).toBeLessThan(500);
  expect(verifyQrText(qrText)).toBe(true);
  expect(pageErrors).toEqual([]);
});
