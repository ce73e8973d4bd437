/*
 * Runs the Epson code against a simulated printer that listens on a real port, from single
 * requests up to the activation and the engine's polls. Each test plugs in a unit, as delivered or
 * already set up, and then reads the answers, the order of the calls the printer has noted, or the
 * unit's signing log. The printer variable is shared: plugIn fills it and afterEach closes it, so
 * a test that swaps the printer must assign the new one there.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createEpsonTseModule } from "../../../host/modules/epson-tse";
import { TseSessions } from "../../../host/modules/epson-tse-sessions";
import { type PrinterTsePeer, startPrinterTse } from "../../../peers/printer-tse";
import { createPrinterUnit, type PrinterUnitOptions } from "../../../peers/tse/printer-unit";
import { setDeployment } from "../../platform/deployment";
import type { EpsonTseModule } from "../../platform/epson-tse";
import { getPlatform, installPlatform } from "../../platform/platform";
import { getTseSettings, saveEpsonTseSettings, saveTseSettings } from "../../storage/settings/tse";
import { invalidateSettingsCache, PRINTER_KEYS, setSetting } from "../../storage/settings-store";
import { getActiveTse } from "../active-tse";
import { tseEngine } from "../engine";
import { explainTseFailure } from "../failure-texts";
import { activateEpsonTse, syncEpsonTseTime } from "../service";
import {
  clearCachedEpsonSecretKeys,
  epsonEnsureClientRegistered,
  epsonSyncTime,
  getCachedEpsonSecretKey,
} from "./epson-login";
import { epsonOperate } from "./epson-requests";
import { probePrinterForEpsonTse } from "./epson-snapshot";
import { epsonStartTransaction } from "./epson-transactions";

/**
 * The PIN fits the one in SET_UP, so these two belong together. A test of a wrong PIN changes the
 * unit and leaves the till's side as it is.
 */
const CLIENT = { clientId: "KASSE-1", timeAdminPin: "22222", secretKey: "" };
const SET_UP = { puk: "123456", adminPin: "11111", timeAdminPin: "22222", clients: ["KASSE-1"] };
/** For what succeeds at once, if the machine isn't busy. */
const PATIENCE_MS = 20_000;
let printer: PrinterTsePeer;

/**
 * Without options the unit is as delivered: no PUK, no PINs and no client yet. The fresh module
 * keeps connections of an earlier test out of this one, and the stored address leads the code that
 * works from settings to this printer.
 */
async function plugIn(options?: PrinterUnitOptions): Promise<PrinterTsePeer> {
  printer = await startPrinterTse({ unit: createPrinterUnit(options) });
  installPlatform({ ...getPlatform(), modules: { EpsonTseModule: createEpsonTseModule() } });
  setSetting(PRINTER_KEYS.ip, printer.host);
  return printer;
}

beforeEach(() => {
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockReturnValue();
  // A key cached by an earlier test would change how many logins the next one needs, and several
  // tests count them.
  clearCachedEpsonSecretKeys();
});

// The engine stops first, so that no poll of its own runs into the closed printer.
afterEach(async () => {
  tseEngine.stop();
  await printer.close();
  setDeployment({});
  vi.restoreAllMocks();
});

/**
 * The blanks around the id are meant: the tests expect it to be stored and registered as
 * "KASSE-1".
 */
const ACTIVATION = {
  cashRegisterId: " KASSE-1 ",
  epsonSecretKey: "",
  epsonPuk: "123456",
  epsonAdminPin: "11111",
  epsonTimeAdminPin: "22222",
};

test("a TSE as delivered is set up, knows the till and signs", async () => {
  const { port, unit } = await plugIn();
  const result = await activateEpsonTse({ ...ACTIVATION, epsonPort: String(port) });
  expect(result).toMatchObject({ didSetUp: true, registeredNow: true, registeredClients: ["KASSE-1"] });
  expect(result.snapshot).toMatchObject({
    serial: unit.signing.serial.toString("hex").toUpperCase(),
    brand: "Simulated TSE",
    hasValidTime: true,
  });
  expect(getTseSettings()).toMatchObject({ epsonEnabled: true, cashRegisterId: "KASSE-1", epsonPuk: "123456" });
  // The printer itself serves as the endpoint, since it has a host and a port. The one entry in
  // the log afterwards is this start, so the activation has signed nothing there.
  await epsonStartTransaction(printer, CLIENT);
  expect(unit.signing.log).toHaveLength(1);
});

