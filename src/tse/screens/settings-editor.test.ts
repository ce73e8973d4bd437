/*
 * Runs the settings editor against the till's stored settings, without a rendered form. Each test
 * prepares the store or types into an editor, calls its methods and then looks at the editor's
 * state, and where storage matters also at what getTseSettings returns. The till is reset before
 * each test, so no test sees another's settings.
 */
import { beforeEach, expect, test } from "vitest";
import { resetTill } from "../../sales/testing";
import {
  type EpsonPrinterConfig,
  normalizeEpsonPrinterConfig,
  savePrinterSettings,
} from "../../storage/settings/printer";
import { getTseSettings, saveTseSettings } from "../../storage/settings/tse";
import { isEpsonTseActive, TseSettingsEditor } from "./settings-editor";

const PRINTERS = ["kitchen", "counter"].map((id, index) =>
  normalizeEpsonPrinterConfig({ id, transport: "network", ip: `127.0.0.${index + 2}` }),
) as EpsonPrinterConfig[];

beforeEach(() => {
  resetTill();
  // The receipt printer is the second of the list, so an editor that just took the first would
  // fail the first test.
  savePrinterSettings({ printers: PRINTERS, receiptPrinterId: "counter" });
});

test("of several printers, the one is shown whose TSE the till talks to", () => {
  const editor = new TseSettingsEditor();
  expect(editor.getState()).toMatchObject({ epsonPrinterId: "counter", printerIp: "127.0.0.3" });
  // Showing a printer must not store it; the id is written only once onSelectTsePrinter is called.
  expect(getTseSettings().epsonPrinterId).toBe("");
  editor.onSelectTsePrinter(PRINTERS[0]!);
  expect(new TseSettingsEditor().getState()).toMatchObject({ epsonPrinterId: "kitchen", printerIp: "127.0.0.2" });
});

test("half-typed fields neither end nor begin the use of a printer's TSE", () => {
  saveTseSettings({ epsonEnabled: true, cashRegisterId: "KASSE-1" });
  const editor = new TseSettingsEditor();
  editor.changeEntry("epsonTimeAdminPin", "2");
  expect(isEpsonTseActive(editor.getState())).toBe(false);
  saveTseSettings({ epsonTimeAdminPin: "22222" });
  // The PIN was stored past the editor, so its `saved` values have to be read again.
  editor.loadSavedSettings();
  editor.changeEntry("cashRegisterId", "");
  expect(isEpsonTseActive(editor.getState())).toBe(true);
});

test("unbinding forgets the token alone, and stays with the cloud TSE", () => {
  const binding = { serverHost: "tse.test", serverPort: "443", bindPin: "1", cashRegisterId: "KASSE-1" };
  saveTseSettings({ ...binding, authToken: "token" });
  const editor = new TseSettingsEditor();
  editor.onUnpair();
  expect(editor.getState()).toMatchObject({ tseMode: "cloud", authToken: "", entries: binding, unpairing: false });
  expect(getTseSettings()).toMatchObject({ ...binding, authToken: "", tseMode: "" });
});

test("a semicolon in the register id is refused where it is typed", async () => {
  const editor = new TseSettingsEditor();
  editor.changeEntry("cashRegisterId", "KASSE;1");
  // Both methods are arrow functions held in fields, so they keep their `this` when taken off the
  // editor.
  for (const connect of [editor.onSave, editor.onActivateEpsonTse]) {
    await connect();
    expect(editor.getState().entryErrors.cashRegisterId).toContain("QR-Code");
  }
});
