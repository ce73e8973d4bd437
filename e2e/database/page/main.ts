import { openBrowserSqlite } from "../../../src/platform/browser/sqlite";
import { openDeviceSqlite } from "../../../src/platform/device/sqlite";
import type { DatabaseConnection, SqliteEngine } from "../../../src/platform/sqlite";
import { findDeviations } from "../../../src/testing/statement-cases";

/** What tests and benchmarks use inside the page. */
const pageTools = {
  open: { device: openDeviceSqlite, browser: openBrowserSqlite } satisfies Record<string, () => Promise<SqliteEngine>>,
  findDeviations,
};

declare global {
  var tools: typeof pageTools;
  var database: DatabaseConnection;
}

globalThis.tools = pageTools;
