/*
 * Sells and prints one very long receipt through the real printer service, against a printer and a
 * TSE that run as local peers. The peers must be up and their ports set before the service starts,
 * and the TSE transaction must begin before the sale. The rows that the printer received are then
 * painted back into pixels, compared with a fresh rendering, and searched for the QR code.
 */
import jsQR from "jsqr";
import { expect, test, vi } from "vitest";
import { createEpsonPrinterModule } from "../../host/modules/epson-printer";
import { startReceiptPrinter } from "../../peers/receipt-printer";
import { verifyQrText } from "../../peers/tse/verify-qr-text";
import { getDeployment, setDeployment } from "../platform/deployment";
import { getPlatform, installPlatform } from "../platform/platform";
import { openReceiptWith } from "../sales/testing";
import { savePrinterSettings } from "../storage/settings/printer";
import { bindCloudTse, sell } from "../testing/tse-peers";
import { tseEngine } from "../tse/engine";
import { startReceiptTseTransaction } from "../tse/receipt-signing";
import { renderReceiptBitmap } from "./receipt-render";
import { decodePngDataUrlToCanvas } from "./render/png-canvas";
import { printReceipt, startPrinterService, stopPrinterService } from "./service";

test("A receipt with 400 lines comes out of the printer dot for dot, with a QR code that an auditor can verify", async () => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  const tse = await bindCloudTse();
  await tseEngine.refresh();
  const printer = await startReceiptPrinter();
  // The spread keeps the rest of the deployment; just the two ports lead to the local printer.
  setDeployment({ ...getDeployment(), printerRawPort: printer.rawPort, printerHttpsPort: printer.securePort });
  installPlatform({ ...getPlatform(), modules: { EpsonBlePrinter: createEpsonPrinterModule() } });
  savePrinterSettings({ printerip: "127.0.0.1" });

  // Prices run from 1.00 to 4.99, so neighbouring lines differ and a lost or swapped one would
  // show.
  const lines = Array.from({ length: 400 }, (_, index) => ({ name: `Größe ${index}`, price: 1 + index / 100 }));
  const open = openReceiptWith(...lines);
  await startReceiptTseTransaction(open);
  const receipt = await sell(open);
  await startPrinterService();
  await printReceipt({ receipt });

  // This renders the receipt a second time, so the comparison also needs rendering to give the
  // same picture twice.
  const image = decodePngDataUrlToCanvas((await renderReceiptBitmap({ receipt })).dataUrl)
    .getContext()!
    .getImageData();
  const { rows } = printer.unit.printouts[0]!;
  expect(rows.length).toBe(image.height);
  const paper = new Uint8ClampedArray(image.data.length).fill(255);
  rows.forEach((row, y) => {
    for (let x = 0; x < image.width; x++) {
      // Three bytes are set and the fourth left at 255, because black dots are opaque in the
      // picture too.
      if (row[x >> 3]! & (0x80 >> (x & 7))) paper.fill(0, (y * image.width + x) * 4, (y * image.width + x) * 4 + 3);
    }
  });
  expect(Buffer.from(paper.buffer).equals(Buffer.from(image.data))).toBe(true);
  // The code stands at the end; a search through the whole length would take seconds.
  const end = paper.subarray(-image.width * 4 * 900);
  // The last 900 rows are cut out, and the height is worked out again from their length. If no
  // code is found, the empty text goes to the check instead of undefined.
  expect(verifyQrText(jsQR(end, image.width, end.length / 4 / image.width)?.data ?? "")).toBe(true);
  expect(printer.errors).toEqual([]);
  stopPrinterService();
  tseEngine.stop();
  await Promise.all([printer.close(), tse.close()]);
});
