import { join } from "node:path";
import { takeDataFolder } from "../host/data-folder";
import { https } from "../host/modules/https";
import { type Deployment, setDeployment } from "../src/platform/deployment";
import type { EmailSettings } from "../src/storage/settings/email";
import type { S3BackupSettings } from "../src/storage/settings/s3-backup";
import type { SumUpSettings } from "../src/storage/settings/sumup";
import type { SyncSettings } from "../src/storage/settings/sync";
import { createDemoShop } from "./bakery/demo-shop";
import { startCloudTse } from "./cloud-tse";
import { startCrashCollector } from "./crash-collector";
import { pairDemoReader, startDemoCards } from "./demo-cards";
import { findPortShift, movePort } from "./demo-ports";
import { startLabelPrinter } from "./label-printer";
import { startMailServer } from "./mail-server";
import type { Peer } from "./peer";
import { startPrinterTse } from "./printer-tse";
import { startReceiptPrinter } from "./receipt-printer";
import { startS3Bucket } from "./s3-bucket";
import { startSyncServer } from "./sync-server";
import { openTillFolder } from "./till-folder";
import { openPrinterUnit } from "./tse/printer-unit";
import { createSigningUnit } from "./tse/signing-unit";

interface DemoPeer {
  /** Usually; a demo beside another one has them all higher. */
  port: number;
  start(port: number, folder: string, productCount: number): Promise<StartedPeer>;
}

interface StartedPeer {
  peer: Pick<Peer, "name" | "url">;
  deployment?: Partial<Deployment>;
  syncSettings?: Partial<SyncSettings>;
  s3Settings?: Partial<S3BackupSettings>;
  smtpSettings?: Partial<EmailSettings>;
  cardSettings?: Partial<SumUpSettings>;
  /** Adds a customer display to the shop. */
  pairDisplay?: () => SyncSettings;
}

/** What points the demo till to the simulated services. */
export type DemoAddresses = Required<Pick<StartedPeer, "deployment">> &
  Partial<{ portShift: number }> &
  Pick<StartedPeer, "syncSettings" | "s3Settings" | "smtpSettings" | "cardSettings" | "pairDisplay">;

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
      return {
        peer: { name: `${peer.name} (pairing code ${shop.pairingCode})`, url: peer.url },
        syncSettings: peer.pairTill("Demo"),
        pairDisplay: () => peer.pairTill("Kundendisplay"),
      };
    },
  },
  {
    port: 47809,
    async start(port, folder) {
      const peer = await startS3Bucket({ port, viewPort: port + 1, folder: join(folder, "s3-bucket") });
      const { bucket, accessKey, secretKey, deployment, name, viewUrl: url } = peer;
      return { peer: { name, url }, deployment, s3Settings: { bucket, accessKey, secretKey } };
    },
  },
  {
    port: 47811,
    async start(port) {
      const peer = await startMailServer({ port, securePort: port + 1, viewPort: port + 2 });
      const { host: smtpHost, user: smtpUser, password: smtpPassword, deployment, name, viewUrl: url } = peer;
      return { peer: { name, url }, deployment, smtpSettings: { smtpHost, smtpUser, smtpPassword } };
    },
  },
  {
    port: 47814,
    start: startDemoCards,
  },
];

/** What they keep lies in the folder. */
export async function startDemoPeers(folder: string, productCount: number): Promise<DemoAddresses> {
  // Before anything is written into it: a till that runs already has its own services.
  takeDataFolder(folder).close();
  const portShift = await findPortShift();
  const started = await Promise.all(DEMO_PEERS.map(({ port, start }) => start(port + portShift, folder, productCount)));
  for (const { peer } of started) console.log(`Simuliert: ${peer.name} auf ${peer.url}`);
  return {
    portShift,
    deployment: mergeDeployments(started.map(({ deployment = {} }) => deployment)),
    syncSettings: started.find(({ syncSettings }) => syncSettings)?.syncSettings,
    s3Settings: started.find(({ s3Settings }) => s3Settings)?.s3Settings,
    smtpSettings: started.find(({ smtpSettings }) => smtpSettings)?.smtpSettings,
    cardSettings: started.find(({ cardSettings }) => cardSettings)?.cardSettings,
    pairDisplay: started.find(({ pairDisplay }) => pairDisplay)?.pairDisplay,
  };
}

