import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { IotMqttModule } from "../platform/iot-mqtt";
import { getPlatform, installPlatform } from "../platform/platform";
import { resetTill } from "../sales/testing";
import { getDatabase } from "../storage/database";
import { getSumUpReaderId, getSumUpSettings, saveSumUpSettings, setSumUpReaderId } from "../storage/settings/sumup";
import { type CardShop, openCardShop } from "../testing/card-shop";
import { pass } from "../testing/shop-clock";
import { registerCheckoutPollWake } from "./checkout-wake";
import { sumUpEngine } from "./engine";
import { iotMqttEngine } from "./webhook-engine";

let shop: CardShop;

beforeEach(async () => {
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  resetTill();
  shop = await openCardShop();
});
afterEach(async () => {
  await shop.close();
  vi.restoreAllMocks();
});

const phase = () => sumUpEngine.getStatus().phase;

test("the only reader is the active one, and its state is told as it is", async () => {
  setSumUpReaderId("rdr_gone");
  await sumUpEngine.refresh();
  expect([phase(), getSumUpReaderId()]).toEqual(["online", shop.readerId]);
  shop.cards.setFaults({ failStatus: 500 });
  await expect(sumUpEngine.refresh()).rejects.toThrow();
  expect([phase(), sumUpEngine.getStatus().lastError]).toEqual(["online", expect.stringContaining("told to fail")]);
  shop.cards.setFaults({ drop: true });
  await expect(sumUpEngine.refresh()).rejects.toThrow("SumUp ist nicht erreichbar");
  shop.cards.setFaults({});
  shop.cards.readers.get(shop.readerId)!.setOnline(false);
  await sumUpEngine.refresh();
  expect(phase()).toBe("offline");
});

test("a reader that waits for its confirmation is told in the till's language", async () => {
  await shop.close();
  shop = await openCardShop({ devices: [{ pairingCode: "ABCD1234", confirmsMs: 60_000 }] });
  expect(sumUpEngine.getStatus()).toMatchObject({
    phase: "error",
    lastError: expect.stringContaining("Terminal „Theke“ ist noch nicht am Gerät bestätigt"),
  });
});

test("questions during a refresh lead to one more", async () => {
  shop.cards.requests.length = 0;
  const running = sumUpEngine.refresh();
  await Promise.all([1, 2, 3].map(() => sumUpEngine.refresh()));
  await running;
  await pass(1_000);
  expect(shop.cards.requests).toHaveLength(4);
});

describe("the card service's messages", () => {
  const listen = vi.fn<IotMqttModule["listen"]>();
  const send = (message: unknown) =>
    listen.mock.lastCall![1].onMessage(
      "webhooks/incoming",
      typeof message === "string" ? message : JSON.stringify(message),
    );

  beforeEach(() => {
    listen
      .mockReset()
      .mockImplementation(
        (_access, _handlers, signal) => new Promise((resolve) => signal.addEventListener("abort", () => resolve())),
      );
    installPlatform({ ...getPlatform(), modules: { IotMqtt: { listen } } });
    saveSumUpSettings({
      ...getSumUpSettings(),
      iotEndpoint: " mqtts://broker/ ",
      iotCert: "c",
      iotKey: "k",
      iotCa: "a",
    });
  });

  test("wake whoever waits for that payment, and nobody else", async () => {
    await iotMqttEngine.start();
    expect(listen.mock.lastCall![0]).toMatchObject({ host: "broker", clientId: "pos-MKOLVANI" });
    const woken = vi.fn();
    const stop = registerCheckoutPollWake("tx-1", woken);
    const event_type = "solo.transaction.updated";
    for (const message of [
      "rubbish",
      { event_type: "other", payload: { client_transaction_id: "tx-1" } },
      { event_type },
    ]) {
      send(message);
    }
    send({ event_type, payload: { client_transaction_id: "tx-2" } });
    expect(woken).not.toHaveBeenCalled();
    send({ event_type, payload: { client_transaction_id: "tx-1" } });
    expect(woken).toHaveBeenCalledOnce();
    vi.spyOn(getDatabase(), "execute").mockImplementationOnce(() => {
      throw new Error("disk is full");
    });
    send({ event_type, payload: { client_transaction_id: "tx-1", status: "successful" } });
    expect(woken).toHaveBeenCalledTimes(2);
    stop();
  });

  test("come by one line, which only changed settings replace", async () => {
    await iotMqttEngine.start();
    await iotMqttEngine.start();
    expect(listen).toHaveBeenCalledOnce();
    const [, former] = listen.mock.lastCall!;
    saveSumUpSettings({ ...getSumUpSettings(), iotCa: "b" });
    await iotMqttEngine.start();
    expect(listen).toHaveBeenCalledTimes(2);
    listen.mock.lastCall![1].onEvent({ type: "connect" });
    former.onEvent({ type: "error", message: "late", isConnected: false });
    expect(iotMqttEngine.getStatus()).toMatchObject({ phase: "connected", connected: true, lastError: null });
  });
});
