/*
 * Checks the way from a stored receipt to its picture: which data goes into the render request,
 * what the drawn paper shows, and how failures are worded. The tests share one till, one database
 * and one set of printer settings, so these are put back around each test. Pictures are judged by
 * decoding their PNG again, either to read the QR code or to compare whole data URLs.
 */
import jsQR from "jsqr";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { verifyQrText } from "../../peers/tse/verify-qr-text";
import { getReceipt } from "../sales/receipt-queries";
import { openReceiptWith, payCash, resetTill, writeColumns } from "../sales/testing";
import { getDatabase } from "../storage/database";
import { savePrinterSettings } from "../storage/settings/printer";
import { bindCloudTse, openSignableReceipt, qrTextOf, sell } from "../testing/tse-peers";
import { tseEngine } from "../tse/engine";
import {
  buildReceiptRenderRequest,
  type ReceiptRenderResult,
  renderPaidReceipt,
  renderReceiptBitmap,
  toReceiptRenderError,
} from "./receipt-render";
import { decodePngDataUrlToCanvas } from "./render/png-canvas";

beforeEach(() => {
  resetTill();
  savePrinterSettings({ receiptTemplate: "", returnReceiptTemplate: "" });
});
// The card payment inserted by one test would otherwise remain in the shared database, and a
// stubbed time zone would shift the times of later tests.
afterEach(() => {
  vi.unstubAllEnvs();
  getDatabase().execute("DELETE FROM sumup_transactions");
});

const readPixels = ({ dataUrl }: ReceiptRenderResult) => decodePngDataUrlToCanvas(dataUrl).getContext()!.getImageData();

/**
 * The pixels are copied into the clamped array type that jsQR takes. The result is undefined when
 * no code is found.
 */
function readQrCode(result: ReceiptRenderResult): string | undefined {
  const { data, width, height } = readPixels(result);
  return jsQR(Uint8ClampedArray.from(data), width, height)?.data;
}

test("an auditor reads and verifies the QR code of a sold receipt from its picture", async () => {
  vi.spyOn(console, "log").mockReturnValue();
  const tse = await bindCloudTse();
  try {
    await tseEngine.refresh();
    const { id } = await sell(await openSignableReceipt(12.5));
    // The screen still holds the receipt as it was before the signature.
    const image = await renderReceiptBitmap({ receipt: { ...getReceipt(id)!, tseFinish: null } });
    // The status is "ok" although the receipt passed in has no signature, because the request is
    // built from the stored receipt with the same id.
    expect(image).toMatchObject({ width: 576, tseQrStatus: "ok" });
    const text = readQrCode(image);
    expect(text).toBe(qrTextOf(id));
    expect(verifyQrText(text!)).toBe(true);
  } finally {
    // This runs even if an expectation fails, so the engine and its peer don't live on into the
    // next test.
    tseEngine.stop();
    await tse.close();
  }
});

test("without a signature the paper comes all the same, and says what is missing", async () => {
  const receipt = payCash(openReceiptWith({}));
  // Each call builds a new request, so the template saved between the two calls takes effect for
  // the same receipt.
  const statusOf = async () => (await renderReceiptBitmap({ receipt })).tseQrStatus;
  expect(await statusOf()).toBe("TSE-QR: Startdaten fehlen");
  savePrinterSettings({ receiptTemplate: "$total$" });
  expect(await statusOf()).toBe("TSE-QR: Vorlage ohne <TSEQR/>-Platzhalter");
});

