/*
 * Checks `readArchive` and the active TSE's export against TARs whose bytes are known. The first
 * test sells against a bound test TSE and compares the exported archive byte by byte; the others
 * feed raw parts or JSON text straight to the reader.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildTar } from "../../peers/tse/tar";
import { sha256Bytes } from "../base/bytes";
import { resetTill } from "../sales/testing";
import { type BoundTse, bindCloudTse, bindPrinterTse, openSignableReceipt, sell } from "../testing/tse-peers";
import { readArchive } from "./archive-reader";
import { exportActiveTseTar } from "./service";

let tse: BoundTse | undefined;

beforeEach(() => {
  vi.spyOn(console, "log").mockReturnValue();
  resetTill();
});

afterEach(async () => {
  await tse?.close();
  tse = undefined;
  vi.restoreAllMocks();
});

test.each([
  ["cloud" as const, bindCloudTse],
  ["epson" as const, bindPrinterTse],
])("the archive of a %s TSE arrives whole, from texts that each have padding of their own", async (source, bind) => {
  tse = await bind();
  // Ten finished sales give the TSE something to export.
  for (let count = 0; count < 10; count++) await sell(await openSignableReceipt());
  const expected = tse.signing.exportTar();
  const archive = await exportActiveTseTar({ reconciliationId: 3 });
  expect(Buffer.compare(archive.bytes, expected)).toBe(0);
  expect(archive).toMatchObject({
    source,
    reconciliationId: 3,
    tarExportSize: expected.length,
    tarSha256: Buffer.from(sha256Bytes(expected)).toString("hex"),
    metadata: { cashRegisterId: "KASSE-1", tse: { source } },
  });
});

/**
 * `a.log` takes a header and two content blocks, since 700 bytes round up to 1024, so the header
 * of `b.log` starts at 3 * 512 = 1536. The cuts below rely on that.
 */
const TAR = buildTar([
  { name: "a.log", content: Buffer.alloc(700, 1) },
  { name: "b.log", content: Buffer.alloc(512, 2) },
]);
const END_MARKER_BYTES = 1024;

// Each row has the bytes, the announced size (0 for none) and the complaint expected, or null
// where the bytes must come back unchanged.
test.each<[string, Uint8Array, number, string | null]>([
  ["a whole archive", TAR, 0, null],
  ["one without end marker but of the announced size", TAR.subarray(0, -END_MARKER_BYTES), TAR.length - 1024, null],
  ["one that ends between two entries", TAR.subarray(0, 3 * 512), TAR.length, "incomplete"],
  ["one that ends within an entry", TAR.subarray(0, 1000), 0, "incomplete"],
  ["one that ends within a header", TAR.subarray(0, 3 * 512 + 9), 0, "incomplete"],
  ["an error page", Buffer.from("<html>Bad gateway</html>".repeat(50)), 0, "no TAR"],
  ["nothing", new Uint8Array(), 5000, "no TAR"],
])("%s as an archive", async (_name, bytes, tarExportSize, complaint) => {
  const reading = readArchive({ parts: [bytes], tarExportSize });
  if (complaint) await expect(reading).rejects.toThrow(complaint);
  else expect(Buffer.compare((await reading).bytes, bytes)).toBe(0);
});

/**
 * 1001 bytes leave a remainder of 2 when divided by 3, so the first text ends in padding and can't
 * simply be joined with the second.
 */
const [HALF, REST] = [TAR.subarray(0, 1001), TAR.subarray(1001)].map((part) => part.toString("base64"));
const LINES = TAR.toString("base64").replace(/.{76}/g, "$&\r\n");

test.each<[string, unknown]>([
  ["parts, each with padding of its own", { chunks: [HALF, "", null, REST], tarExportSize: TAR.length }],
  ["one text with line breaks", { state: 'a "quoted" \\', tarBase64: "", exportData: LINES }],
  ["nothing but a text", TAR.toString("base64")],
])("an answer with %s", async (_name, answer) => {
  const json = JSON.stringify(answer);
  // The second round escapes each slash, so the long texts need unescaping before they are
  // decoded.
  for (const text of [json, json.replaceAll("/", "\\/")]) {
    // Needs a buffer of its own each time, because the reader writes the decoded bytes over the
    // JSON.
    const { bytes } = await readArchive({ json: Buffer.from(text) });
    expect(Buffer.compare(bytes, TAR)).toBe(0);
  }
  // Without its last 20 characters the answer is broken JSON, so no text is found in it.
  await expect(readArchive({ json: Buffer.from(json.slice(0, -20)) })).rejects.toThrow("no TAR");
});
