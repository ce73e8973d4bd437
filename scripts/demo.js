import { mkdirSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { buildChanged } from "./build.js";
import { ensurePackages } from "./install.js";

const USAGE = "npm run demo -- [--products ANZAHL] [Optionen von npm start]";
/** The shop's goods and its services' records go into the same folder as its receipts. */
const dataAt = process.argv.indexOf("--data");
const chosenFolder = dataAt < 0 ? undefined : process.argv.splice(dataAt, 2)[1];
const folder = chosenFolder ? resolve(chosenFolder) : join(import.meta.dirname, "..", "data", "demo");

const productsAt = process.argv.indexOf("--products");
const productCount = productsAt < 0 ? 0 : Number(process.argv.splice(productsAt, 2)[1]);
if (!Number.isInteger(productCount) || productCount < 0) {
  console.error(USAGE);
  process.exit(1);
}
ensurePackages();
await buildChanged(["host", "device"]);
const { fillDemoSettings, startDemoPeers } = await import("../build/host/peers.js");
const deploymentFile = join(folder, "deployment.json");
mkdirSync(folder, { recursive: true, mode: 0o700 });
const addresses = await startDemoPeers(folder, productCount).catch((error) => {
  console.error(`Die simulierten Dienste starten nicht (läuft die Demo schon?): ${error.message}`);
  process.exit(1);
});
await fillDemoSettings(folder, addresses);
writeFileSync(deploymentFile, JSON.stringify(addresses.deployment));
// Options that the user gave come last and win.
process.argv.splice(2, 0, "--data", folder, "--deployment", deploymentFile);
await import("../build/host/main.js");
