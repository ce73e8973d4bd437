import { type SpawnOptions, spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type { RunningHost } from "./server";
import { writeStartFile } from "./start-file";

const PROGRAM_NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"];
/** Ubuntu's programs of this kind see nothing in hidden folders of the home, where the till's data lie. */
const SNAP_PROGRAMS = "/snap/bin";
const WINDOW_CHECK_MS = 3_000;
const WINDOW_LIMIT_MS = 30_000;

/** The till's timers keep printers, TSE and sync alive, also while the window is covered. */
const FLAGS = [
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  "--no-first-run",
  "--no-default-browser-check",
];

function listCandidates(): string[] {
  if (process.platform === "linux") {
    const folders = [...(process.env.PATH ?? "").split(delimiter), SNAP_PROGRAMS];
    return PROGRAM_NAMES.flatMap((name) => folders.map((folder) => join(folder, name)));
  }
  if (process.platform === "darwin") {
    const names = ["Chromium", "Google Chrome", "Microsoft Edge"];
    return names.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`);
  }
  const roots = [process.env.PROGRAMFILES, process.env["PROGRAMFILES(X86)"], process.env.LOCALAPPDATA];
  return roots.flatMap((root = "") => [
    join(root, "Google/Chrome/Application/chrome.exe"),
    join(root, "Microsoft/Edge/Application/msedge.exe"),
    join(root, "Chromium/Application/chrome.exe"),
  ]);
}

const listPrograms = () => [...new Set(listCandidates())].filter(isProgram);

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

function hasDisplay(): boolean {
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

const adviseToOpen = (address: string) =>
  console.log(`Es ist kein Fenster erschienen. Bitte diese Adresse selbst öffnen: ${address}`);

/** Where the browser can read and write; each till has a place of its own there, and so a window of its own. */
function browserFolderOf(program: string, dataFolder: string): string {
  if (!program.startsWith(SNAP_PROGRAMS)) return dataFolder;
  const name = createHash("sha256").update(dataFolder).digest("hex").slice(0, 16);
  return join(homedir(), "snap", "chromium", "common", `kolvani-${name}`);
}

const profileOf = (program: string, dataFolder: string) => join(browserFolderOf(program, dataFolder), "browser");

/** True while a Chromium runs with this profile; its lock outlives a power cut, except on Windows. */
function isInUse(profile: string): boolean {
  if (process.platform === "win32") return existsSync(join(profile, "lockfile"));
  try {
    const owner = readlinkSync(join(profile, "SingletonLock"));
    return process.kill(Number(owner.split("-").at(-1)), 0);
  } catch {
    return false;
  }
}

/** Chromium takes its lock away when it closes, but not when it crashes; on Windows, the system does so in any case. */
function hasCrashed(profile: string): boolean {
  return !isInUse(profile) && lstatSync(join(profile, "SingletonLock"), { throwIfNoEntry: false }) !== undefined;
}

/**
 * Chromium keeps cache, storage and settings for each address, and the till has a new one at each start. Former ones go;
 * what the user set for the till, such as zoom and camera, moves to the new address.
 */
function tidyProfile(profile: string, { host, hostname }: URL): void {
  const folder = join(profile, "Default");
  if (!existsSync(folder)) return;
  const settings = join(folder, "Preferences");
  try {
    for (const name of readdirSync(folder)) {
      if (!name.endsWith("Preferences")) rmSync(join(folder, name), { recursive: true });
    }
    // 4 MB stay there whenever the PC is switched off while the till is open.
    rmSync(join(profile, "BrowserMetrics"), { recursive: true, force: true });
    const text = readFileSync(settings, "utf8");
    writeFileSync(settings, text.replace(/127(\.\d{1,3}){3}:\d+/g, host).replace(/127(\.\d{1,3}){3}/g, hostname));
  } catch (error) {
    console.error("Das Browserprofil ließ sich nicht aufräumen:", (error as Error).message);
  }
}

/**
 * Opens the till in a window and profile of its own. Resolves when the program ends: to its exit code, or to null. That is
 * at once where a Chromium with this profile is open already, which takes over the window.
 */
async function runBrowser(program: string, address: string, dataFolder: string, options: SpawnOptions = {}) {
  try {
    const startFile = pathToFileURL(writeStartFile(browserFolderOf(program, dataFolder), address));
    // Chromium refuses to run as root with its sandbox.
    const rootFlags = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
    const flags = [`--app=${startFile}`, `--user-data-dir=${profileOf(program, dataFolder)}`, ...FLAGS, ...rootFlags];
    const window = spawn(program, flags, { ...options, stdio: "ignore" });
    const [code] = (await once(window, "exit")) as [number | null];
    return code;
  } catch (error) {
    console.error("Chromium startet nicht:", (error as Error).message);
    return null;
  }
}

/**
 * Until nothing shows the till any more. Its page is gone for a moment while it reloads, and comes late to a Chromium that
 * was open already; whereas other windows of that Chromium may stay open for ever.
 */
async function waitForClosing(host: RunningHost, profile: string): Promise<void> {
  let missingMs = 0;
  do {
    await sleep(WINDOW_CHECK_MS);
    missingMs = host.hasPage() ? 0 : missingMs + WINDOW_CHECK_MS;
  } while (host.hasPage() || (isInUse(profile) && missingMs < WINDOW_LIMIT_MS));
}

/** Shows the till in the first browser that manages to. True when that window was closed, false when none is left. */
async function showTill(host: RunningHost, dataFolder: string): Promise<boolean> {
  for (const program of hasDisplay() ? listPrograms() : []) {
    const profile = profileOf(program, dataFolder);
    if (!isInUse(profile)) tidyProfile(profile, new URL(host.address));
    let isOnItsOwn = false;
    const timer = setTimeout(() => {
      isOnItsOwn = !host.hasHadPage();
      if (isOnItsOwn) adviseToOpen(host.address);
    }, WINDOW_LIMIT_MS);
    const code = await runBrowser(program, host.address, dataFolder);
    if (code === 0) await waitForClosing(host, profile);
    clearTimeout(timer);
    if (isOnItsOwn) return false;
    if (code === 0) return true;
    if (host.hasHadPage()) {
      console.error(`Chromium endete mit Code ${code}. Die Kasse läuft weiter; ein neuer Start zeigt sie wieder.`);
      return false;
    }
  }
  adviseToOpen(host.address);
  return false;
}

/** For a window that another start opened, see `showRunningTill`. */
async function waitForNextWindow(host: RunningHost, dataFolder: string): Promise<void> {
  const profiles = listPrograms().map((program) => profileOf(program, dataFolder));
  let shown: string | undefined;
  do {
    await sleep(WINDOW_CHECK_MS);
    shown = host.hasPage() ? profiles.find(isInUse) : undefined;
    if (shown) await waitForClosing(host, shown);
  } while (!shown || hasCrashed(shown));
}

/** Closing the till's window ends the till; a crash of Chromium does not. */
export async function openAppWindow(host: RunningHost, dataFolder: string, stop: () => void): Promise<void> {
  if (!(await showTill(host, dataFolder))) await waitForNextWindow(host, dataFolder);
  stop();
}

/**
 * For a till that another process runs, and whose window may be gone. Where it isn't, the new one says so. False when no
 * browser manages to.
 */
export async function showRunningTill(address: string, dataFolder: string): Promise<boolean> {
  for (const program of hasDisplay() ? listPrograms() : []) {
    // Ctrl+C, which ends this process, must not take the running till's window along.
    if ((await runBrowser(program, address, dataFolder, { detached: true })) === 0) return true;
  }
  adviseToOpen(address);
  return false;
}
