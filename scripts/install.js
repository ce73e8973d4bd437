import { spawnSync } from "node:child_process";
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

export function ensurePackages() {
  const [major, minor] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    console.error(`Kolvani braucht Node.js 20.19 oder neuer, hier läuft ${process.version}.`);
    process.exit(1);
  }
  if (isInstalled()) return;
  console.log("Pakete werden installiert (beim ersten Mal einige Minuten) …");
  const { status } = spawnSync("npm", ["install", "--no-save"], {
    cwd: ROOT,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  if (status !== 0) {
    console.error("Die Pakete ließen sich nicht installieren (npm install). Ist das Netz erreichbar?");
    process.exit(1);
  }
}
