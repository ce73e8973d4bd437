import { openBrowserSqlite } from "../../../src/platform/browser/sqlite";
import { openDeviceSqlite } from "../../../src/platform/device/sqlite";
import { keepHostKey, listHostKeys } from "../../../src/platform/host-key";
import type { DatabaseConnection, SqliteEngine } from "../../../src/platform/sqlite";
import { findDeviations } from "../../../src/testing/statement-cases";

/** The till's own page does this when it connects to the host's modules. */
function openDevice(): Promise<SqliteEngine> {
  keepHostKey(listHostKeys()[0]!);
  return openDeviceSqlite();
}

/** What tests and benchmarks use inside the page. */
const pageTools = {
  open: { device: openDevice, browser: openBrowserSqlite } satisfies Record<string, () => Promise<SqliteEngine>>,
  findDeviations,
};

declare global {
  var tools: typeof pageTools;
  var database: DatabaseConnection;
}

globalThis.tools = pageTools;
