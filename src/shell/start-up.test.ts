/*
 * Checks which services startUp starts, in which order, and that the ready mark comes last. The
 * service modules are replaced by mocks that share one recorder: run writes each name into
 * started, and the ready hook adds its own entry, so one array shows the whole order.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { setCustomerDisplayMode } from "../storage/settings/customer-display";
import { startUp } from "./start-up";

const started: string[] = [];
const failing = new Set<string>();

/**
 * Vitest moves vi.mock above the imports, so the factories need a hoisted start. It only returns
 * closures; run touches started later, when a service is started.
 */
const start = vi.hoisted(() => (name: string) => () => run(name));
function run(name: string): Promise<void> {
  // Recorded before the throw, so a broken service still appears in the list. The others fail too,
  // but later, by a rejected promise.
  started.push(name);
  if (failing.has(name)) throw new Error(`${name} is broken`);
  return Promise.reject(new Error("fails later"));
}

vi.mock("../sync/service", () => ({ startSyncService: start("sync"), stopSyncService: () => {} }));
vi.mock("../customer-display/service", () => ({
  startCustomerDisplayService: start("display"),
  stopCustomerDisplayService: () => {},
}));
vi.mock("../payments/service", () => ({ startSumUpService: start("cards"), stopSumUpService: () => {} }));
vi.mock("../tse/service", () => ({ startTseService: start("tse"), stopTseService: () => {} }));
vi.mock("../printing/service", () => ({ startPrinterService: start("printer"), stopPrinterService: () => {} }));
vi.mock("../backup/service", () => ({ startS3BackupService: start("backup"), stopS3BackupService: () => {} }));

beforeEach(() => {
  started.length = 0;
  failing.clear();
  setCustomerDisplayMode(false);
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.stubGlobal("__posMarkReady", () => started.push("ready"));
});

test("engines start in their order, whatever one of them does", () => {
  failing.add("sync").add("tse");
  startUp();
  expect(started).toEqual(["sync", "display", "cards", "tse", "printer", "backup", "ready"]);
});

test("a till that serves as customer display starts only what that needs", () => {
  setCustomerDisplayMode(true);
  startUp();
  expect(started).toEqual(["sync", "display", "ready"]);
});
