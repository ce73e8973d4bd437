import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { createInterface } from "node:readline";
import { buildChanged } from "./build.js";
import { ensurePackages } from "./install.js";

const USAGE = "npm run demo -- [--display] [--products ANZAHL] [Optionen von npm start]";

/** Takes the option and what belongs to it out of those that go on to the till. */
function takeOption(name, valueCount = 1) {
  const at = process.argv.indexOf(name);
  return at < 0 ? undefined : process.argv.splice(at, 1 + valueCount);
}

/** The shop's goods and its services' records go into the same folder as its receipts. */
const chosenFolder = takeOption("--data")?.[1];
const folder = chosenFolder ? resolve(chosenFolder) : join(import.meta.dirname, "..", "data", "demo");
const productCount = Number((takeOption("--products") ?? [0, 0])[1]);
const hasDisplay = takeOption("--display", 0) !== undefined;
if (!Number.isInteger(productCount) || productCount < 0) {
  console.error(USAGE);
  process.exit(1);
}
await ensurePackages();
await buildChanged(["host", "device"]);
const { fillDemoSettings, fillDisplaySettings, startDemoPeers } = await import("../build/host/peers.js");
const deploymentFile = join(folder, "deployment.json");
mkdirSync(folder, { recursive: true, mode: 0o700 });
const addresses = await startDemoPeers(folder, productCount).catch((error) => {
  // That till has its services; all that is left to do is to show it.
  if (error.name === "FolderTakenError") return undefined;
  console.error(`Die simulierten Dienste starten nicht: ${error.message}`);
  process.exit(1);
});
if (addresses) {
  await fillDemoSettings(folder, addresses);
  writeFileSync(deploymentFile, JSON.stringify(addresses.deployment));
  if (hasDisplay) await startDisplay(join(folder, "display"));
}
// Options that the user gave come last and win.
process.argv.splice(2, 0, "--data", folder, "--deployment", deploymentFile);
await import("../build/host/main.js");

/** A second till in a process of its own; it ends with this one. */
async function startDisplay(displayFolder) {
  mkdirSync(displayFolder, { recursive: true, mode: 0o700 });
  await fillDisplaySettings(displayFolder, addresses.pairDisplay());
  const main = join(import.meta.dirname, "..", "build", "host", "main.js");
  const options = ["--data", displayFolder, "--deployment", deploymentFile];
  if (process.argv.includes("--no-open")) options.push("--no-open");
  const display = spawn(process.execPath, [main, ...options], { stdio: ["ignore", "pipe", "inherit"] });
  process.on("exit", () => display.kill());
  const lines = createInterface(display.stdout);
  lines.on("line", (line) => console.log(line.replace("Kolvani läuft:", "Kundendisplay:")));
  await Promise.race([once(lines, "line"), once(display, "exit")]);
}
