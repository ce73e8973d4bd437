/*
 * Runs the type check, the linter, the search for unused code and the tests one after another, and
 * fails if one of them did.
 */
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { ensureChromium } from "./chromium.js";
import { ensurePackages } from "./install.js";

const root = join(import.meta.dirname, "..");
const filters = process.argv.slice(2);

await ensurePackages();
const env = { ...process.env, CHROMIUM: ensureChromium() };

/**
 * Name, program below node_modules and its arguments; the command line's filters reach only the
 * tests.
 */
const CHECKS = [
  ["types", "typescript/bin/tsc", []],
  ["lint", "@biomejs/biome/bin/biome", ["check"]],
  ["unused code", "knip/bin/knip.js", []],
  ["tests", "vitest/vitest.mjs", ["run", ...filters]],
];

/**
 * The filter's callback does the running, so a failed check doesn't keep the later ones from their
 * turn.
 */
const failed = CHECKS.filter(([name, program, args]) => {
  console.log(`\n== ${name}`);
  const path = join(root, "node_modules", program);
  return spawnSync(process.execPath, [path, ...args], { cwd: root, env, stdio: "inherit" }).status !== 0;
});

if (failed.length > 0) {
  console.error(`\nFailed: ${failed.map(([name]) => name).join(", ")}`);
  process.exit(1);
}
