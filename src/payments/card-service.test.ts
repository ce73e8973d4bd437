/*
 * Runs the real request code against a platform whose https gives a prepared answer, and checks
 * the address asked for and the error that a refusal becomes. The platform is shared state, so the
 * usual one is put back after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getPlatform, installPlatform } from "../platform/platform";
import { saveSumUpSettings, setSumUpCardVariant } from "../storage/settings/sumup";
import { formatSumUpError, type SumUpHttpError } from "./card-service";
import { redactSecret } from "./log";
import { getReader } from "./readers";

const usual = getPlatform();
let url: string;

function answerWith(status: number, text: string): void {
  const request = async (asked: { url: string }) => {
    // Keeps the address of the last request for the test to look at.
    url = asked.url;
    return { status, headers: {}, body: new Uint8Array(), text: () => text };
  };
  installPlatform({ ...usual, https: { ...usual.https, request } });
}

beforeEach(() => {
  // Requests and refusals are logged, which would clutter the test output.
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  setSumUpCardVariant("solo");
  // The slashes and dots in the merchant code are there for the address test.
  saveSumUpSettings({ merchantCode: "M/../X", apiKey: "sup_sk_1" });
});
afterEach(() => {
  vi.restoreAllMocks();
  installPlatform(usual);
});

test("ids never lead to another address", async () => {
  answerWith(200, "{}");
  await getReader("../readers?x=1");
  // The slashes and the question mark arrive encoded, so each id stays one segment and no query
  // begins.
  expect(url).toBe("https://api.sumup.com/v0.1/merchants/M%2F..%2FX/readers/..%2Freaders%3Fx%3D1");
});

// Each row gives an answer in another form. Only the listed properties are compared: the rows for
// fields and for a transaction say nothing about the type. In the first row the type is the last
// part of an address, in the second it stands below "errors".
test.each<[what: string, status: number, text: string, error: Partial<SumUpHttpError>]>([
  [
    "a problem",
    422,
    '{"type":"https://x/problem/reader-offline","title":"Reader Offline","detail":"The device is offline."}',
    { message: "Reader Offline: The device is offline.", type: "READER_OFFLINE" },
  ],
  [
    "the older form",
    422,
    '{"errors":{"type":"READER_BUSY","detail":"There is a pending checkout."}}',
    { message: "There is a pending checkout.", type: "READER_BUSY" },
  ],
  [
    "fields",
    422,
    '{"errors":{"total_amount":["must be greater than 0"]}}',
    { message: "total_amount must be greater than 0" },
  ],
  [
    "a transaction's",
    404,
    '{"error_code":"NOT_FOUND","message":"Resource not found"}',
    { message: "Resource not found" },
  ],
  ["a proxy's page", 502, "<h1>Bad gateway</h1>", { message: "API Error: <h1>Bad gateway</h1>" }],
  ["nothing", 500, "", { message: "API Error: HTTP 500", body: null }],
])("a refusal reads well: %s", async (_what, status, text, error) => {
  answerWith(status, text);
  await expect(getReader("r")).rejects.toMatchObject({ name: "SumUpHttpError", status, ...error });
});

// 12 characters show only the first four; from 13 on, the first eight and the last four appear.
test("keys are told by their ends alone", () => {
  expect(["", "123456789012", "1234567890123"].map(redactSecret)).toEqual([
    "(empty)",
    "1234…(len=12)",
    "12345678…0123 (len=13)",
  ]);
  // A plain error has neither title nor detail, so its message is used as it is.
  expect(formatSumUpError(new Error("connect ECONNREFUSED"))).toBe("connect ECONNREFUSED");
});
