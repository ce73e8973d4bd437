/*
 * Follows the registration sheet from its sources to the finished image: collecting facts, finding
 * the first day of business, wrapping text, laying out rows and drawing them. The tests for facts
 * and layout go through `collect`, which replaces stored settings by empty ones. The date test
 * works on the till's database, which is reset before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { decodePngDataUrlToCanvas } from "../../../printing/render/png-canvas";
import { wrapText } from "../../../printing/text/wrap-text";
import { createOpenReceipt } from "../../../sales/receipt-lifecycle";
import { resetTill, writeColumns } from "../../../sales/testing";
import { buildTseTaxRegistrationBitmap } from "./registration-bitmap";
import { buildTseTaxRegistrationRows, buildTseTaxRegistrationText } from "./registration-sheet";
import {
  collectTseTaxRegistrationData,
  getEarliestReceiptDate,
  type TseTaxRegistrationSources,
} from "./tax-registration-data";

beforeEach(resetTill);

/**
 * Empty objects are passed on purpose: the collector reads stored settings for null or undefined,
 * but takes `{}` as given.
 */
const collect = (sources: TseTaxRegistrationSources = {}) =>
  collectTseTaxRegistrationData({ baseInfo: {}, tseSettings: {}, tseStatus: {}, printerSettings: {}, ...sources });

test("an empty till is reported with everything that is missing", () => {
  // Months count from 0, so this is 31 January. The blank device count falls back to "1", and
  // "Deregistration" with a capital isn't the exact keyword, so the filing stays a registration.
  const data = collect({
    now: new Date(2025, 0, 31, 9, 5),
    overrides: { deviceCount: " ", filingType: "Deregistration" },
  });
  expect(data).toMatchObject({
    generatedAt: "2025-01-31 09:05",
    filingType: "registration",
    system: { deviceCount: "1", model: "Kolvani-Kasse" },
    tse: { formFactor: "Hardware-TSE (Drucker-TSE)", serialLines: [] },
    missingFields: ["company", "revenueTaxId", "address", "cashRegisterId", "tseSerial"],
  });
});

// Among the cases: a token makes it a cloud TSE if the source doesn't decide, and an empty
// override blanks the id but leaves the detected one. The 32 bytes in Base64 become 64 hex digits,
// which makes two lines of four groups of eight.
test.each<[TseTaxRegistrationSources, object]>([
  [{ tseStatus: { source: "none" }, tseSettings: { authToken: "x" } }, { formFactor: "Cloud-TSE" }],
  [{ tseStatus: { source: "epson", epsonHost: "usb:1" } }, { formFactor: "Hardware-TSE (Drucker-TSE / USB)" }],
  [
    { tseStatus: { bsiCertId: "BSI-1" }, overrides: { bsiCertId: "" } },
    { bsiCertId: "", detectedBsiCertId: "BSI-1" },
  ],
  [{ tseStatus: { serial: " ab cd1234567 " } }, { serialLines: ["abcd1234 567"] }],
  [
    { tseStatus: { serial: Buffer.alloc(32, 0xab).toString("base64") } },
    { serial: "AB".repeat(32), serialLines: Array(2).fill(Array(4).fill("ABABABAB").join(" ")) },
  ],
  [{ tseStatus: { brand: "Maker", vendorType: "TSE1" } }, { vendor: "Maker / TSE1" }],
])("TSE facts from %o", (sources, tse) => {
  expect(collect(sources).tse).toMatchObject(tse);
});

// The older receipt is still open and doesn't count. The paid one was created at 22:30 UTC on 30
// April, which is 00:30 on 1 May in Berlin, so the fixed time zone decides the expected day.
test("the first day of business is that of the oldest completed receipt", () => {
  vi.stubEnv("TZ", "Europe/Berlin");
  expect(getEarliestReceiptDate()).toBe("");
  writeColumns(createOpenReceipt().id, { created_at: "2024-01-01T10:00:00.000Z" });
  writeColumns(createOpenReceipt().id, { created_at: "2024-04-30T22:30:00.000Z", status: "paid" });
  expect(getEarliestReceiptDate()).toBe("2024-05-01");
});

// An indent survives if the whole text fits, but is dropped once the text wraps. Words that are
// too long are cut, and the remainder shares its line with the next word.
test.each<[string, number, string[]]>([
  ["  ", 5, [""]],
  ["  ab", 5, ["  ab"]],
  ["  ab cde fg", 6, ["ab cde", "fg"]],
  ["abcdefghijkl mn", 5, ["abcde", "fghij", "kl mn"]],
  ["a\r\n\r\nb", 5, ["a", "", "b"]],
])("%j wraps at %i columns", (text, columns, lines) => {
  expect(wrapText(text, columns)).toEqual(lines);
});

// At 46 columns "Unternehmen: " plus 28 underscores takes 41 and fits, while the BSI label needs
// 22 + 2 + 28 = 52 and is stacked. The serial repeats itself, so its two lines are equal.
test("fields that don't fit on a line put their label above it", () => {
  const rows = buildTseTaxRegistrationRows(collect({ tseStatus: { serial: "AB12".repeat(16) } }));
  const rowAfter = (text: string) => rows[rows.findIndex((row) => row.text === text) + 1];
  expect(rows.map(({ text }) => text)).toContain(`Unternehmen: ${"_".repeat(28)}`);
  expect(rowAfter("BSI-Zertifizierungs-ID:")).toMatchObject({ text: `  ${"_".repeat(28)}`, font: "A", gapAfter: 5 });
  expect(rows.filter(({ text }) => text === `  ${Array(4).fill("AB12AB12").join(" ")}`)).toHaveLength(2);
  expect(rows.filter(({ text }) => text === "=".repeat(46))).toHaveLength(2);
});

// A pixel has four bytes, so the position of the first zero byte in a line divided by 4 is the x
// of its first ink. A line without ink gives -1, which stays negative after rounding down and is
// filtered out.
test("the bitmap holds the drawn lines; narrow paper cuts them off", () => {
  const data = collect({ overrides: { filingType: "deregistration" } });
  const { dataUrl, width, height, rows } = buildTseTaxRegistrationBitmap(data);
  const image = decodePngDataUrlToCanvas(dataUrl).getContext()!.getImageData();
  expect([image.width, image.height]).toEqual([width, height]);
  expect(buildTseTaxRegistrationText(data).split("\n")).toHaveLength(rows.length);
  // The headline starts with a D: centred, below the top margin, and twice as tall as its font.
  const inkedLines = Array.from({ length: 64 }, (_, y) =>
    Math.floor(image.data.subarray(y * width * 4, (y + 1) * width * 4).indexOf(0) / 4),
  ).flatMap((x, y) => (x < 0 ? [] : [{ x, y }]));
  expect(inkedLines[0]!.y).toBeGreaterThanOrEqual(16);
  expect(Math.min(...inkedLines.map(({ x }) => x))).toBe(145);
  expect(buildTseTaxRegistrationBitmap(data, { width: 100 }).width).toBe(100);
});