test("the request is the stored receipt, as light as it can travel", () => {
  savePrinterSettings({ receiptTemplate: "sale", returnReceiptTemplate: "return" });
  vi.stubEnv("TZ", "Europe/Berlin");
  const receipt = payCash(openReceiptWith({ name: "Tee" }));
  // The payment is expected in the request even though its status is "failed"; the row names no
  // card type, which has to arrive as an empty text.
  getDatabase().execute(
    `INSERT INTO sumup_transactions (id, receipt_id, foreign_transaction_id, transaction_code, status, amount_minor,
     currency, created_at, updated_at) VALUES ('s1', ?, 'f', 'TX9', 'failed', 1, 'EUR', '1', '1')`,
    [receipt.id],
  );
  // In July Berlin is two hours ahead of UTC, hence 120; the December date further down gives 60.
  writeColumns(receipt.id, { completed_at: "2026-07-20T13:05:00.000Z" });
  const request = buildReceiptRenderRequest({ receipt, baseInfo: { city: "Berlin" } });
  expect(request).toMatchObject({
    utcOffsetMinutes: 120,
    template: "sale",
    receipt: { completedAt: "2026-07-20T13:05:00.000Z", hasReturns: false },
    payment: { transactionCode: "TX9", cardType: "" },
    baseInfo: { city: "Berlin", company: "", currency: "EUR" },
  });
  // Anything that JSON would change, such as a Date, fails here. Keys that are undefined pass, as
  // toEqual overlooks them.
  expect(JSON.parse(JSON.stringify(request))).toEqual(request);
  expect(JSON.stringify(request)).not.toMatch(/returnReceipts|canReturn|reconciliationId|imageUri|productId/);
  // Null says that there is no payment and prevents the lookup, which would find TX9.
  expect(buildReceiptRenderRequest({ receipt, payment: null }).payment).toBeNull();

  // The copy in hand still has the old date and no return_of, so both expected values must come
  // from the database.
  writeColumns(receipt.id, { completed_at: "2026-12-20T13:05:00.000Z", return_of: "R-1" });
  expect(buildReceiptRenderRequest({ receipt })).toMatchObject({ utcOffsetMinutes: 60, template: "return" });
  // An id that the database doesn't know falls back to the caller's copy.
  expect(buildReceiptRenderRequest({ receipt: { ...receipt, id: "gone" } }).receipt?.id).toBe("gone");
});

test("times on paper are local, and letters are drawn alike however they were typed", async () => {
  const request = buildReceiptRenderRequest({ receipt: payCash(openReceiptWith({ name: "Grüner Käse" })) });
  // Draws the same receipt with another time, offset or article name. The copy is shallow, but
  // lines is replaced and not changed, so the request stays as it was.
  const draw = async (utcOffsetMinutes: number, completedAt: string, name = "Grüner Käse") => {
    const receipt = { ...request.receipt, completedAt };
    receipt.lines = receipt.lines?.map((line) => ({ ...line, name }));
    return (await renderPaidReceipt({ ...request, utcOffsetMinutes, receipt })).dataUrl;
  };
  // 23:05 UTC plus 120 minutes is 01:05 on the next day, the same as 01:05 UTC without an offset.
  // A time without a zone counts as local already, so the offset of -300 must not move it.
  const paper = await draw(120, "2026-07-20T23:05:00.000Z");
  expect(await draw(0, "2026-07-21T01:05:00.000Z")).toBe(paper);
  expect(await draw(-300, "2026-07-21T01:05:00")).toBe(paper);
  expect(await draw(0, "2026-07-20T23:05:00.000Z")).not.toBe(paper);
  // In this form the umlauts are two code units each, a letter and a combining mark, and must
  // still give the same picture.
  expect(await draw(120, "2026-07-20T23:05:00.000Z", "Grüner Käse".normalize("NFD"))).toBe(paper);
});

// 0 is falsy but has a text of its own; an empty text, null and a bare object say nothing useful
// and get the general message.
test.each<[unknown, string]>([
  [new TypeError("x"), "x"],
  ["x", "x"],
  [0, "0"],
  ["", "Receipt render failed"],
  [null, "Receipt render failed"],
  [{}, "Receipt render failed"],
])("%o thrown while rendering reads %s", (thrown, message) => {
  expect(toReceiptRenderError(thrown).message).toBe(message);
});
