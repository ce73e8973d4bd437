import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { buildChanged } from "./build.js";
import { ensurePackages } from "./install.js";

const folder = join(import.meta.dirname, "..", "data", "demo");

ensurePackages();
await buildChanged(["host", "device"]);
const { startDemoPeers } = await import("../build/host/peers.js");
const deploymentFile = join(folder, "deployment.json");
mkdirSync(folder, { recursive: true, mode: 0o700 });
const deployment = await startDemoPeers(folder).catch((error) => {
  console.error(`Die simulierten Dienste starten nicht (läuft die Demo schon?): ${error.message}`);
  process.exit(1);
});
writeFileSync(deploymentFile, JSON.stringify(deployment));
// Options that the user gave come last and win.
process.argv.splice(2, 0, "--data", folder, "--deployment", deploymentFile);
await import("../build/host/main.js");
