/*
 * Pins the exact bytes of one log message, so that a swapped field, a wrong tag or a wrong length
 * shows up as different hex.
 */
import { expect, test } from "vitest";
import { buildLogMessage } from "./log-message";

const hex = (text: string) => Buffer.from(text).toString("hex");

test("a log message holds its fields in the order in which a TSE signs them", () => {
  const entry = {
    operation: "FinishTransaction" as const,
    clientId: "K1",
    processType: "Kassenbeleg-V1",
    processData: "Beleg",
    transactionNumber: 200,
    signatureCounter: 5,
    logTimeSeconds: 1_700_000_000,
  };
  // The key's 65 bytes choose the algorithm OID. Transaction number 200 is c8 with its highest bit
  // set, hence 00c8.
  expect(buildLogMessage(entry, Buffer.alloc(65)).toString("hex")).toBe(
    [
      "020102",
      "060904007f000703070101",
      `8011${hex("FinishTransaction")}`,
      "81024b31",
      `8205${hex("Beleg")}`,
      `830e${hex("Kassenbeleg-V1")}`,
      "850200c8",
      "042098ce42deef51d40269d542f5314bef2c7468d401ad5d85168bfab4c0108f75f7",
      "300c060a04007f00070101040103",
      "020105",
      "02046553f100",
    ].join(""),
  );
});
