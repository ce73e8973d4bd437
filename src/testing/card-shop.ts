import { https } from "../../host/modules/https";
import { type SumUpOptions, type SumUpPeer, startSumUp } from "../../peers/sumup";
import type { ReaderHabits } from "../../peers/sumup/card-reader";
import { sumUpEngine } from "../payments/engine";
import { createReader } from "../payments/readers";
import { stopSumUpService } from "../payments/service";
import { cardTiming } from "../payments/timing";
import { iotMqttEngine } from "../payments/webhook-engine";
import { setDeployment } from "../platform/deployment";
import type { IotMqttModule } from "../platform/iot-mqtt";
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

/** The service's messages come without a broker. */
function connectWebhooks(): (json: string) => void {
  let onMessage = (_topic: string, _json: string) => {};
  const listen: IotMqttModule["listen"] = (_access, handlers, signal) => {
    onMessage = handlers.onMessage;
    return new Promise((resolve) => signal.addEventListener("abort", () => resolve()));
  };
  installPlatform({ ...getPlatform(), modules: { ...getPlatform().modules, IotMqtt: { listen } } });
  return (json) => onMessage("webhooks/incoming", json);
}

const IOT_ACCESS = { iotEndpoint: "broker", iotCert: "c", iotKey: "k", iotCa: "a", webhook: "https://hooks.test/" };

/** A till with a paired reader, reached through the real module of the device host. */
export async function openCardShop(options: SumUpOptions = {}): Promise<CardShop> {
  const pairingCode = "ABCD1234";
  installPlatform({ ...getPlatform(), https });
  const sendWebhook = connectWebhooks();
  const cards = await startSumUp({ devices: [{ pairingCode }], habits: HASTY_READER, sendWebhook, ...options });
  setDeployment({ sumUpApiOrigin: cards.url, sumUpAffiliateKey: "sup_afk_0123456789" });
  for (const name of Object.keys(cardTiming) as (keyof typeof cardTiming)[]) cardTiming[name] /= HASTE;
  saveSumUpSettings({ ...cards, ...IOT_ACCESS });
  setSumUpCardVariant("solo");
  const { id: readerId } = await createReader({ pairingCode, name: "Theke" });
  setSumUpReaderId(readerId);
  await Promise.all([sumUpEngine.refresh(), iotMqttEngine.start()]);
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
