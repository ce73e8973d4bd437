import { https } from "../../host/modules/https";
import type { Faults } from "../../peers/peer";
import { type SumUpOptions, type SumUpPeer, startSumUp } from "../../peers/sumup";
import { sumUpEngine } from "../payments/engine";
import { createReader } from "../payments/readers";
import { stopSumUpService } from "../payments/service";
import { iotMqttEngine } from "../payments/webhook-engine";
import { setDeployment } from "../platform/deployment";
import type { IotMqttModule } from "../platform/iot-mqtt";
import { getPlatform, installPlatform } from "../platform/platform";
import { saveSumUpSettings, setSumUpCardVariant, setSumUpReaderId } from "../storage/settings/sumup";
import { stopTime, untilNothingIsUnderWay, withinOneMs } from "./shop-clock";

export interface CardShop {
  cards: Omit<SumUpPeer, "setFaults"> & {
    /** No delay: the clock waits for the answer, and the answer would wait for the clock. */
    setFaults(faults: Partial<Omit<Faults, "delayMs" | "stall">>): void;
  };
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

/** A till with a paired reader, reached through the real module of the device host. Its time is that of `shop-clock.ts`. */
export async function openCardShop(options: SumUpOptions = {}): Promise<CardShop> {
  const pairingCode = "ABCD1234";
  stopTime();
  const request: typeof https.request = (asked) => withinOneMs(() => https.request(asked));
  installPlatform({ ...getPlatform(), https: { ...https, request } });
  const sendWebhook = connectWebhooks();
  const habits = { random: () => 0.5, ...options.habits };
  const cards = await startSumUp({ devices: [{ pairingCode }], sendWebhook, ...options, habits });
  // It would measure idle connections by the real time, and end one while the next request is sent.
  cards.server.keepAliveTimeout = 0;
  setDeployment({ sumUpApiOrigin: cards.url, sumUpAffiliateKey: "sup_afk_0123456789" });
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
      await untilNothingIsUnderWay();
      await cards.close();
    },
  };
}