test("PUK and PINs are kept when the activation breaks off after the set-up", async () => {
  // Emptied first, so that the PUK found at the end can only come from this activation.
  setSetting("epsontsepuk", "");
  const { port, unit } = await plugIn();
  const operate = unit.operate;
  // Only RegisterClient fails; everything else goes to the real unit, so the set-up before it
  // succeeds and the PINs are already in force on the TSE.
  unit.operate = (logins, functionName, input) =>
    functionName === "RegisterClient" ? { result: "TSE1_ERROR" } : operate(logins, functionName, input);
  await expect(activateEpsonTse({ ...ACTIVATION, epsonPort: String(port) })).rejects.toThrow("RegisterClient failed");
  expect(getTseSettings()).toMatchObject({ epsonPuk: "123456", epsonAdminPin: "11111", epsonTimeAdminPin: "22222" });
});

// plugIn has stored the address of a working printer, so falling back to it would succeed. The
// empty list of calls shows that nothing was sent to it.
test("the activation reaches for no other printer than the chosen one", async () => {
  const { port, calls } = await plugIn();
  const request = { ...ACTIVATION, epsonPort: String(port), epsonPrinterId: "unplugged" };
  await expect(activateEpsonTse(request)).rejects.toThrow("Printer IP is required");
  expect(calls).toEqual([]);
});

// The unit accepts only the deployment's fallback key, so the given OWNKEY is refused first. The
// cache then has to hold the key that worked and not the one that was passed in.
test("a refused key leads to the next one, a wrong PIN to no further attempt", async () => {
  setDeployment({ epsonTseFallbackSecretKey: "LASTKEYS" });
  await plugIn({ ...SET_UP, secretKey: "LASTKEYS" });
  await epsonEnsureClientRegistered(printer, "KASSE-1", "11111", "OWNKEY");
  expect(getCachedEpsonSecretKey(printer)).toBe("LASTKEYS");
  expect(printer.calls.filter((call) => call === "AuthenticateUserForAdmin")).toHaveLength(3);

  clearCachedEpsonSecretKeys();
  // Emptied in place, because the printer goes on adding to this same array. With the right key
  // and a wrong PIN, a single call that begins with "Auth" may follow: another key would cost one
  // more of the few attempts.
  printer.calls.length = 0;
  await expect(epsonEnsureClientRegistered(printer, "KASSE-1", "99999", "LASTKEYS")).rejects.toThrow(
    "AuthenticateUserForAdmin failed: TSE1_ERROR_AUTHENTICATION_FAILED (remaining retries: 2)",
  );
  expect(printer.calls.filter((call) => call.startsWith("Auth"))).toEqual(["AuthenticateUserForAdmin"]);
});

// Nothing is awaited until all four are under way, so TimeAdmin and admin logins compete for the
// one TSE. Three different numbers show that each start got an answer of its own.
test("logins at the same time don't spoil each other's challenges", async () => {
  await plugIn(SET_UP);
  const starts = [1, 2, 3].map(() => epsonStartTransaction(printer, CLIENT));
  const registration = epsonEnsureClientRegistered(printer, "KASSE-2", "11111", "");
  const numbers = (await Promise.all(starts)).map(({ transactionNumber }) => transactionNumber);
  expect(new Set(numbers).size).toBe(3);
  expect(await registration).toMatchObject({ registeredNow: true });
});

// With 30 ms per answer the first request is still running when the other three queue up. The
// finish, asked last, goes second, and the export, asked second, goes last. Only the order counts,
// so allSettled lets requests fail for want of a login.
test("a sale's finish overtakes waiting polls and exports", async () => {
  await plugIn(SET_UP);
  printer.setDelay(30);
  const functions = ["GetStorageInfo", "GetExportData", "GetLogMessageCertificate", "FinishTransaction"];
  await Promise.allSettled(functions.map((name) => epsonOperate(printer, name)));
  expect(printer.calls).toEqual(["GetStorageInfo", "FinishTransaction", "GetLogMessageCertificate", "GetExportData"]);
});

// The poll holds the printer for 400 ms, and SetUp may wait only 150. The calls are compared after
// the poll has ended, which shows that SetUp wasn't sent late either.
test("a request that can't be sent in time is given up unsent", async () => {
  await plugIn(SET_UP);
  printer.setDelay(400);
  const poll = epsonOperate(printer, "GetStorageInfo");
  await expect(epsonOperate(printer, "SetUp", {}, 150)).rejects.toThrow("not sent");
  await poll;
  expect(printer.calls).toEqual(["GetStorageInfo"]);
});

