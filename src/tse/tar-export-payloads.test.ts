/*
 * Checks that one fixed timestamp shows up unchanged in the file names, storage keys and metadata
 * of an archive backup, and that the helpers beneath them clean key words and format times. The
 * tests share no state.
 */
import { expect, test } from "vitest";
import { buildBackupObjectKey, formatBackupTimestamp } from "../storage/backup-timestamp";
import { buildTseTarBackupPayloads } from "./tar-export-payloads";

test("archive and metadata share one timestamp in names and keys", () => {
  const payloads = buildTseTarBackupPayloads({
    bytes: Uint8Array.of(1, 2, 3),
    tarSha256: "ab12",
    timestamp: "20250114T093012345Z",
    reconciliationId: 7,
    tseStatus: { source: "cloud", serial: "AB", signatureCounter: "9" },
    source: "cloud",
  });
  // toMatchObject passes over members that are not listed, so exportedAt, which defaults to the
  // current time, needs no fixed value here.
  expect(payloads).toMatchObject({
    fileName: "tsetar_20250114T093012345Z.tar",
    tarObjectKey: "2025-01/tsetar_20250114T093012345Z.tar",
    metaObjectKey: "2025-01/tsetar_20250114T093012345Z_meta.txt",
    byteLength: 3,
    bytes: Uint8Array.of(1, 2, 3),
    metadata: {
      tarByteLength: 3,
      tarSha256: "ab12",
      reconciliationId: 7,
      tse: { source: "cloud", serial: "AB", signatureCounter: "9", publicKey: "" },
    },
  });
  expect(JSON.parse(payloads.metaBody)).toEqual(payloads.metadata);
  expect(payloads.metaBody.endsWith("}\n")).toBe(true);
});

test("keys are safe words, and timestamps made without a value never repeat", () => {
  const time = "20250114T093012345Z";
  expect(buildBackupObjectKey("Receipt Z/1", time)).toBe(`2025-01/receipt_z_1_${time}.txt`);
  expect(buildBackupObjectKey(" ", time, { ext: ".tar" })).toBe(`2025-01/transaction_${time}.tar`);
  expect(formatBackupTimestamp(Date.UTC(2025, 0, 14, 9, 30, 12, 345))).toBe(time);
  // Fifty calls in a row can fall within the same millisecond, so the clock alone would not keep
  // these timestamps apart.
  const times = Array.from({ length: 50 }, () => formatBackupTimestamp());
  expect(new Set(times).size).toBe(50);
});
