/*
 * Runs the engine against a simulated label printer over a real local TCP connection, with the
 * host's own printer module installed as the platform's. Each test gets a new peer and engine;
 * settings go through the same storage that the engine reads.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { zplPrinter } from "../../../host/modules/zpl-printer";
import { type LabelPrinterPeer, startLabelPrinter } from "../../../peers/label-printer";
import { getPlatform, installPlatform } from "../../platform/platform";
import { saveZplPrinters } from "../../storage/settings/zpl-printer";
import { ZplPrinterEngine } from "./engine";

let peer: LabelPrinterPeer;
let engine: ZplPrinterEngine;

/**
 * Saving alone changes nothing in the engine; it reads the settings on `start` or `refresh`. The
 * name holds `^` and `~`, which would begin commands on a label and must be gone from the printed
 * title.
 */
const save = (port: number, fields: object = {}) =>
  saveZplPrinters([{ id: "shelf", name: "Süd ^1~", transport: "tcp", host: "127.0.0.1", port, ...fields }]);

beforeEach(async () => {
  installPlatform({ ...getPlatform(), modules: { ZplPrinterModule: zplPrinter } });
  peer = await startLabelPrinter();
  engine = new ZplPrinterEngine();
  save(peer.port);
});
afterEach(async () => {
  engine.stop();
  await peer.close();
});

test("A label printer tells who it is, how it is, and prints its test label", async () => {
  await engine.start();
  const serial = "D2J204500123";
  const identity = { productName: "ZD421-203dpi ZPL", serial, firmware: "V93.21.16Z" };
  expect(engine.getStatuses()).toMatchObject([{ phase: "connected", online: true, lastError: null, ...identity }]);
  Object.assign(peer.condition, { isPaperOut: true, isPaused: true });
  await engine.refresh();
  // Two faults are set, but `lastError` names just the first in the engine's order; the pause
  // still shows in its own flag.
  const fault = { phase: "error", connected: true, online: false, lastError: "Out of labels / media" };
  expect(engine.getStatuses()).toMatchObject([{ ...fault, paused: true, serial }]);

  await engine.printTestLabel("shelf");
  expect(peer.labels[0]).toContain("^FDSüd 1 (TCP)^FS\r\n^FO35,112^A0N,20,20^FD127.0.0.1:");
  expect(peer.errors).toEqual([]);
  await expect(engine.printTestLabel("gone")).rejects.toThrow("ZPL printer not found");
});

test("One that takes the connection but says nothing is not online", async () => {
  Object.assign(peer.condition, { isHeadOpen: true, isMuteWithFault: true });
  await engine.start();
  expect(engine.getStatuses()).toMatchObject([
    { phase: "error", connected: false, online: false, lastError: expect.stringContaining("Druckkopf prüfen") },
  ]);
});

test("What a printer says late counts neither for its new address nor when it is switched off", async () => {
  peer.condition.isSilent = true;
  // Not awaited, because this call waits for the silent printer while the settings change beneath
  // it.
  void engine.start();
  save(peer.port, { enabled: false });
  await engine.start();
  // Longer than the engine's query timeout of 3500 ms, so the failure of the first query arrives
  // within the wait and must not overwrite "disconnected".
  await new Promise((resolve) => setTimeout(resolve, 3600));
  expect(engine.getStatuses()).toMatchObject([{ phase: "disconnected", lastError: null }]);
  // Another port is another connection, so the printer starts afresh and gets an error of its own.
  save(1);
  await engine.start();
  await vi.waitUntil(() => engine.getStatuses()[0]?.phase === "error");
  expect(engine.getStatuses()[0]?.lastError).toContain("nicht erreichbar");
});