// The first module is never closed; only its idle limit of 30 ms can free the TSE. The second one,
// with connections of its own, gets PATIENCE_MS to wait for that.
test("a connection that nobody uses any more gives the TSE back to other tills", async () => {
  await plugIn(SET_UP);
  const till = createEpsonTseModule({ idleLimitMs: 30 });
  await till.probe(printer.host, printer.port, PATIENCE_MS);
  expect(await createEpsonTseModule().probe(printer.host, printer.port, PATIENCE_MS)).toMatchObject({
    tseAvailable: true,
  });
});

test("a till that crashed takes its TSE back at once, and one that was ended leaves it free", async () => {
  await plugIn(SET_UP);
  const folder = mkdtempSync(join(tmpdir(), "kolvani-tse-"));
  // Each call stands for a new start of the same till: the sessions object is new, and what it
  // knows of the former run has to come from the folder.
  const startTill = () => {
    const sessions = new TseSessions();
    sessions.keepIn(folder);
    return { sessions, till: createEpsonTseModule({ sessions }) };
  };
  const probe = (till: EpsonTseModule, limitMs = PATIENCE_MS) => till.probe(printer.host, printer.port, limitMs);
  expect(await probe(startTill().till)).toMatchObject({ code: "OK" });
  printer.dropConnections();
  const stranger = createEpsonTseModule();
  // It asks again after 200, 600 and 1400 ms.
  vi.spyOn(Math, "random").mockReturnValue(0);
  // Shows that the TSE is still held after the connections dropped. Otherwise the next probe would
  // prove only that the TSE was free, and not that the till took back its own.
  expect(await probe(stranger, 2_900)).toMatchObject({ code: "DEVICE_IN_USE" });
  const { till, sessions } = startTill();
  expect(await probe(till)).toMatchObject({ code: "OK" });
  await sessions.closeAll();
  expect(await probe(stranger)).toMatchObject({ code: "OK" });
  rmSync(folder, { recursive: true });
});

test("the request after one that timed out waits for the TSE", async () => {
  await plugIn(SET_UP);
  // Opens the connection while the printer is still quick, so the 150 ms below run out on the
  // request and not on connecting. The last request has the default limit, long enough to outlast
  // the 400 ms the TSE is busy.
  await epsonOperate(printer, "GetStorageInfo");
  printer.setDelay(400);
  await expect(epsonOperate(printer, "GetStorageInfo", {}, 150)).rejects.toThrow("ERROR_TIMEOUT");
  expect(await epsonOperate(printer, "GetStorageInfo")).toHaveProperty("tseInformation");
});

test("the TSE's clock is set to the time after the login, however long that took", async () => {
  await plugIn(SET_UP);
  // Only Date is faked, since real timers still have to run. Each request moves the clock on by 5
  // s, and the two before the time is set make it 00:00:10; a time taken before the login would
  // read 00:00:00.
  vi.useFakeTimers({ toFake: ["Date"], now: 0 });
  const operate = vi.fn(async (_host: string, _port: number, request: string) => {
    vi.setSystemTime(Date.now() + 5_000);
    // The request is handed back inside the output, so the test can read which time was sent.
    return JSON.stringify({ result: "EXECUTION_OK", output: { challenge: "c", request } });
  });
  installPlatform({ ...getPlatform(), modules: { EpsonTseModule: { ...createEpsonTseModule(), operate } } });
  const output = await epsonSyncTime(printer, CLIENT);
  vi.useRealTimers();
  expect(output.request).toContain('"newDateTime":"1970-01-01T00:00:10Z"');
});

// The new unit gets the old port, so to the settings nothing has changed. Only a certificate read
// anew can match the second unit's.
test("another TSE in the same printer is shown with its own certificate", async () => {
  const { port } = await plugIn(SET_UP);
  saveTseSettings({ tseMode: "epson", epsonPort: String(port) });
  await tseEngine.refresh();
  await printer.close();
  const unit = createPrinterUnit(SET_UP);
  printer = await startPrinterTse({ unit, port });
  // The first finds the old connection closed, the second the new TSE.
  for (let polls = 0; polls < 3; polls++) await tseEngine.refresh().catch(() => {});
  expect(tseEngine.getStatus().leafCertificate).toBe(unit.signing.certificatePem);
});

