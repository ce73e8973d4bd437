/*
 * Drives one engine through the sync service against a paired test server, sometimes as a selling
 * till that pushes its state and sometimes as a display that is told another till's state. What
 * the till sends is read back from the requests the server recorded; what a display hears goes in
 * through the server's relay and is read from the store. Setup waits for the connection before a
 * test body runs, and the role in the server's list of terminals tells when a change of mode has
 * arrived. Things that should happen are polled for, while things that should not happen are given
 * a fixed silence.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Terminal } from "../../peers/sync/shop";
import type { SyncServerPeer } from "../../peers/sync-server";
import { parseJson, toRecord } from "../base/values";
import { openReceiptWith, resetTill } from "../sales/testing";
import { store } from "../storage/app-store";
import { resetLocalDatabase } from "../storage/database-reset";
import { defineServices } from "../storage/services";
import { isCustomerDisplayMode } from "../storage/settings/customer-display";
import { isSyncEnabled, saveSyncSettings, setSyncEnabled } from "../storage/settings/sync";
import { eventsClient, startSyncService, stopSyncService } from "../sync/service";
import { holdPauses } from "../testing/held-pauses";
import { startPairedServer } from "../testing/sync-peer";
import { CustomerDisplayEngine } from "./engine";

let server: SyncServerPeer;
let display: CustomerDisplayEngine;
let calls: string[];

beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
  await resetLocalDatabase();
  resetTill();
  server = await startPairedServer();
  calls = [];
  // Gives back a function, so the call is recorded when the service starts or stops and not while
  // it is defined; void drops the number that push returns.
  const note = (call: string) => () => void calls.push(call);
  // One service that does not run on a display is enough to see the engine stop it on the way in
  // and start it on the way out.
  defineServices([{ name: "TSE", start: note("start"), stop: note("stop"), runsOnCustomerDisplay: false }]);
  startSyncService();
  display = new CustomerDisplayEngine();
  display.start();
  // A connecting till pushes again once it has shown something, so a test that published before
  // this point could count one push too many.
  await untilConnected();
});
afterEach(async () => {
  display.stop();
  stopSyncService();
  expect(server.faults).toEqual([]);
  await server.close();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const shown = () => store.getState().customerDisplay;
/**
 * The connection can be open before the server has taken in a new role, so both are polled
 * together. The first terminal of the shop is the till under test.
 */
const untilConnected = (role = "pos") =>
  vi.waitFor(() => {
    expect(eventsClient.getSnapshot().connected).toBe(true);
    expect([...server.shop.terminals.values()][0]!.role).toBe(role);
  });
/**
 * Keeps the order in which the requests arrived, which lets the tests below compare pushes by
 * position.
 */
const listBodies = (endpoint: string) =>
  server.requests
    .filter(({ path }) => path.endsWith(`customer-display/${endpoint}`))
    .map(({ body }) => toRecord(parseJson(body.toString())));
const pushes = () => listBodies("state");
const untilPushed = (count: number) => vi.waitFor(() => expect(pushes()).toHaveLength(count));
/**
 * Polling cannot prove that nothing more is sent, so such checks let this time pass first and
 * count afterwards.
 */
const quiet = (ms = 150) => new Promise((resolve) => setTimeout(resolve, ms));
/**
 * Retry pauses of these lengths last until a test ends them, so even the minute costs no waiting.
 */
const holdRetries = () => holdPauses([2_000, 5_000, 15_000, 60_000]);
const other: Terminal = { posterminalId: 77, name: "Kasse 2", role: "pos" };
const NOTHING = { receipt: null, checkout: null, paidReceipt: null };
const PAID = { receiptId: "R-1", paymentMethod: "cash", renderRequest: { receipt: { id: "R-1" } } };
const CASH = { mode: "cash", receiptId: "R-1", currency: "EUR", total: 5, amountGiven: 5, change: 0 } as const;

/** The till becomes a display, and hears from another one. */
async function becomeDisplay() {
  display.enterPassiveMode();
  await untilConnected("customer_display");
  // Starts at the present time and counts up, so that each state is newer than the one before
  // unless a test sets its own number.
  let seq = Date.now();
  // The second argument is spread last and can therefore replace the address or the number; parts
  // of the state that are not given are sent as null.
  return (state: object, more: object = {}) =>
    server.relay.pushState(other, {
      targetTerminalId: null,
      displayOn: true,
      seq: ++seq,
      ...NOTHING,
      ...state,
      ...more,
    });
}

