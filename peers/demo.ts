import { join } from "node:path";
import type { Deployment } from "../src/platform/deployment";
import type { SyncSettings } from "../src/storage/settings/sync";
import { createDemoShop } from "./bakery/demo-shop";
import { startCloudTse } from "./cloud-tse";
import { startCrashCollector } from "./crash-collector";
import { startLabelPrinter } from "./label-printer";
import type { Peer } from "./peer";
import { startPrinterTse } from "./printer-tse";
import { startReceiptPrinter } from "./receipt-printer";
import { startSyncServer } from "./sync-server";
import { openTillFolder } from "./till-folder";
import { openPrinterUnit } from "./tse/printer-unit";
import { createSigningUnit } from "./tse/signing-unit";

interface DemoPeer {
  /** Fixed, since the demo till stores addresses in its settings. */
  port: number;
  start(port: number, folder: string, productCount: number): Promise<StartedPeer>;
}

interface StartedPeer {
  peer: Pick<Peer, "name" | "url">;
  deployment?: Partial<Deployment>;
  syncSettings?: Partial<SyncSettings>;
}

/** What points the demo till to the simulated services. */
export type DemoAddresses = Required<Pick<StartedPeer, "deployment">> & Pick<StartedPeer, "syncSettings">;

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
      return { peer: { name: "printer with TSE", url: `${host}:${port}` } };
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
      return { peer: { name: "label printer", url: `127.0.0.1:${port}` } };
    },
  },
  {
    port: 47808,
    async start(port, _folder, productCount) {
      const shop = createDemoShop(productCount);
      const peer = await startSyncServer({ port, shop });
      // Both the certificate and the token are new at each start.
      const syncSettings = {
        synchost: "127.0.0.1",
        syncport: String(port),
        synccert: peer.caCertificate,
        syncauthtoken: shop.addTerminal("Demo").token,
        syncmandantid: shop.mandantId,
      };
      return { peer: { name: `${peer.name} (pairing code ${shop.pairingCode})`, url: peer.url }, syncSettings };
    },
  },
];

/** What they keep lies in the folder. */
export async function startDemoPeers(folder: string, productCount: number): Promise<DemoAddresses> {
  const started = await Promise.all(DEMO_PEERS.map(({ port, start }) => start(port, folder, productCount)));
  for (const { peer } of started) console.log(`Simuliert: ${peer.name} auf ${peer.url}`);
  return {
    deployment: Object.assign({}, ...started.map(({ deployment }) => deployment)),
    syncSettings: started.find(({ syncSettings }) => syncSettings)?.syncSettings,
  };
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

/** Gives a new till a shop's name and printers, and pairs it with its server. No till may be running on the folder. */
export async function fillDemoSettings(folder: string, { syncSettings = {} }: Partial<DemoAddresses>): Promise<void> {
  openTillFolder(folder);
  const { closeDatabase } = await import("../src/storage/database");
  const { getBaseInfoSettings, saveBaseInfoSettings } = await import("../src/storage/settings/base-info");
  const { getPrinterSettings, getZplPrinters, savePrinterSettings, saveZplPrinters } = await import(
    "../src/storage/settings/printer"
  );
  const { saveSyncSettings } = await import("../src/storage/settings/sync");
  const { saveTseSettings } = await import("../src/storage/settings/tse");
  if (!getBaseInfoSettings().company) saveBaseInfoSettings(DEMO_SHOP);
  if (getPrinterSettings().printers.length === 0) {
    savePrinterSettings({ printerip: "127.0.0.1" });
    saveTseSettings({ epsonPort: String(PRINTER_PORT) });
  }
  if (getZplPrinters().length === 0) {
    saveZplPrinters([{ name: "Regaletiketten", transport: "tcp", host: "127.0.0.1", port: LABEL_PRINTER_PORT }]);
  }
  saveSyncSettings(syncSettings);
  closeDatabase();
}
