import { expect, test } from "vitest";
import { isWholePem, repairPem } from "./pem";

// A sequence of 100 bytes, which takes three lines.
const LINES = btoa(String.fromCharCode(0x30, 100, ...new Array(100).fill(7))).match(/.{1,64}/g)!;
const WHOLE = ["-----BEGIN CERTIFICATE-----", ...LINES, "-----END CERTIFICATE-----"].join("\n");

test.each([
  ["indented, with the line breaks of Windows", `\n  ${WHOLE.replaceAll("\n", " \r\n   ")}\r\n\n`],
  ["quoted in a mail", WHOLE.replace(/^/gm, "> ")],
  ["in one line", WHOLE.replaceAll("\n", " ")],
  ["out of a JSON file", `"${WHOLE.replaceAll("\n", "\\n")}\\n"`],
])("a certificate that was copied %s is put right", (_, copied) => {
  expect(repairPem(copied)).toBe(WHOLE);
  expect(isWholePem(copied)).toBe(true);
});

test("a certificate that lacks a line is found; a chain and an encrypted key are kept", () => {
  expect(isWholePem(WHOLE.replace(`${LINES[0]}\n`, ""))).toBe(false);
  expect(isWholePem(WHOLE.slice(0, 90))).toBe(false);
  expect(repairPem(`${WHOLE}\n\n${WHOLE}`)).toBe(`${WHOLE}\n${WHOLE}`);
  const key = "-----BEGIN RSA PRIVATE KEY-----\nProc-Type: 4,ENCRYPTED\n\nAAAA\n-----END RSA PRIVATE KEY-----";
  expect(repairPem(key)).toBe(key);
  expect(isWholePem(key)).toBe(true);
});
