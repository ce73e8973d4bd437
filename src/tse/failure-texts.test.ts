/*
 * Checks which explanation a technical message gets, and that a port, code or count in it reaches
 * the German text.
 */
import { beforeEach, expect, test } from "vitest";
import { resetTill } from "../sales/testing";
import { explainTseFailure } from "./failure-texts";

beforeEach(resetTill);

// Without a port in the message the stored one is shown, 8009 here, while 8010 is taken from the
// message itself. The last row already is a text for the seller, so it must give an empty string.
test.each([
  ["Network error talking to TSE: connect ECONNREFUSED 127.0.0.1:1", /^Cloud-TSE nicht erreichbar/],
  ["The printer did not answer in time", /^Drucker auf Port 8009 nicht erreichbar$/],
  ["Printer 10.0.0.7:8010 is not reachable", /^Drucker auf Port 8010 nicht erreichbar$/],
  ["No Epson TSE detected on printer (DEVICE_NOT_FOUND)", /\(DEVICE_NOT_FOUND\)$/],
  ["AuthenticateUserForAdmin failed: TSE1_ERROR_AUTHENTICATION_FAILED (remaining retries: 2)", /falsch.*: 2$/],
  ["AuthenticateUserForAdmin failed: TSE1_ERROR_AUTHENTICATION_FAILED (remaining retries: 0)", /gesperrt/],
  ["The printer did not carry out the TSE request (ERROR_TIMEOUT)", /beschäftigt/],
  ["AuthenticateHost failed: OTHER_ERROR_HOST_AUTHENTICATION_FAILED", /Host-Secret-Key/],
  ["Gültigen Port eingeben (1–65535)", /^$/],
])("%s", (message, explanation) => {
  expect(explainTseFailure(message)).toMatch(explanation);
});