test("displays hear the newest state, each part for itself, with one push on its way", async () => {
  const receipt = openReceiptWith({ price: 2.5 });
  // Two calls in a row lead to one request that carries both parts, because a call replaces just
  // the parts it names.
  display.publishMainDisplayState({ receipt });
  display.publishMainDisplayState({ checkout: CASH });
  await untilPushed(1);
  expect(pushes()[0]).toMatchObject({
    targetTerminalId: null,
    displayOn: true,
    receipt: { id: receipt.id, total: 2.5, lines: [{ qty: 1, unitPrice: 2.5, basePrice: 2.5 }] },
    checkout: CASH,
    paidReceipt: null,
  });

  // The answer to the second push is held back, so the three amounts that follow find a push still
  // on its way. Amounts 1 and 2 are overtaken while waiting, and after the release a single third
  // push carries 3.
  const letPass = server.hold("customer-display/state");
  display.publishMainDisplayState({ checkout: null });
  await untilPushed(2);
  for (const amountGiven of [1, 2, 3]) display.publishMainDisplayState({ checkout: { ...CASH, amountGiven } });
  await quiet();
  expect(pushes()).toHaveLength(2);
  letPass();
  await untilPushed(3);
  await quiet();
  expect(pushes().slice(1)).toMatchObject([
    { receipt: { id: receipt.id }, checkout: null },
    { receipt: { id: receipt.id }, checkout: { amountGiven: 3 } },
  ]);
  expect(shown().lastUplinkError).toBeNull();
});

test("a display that is no longer addressed forgets the customer, whatever happens meanwhile", async () => {
  display.publishMainDisplayState({ paidReceipt: PAID });
  await untilPushed(1);
  // Before this the state went to every display. Narrowing to 12 first sends an empty state to the
  // old address and then the real one to 12, which makes pushes two and three.
  display.setMainDisplayTarget("012");
  display.publishMainDisplayState({ paidReceipt: { ...PAID, receiptId: "R-2" } });
  await untilPushed(3);
  // Widening to all displays needs no clearing push, because display 12 is still among those
  // addressed; one push follows, the fourth.
  display.setMainDisplayTarget("all");
  await untilPushed(4);
  expect(
    pushes().map(({ targetTerminalId, paidReceipt }) => [targetTerminalId, toRecord(paidReceipt).receiptId]),
  ).toEqual([
    [null, "R-1"],
    [null, undefined],
    [12, "R-2"],
    [null, "R-2"],
  ]);
  // The sorted copy equals the list just when no push has a lower number than the one before it; a
  // display would take such a push for a late one.
  const seqs = pushes().map(({ seq }) => Number(seq));
  expect(seqs).toEqual(seqs.toSorted((a, b) => a - b));

  holdRetries();
  server.misbehave({ on: "customer-display/state", status: 503, times: 3 });
  // Pushes five and six, the clearing one and the one for 13, both fail, and the retries are held.
  // The old displays must still be cleared later, although the target has already changed.
  display.setMainDisplayTarget(13);
  await untilPushed(6);
  await vi.waitFor(() => expect(shown().lastUplinkError).toBe("Request failed (HTTP 503)."));
  server.behave();
  // Switching the display off sends at once without waiting for a retry: push seven makes up for
  // the lost clearing, and push eight brings 13 the state with the display off.
  display.setMainDisplayOn(false);
  await untilPushed(8);
  expect(pushes().slice(6)).toMatchObject([
    { targetTerminalId: null, ...NOTHING },
    { targetTerminalId: 13, displayOn: false, paidReceipt: PAID && { receiptId: "R-2" } },
  ]);
});

test("a server that knows no displays is left alone until someone asks for one", async () => {
  // A 404 means that the server has no such endpoint, so the next published state causes no
  // request and the count stays at one.
  server.misbehave({ on: "customer-display/state", status: 404, body: '{"Message":"Cannot POST"}', times: 2 });
  display.publishMainDisplayState({ paidReceipt: PAID });
  await vi.waitFor(() => expect(shown().lastUplinkError).toBe("Cannot POST"));
  display.publishMainDisplayState(NOTHING);
  await quiet();
  expect(pushes()).toHaveLength(1);
  server.behave();
  // Touching the display setting counts as asking again: the second push succeeds, clears the
  // error, and publishing works from then on.
  display.setMainDisplayOn(true);
  await vi.waitFor(() => expect(shown().lastUplinkError).toBeNull());
  display.publishMainDisplayState({ paidReceipt: PAID });
  await untilPushed(3);
});

