/*
 * Tests pairing against a real test server, first through `pairWithSyncServer` with prepared
 * refusals, then through the settings editor from typing an address to unpairing. The server is
 * started once for all tests, while the local database is reset before each. The long test is one
 * sequence: each step relies on the entries and settings left by the one before.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { SyncServerPeer } from "../../peers/sync-server";
import { resetLocalDatabase } from "../storage/database-reset";
import { getSyncSettings } from "../storage/settings/sync";
import { startPairedServer } from "../testing/sync-peer";
import { pairWithSyncServer } from "./pairing";
import { SyncSettingsEditor } from "./screens/settings-editor";
import { stopSyncService } from "./service";

let server: SyncServerPeer;
let address: { synchost: string; syncport: string; synccert: string };

beforeAll(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  server = await startPairedServer();
  const { hostname, port } = new URL(server.url);
  address = { synchost: hostname, syncport: port, synccert: server.caCertificate };
});
beforeEach(resetLocalDatabase);
afterAll(async () => {
  stopSyncService();
  await server.close();
});

// The first two answers differ only in whether the text calls the code wrong, which picks the
// message. Other text is shown trimmed, an empty body falls back to the status, and a 200 without
// a token still fails.
test.each([
  [403, '{"Message":"AUTHENTIFIZIERUNGSCODE ist Falsch"}', /falsch oder abgelaufen/],
  [403, '{"message":"No such auth code"}', /^Kein passender Kopplungscode/],
  [503, " Wartung ", /^Wartung$/],
  [500, "", /^Kopplung fehlgeschlagen \(HTTP 500\)\.$/],
  [200, '{"mandantId":1}', /kein authToken/],
])("the answer %i %s is explained", async (status, body, message) => {
  server.misbehave({ on: "client", status, body });
  await expect(pairWithSyncServer({ ...address, syncpin: "123456" })).rejects.toThrow(message);
});

test("only what can be an address is stored, and the code's token replaces the fields", async () => {
  const editor = new SyncSettingsEditor();
  const enter = (values: Partial<typeof address>) => {
    for (const [name, text] of Object.entries(values)) editor.changeEntry(name as keyof typeof address, text);
  };
  for (const synchost of ["a b", "https://a", "a/b", "a\\b", "a?b", "a#b", "user@a"]) {
    enter({ synchost });
    await editor.onSave();
    expect([synchost, Boolean(editor.getState().entryErrors.synchost)]).toEqual([synchost, true]);
  }
  for (const syncport of ["0", "65536", "4a"]) {
    enter({ synchost: " shop.example ", syncport });
    await editor.onSave();
    expect(editor.getState().entryErrors).toMatchObject({ synchost: "", syncport: expect.stringContaining("65535") });
  }
  // The host was valid each time, yet a bad port kept it from being stored: a save takes all
  // entries or none.
  expect(getSyncSettings().synchost).toBe("");
  // An empty port may be saved, but pairing needs one, so the dialog stays closed.
  enter({ syncport: "" });
  await editor.onSave();
  expect(getSyncSettings().synchost).toBe("shop.example");
  editor.openPairDialog();
  expect(editor.getState()).toMatchObject({
    pairError: "Port des Sync-Servers ist erforderlich.",
    pairDialogOpen: false,
  });

  enter(address);
  editor.openPairDialog();
  // The letter is dropped and the digits are cut to six.
  editor.changePairPin("a1234567");
  expect(editor.getState()).toMatchObject({ pairDialogOpen: true, pairPin: "123456" });
  await editor.onPerformPair();
  expect(editor.getState()).toMatchObject({
    pairDialogOpen: true,
    pairPinError: expect.stringContaining("abgelaufen"),
  });
  editor.changePairPin(server.shop.pairingCode);
  await editor.onPerformPair();
  const { syncauthtoken, syncmandantid } = getSyncSettings();
  expect(editor.getState()).toMatchObject({ pairDialogOpen: false, syncauthtoken });
  // The editor passes no name, so the server lists the till under the default one.
  expect([server.shop.terminals.get(syncauthtoken)?.name, syncmandantid]).toEqual(["Kolvani", "1"]);

  // Unpairing clears the token and the mandant id but keeps the address and the certificate, which
  // was trimmed when stored.
  await editor.onUnpair();
  expect(getSyncSettings()).toMatchObject({
    ...address,
    synccert: address.synccert.trim(),
    syncauthtoken: "",
    syncmandantid: "",
  });
});