// The unit wants 33333 while the till has stored 22222, so each login that is really sent costs an
// attempt.
test("a wrong PIN is tried once by the till itself, also after a restart, and again when somebody asks", async () => {
  const { port, calls } = await plugIn({ ...SET_UP, timeAdminPin: "33333" });
  saveEpsonTseSettings({
    tseMode: "epson",
    cashRegisterId: "KASSE-1",
    epsonTimeAdminPin: "22222",
    epsonPort: `${port}`,
  });
  const countLogins = () => calls.filter((call) => call === "AuthenticateUserForTimeAdmin").length;
  const start = () => getActiveTse().start("R-1");
  // A poll and two sales meet the wrong PIN at once and still send one login between them. The
  // poll is fulfilled all the same and leaves the failure in the engine's status.
  const settled = await Promise.allSettled([tseEngine.refresh(), start(), start()]);
  expect(settled.map(({ status }) => status)).toEqual(["fulfilled", "rejected", "rejected"]);
  // Stands in for the restart: the refusal now has to be found in the stored settings.
  invalidateSettingsCache();
  for (let poll = 0; poll < 3; poll++) await tseEngine.refresh();
  expect(countLogins()).toBe(1);
  expect(explainTseFailure(tseEngine.getStatus().lastError ?? "")).toContain("PIN");

  // Somebody asks here, so the PIN is tried again and the retries go from 2 to 1. The poll after
  // it adds no login, which keeps the count at 2. The new PIN then gets its attempt without being
  // asked for.
  await expect(syncEpsonTseTime()).rejects.toThrow("remaining retries: 1");
  await tseEngine.refresh();
  expect(countLogins()).toBe(2);
  saveTseSettings({ epsonTimeAdminPin: "33333" });
  await tseEngine.refresh();
  expect(await start()).toMatchObject({ transactionNumber: "1" });
});

test("a self-test that falls due is run by the next poll, or by the sale that comes first", async () => {
  const { port, unit, calls } = await plugIn(SET_UP);
  saveEpsonTseSettings({
    tseMode: "epson",
    cashRegisterId: "KASSE-1",
    epsonTimeAdminPin: "22222",
    epsonPort: `${port}`,
  });
  await tseEngine.refresh();
  unit.letSelfTestFallDue();
  await tseEngine.refresh();
  expect(tseEngine.getStatus()).toMatchObject({ phase: "online", hasPassedSelfTest: true, hasValidTime: true });
  // Due again, and this time two sales come at once. They share one self-test, so the count is 2:
  // one by the poll, one for both sales. Both are still signed.
  unit.letSelfTestFallDue();
  await Promise.all([1, 2].map((number) => getActiveTse().start(`R-${number}`)));
  expect(calls.filter((call) => call === "RunTSESelfTest")).toHaveLength(2);
  expect(unit.signing.log).toHaveLength(2);
});

test("the probe tells a printer that is off from one whose TSE another till holds", async () => {
  await plugIn(SET_UP);
  // Makes the first module take the TSE, so the other till finds the printer but not a free
  // device. Once the printer is closed, the same probe must say CONNECT_FAILED instead.
  await epsonOperate(printer, "GetStorageInfo");
  const otherTill = createEpsonTseModule();
  expect(await otherTill.probe(printer.host, printer.port, 500)).toMatchObject({
    printerReachable: true,
    tseAvailable: false,
    code: "DEVICE_IN_USE",
  });
  await printer.close();
  expect(await otherTill.probe(printer.host, printer.port, 500)).toMatchObject({
    printerReachable: false,
    code: "CONNECT_FAILED",
  });
  expect(await probePrinterForEpsonTse({ host: "USB:TM" })).toMatchObject({ printerReachable: false });
});

// The third row has no result and 0 retries: the 0 must still be shown, as it means that the PIN
// is blocked. In the fourth the retries are null and left out, and both error details are joined
// by a dash.
test.each([
  ["  ", "{}", "Printer IP is required for Epson TSE"],
  ["printer", "<html>", "Invalid JSON from Epson TSE (SetUp): "],
  ["printer", '{"output":{"remainingRetries":0}}', "SetUp failed: UNKNOWN_ERROR (remaining retries: 0)"],
  [
    "printer",
    '{"result":"E1","error":{"errorinfo":"no","fact":"way"},"output":{"remainingRetries":null}}',
    "SetUp failed: E1 (no — way)",
  ],
])("failure texts: host %j answers %s", async (host, answer, message) => {
  await plugIn(SET_UP);
  const operate = vi.fn(async () => answer);
  installPlatform({ ...getPlatform(), modules: { EpsonTseModule: { ...createEpsonTseModule(), operate } } });
  await expect(epsonOperate({ host, port: "abc" }, "SetUp")).rejects.toThrow(message);
  // The port "abc" can't be read, so the request goes to 8009, with the default limit of 10,000
  // ms.
  if (host.trim()) expect(operate).toHaveBeenCalledWith("printer", 8009, expect.any(String), 10_000);
});