test("a state that got lost is sent again until it arrives, unless the server refuses it", async () => {
  const pauses = holdRetries();
  display.publishMainDisplayState({ paidReceipt: PAID });
  await untilPushed(1);
  server.misbehave({ on: "customer-display/state", status: 503, times: 5 });
  display.publishMainDisplayState(NOTHING);
  // Push two fails and so do the retries three to six, which uses up the five failures; the fifth
  // retry is push seven and arrives.
  for (let retry = 1; retry <= 5; retry++) await pauses.end();
  await untilPushed(7);
  expect(pushes().at(-1)).toMatchObject(NOTHING);
  await vi.waitFor(() => expect(shown().lastUplinkError).toBeNull());
  // In seconds. The pauses grow up to a minute and then stay there, so a long outage is still
  // followed by a delivery.
  expect(pauses.begun).toEqual([2, 5, 15, 60, 60]);

  // A 400 says that the state itself is refused, and sending the same again would not help: one
  // push is made and no pause begins.
  server.misbehave({ on: "customer-display/state", status: 400 });
  display.publishMainDisplayState({ paidReceipt: PAID });
  await vi.waitFor(() => expect(shown().lastUplinkError).toContain("400"));
  expect([pushes().length, pauses.count()]).toEqual([8, 0]);
});

test.each<[string, () => void]>([
  ["sync is switched off", () => setSyncEnabled(false)],
  ["the till becomes a display", () => display.enterPassiveMode()],
  ["the service stops", () => display.stop()],
])("a lost state is not sent again once %s", async (_what, end) => {
  const pauses = holdRetries();
  server.misbehave({ on: "customer-display/state", status: 503, times: 1000 });
  display.publishMainDisplayState({ paidReceipt: PAID });
  for (let retry = 1; retry <= 3; retry++) await pauses.end();
  // The end has to come while a retry is pending, otherwise the test would pass without anything
  // to cancel.
  await vi.waitUntil(() => pauses.count() > 0);
  const { length } = pushes();
  end();
  // Pauses that are still held are let go, so that a retry which survived the end would show up as
  // one more push.
  while (pauses.count() > 0) await pauses.end();
  await quiet();
  expect(pushes()).toHaveLength(length);
});

test("a display shows states in their order, and a till that begins again", async () => {
  const push = await becomeDisplay();
  const now = Date.now();
  push({ checkout: CASH }, { seq: now });
  await vi.waitFor(() => expect(shown()).toMatchObject({ remoteCheckout: CASH, remoteSourceTerminalId: 77 }));
  // Ten milliseconds older than the state shown, so it counts as one that was overtaken on the way
  // and does not clear the checkout.
  push({}, { seq: now - 10 });
  // Neither a customer's action nor an unknown command carries a state, so a display has to leave
  // what it shows alone; the state for 999 is meant for another terminal.
  server.relay.pushCommand(other, { targetTerminalId: null, action: "smooth_total_reset", receiptId: "" });
  server.relay.pushCommand(other, { targetTerminalId: null, command: "something new" });
  push({ paidReceipt: PAID }, { targetTerminalId: 999, seq: now + 1 });
  await quiet();
  expect(shown().remoteCheckout).toEqual(CASH);
  // A number a whole hour back is taken as a till that began again with a lower count, not as a
  // late arrival, so this state replaces the checkout.
  push({ paidReceipt: PAID }, { seq: now - 3_600_000 });
  await vi.waitFor(() => expect(shown()).toMatchObject({ remoteCheckout: null, remotePaidReceipt: PAID }));

  const { remotePaidReceipt } = shown();
  const { lastConnectedAt } = eventsClient.getSnapshot();
  // A new connection forgets the order of states. The paid receipt sent after it is equal in
  // content but parsed anew, which is what the identity check below needs.
  server.relay.drop();
  await vi.waitFor(() => expect(eventsClient.getSnapshot().lastConnectedAt).toBeGreaterThan(lastConnectedAt!));
  push({ paidReceipt: PAID, receipt: { lines: "rubbish", total: "x" }, checkout: [] });
  await vi.waitFor(() => expect(shown().remoteReceipt).toMatchObject({ lines: [], total: 0 }));
  // The same record: its paper is not drawn again.
  expect(shown().remotePaidReceipt).toBe(remotePaidReceipt);
});

