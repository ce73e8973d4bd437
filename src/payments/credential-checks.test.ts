import { expect, test } from "vitest";
import * as checks from "./credential-checks";

const CERT = "-----BEGIN CERTIFICATE-----\nMAA=\n-----END CERTIFICATE-----";
const KEY = "-----BEGIN RSA PRIVATE KEY-----\nMAA=\n-----END RSA PRIVATE KEY-----";
const ENDPOINT = "a1-ats.iot.eu-central-1.amazonaws.com";

test.each<[check: (value: unknown) => boolean, valid: string[], invalid: string[]]>([
  [checks.isValidMerchantCode, [" MC0012ab "], ["", "MC0012A", "MC0012AB9", "MC-012AB", "ÄC0012AB"]],
  [checks.isValidPairingCode, ["abcd1234", "ABCD12345"], ["", "ABCD123", "ABCD123456"]],
  [checks.isValidSumUpApiKey, ["", " sup_sk_x"], ["SUP_SK_x", "sup_pk_x"]],
  [checks.isValidSumUpWebhook, ["", "https://shop.example/hook"], ["http://shop.example", "shop.example"]],
  [
    checks.isValidSumUpIotEndpoint,
    ["", ENDPOINT.toUpperCase()],
    [`mqtts://${ENDPOINT}`, `${ENDPOINT}:8883`, `${ENDPOINT}.`],
  ],
])("%o", (check, valid, invalid) => {
  expect([valid.filter((value) => !check(value)), invalid.filter(check)]).toEqual([[], []]);
});

test("the broker's four texts come together or not at all, each in its place", () => {
  const none = { iotEndpoint: " ", iotCert: "", iotKey: "", iotCa: "" };
  const all = { iotEndpoint: ENDPOINT, iotCert: CERT, iotKey: KEY, iotCa: CERT };
  expect([checks.validateSumUpIotFields(none).ok, checks.validateSumUpIotFields(all).ok]).toEqual([true, true]);
  expect(checks.validateSumUpIotFields({ ...none, iotEndpoint: ENDPOINT })).toEqual({
    endpointOk: true,
    certOk: false,
    keyOk: false,
    caOk: false,
    ok: false,
  });
  expect(checks.validateSumUpIotFields({ ...all, iotKey: CERT }).keyOk).toBe(false);
  expect(checks.validateSumUpIotFields({ ...all, iotCert: CERT.replace("MAA=", "MII") }).certOk).toBe(false);
});
