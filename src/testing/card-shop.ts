import { https } from "../../host/modules/https";
import { type SumUpOptions, type SumUpPeer, startSumUp } from "../../peers/sumup";
import type { ReaderHabits } from "../../peers/sumup/card-reader";
import { sumUpEngine } from "../payments/engine";
import { createReader } from "../payments/readers";
import { stopSumUpService } from "../payments/service";
import { cardTiming } from "../payments/timing";
import { setDeployment } from "../platform/deployment";
import { getPlatform, installPlatform } from "../platform/platform";
import { saveSumUpSettings, setSumUpCardVariant, setSumUpReaderId } from "../storage/settings/sumup";

const USUAL_TIMING = { ...cardTiming };
/** A shop's waits, a hundred times shorter. */
const HASTE = 100;

export const HASTY_READER: Partial<ReaderHabits> = {
  appears: [5, 5],
  authorises: [10, 10],
  hearsTerminate: [2, 2],
  recovers: [0, 0],
  patienceMs: 10_000,
};

export interface CardShop {
  cards: SumUpPeer;
  readerId: string;
  close(): Promise<void>;
}

/** A till with a paired reader, reached through the real module of the device host. */
export async function openCardShop(options: SumUpOptions = {}): Promise<CardShop> {
  const pairingCode = "ABCD1234";
  const cards = await startSumUp({ devices: [{ pairingCode }], habits: HASTY_READER, ...options });
  installPlatform({ ...getPlatform(), https });
  setDeployment({ sumUpApiOrigin: cards.url, sumUpAffiliateKey: "sup_afk_0123456789" });
  for (const name of Object.keys(cardTiming) as (keyof typeof cardTiming)[]) cardTiming[name] /= HASTE;
  saveSumUpSettings(cards);
  setSumUpCardVariant("solo");
  const { id: readerId } = await createReader({ pairingCode, name: "Theke" });
  setSumUpReaderId(readerId);
  await sumUpEngine.refresh();
  return {
    cards,
    readerId,
    async close() {
      await stopSumUpService();
      Object.assign(cardTiming, USUAL_TIMING);
      await cards.close();
    },
  };
}
