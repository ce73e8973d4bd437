/*
 * Runs the cloud binding, client and receipt signing against a peer that plays the service over
 * real HTTPS requests. Each test starts with a new peer and a till already bound to it, then makes
 * the peer expire tokens, hold answers, fail or drop the connection. The checks look at three
 * places: what the peer received, what the settings hold and what was logged.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { https } from "../../../host/modules/https";
import { type CloudTsePeer, startCloudTse } from "../../../peers/cloud-tse";
import { verifyQrText } from "../../../peers/tse/verify-qr-text";
import { setDeployment } from "../../platform/deployment";
import { getPlatform, installPlatform } from "../../platform/platform";
import { getReceipt } from "../../sales/receipt-queries";
import { openReceiptWith, resetTill } from "../../sales/testing";
import { getTseSettings, saveTseSettings } from "../../storage/settings/tse";
import { openSignableReceipt, qrTextOf, sell } from "../../testing/tse-peers";
import { tseEngine } from "../engine";
import { buildCancelledReceiptProcessData } from "../process-data";
import { isTseNotOpenTransactionError, retryReceiptTseFinish, startReceiptTseTransaction } from "../receipt-signing";
import { type BindRequest, pairWithTseServer } from "./cloud-binding";
import {
  exportCloudTseTar,
  fetchTseInfo,
  fetchTssDetails,
  finishTseTransaction,
  startTseTransaction,
} from "./cloud-client";

let peer: CloudTsePeer;
let binding: BindRequest;
let logged: string[];

beforeEach(async () => {
  logged = [];
  // Captures the console instead of silencing it, because a test searches the lines for secrets.
  for (const method of ["log", "warn", "error"] as const) {
    // push returns a number; void discards it, so that the replacement returns nothing, as the
    // console does.
    vi.spyOn(console, method).mockImplementation((...args) => void logged.push(args.map(String).join(" ")));
  }
  peer = await startCloudTse();
  installPlatform({ ...getPlatform(), https });
  // Must come before the pairing below, since httpJson reads the certificate from the deployment
  // at each request.
  setDeployment({ tseCaCertificate: peer.caCertificate });
  const { hostname, port } = new URL(peer.url);
  binding = { serverHost: hostname, serverPort: port, bindPin: peer.bindPin, cashRegisterId: "KASSE-1" };
  // This pairing is the first request to /oauth/token, so countBinds stands at 1 when a test
  // begins.
  saveTseSettings({ tseMode: "cloud", ...binding, authToken: (await pairWithTseServer(binding)).authToken });
});

afterEach(async () => {
  await peer.close();
  vi.restoreAllMocks();
});

const countBinds = () => peer.requests.filter(({ path }) => path === "/oauth/token").length;

test("requests refused at the same time share one new binding, and no log line tells a secret", async () => {
  const old = getTseSettings();
  peer.expireTokens();
  const refused = vi.fn();
  // finally reports each request as it ends, whatever its outcome. The token request is held and
  // therefore isn't counted while the test waits.
  const request: typeof https.request = (it) => https.request(it).finally(refused);
  installPlatform({ ...getPlatform(), https: { ...https, request } });
  // The peer keeps back its answer to a binding until the returned function is called.
  const bind = peer.hold("/oauth/token");
  const requests = [fetchTssDetails(old), fetchTseInfo(old), startTseTransaction(old, "KASSE-1", "R-1")];
  // All three requests must have their 401 before the binding may end. Otherwise a late one would
  // find pendingReauth empty and start another binding, and the count below would vary with
  // timing.
  await vi.waitFor(() => expect(refused).toHaveBeenCalledTimes(requests.length));
  bind();
  await Promise.all(requests);
  // One binding from the setup and one shared by the three requests.
  expect(countBinds()).toBe(2);
  const { authToken } = getTseSettings();
  expect(authToken).not.toBe(old.authToken);
  const log = logged.join("\n");
  // Shows that bodies were logged at all; without this, an empty log would pass the search for
  // secrets too.
  expect(log).toContain("externalTransactionId");
  for (const secret of [authToken, old.authToken, peer.bindPin]) expect(log).not.toContain(secret);
});

test("a token that arrives after the user has unbound the till is dropped", async () => {
  const bound = getTseSettings();
  peer.expireTokens();
  const bind = peer.hold("/oauth/token");
  const request = fetchTssDetails(bound);
  // The peer counts the binding on arrival, although its answer is still held, so the settings can
  // be changed exactly between the two.
  await vi.waitFor(() => expect(countBinds()).toBe(2));
  // bindAgain now finds a token other than the one it started from and throws before it saves.
  saveTseSettings({ authToken: "" });
  bind();
  await expect(request).rejects.toThrow("Not bound to TSE.");
  expect(getTseSettings().authToken).toBe("");
});

test("the new token never goes to a server that the till has left", async () => {
  const other = await startCloudTse();
  // Keeps the token of the stored server but points to another port, as a connection read before a
  // change of server would.
  const left = { ...getTseSettings(), serverPort: new URL(other.url).port };
  // With the other peer's certificate in place the request gets as far as an HTTP answer, here a
  // 401.
  setDeployment({ tseCaCertificate: other.caCertificate });
  await expect(fetchTssDetails(left)).rejects.toThrow("The token is unknown or has expired");
  // A single request means that neither a binding nor a repetition went to the other server.
  expect(other.requests).toHaveLength(1);
  await other.close();
});

// The first two rows fail before a request is sent, the third is refused by the service, and the
// fourth finds no service at its port.
test.each<[Partial<BindRequest>, string]>([
  [{ bindPin: " " }, "PIN"],
  [{ cashRegisterId: "" }, "Kassen-Seriennummer"],
  [{ bindPin: "wrong" }, "Cash register id or PIN is wrong"],
  [{ serverPort: "1" }, "Network error talking to TSE"],
])("binding with %o fails with a reason", async (change, reason) => {
  await expect(pairWithTseServer({ ...binding, ...change })).rejects.toThrow(reason);
});

test("a transaction that the service doesn't hold is told apart from other failures", async () => {
  const processData = buildCancelledReceiptProcessData();
  // catch turns the rejection into a value, so that the error itself can be examined. No
  // transaction 77 was started on this peer.
  const failure = await finishTseTransaction(getTseSettings(), "KASSE-1", "77", { processData }).catch(
    (error) => error,
  );
  expect(isTseNotOpenTransactionError(failure)).toBe(true);
  // The same call now meets an outage. If that passed for a missing transaction, the till would
  // draw the wrong conclusion about one that may still be open.
  peer.setFaults({ failStatus: 500 });
  const outage = await finishTseTransaction(getTseSettings(), "KASSE-1", "77", { processData }).catch((error) => error);
  expect(isTseNotOpenTransactionError(outage)).toBe(false);
});

test("a start whose answer was lost is taken over, one of an older receipt with the same number is not", async () => {
  // Started directly in the peer's unit, under the number that the till's first receipt gets after
  // the reset.
  const stray = peer.unit.start("KASSE-1", "Kassenbeleg-V1", "", "R-00001");
  // The early start time is what sets it apart: findLostTransaction accepts only transactions no
  // older than the receipt.
  peer.unit.openTransactions.get(stray.transactionNumber)!.startTime = "2020-01-01T00:00:00Z";
  resetTill();
  saveTseSettings({ tseMode: "cloud", ...binding, authToken: (await pairWithTseServer(binding)).authToken });
  peer.setMishap("drop-after-signing");
  const receipt = openReceiptWith({});
  await expect(startReceiptTseTransaction(receipt)).rejects.toThrow("Network error");
  peer.setMishap("none");
  await tseEngine.refresh();
  // The stray and the one whose answer was lost: the peer did open the second, although the till
  // saw a network error.
  expect(peer.unit.openTransactions.size).toBe(2);
  await sell(receipt);
  expect(verifyQrText(qrTextOf(receipt.id))).toBe(true);
  // Only the stray is left open. Had the sale started a transaction of its own, the lost one would
  // remain here as well.
  expect([...peer.unit.openTransactions.keys()]).toEqual([stray.transactionNumber]);
});

test("a receipt opened under another register id is signed under the new one", async () => {
  const receipt = await openSignableReceipt();
  const renamed = { ...binding, cashRegisterId: "KASSE-2" };
  saveTseSettings({ ...renamed, ...(await pairWithTseServer(renamed)) });
  // The receipt was opened under KASSE-1, yet both its start and its context must name the
  // register that is bound when it is signed.
  await sell(receipt);
  expect(getReceipt(receipt.id)).toMatchObject({
    tseStart: { clientId: "KASSE-2" },
    tseContext: { clientId: "KASSE-2" },
  });
});

test("a page that stands in for the service passes for no signature", async () => {
  const receipt = await openSignableReceipt();
  // A single answer with status 200 but no signature. The sale still goes through with tseFinish
  // null, and the retry then reaches the working service.
  peer.setFaults({ failStatus: 200, times: 1 });
  expect((await sell(receipt)).tseFinish).toBeNull();
  expect((await retryReceiptTseFinish(receipt.id)).tseFinish?.signatureValue).toBeTruthy();
});

test("an answer that stalls after its head ends at the time limit", async () => {
  peer.setMishap("stall");
  // Shortens the wait to 100 ms. The message still says 15s, because it is built from the
  // constant.
  installPlatform({ ...getPlatform(), https: { ...https, request: (it) => https.request({ ...it, timeoutMs: 100 }) } });
  await expect(fetchTssDetails(getTseSettings())).rejects.toThrow("TSE request timed out after 15s");
  installPlatform({
    ...getPlatform(),
    https: { ...https, request: (it) => https.request({ ...it, idleTimeoutMs: 100 }) },
  });
  // The export has no total limit, so only the shortened idle limit can end it.
  await expect(exportCloudTseTar(getTseSettings())).rejects.toThrow("TSE request timed out after 15s");
});
