import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";

const PROGRAM_NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"];

/** The till's timers keep printers, TSE and sync alive, also while the window is covered. */
const FLAGS = [
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  "--no-first-run",
  "--no-default-browser-check",
];

function findProgram(): string | undefined {
  if (process.platform === "linux") {
    return PROGRAM_NAMES.find((name) => spawnSync(name, ["--version"], { stdio: "ignore" }).status === 0);
  }
  const roots = [process.env.PROGRAMFILES, process.env["PROGRAMFILES(X86)"], process.env.LOCALAPPDATA];
  const candidates =
    process.platform === "darwin"
      ? ["Chromium", "Google Chrome", "Microsoft Edge"].map(
          (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
        )
      : roots.flatMap((root = "") => [
          join(root, "Google/Chrome/Application/chrome.exe"),
          join(root, "Microsoft/Edge/Application/msedge.exe"),
          join(root, "Chromium/Application/chrome.exe"),
        ]);
  return candidates.find((path) => existsSync(path));
}

export function hasDisplay(): boolean {
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

/** Opens the till in a window and profile of its own; undefined when no fitting browser is installed. */
export function openAppWindow(address: string, dataFolder: string): ChildProcess | undefined {
  const program = findProgram();
  if (!program) return undefined;
  // Chromium refuses to run as root with its sandbox.
  const rootFlags = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  const profile = `--user-data-dir=${join(dataFolder, "browser")}`;
  return spawn(program, [`--app=${address}`, profile, ...FLAGS, ...rootFlags], { stdio: "ignore" });
}