test("a state kept by the server is no new start, however old it is", async () => {
  const push = await becomeDisplay();
  push({ checkout: CASH });
  await vi.waitFor(() => expect(shown().remoteCheckout).not.toBeNull());
  const old = { ...NOTHING, sourceTerminalId: 77, seq: Date.now() - 3_600_000 };
  // The same hour-old number would be accepted from a live event; the second argument marks the
  // state as one the server had kept, and so it is refused.
  expect(display.handleDownlinkEvent(old, false)).toBe(false);
  expect(shown().remoteCheckout).toEqual(CASH);
});

test("a till becomes a display and a till again, and its services follow", async () => {
  // Entering display mode has to switch sync on by itself, because a display without it would hear
  // nothing.
  setSyncEnabled(false);
  display.enterPassiveMode();
  expect([isSyncEnabled(), shown().passiveMode]).toEqual([true, true]);
  await untilConnected("customer_display");
  display.publishMainDisplayState({ paidReceipt: PAID });
  await quiet();
  expect(pushes()).toEqual([]);
  // An exit meant for another terminal is ignored; the one for everybody works despite its leading
  // space and capital letters.
  server.relay.pushCommand(other, { targetTerminalId: 999, action: "exit_customer_display" });
  await quiet();
  expect([isCustomerDisplayMode(), calls]).toEqual([true, ["stop"]]);
  server.relay.pushCommand(other, { targetTerminalId: null, action: " EXIT_customer_display" });
  await vi.waitFor(() => expect(calls).toEqual(["stop", "start"]));
  expect([isCustomerDisplayMode(), shown().passiveMode]).toEqual([false, false]);
  await untilConnected();

  // Without a token sync is not configured, and the engine throws before it changes the mode.
  saveSyncSettings({ syncauthtoken: "" });
  expect(() => display.enterPassiveMode()).toThrow();
  expect(isCustomerDisplayMode()).toBe(false);
});

test("a display that the server no longer accepts becomes a till", async () => {
  saveSyncSettings({ syncauthtoken: "gone" });
  display.enterPassiveMode();
  await vi.waitFor(() => expect(calls).toEqual(["stop", "start"]));
  expect(isCustomerDisplayMode()).toBe(false);
  // The server has just refused the till, so telling it about the return to the till role is left
  // out.
  expect(listBodies("register").filter(({ role }) => role === "pos")).toEqual([]);
});

test("what customers press reaches the till that they look at", async () => {
  const pressed = vi.fn();
  const unsubscribe = display.onPosAction(pressed);
  // The first action arrives trimmed and in lower case; the second is none that a customer can
  // press and does not reach the listener.
  for (const action of [" Smooth_total_add_coin ", "open_drawer"]) {
    server.relay.pushCommand(other, { targetTerminalId: null, action, receiptId: "R-1", amount: 0.5 });
  }
  await vi.waitFor(() => expect(pressed).toHaveBeenCalled());
  await quiet();
  unsubscribe();
  expect(pressed.mock.calls).toEqual([[{ action: "smooth_total_add_coin", receiptId: "R-1", amount: 0.5 }]]);

  const push = await becomeDisplay();
  push({ checkout: CASH });
  // The action is addressed to the source of the shown state, so that state has to be there before
  // the button is pressed.
  await vi.waitFor(() => expect(shown().remoteSourceTerminalId).toBe(77));
  await display.sendDisplayAction("dismiss_paid_receipt", { receiptId: "R-1" });
  expect(listBodies("command")).toEqual([
    { mandantId: "1", targetTerminalId: 77, action: "dismiss_paid_receipt", receiptId: "R-1" },
  ]);
});

test("the displays to choose from leave out the till itself", async () => {
  server.shop.addTerminal("Theke");
  await display.refreshTargets();
  expect(shown()).toMatchObject({
    targets: [{ posterminalId: 12, name: "Theke", online: false }],
    targetsLoading: false,
  });
  // A failed request keeps the list from before and adds the error, whereas switching sync off
  // empties the list and clears the error.
  server.misbehave({ on: "customer-display/targets", status: 500 });
  await display.refreshTargets();
  expect(shown()).toMatchObject({ targets: [{ name: "Theke" }], targetsError: "Request failed (HTTP 500)." });
  setSyncEnabled(false);
  await display.refreshTargets();
  expect(shown()).toMatchObject({ targets: [], targetsError: null });
  await expect(display.commandExit("")).rejects.toThrow("Sync-Server");
});
