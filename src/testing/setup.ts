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
