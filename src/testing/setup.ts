import { vi } from "vitest";
import { createFileEngine } from "../../host/database/sqlite-engine";
import { installPlatform } from "../platform/platform";

/** Unit tests run the stores on a real SQLite in memory; each test file has its own. */
installPlatform({
  sqlite: createFileEngine(":memory:"),
  https: {
    request: () => Promise.reject(new Error("No network in unit tests")),
    stream: () => Promise.reject(new Error("No network in unit tests")),
  },
  modules: {},
});

/** Node has no workers of the browser's kind. */
vi.mock("../tse/archive-thread", () => import("../tse/archive-reader"));

/** Beside hundreds of other tests, a second passes before a server has been asked twice. */
const PATIENCE_MS = 10_000;
const { waitFor, waitUntil } = vi;
type Options = Parameters<typeof waitFor>[1];
const withPatience = (options: Options) =>
  typeof options === "number" ? options : { timeout: PATIENCE_MS, ...options };
vi.waitFor = (callback, options) => waitFor(callback, withPatience(options));
vi.waitUntil = (callback, options) => waitUntil(callback, withPatience(options));
