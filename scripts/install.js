import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";

const ROOT = join(import.meta.dirname, "..");

function readPackages(path) {
  return existsSync(path) ? JSON.parse(readFileSync(path, "utf8")).packages : {};
}

/** Compares what npm installed with what the lock file asks for; packages for other systems may be missing. */
function isInstalled() {
  const installed = readPackages(join(ROOT, "node_modules/.package-lock.json"));
  const wanted = Object.entries(readPackages(join(ROOT, "package-lock.json")));
  return wanted.every(([path, { version, optional }]) => !path || optional || installed[path]?.version === version);
}

/**
 * The database module is machine code for one release line of Node.js: after an update of Node.js it must be fetched anew.
 * Tried in a process of its own: the old one can end it, and the new one doesn't load beside it.
 */
function canOpenDatabase() {
  const script = 'new (require("better-sqlite3"))(":memory:").close()';
  return spawnSync(process.execPath, ["-e", script], { cwd: ROOT, stdio: "ignore" }).status === 0;
}

/** Ctrl+C reaches npm too, which first undoes what it began: the next start must not install into the same folder. */
async function runNpm(...args) {
  let isInterrupted = false;
  const wait = () => {
    isInterrupted = true;
    console.log("\nDie Installation wird abgebrochen …");
  };
  process.on("SIGINT", wait);
  const npm = spawn("npm", args, { cwd: ROOT, stdio: "inherit", shell: process.platform === "win32" });
  const [status] = await once(npm, "exit").catch(() => []);
  process.off("SIGINT", wait);
  if (isInterrupted) process.exit(130);
  return status === 0;
}

export async function ensurePackages() {
  const [major, minor] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    console.error(`Kolvani braucht Node.js 20.19 oder neuer, hier läuft ${process.version}.`);
    process.exit(1);
  }
  if (!isInstalled()) {
    console.log("Pakete werden installiert (beim ersten Mal einige Minuten) …");
    // The build needs the development packages, which npm leaves out where NODE_ENV is "production".
    if (!(await runNpm("install", "--no-save", "--include=dev"))) {
      console.error("Die Pakete ließen sich nicht installieren (npm install). Ist das Netz erreichbar?");
      process.exit(1);
    }
  }
  if (canOpenDatabase()) return;
  console.log("Das Datenbankmodul wird an diese Version von Node.js angepasst (kann einige Minuten dauern) …");
  if (!(await runNpm("rebuild", "better-sqlite3")) || !canOpenDatabase()) {
    console.error("Das Datenbankmodul lässt sich nicht laden (better-sqlite3). Hilfe steht in README.md.");
    process.exit(1);
  }
}
