import { parseDeployment, setDeployment } from "../deployment";
import type { HttpsClient, HttpsResponse } from "../https";
import { pageSamples } from "../page-samples";
import type { NativeModules, Platform } from "../platform";
import type { SettingsFileModule } from "../settings-file";
import { databaseBackupOf } from "./database-backup";
import { pickTextFile, saveWithPicker } from "./file-pickers";
import { connectHost, type HostConnection } from "./host-connection";
import { qrCodeScan } from "./qr-code-scan";
import { openDeviceSqlite } from "./sqlite";

/** Undefined when another page of the till is open. */
export async function createDevicePlatform(onLost: () => void): Promise<Platform | undefined> {
  const lost = new AbortController();
  const host = await connectHost(() => {
    // Whoever takes the host's port next, even another user of the PC, must not get the till's statements.
    lost.abort();
    onLost();
  });
  if (!host) return undefined;
  setDeployment(parseDeployment(host.deployment));
  const sqlite = await openDeviceSqlite(host.dataFolder, lost.signal);
  return { sqlite, https: httpsOf(host), modules: modulesOf(host) };
}

function httpsOf(host: HostConnection): HttpsClient {
  const remote = host.module<HttpsClient>("Https")!;
  return {
    async request(request) {
      // A function can't travel back from the host.
      const response: Omit<HttpsResponse, "text"> = await remote.request(request);
      return { ...response, text: () => new TextDecoder().decode(response.body) };
    },
    // A stream has no end of its own, so it needs the signal that also tells the host that the page is gone.
    stream: (request, handlers) =>
      remote.stream({ ...request, signal: request.signal ?? new AbortController().signal }, handlers),
  };
}

function modulesOf(host: HostConnection): Partial<NativeModules> {
  const files = host.module<SettingsFileModule>("SettingsFile");
  return {
    SettingsFile: files && {
      ...files,
      pickTextFile,
      async saveBytesFile(bytes, fileName, mimeType, savePicker) {
        const saved = savePicker ? await saveWithPicker(bytes, fileName) : undefined;
        return saved ?? files.saveBytesFile(bytes, fileName, mimeType, false);
      },
    },
    ShareImage: host.module("ShareImage"),
    CrashReportUrl: host.module("CrashReportUrl"),
    EpsonTseModule: host.module("EpsonTseModule"),
    EpsonBlePrinter: host.module("EpsonBlePrinter"),
    ZplPrinterModule: host.module("ZplPrinterModule"),
    IotMqtt: host.module("IotMqtt"),
    SampleAsset: pageSamples,
    StoredUpload: host.module("StoredUpload"),
    DatabaseBackup: databaseBackupOf(host),
    SmtpMail: host.module("SmtpMail"),
    QrCodeScan: qrCodeScan,
  };
}