/** Each simulated server outside has an authority of its own. */
export function mergeDeployments(deployments: Partial<Deployment>[]): Partial<Deployment> {
  return {
    ...Object.assign({}, ...deployments),
    serverAddresses: Object.assign({}, ...deployments.map(({ serverAddresses }) => serverAddresses)),
    serverCaCertificate: deployments.map(({ serverCaCertificate = "" }) => serverCaCertificate).join("\n"),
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

const DEMO_MAIL = {
  emailSender: "kasse@aehrengold.example",
  smtpPort: "587",
  backupEmailReceiver: "buero@aehrengold.example",
  reconciliationEmailReceiver: "chefin@aehrengold.example",
};

/** Gives a new till a shop's name and printers, and pairs it with its server. No till may be running on the folder. */
export async function fillDemoSettings(folder: string, addresses: Partial<DemoAddresses>): Promise<void> {
  const { syncSettings = {}, s3Settings = {}, smtpSettings, cardSettings, deployment = {}, portShift } = addresses;
  openTillFolder(folder, https);
  setDeployment(deployment);
  const { closeDatabase } = await import("../src/storage/database");
  const { getEmailSettings, saveEmailSettings } = await import("../src/storage/settings/email");
  const { getBaseInfoSettings, saveBaseInfoSettings } = await import("../src/storage/settings/base-info");
  const { getPrinterSettings, getZplPrinters, savePrinterSettings, saveZplPrinters } = await import(
    "../src/storage/settings/printer"
  );
  const { isS3BackupConfigured, saveS3BackupSettings } = await import("../src/storage/settings/s3-backup");
  const { saveSyncSettings } = await import("../src/storage/settings/sync");
  const { getTseSettings, saveTseSettings } = await import("../src/storage/settings/tse");
  if (!getBaseInfoSettings().company) saveBaseInfoSettings(DEMO_SHOP);
  if (getPrinterSettings().printers.length === 0) {
    savePrinterSettings({ printerip: "127.0.0.1" });
    saveTseSettings({ epsonPort: String(PRINTER_PORT) });
  }
  if (getZplPrinters().length === 0) {
    saveZplPrinters([{ name: "Regaletiketten", transport: "tcp", host: "127.0.0.1", port: LABEL_PRINTER_PORT }]);
  }
  if (!isS3BackupConfigured()) saveS3BackupSettings(s3Settings);
  if (smtpSettings && !getEmailSettings().smtpHost) saveEmailSettings({ ...DEMO_MAIL, ...smtpSettings });
  saveSyncSettings(syncSettings);
  if (portShift !== undefined) {
    // The till keeps its devices' addresses, which may have lain elsewhere the last time.
    const { serverHost, serverPort, epsonPort } = getTseSettings();
    if (serverHost === "127.0.0.1") saveTseSettings({ serverPort: String(movePort(serverPort, portShift)) });
    if (epsonPort) saveTseSettings({ epsonPort: String(movePort(epsonPort, portShift)) });
    saveZplPrinters(getZplPrinters().map((each) => ({ ...each, port: movePort(each.port, portShift) })));
  }
  if (cardSettings) await pairDemoReader(cardSettings);
  closeDatabase();
}

/** Makes a data folder that of a second till, which serves as the first one's customer display. */
export async function fillDisplaySettings(folder: string, syncSettings: SyncSettings): Promise<void> {
  await fillDemoSettings(folder, { syncSettings });
  openTillFolder(folder);
  const { closeDatabase } = await import("../src/storage/database");
  const { setCustomerDisplayMode } = await import("../src/storage/settings/customer-display");
  setCustomerDisplayMode(true);
  closeDatabase();
}
