/*
 * Starts the simulated services of the demo and writes what a till needs to reach them into its
 * data folder. startDemoPeers finds free ports, starts the peers side by side and gathers their
 * results into one DemoAddresses, while a web page shows the same access data to people.
 * fillDemoSettings takes those addresses and stores them as the till's settings, keeping most of
 * what a user has already entered. fillDisplaySettings builds on it for a second till. The
 * settings have to be filled while no till has the folder open.
 */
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
import { type DemoAccess, startDemoPage } from "./demo-page";
import { findPortShift, movePort } from "./demo-ports";
import { startLabelPrinter } from "./label-printer";
import { startMailServer } from "./mail-server";
import { startPrinterTse } from "./printer-tse";
import { startReceiptPrinter } from "./receipt-printer";
import { startS3Bucket } from "./s3-bucket";
import { startSyncServer } from "./sync-server";
import { openTillFolder } from "./till-folder";
import { openPrinterUnit, readPrinterCredentials } from "./tse/printer-unit";
import { createSigningUnit } from "./tse/signing-unit";

interface DemoPeer {
  /** Usually; a demo beside another one has them all higher. */
  port: number;
  /**
   * Gets the port with the shift already added; a peer that needs several ports counts upwards
   * from it.
   */
  start(port: number, folder: string, productCount: number): Promise<StartedPeer>;
}

/**
 * Each peer fills in just the parts it has to offer. startDemoPeers merges the deployments and
 * takes each kind of settings from the first peer that has it.
 */
