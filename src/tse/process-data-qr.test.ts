/*
 * Checks the text behind the receipt's QR code field by field. One valid input is changed per
 * test, the result is split at its semicolons, and the tests look at single positions, counted
 * from 0.
 */
import { expect, test } from "vitest";
import { buildTseQrString, type TseQrInput } from "./process-data";

/**
 * 04 and 64 bytes make 65 in all, the form of an uncompressed key with two coordinates of 32
 * bytes.
 */
const HEX_KEY = `04${"ab".repeat(64)}`;

/**
 * The changes replace whole top-level entries: a start with just a logTime has no
 * transactionNumber any more.
 */
function qrFields(changes: Partial<TseQrInput> = {}): string[] {
  return buildTseQrString({
    clientId: " KASSE-1 ",
    processData: "Beleg^0.00^0.00:Bar",
    start: { transactionNumber: 7, logTime: "2024-05-01T10:00:00Z" },
    finish: { signatureCounter: 9, signatureValue: "c2ln", logTime: "2024-05-01T10:00:00.500+02:00" },
    tssDetails: { publicKey: HEX_KEY, algorithm: "ecdsa-plain-SHA384" },
    ...changes,
  }).split(";");
}

// The details say SHA384, but the key has 32-byte coordinates, so SHA256 is expected. The finish
// at 10:00 with +02:00 becomes 08:00 UTC.
test("the QR text holds its twelve fields in order, with the hash that fits the key", () => {
  expect(qrFields()).toEqual([
    "V0",
    "KASSE-1",
    "Kassenbeleg-V1",
    "Beleg^0.00^0.00:Bar",
    "7",
    "9",
    "2024-05-01T10:00:00.000Z",
    "2024-05-01T08:00:00.500Z",
    "ecdsa-plain-SHA256",
    "unixTime",
    "c2ln",
    Buffer.from(HEX_KEY, "hex").toString("base64"),
  ]);
});

// The expected times are built from local parts, so the rows hold in any time zone. Months count
// from 0, so 4 is May.
test.each([
  ["2024-05-01T10:00:00", new Date(2024, 4, 1, 10).toISOString()],
  ["2024-05-01T10:00:00.5", new Date(2024, 4, 1, 10, 0, 0, 500).toISOString()],
  // An offset without its colon is no offset.
  ["2024-05-01T10:00:00+0100", new Date(2024, 4, 1, 10).toISOString()],
])("log time %s is the device's own", (logTime, expected) => {
  expect(qrFields({ start: { logTime } })[6]).toBe(expected);
});

test("what can't be read gives no QR text", () => {
  expect(() => qrFields({ start: { logTime: "1714557600" } })).toThrow("could not parse logTime: 1714557600");
  expect(() => qrFields({ tssDetails: { publicKey: "no key!" } })).toThrow("public key");
});

test("processData in base64 is decoded, except in free processes", () => {
  const processData = Buffer.from("Beleg^1").toString("base64");
  const finish = { logTime: "2024-05-01T10:00:00Z" };
  expect(qrFields({ processData })[3]).toBe("Beleg^1");
  // The type is read from the finish, which is why the entry is replaced together with its
  // logTime.
  expect(qrFields({ processData, finish: { ...finish, processType: "SonstigerVorgang" } })[3]).toBe(processData);
});

// This key is no hex point, so it keeps SHA384 and gets utcTime. A timeFormat overrides that, and
// a signingTimeFormat overrides both.
test("the time format follows the TSE, then the form of its key", () => {
  const base64Key = Buffer.alloc(91, 1).toString("base64");
  const details = { publicKey: base64Key, algorithm: "ecdsa-plain-SHA384" };
  expect(qrFields({ tssDetails: details }).slice(8, 10)).toEqual(["ecdsa-plain-SHA384", "utcTime"]);
  expect(qrFields({ tssDetails: { ...details, timeFormat: "unixTime" } })[9]).toBe("unixTime");
  expect(qrFields({ tssDetails: { ...details, signingTimeFormat: "utcTime", timeFormat: "unixTime" } })[9]).toBe(
    "utcTime",
  );
});
