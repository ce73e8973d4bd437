/*
 * Drives a PrintersEditor the way the form does and checks both its state and what the settings
 * storage then holds. Storage is real, while the two service restarts that follow a store are
 * mocked. Each test starts with an empty printer list and a new editor, adds printers through the
 * draft fields, and then edits, removes or saves them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getPlatform, installPlatform } from "../../platform/platform";
import { getDatabase } from "../../storage/database";
import { getPrinterSettings, savePrinterSettings } from "../../storage/settings/printer";
import { getTseSettings } from "../../storage/settings/tse";
import { isValidIpv4, PrintersEditor } from "./printers-editor";

// The editor calls catch on the result of this restart, so the mock has to return a promise.
vi.mock("../service", () => ({ restartPrinterService: async () => {} }));
vi.mock("../../tse/service", () => ({ restartTseService: () => true }));

let editor: PrintersEditor;

const templates = { receiptTemplate: "$total$", returnReceiptTemplate: "", reconciliationTemplate: "" };
/**
 * Fills the draft and saves it. Errors are not thrown: a rejected draft shows in entryErrors and
 * the list stays as it was.
 */
const add = (
  entries: Partial<ReturnType<PrintersEditor["getState"]>["entries"]>,
  transport: "network" | "ble" | "usb" = "network",
) => {
  editor.onChangeTransport(transport);
  for (const [name, text] of Object.entries(entries)) editor.changeEntry(name as "ip", text);
  // New printers take their id from Date.now(), which stands still under fake timers. Without this
  // step two printers added in one test would share an id.
  vi.advanceTimersByTime(1);
  editor.onSavePrinterDraft();
};
/**
 * Returns the names of the receipt and the TSE printer, empty for a role nobody has. On the way it
 * asserts that storage holds the same ids as the form.
 */
const roles = () => {
  const { printers, receiptPrinterId, tsePrinterId } = editor.getState();
  const nameOf = (id: string) => printers.find((printer) => printer.id === id)?.name ?? "";
  expect([getPrinterSettings().receiptPrinterId, getTseSettings().epsonPrinterId]).toEqual([
    receiptPrinterId,
    tsePrinterId,
  ]);
  return [nameOf(receiptPrinterId), nameOf(tsePrinterId)];
};

beforeEach(() => {
  vi.useFakeTimers();
  // Saving a draft falls back to the network transport where BLE is not available, so the BLE
  // printer below needs this module in place.
  installPlatform({ ...getPlatform(), modules: { EpsonBlePrinter: {} as never } });
  // Has to come before the editor is created, because its constructor reads the stored list.
  savePrinterSettings({ printers: [], receiptTemplate: "" });
  editor = new PrintersEditor();
});
afterEach(() => {
  vi.useRealTimers();
  installPlatform({ ...getPlatform(), modules: {} });
});

test("Each role goes to the first printer that can have it, and on to the next when that one goes", () => {
  // A BLE printer can take receipts but not the TSE, so the second role stays empty until a
  // network printer arrives.
  add({ name: "Handheld", bleTarget: "BLE:1" }, "ble");
  expect(roles()).toEqual(["Handheld", ""]);
  add({ name: "Theke", ip: " 192,168,1,50 " });
  add({ name: "Büro", ip: "192.168.1.51" });
  expect(roles()).toEqual(["Handheld", "Theke"]);
  const [handheld, counter] = editor.getState().printers;
  expect(counter!.ip).toBe("192.168.1.50");
  editor.onSelectReceiptPrinter(counter!.id);
  editor.onEditPrinter(counter!);
  editor.onUpdatePrinterTuning(counter!.id, { printSpeed: "slow" });
  expect(editor.getState().printSpeed).toBe("slow");
  // Theke held both roles and was open in the editor. Receipts fall to Handheld, the first in the
  // list, the TSE to Büro, the first that can have it, and the editor closes.
  editor.onRemovePrinter(counter!.id);
  expect([...roles(), editor.getState().editingId]).toEqual(["Handheld", "Büro", ""]);
  editor.onRemovePrinter(handheld!.id);
  expect(roles()).toEqual(["Büro", "Büro"]);
});

test("A printer is listed once: two of one address would share its port", () => {
  add({ name: "Theke", ip: "192.168.1.50" });
  add({ name: "Büro", ip: "192.168.001.050" });
  const { printers, entryErrors } = editor.getState();
  expect([printers.length, entryErrors.ip]).toEqual([1, "Ein Drucker mit dieser Adresse steht schon in der Liste"]);
  // The address check leaves out the printer being edited, so it can be renamed while it keeps its
  // address.
  editor.onEditPrinter(printers[0]!);
  editor.changeEntry("name", "Kasse");
  editor.onSavePrinterDraft();
  expect(editor.getState().printers).toMatchObject([{ name: "Kasse" }]);
});

test("Save stores printers and templates together, or nothing", async () => {
  add({ ip: "192.168.1.50" });
  editor.onEditPrinter(editor.getState().printers[0]!);
  editor.changeEntry("ip", "192.168.1.256");
  const onStored = vi.fn();
  await editor.onSave(templates, onStored);
  const { entryErrors, snackbar, editingId } = editor.getState();
  expect([entryErrors.ip, snackbar]).toEqual(Array(2).fill("Gültige IPv4-Adresse eingeben"));
  // The false means that the editor is still open on the rejected printer.
  expect([editingId === "", getPrinterSettings().receiptTemplate, onStored.mock.calls.length]).toEqual([false, "", 0]);

  editor.changeEntry("ip", "192.168.1.99");
  await editor.onSave(templates, onStored);
  expect(getPrinterSettings()).toMatchObject({ printerip: "192.168.1.99", receiptTemplate: "$total$" });
  expect([editor.getState().editingId, onStored.mock.calls.length]).toEqual(["", 1]);
});

test("A list that can't be stored says so and shows what is stored", () => {
  add({ name: "Theke", ip: "192.168.1.50" });
  // The TSE printer id is written after the printer list, so this failure hits a transaction that
  // is half done and must undo the list as well.
  const fail =
    "BEFORE INSERT ON settings WHEN NEW.key = 'epsontseprinterid' BEGIN SELECT RAISE(ABORT, 'disk full'); END";
  getDatabase().execute(`CREATE TRIGGER full ${fail}`);
  editor.onRemovePrinter(editor.getState().printers[0]!.id);
  // Dropped before the assertions, so that a failing one does not leave the trigger behind.
  getDatabase().execute("DROP TRIGGER full");
  expect(editor.getState()).toMatchObject({ snackbar: "disk full", printers: [{ name: "Theke" }] });
  expect(getPrinterSettings().printers).toHaveLength(1);
});

test.each([
  ["192.168.001.010", true],
  [" 0.0.0.255 ", true],
  ["192.168.1.256", false],
  ["192.168.1", false],
  ["192.168.1.10:8008", false],
  ["192.168..1", false],
  ["printer.local", false],
])("%s as an address: %s", (text, isValid) => {
  expect(isValidIpv4(text)).toBe(isValid);
});
