import { join } from "node:path";
import type { Deployment } from "../src/platform/deployment";
import { startCloudTse } from "./cloud-tse";
import { startCrashCollector } from "./crash-collector";
import { startLabelPrinter } from "./label-printer";
import type { Peer } from "./peer";
import { startPrinterTse } from "./printer-tse";
import { startReceiptPrinter } from "./receipt-printer";
import { openTillFolder } from "./till-folder";
import { openPrinterUnit } from "./tse/printer-unit";
import { createSigningUnit } from "./tse/signing-unit";

interface DemoPeer {
  /** Fixed, since the demo till stores addresses in its settings. */
  port: number;
  start(port: number, folder: string): Promise<{ peer: Pick<Peer, "name" | "url">; deployment: Partial<Deployment> }>;
}

const PRINTER_PORT = 47803;
const LABEL_PRINTER_PORT = 47807;

/** Every simulated service of the demo. */
const DEMO_PEERS: DemoPeer[] = [
  {
    port: 47801,
    async start(port) {
      const peer = await startCrashCollector({ port });
      return { peer, deployment: { crashReportUrl: peer.reportUrl } };
    },
  },
  {
    port: 47802,
    async start(port, folder) {
      // Receipts left open yesterday are paid today: the TSE must still know them.
      const peer = await startCloudTse({ port, unit: createSigningUnit(65, join(folder, "cloud-tse.jsonl")) });
      const deployment = {
        tseCaCertificate: peer.caCertificate,
        demoTseServerHost: "127.0.0.1",
        demoTseServerPort: String(port),
        demoTseBindPin: peer.bindPin,
      };
      return { peer, deployment };
    },
  },
  {
    port: PRINTER_PORT,
    async start(port, folder) {
      const { host } = await startPrinterTse({ port, unit: openPrinterUnit(folder) });
      return { peer: { name: "printer with TSE", url: `${host}:${port}` }, deployment: {} };
    },
  },
  {
    port: 47804,
    async start(port) {
      const printer = await startReceiptPrinter({ rawPort: port, webPort: port + 1, securePort: port + 2 });
      const deployment = {
        printerRawPort: printer.rawPort,
        printerHttpPort: printer.webPort,
        printerHttpsPort: printer.securePort,
      };
      return { peer: { name: "receipt printer", url: `${printer.url}/-/paper.png` }, deployment };
    },
  },
  {
    port: LABEL_PRINTER_PORT,
    async start(port) {
      await startLabelPrinter(port);
      return { peer: { name: "label printer", url: `127.0.0.1:${port}` }, deployment: {} };
    },
  },
];

/** Answers the deployment that points the till to them. What they keep lies in the folder. */
export async function startDemoPeers(folder: string): Promise<Partial<Deployment>> {
  const started = await Promise.all(DEMO_PEERS.map(({ port, start }) => start(port, folder)));
  for (const { peer } of started) console.log(`Simuliert: ${peer.name} auf ${peer.url}`);
  return Object.assign({}, ...started.map(({ deployment }) => deployment));
}

const DEMO_SHOP = {
  company: "Bäckerei Ährengold GmbH",
  locationName: "Café am Markt",
  address: "Marktplatz 4",
  zip: "12345",
  city: "Musterstadt",
  currency: "EUR",
  revenueTaxId: "12/345/67890",
};

/** Gives a new till a shop's name and the simulated printers. No till may be running on the folder. */
export async function fillDemoSettings(folder: string): Promise<void> {
  openTillFolder(folder);
  const { closeDatabase } = await import("../src/storage/database");
  const { getBaseInfoSettings, saveBaseInfoSettings } = await import("../src/storage/settings/base-info");
  const { getPrinterSettings, getZplPrinters, savePrinterSettings, saveZplPrinters } = await import(
    "../src/storage/settings/printer"
  );
  const { saveTseSettings } = await import("../src/storage/settings/tse");
  if (!getBaseInfoSettings().company) saveBaseInfoSettings(DEMO_SHOP);
  if (getPrinterSettings().printers.length === 0) {
    savePrinterSettings({ printerip: "127.0.0.1" });
    saveTseSettings({ epsonPort: String(PRINTER_PORT) });
  }
  if (getZplPrinters().length === 0) {
    saveZplPrinters([{ name: "Regaletiketten", transport: "tcp", host: "127.0.0.1", port: LABEL_PRINTER_PORT }]);
  }
  closeDatabase();
}
