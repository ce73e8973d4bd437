/*
 * Runs the benchmarks in a process of their own, after packages and all three builds are up to
 * date; arguments go on to bench/main.ts.
 */
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { buildChanged } from "./build.js";
import { ensureChromium } from "./chromium.js";
import { ensurePackages } from "./install.js";

await ensurePackages();
await buildChanged(["host", "device", "browser"]);
const { status } = spawnSync(process.execPath, ["--import", "tsx", "bench/main.ts", ...process.argv.slice(2)], {
  cwd: join(import.meta.dirname, ".."),
  env: { ...process.env, CHROMIUM: ensureChromium() },
  stdio: "inherit",
});
// A run ended by a signal has a null status and counts as failed.
process.exit(status ?? 1);
