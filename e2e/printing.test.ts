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

test("a paid receipt lies on the screen as paper whose QR code an auditor can verify", async () => {
  const { page } = shop.till;
  const goods = listGoods().filter(({ barcode, options }) => barcode && options.length === 0);
  for (const { barcode } of goods.slice(0, 3)) await cashier.scan(barcode);
  await cashier.payCash(5000);
  const paper = page.locator('img[src^="data:image/png"]').last();
  await paper.waitFor({ state: "attached" });
  const { data, width, height } = decodePngDataUrlToCanvas((await paper.getAttribute("src"))!)
    .getContext()!
    .getImageData();
  expect(verifyQrText(jsQR(Uint8ClampedArray.from(data), width, height)?.data ?? "")).toBe(true);
  await screenshot(page, "paper-view");
});
