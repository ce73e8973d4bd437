/*
 * Runs the TSE engine, and in two tests the service that is started around it, against a bound
 * cloud TSE whose answers can be delayed. The tests are about what happens between polls: requests
 * that pile up, a restart or stop while an answer is still on its way, and what the status keeps
 * after a failure. Each test gets a new engine, but the status snapshot and the settings live
 * outside it and are read and changed through their own modules.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { listPaidMissingTseFinish } from "../sales/receipt-queries";
import { openReceiptWith, payCash, resetTill } from "../sales/testing";
import { resetLocalDatabase } from "../storage/database-reset";
import { defineServices } from "../storage/services";
import { saveTseSettings } from "../storage/settings/tse";
import { setSetting } from "../storage/settings-store";
import { type BoundTse, bindCloudTse } from "../testing/tse-peers";
import { TseEngine } from "./engine";
import { getTseStatus, startTseService, stopTseService } from "./service";
import { publishTseSnapshot } from "./status";

let tse: BoundTse;
let engine: TseEngine;

beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  resetTill();
  tse = await bindCloudTse();
  engine = new TseEngine();
});

afterEach(async () => {
  engine.stop();
  // The setting is stored outside the engine, so a new engine alone would not undo what the last
  // test sets.
  setSetting("customerdisplaymode", "");
  await tse.close();
  vi.restoreAllMocks();
});

test("refreshes asked for during a poll lead to one more", async () => {
  tse.setDelay(20);
  const polls: boolean[] = [];
  // The listener is called at once on subscribing, which gives the leading false. Other status
  // changes announce too, so repeated values are dropped.
  engine.onStatusChange(({ polling }) => polls.at(-1) !== polling && polls.push(polling));
  const first = engine.refresh();
  for (let count = 0; count < 3; count++) expect(await engine.refresh()).toMatchObject({ reason: "in-flight" });
  expect(await first).toEqual({ ok: true, source: "cloud" });
  // Two rises to true: the first poll and a single rerun for all three requests that were turned
  // away.
  await vi.waitFor(() => expect(polls).toEqual([false, true, false, true, false]));
});

test("what a poll still learns of a TSE that was given up is dropped", async () => {
  tse.setDelay(30);
  const poll = engine.refresh();
  // Without the token there is nothing left to poll, so restart() clears the snapshot while the
  // delayed poll is still waiting. That poll is no longer current when its answer comes.
  saveTseSettings({ authToken: "" });
  expect(engine.restart()).toBe(false);
  await poll;
  expect(engine.getStatus()).toMatchObject({ phase: "not-configured", serial: "", lastOkAt: null });
});

test("after a reset of the database the service knows nothing of the old TSE", async () => {
  startTseService();
  await vi.waitFor(() => expect(getTseStatus().phase).toBe("online"));
  defineServices([{ name: "TSE", start: startTseService, stop: stopTseService, runsOnCustomerDisplay: false }]);
  await resetLocalDatabase();
  expect(getTseStatus()).toMatchObject({ phase: "not-configured", serial: "", nextPollAt: null });
});

test("a stopped service leaves no signature on its way to a database that may be exchanged now", async () => {
  for (let count = 0; count < 20; count++) payCash(openReceiptWith({ price: 3 }));
  tse.setDelay(20);
  startTseService();
  const countFinishes = () => tse.signing.log.filter(({ operation }) => operation === "FinishTransaction").length;
  await vi.waitFor(() => expect(countFinishes()).toBeGreaterThan(0));
  await stopTseService();
  const signed = countFinishes();
  // Each of the 20 receipts is either signed or still listed: with 3 finishes logged, 17 must be
  // missing. Fewer than 20 shows that the stop came in the middle of the work.
  expect([signed < 20, listPaidMissingTseFinish().length]).toEqual([true, 20 - signed]);
  // Longer than the 20 ms delay, so a finish still under way would show up in the log.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(countFinishes()).toBe(signed);
});

test("a failed poll shows as an error and keeps what was known", async () => {
  await engine.refresh();
  const { serial } = engine.getStatus();
  await tse.close();
  await expect(engine.refresh()).rejects.toThrow("Network error");
  expect(engine.getStatus()).toMatchObject({ phase: "error", serial });
  // The phase is derived from the snapshot: once the error is gone, the earlier success counts
  // again.
  publishTseSnapshot({ lastError: null });
  expect(engine.getStatus().phase).toBe("online");
});

test("a customer display doesn't poll", () => {
  setSetting("customerdisplaymode", "1");
  expect(engine.start()).toBe(false);
  expect(engine.getStatus()).toMatchObject({ running: false, nextPollAt: null });
});
