/*
 * Checks the signing of free texts against a bound printer TSE, including the receipt that keeps
 * the signature. The tests look at the receipt, its QR text, the next free number and the TSE's
 * own log, since a failure may strike before, during or after the signing. Each test starts with
 * an emptied till and a TSE of its own.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { verifyQrText } from "../../peers/tse/verify-qr-text";
import { peekNextReceiptId } from "../sales/receipt-lifecycle";
import { loadOpenReceipt } from "../sales/receipt-queries";
import { formatReceiptId } from "../sales/receipt-rows";
import { openReceiptWith, resetTill } from "../sales/testing";
import { getDatabase } from "../storage/database";
import { type BoundTse, bindPrinterTse, qrTextOf } from "../testing/tse-peers";
import { signCustomTseProcess } from "./custom-signature";
import { tseEngine } from "./engine";

let tse: BoundTse;

beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  resetTill();
  tse = await bindPrinterTse();
  await tseEngine.refresh();
});

afterEach(async () => {
  tseEngine.stop();
  await tse.close();
  vi.restoreAllMocks();
});

test("a free text is signed on one line and kept in a paid receipt of 0.00", async () => {
  // The line break of two characters becomes one space, and the spaces at the end are dropped.
  const result = await signCustomTseProcess({ processData: "drawer opened\r\nby Eva  " });
  expect(result).toMatchObject({ processType: "SonstigerVorgang", processData: "drawer opened by Eva" });
  expect(result.receipt).toMatchObject({
    status: "paid",
    total: 0,
    cashGiven: 0,
    note: result.signatureValue,
    lines: [{ name: "Sonstiger Vorgang: drawer opened by Eva", price: 0 }],
  });
  expect(qrTextOf(result.receiptId)).toContain(";SonstigerVorgang;drawer opened by Eva;");
  expect(verifyQrText(qrTextOf(result.receiptId))).toBe(true);
});

test("a sale that begins while a text is being signed gets the next number", async () => {
  // Slows the TSE down, so that the signing is still running when the sale opens.
  tse.setDelay(20);
  const [id, next] = [peekNextReceiptId(), formatReceiptId("R-", 2, 5)];
  const signing = signCustomTseProcess({ processData: "text" });
  // The signing took its number before its first await, so the sale finds it used although no
  // receipt has been stored under it.
  expect(openReceiptWith({}).id).toBe(next);
  expect(await signing).toMatchObject({ receiptId: id, receipt: { id, status: "paid" } });
});

test("a signing that fails uses up no receipt number and leaves no receipt", async () => {
  const nextId = peekNextReceiptId();
  // Refuses the step that marks the receipt as paid, which comes last in the storing. Rows written
  // before it must vanish with it.
  getDatabase().execute(
    "CREATE TRIGGER refuse BEFORE UPDATE ON receipts WHEN new.status = 'paid' BEGIN SELECT RAISE(ABORT, 'full'); END",
  );
  await expect(signCustomTseProcess({ processData: "text" })).rejects.toThrow("full");
  getDatabase().execute("DROP TRIGGER refuse");
  expect([loadOpenReceipt(), peekNextReceiptId()]).toEqual([null, nextId]);

  // Both texts below must be refused before the TSE is asked, so its log may not grow.
  const entryCount = tse.signing.log.length;
  await expect(signCustomTseProcess({ processData: " \r\n " })).rejects.toThrow();
  await expect(signCustomTseProcess({ processData: "a;b" })).rejects.toThrow("QR");
  expect(tse.signing.log).toHaveLength(entryCount);
  // The TSE signs but its answer is lost; the till has nothing to store and must give the number
  // back.
  tse.setMishap("drop-after-signing");
  await expect(signCustomTseProcess({ processData: "text" })).rejects.toThrow();
  expect(peekNextReceiptId()).toBe(nextId);
});
