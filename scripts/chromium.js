/*
 * Finds a Chromium for the scripts that drive a browser, and tries to install one where none is
 * found.
 */
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";

const PATHS = [
  process.env.CHROMIUM,
  "/usr/bin/chromium",
  "/usr/bin/chromium-browser",
  "/usr/bin/google-chrome",
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
];

/**
 * The first existing path wins, so CHROMIUM goes before the usual places; if it names a missing
 * file, the search moves on.
 */
const findChromium = () => PATHS.find((path) => path && existsSync(path));

/** The path of a Chromium for the browser tests; installs Debian's where this user may. */
export function ensureChromium() {
  // Windows has no getuid, hence the optional call: undefined is not 0, and nothing is installed.
  const canInstall = process.getuid?.() === 0 && existsSync("/usr/bin/apt-get");
  if (!findChromium() && canInstall) {
    console.log("Installing Chromium …");
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
    for (const args of [["update"], ["install", "-y", "chromium"]]) {
      spawnSync("apt-get", args, { stdio: ["ignore", "ignore", "inherit"], env });
    }
  }
  // Looks again rather than reading apt-get's status: only a file that is there counts.
  const path = findChromium();
  if (!path) {
    console.error("The browser tests need Chromium: install it (Debian: apt-get install chromium),");
    console.error("or name an installed one in the environment variable CHROMIUM.");
    process.exit(1);
  }
  return path;
}
