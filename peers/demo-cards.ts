import type { SumUpSettings } from "../src/storage/settings/sumup";
import type { DemoAccess } from "./demo-page";
import { startSumUp } from "./sumup";

export const DEMO_PAIRING_CODE = "DEMO1234";
const CARD_COMES_AFTER_MS = 3_000;

/** The demo's card reader, to which a customer's card comes by itself. */
export async function startDemoCards(port: number) {
  const { merchantCode, apiKey, url, showPairingCode } = await startSumUp({
    port,
    // The same reader at each start: yesterday's payments name it.
    devices: [{ pairingCode: DEMO_PAIRING_CODE, readerId: "rdr_DEMO" }],
    presentsAfterMs: CARD_COMES_AFTER_MS,
  });
  const account = { merchantCode, apiKey };
  return {
    deployment: { sumUpApiOrigin: url, sumUpAffiliateKey: "sup_afk_demo" },
    // Older demos stored a broker that the settings form refuses.
    cardSettings: { ...account, webhook: "", iotEndpoint: "", iotCert: "", iotKey: "", iotCa: "" },
    readAccess: (): DemoAccess => ({
      section: "sumup",
      note: "Der Kopplungscode gilt fünf Minuten und einmal. Diese Seite neu zu laden bringt einen neuen.",
      entries: { pairingCode: showPairingCode(), ...account },
    }),
  };
}

/** Into the opened data folder. A reader belongs to the till by the id under which its TSE knows it, hence the TSE first. */
export async function pairDemoReader(settings: Partial<SumUpSettings>, pairingCode = DEMO_PAIRING_CODE): Promise<void> {
  const { createReader } = await import("../src/payments/readers");
  const { getSumUpSettings, isSumUpSoloVariant, saveSumUpSettings, setSumUpCardVariant, setSumUpReaderId } =
    await import("../src/storage/settings/sumup");
  const { bindDemoTse } = await import("../src/tse/cloud/demo-binding");
  const isNew = !getSumUpSettings().merchantCode;
  if (!isNew && !isSumUpSoloVariant()) return;
  const { log } = console;
  // What a page writes into its console would hide the till's address.
  console.log = () => {};
  try {
    await bindDemoTse();
    saveSumUpSettings(settings);
    setSumUpCardVariant("solo");
    setSumUpReaderId((await createReader({ pairingCode, name: "Theke" })).id);
  } finally {
    console.log = log;
  }
}