interface StartedPeer {
  /**
   * A function because the page calls it at each look, which lets codes and PINs change while the
   * demo runs.
   */
  readAccess?: () => DemoAccess;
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

/**
 * Named, like the label printer's port, because fillDemoSettings stores it too and both places
 * must agree.
 */
const PRINTER_PORT = 47803;
const LABEL_PRINTER_PORT = 47807;
/**
 * Lies within the range that findPortShift reserves, so the page moves along with the services.
 */
const PAGE_PORT = 47815;

/**
 * Until the printer's TSE has a PUK there is nothing to show, and the page leaves out fields
 * without an entry. Read at each look, it shows PINs that were set after the start.
 */
function readPins(folder: string): Record<string, string> {
  const { puk, adminPin, timeAdminPin } = readPrinterCredentials(folder);
  return puk ? { epsonPuk: puk, epsonAdminPin: adminPin!, epsonTimeAdminPin: timeAdminPin! } : {};
}

/** Every simulated service of the demo. */
const DEMO_PEERS: DemoPeer[] = [
  {
    port: 47801,
    async start(port) {
      const peer = await startCrashCollector({ port });
      return { deployment: { crashReportUrl: peer.reportUrl } };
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
      const entries = {
        serverHost: "127.0.0.1",
        serverPort: String(port),
        bindPin: peer.bindPin,
        cashRegisterId: "KASSE-1",
      };
      return { deployment, readAccess: () => ({ section: "tse", part: "Cloud-TSE", entries }) };
    },
  },
  {
    port: PRINTER_PORT,
    async start(port, folder) {
      await startPrinterTse({ port, unit: openPrinterUnit(folder) });
      return {
        readAccess: () => ({
          section: "tse",
          part: "Drucker-TSE",
          note: "Zuerst den Drucker eintragen. Solange sie nicht eingerichtet ist, nimmt sie jede PIN mit 5 und jede PUK mit 6 Ziffern.",
          entries: { epsonPort: String(port), ...readPins(folder) },
        }),
      };
    },
  },
  {
    port: 47804,
    async start(port) {
      // Takes three ports in a row, 47804 to 47806 without a shift; the label printer has the next
      // one.
      const printer = await startReceiptPrinter({ rawPort: port, webPort: port + 1, securePort: port + 2 });
      const deployment = {
        printerRawPort: printer.rawPort,
        printerHttpPort: printer.webPort,
        printerHttpsPort: printer.securePort,
      };
      const view = { label: "Das zuletzt Gedruckte ansehen", url: `${printer.url}/-/paper.png` };
      return {
        deployment,
        readAccess: () => ({ section: "printer", part: "Bondrucker", entries: { ip: "127.0.0.1" }, view }),
      };
    },
  },
  {
    port: LABEL_PRINTER_PORT,
    async start(port) {
      await startLabelPrinter(port);
      const entries = { zplHost: "127.0.0.1", zplPort: String(port) };
      return { readAccess: () => ({ section: "printer", part: "Etikettendrucker (Netzwerk)", entries }) };
    },
  },
  {
    port: 47808,
    async start(port, _folder, productCount) {
      const shop = createDemoShop(productCount);
      const peer = await startSyncServer({ port, shop });
      // Both the certificate and the token are new at each start.
      const syncSettings = peer.pairTill("Demo");
      const { synchost: host, synccert: certificateFull } = syncSettings;
      const entries = { host, port: String(port), certificateFull, pairingCodeFull: shop.pairingCode };
      return {
        readAccess: () => ({ section: "sync", entries }),
        syncSettings,
        // Pairs only when called, so a demo without a customer display doesn't get a second device
        // in its shop.
        pairDisplay: () => peer.pairTill("Kundendisplay"),
      };
    },
  },
  {
    port: 47809,
    async start(port, folder) {
      // The view takes the port after the bucket's, 47810 without a shift, so the mail server
      // begins at 47811.
      const peer = await startS3Bucket({ port, viewPort: port + 1, folder: join(folder, "s3-bucket") });
      const { bucket, accessKey, secretKey, deployment, viewUrl: url } = peer;
      const entries = { s3Bucket: bucket, s3Region: "eu-central-1", s3AccessKey: accessKey, s3SecretKey: secretKey };
      const view = { label: "Den Inhalt des Buckets ansehen", url };
      return {
        deployment,
        s3Settings: { bucket, accessKey, secretKey },
        readAccess: () => ({ section: "importExport", entries, view }),
      };
    },
  },
  {
    port: 47811,
    async start(port) {
      // Occupies 47811 to 47813 without a shift, directly below the card service's 47814.
      const peer = await startMailServer({ port, securePort: port + 1, viewPort: port + 2 });
      const { host: smtpHost, user: smtpUser, password: smtpPassword, deployment, viewUrl: url } = peer;
      const smtpSettings = { smtpHost, smtpUser, smtpPassword };
      const view = { label: "Die empfangenen E-Mails ansehen", url };
      return {
        deployment,
        smtpSettings,
        // DEMO_MAIL is declared further down, which works because this function runs only when the
        // page is looked at, long after the module has loaded.
        readAccess: () => ({ section: "email", entries: { ...DEMO_MAIL, ...smtpSettings }, view }),
      };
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
  // One shift for all services keeps their distances: with 100, the cloud TSE lies on 47902 and
  // the page on 47915.
  const portShift = await findPortShift();
  // If one service fails to start, the whole start fails. The results keep the order of DEMO_PEERS
  // whichever is ready first, so the merged deployment doesn't depend on timing.
  const started = await Promise.all(DEMO_PEERS.map(({ port, start }) => start(port + portShift, folder, productCount)));
  // Peers without access data, such as the crash collector, add nothing to the page.
  const page = await startDemoPage(PAGE_PORT + portShift, () =>
    started.flatMap(({ readAccess }) => readAccess?.() ?? []),
  );
  console.log(`Zugangsdaten und Kopplungscodes der simulierten Dienste: ${page}`);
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
  // Plain fields go by the last deployment that has them. Addresses and certificates would
  // overwrite one another that way, so the addresses are merged into one object and the
  // certificates joined: A and B become A, a line break and B. A peer without a certificate adds
  // just an empty line.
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

/**
 * Serves both the page, which shows it, and fillDemoSettings, which stores it; the host and login
 * come from the running mail server.
 */
const DEMO_MAIL = {
  emailSender: "kasse@aehrengold.example",
  smtpPort: "587",
  backupEmailReceiver: "buero@aehrengold.example",
  reconciliationEmailReceiver: "chefin@aehrengold.example",
};

/** Gives a new till a shop's name and printers, and pairs it with its server. No till may be running on the folder. */
export async function fillDemoSettings(folder: string, addresses: Partial<DemoAddresses>): Promise<void> {
  // Everything may be missing, as when a display is filled with nothing but its sync settings.
  // Missing S3 settings become an empty object, whereas missing mail or card settings skip their
  // step.
  const { syncSettings = {}, s3Settings = {}, smtpSettings, cardSettings, deployment = {}, portShift } = addresses;
  openTillFolder(folder, https);
  setDeployment(deployment);
  // The storage modules are imported only now, after the folder is opened and the deployment set;
  // static imports at the top would load them before either.
  const { closeDatabase } = await import("../src/storage/database");
  const { getEmailSettings, saveEmailSettings } = await import("../src/storage/settings/email");
  const { getBaseInfoSettings, saveBaseInfoSettings } = await import("../src/storage/settings/base-info");
  const { getPrinterSettings, getZplPrinters, savePrinterSettings, saveZplPrinters } = await import(
    "../src/storage/settings/printer"
  );
  const { isS3BackupConfigured, saveS3BackupSettings } = await import("../src/storage/settings/s3-backup");
  const { saveSyncSettings } = await import("../src/storage/settings/sync");
  const { getTseSettings, saveTseSettings } = await import("../src/storage/settings/tse");
  // A company name marks the shop as already set up, so a name that the user entered survives the
  // next start.
  if (!getBaseInfoSettings().company) saveBaseInfoSettings(DEMO_SHOP);
  if (getPrinterSettings().printers.length === 0) {
    savePrinterSettings({ printerip: "127.0.0.1" });
    // Stored without the shift, which is added below for new and old ports alike. It depends on
    // the printer list being empty, so a till with printers of its own keeps its port.
    saveTseSettings({ epsonPort: String(PRINTER_PORT) });
  }
  if (getZplPrinters().length === 0) {
    saveZplPrinters([{ name: "Regaletiketten", transport: "tcp", host: "127.0.0.1", port: LABEL_PRINTER_PORT }]);
  }
  if (!isS3BackupConfigured()) saveS3BackupSettings(s3Settings);
  // A mail host that is already stored keeps all mail settings as they are, including the
  // receivers.
  if (smtpSettings && !getEmailSettings().smtpHost) saveEmailSettings({ ...DEMO_MAIL, ...smtpSettings });
  // Saved without asking what is there, unlike the settings above: the server's certificate and
  // token change at each start, so the stored ones would no longer fit.
  saveSyncSettings(syncSettings);
  // Skipped without a shift, as for the display, whose ports then stay as stored. Moving works
  // from any earlier shift: with 200, 47803 becomes 48003, and a later start with 0 takes 48003
  // back to 47803, since only the distance within the step of 100 counts.
  if (portShift !== undefined) {
    // The till keeps its devices' addresses, which may have lain elsewhere the last time.
    const { serverHost, serverPort, epsonPort } = getTseSettings();
    // A TSE on another host isn't the demo's, so its port stays even if it lies in the demo's
    // range.
    if (serverHost === "127.0.0.1") saveTseSettings({ serverPort: String(movePort(serverPort, portShift)) });
    if (epsonPort) saveTseSettings({ epsonPort: String(movePort(epsonPort, portShift)) });
    // Goes over all label printers, whatever their host; movePort leaves ports outside 47801 to
    // 48800 unchanged.
    saveZplPrinters(getZplPrinters().map((each) => ({ ...each, port: movePort(each.port, portShift) })));
  }
  // Has to finish before the database is closed, since it reads and saves settings as well. It
  // needs the deployment set above and the card service running.
  if (cardSettings) await pairDemoReader(cardSettings);
  closeDatabase();
}

/** Makes a data folder that of a second till, which serves as the first one's customer display. */
export async function fillDisplaySettings(folder: string, syncSettings: SyncSettings): Promise<void> {
  // Passes neither a deployment nor a shift, so the deployment is set to an empty one. The shop
  // and printers are filled in as for the first till.
  await fillDemoSettings(folder, { syncSettings });
  // fillDemoSettings has closed the database at its end, so the folder is opened again for the one
  // setting that makes this till a display.
  openTillFolder(folder);
  const { closeDatabase } = await import("../src/storage/database");
  const { setCustomerDisplayMode } = await import("../src/storage/settings/customer-display");
  setCustomerDisplayMode(true);
  // Leaves the folder closed for the till that is started on it next.
  closeDatabase();
}
