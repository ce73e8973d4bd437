/*
 * Gives the rest of the program its functions for the TSE: running the engine, reading the status,
 * setting up and disconnecting an Epson TSE, and exporting the TAR archive. Setup and
 * disconnection write the settings first and restart the engine last. Importing the module already
 * has effects, because its last statements hand the signing functions to the sales code and pass
 * TSE trouble on to the app store.
 */
import { registerSalesServices } from "../sales/services";
import { setTseError } from "../storage/app-store";
import { getBaseInfoSettings } from "../storage/settings/base-info";
import { getPrinterSettings } from "../storage/settings/printer";
import {
  disableEpsonTse,
  getActiveTseType,
  getTsePrinterHost,
  getTseSettings,
  isCloudTseConfigured,
  isTseCapablePrinter,
  isTseConfigured,
  saveEpsonTseSettings,
  saveTseSettings,
} from "../storage/settings/tse";
import { getEpsonEndpoint, getTimeAdminLogin } from "./active-tse";
import type { TseArchive } from "./archive-reader";
import { exportCloudTseTar } from "./cloud/cloud-client";
import { bindDemoTse } from "./cloud/demo-binding";
import { type TseRefreshResult, tseEngine } from "./engine";
import { type EpsonTseActivationResult, epsonProvisionAndActivate } from "./epson/epson-activation";
import { epsonSyncTime } from "./epson/epson-login";
import { closeEpsonTseConnection, resolveEpsonPort } from "./epson/epson-requests";
import { type EpsonTseProbeResult, probePrinterForEpsonTse } from "./epson/epson-snapshot";
import { epsonExportTarArchive, type TarExportProgress } from "./epson/epson-transactions";
import { finishReceiptTseTransaction, startReceiptTseTransaction, waitForSigning } from "./receipt-signing";
import { hasTseTrouble, type TseStatus } from "./status";
import { buildTseTarBackupPayloads, type TseTarBackupPayloads } from "./tar-export-payloads";

export { signCustomTseProcess } from "./custom-signature";
export { TSE_POLL_MS } from "./engine";
export { onReceiptTseDataChange } from "./receipt-signing";

export interface TseTarExport extends TseTarBackupPayloads {
  source: "cloud" | "epson";
  exportedAt: string;
  reconciliationId: number | string | null;
  tarExportSize: number;
}

export function startTseService(): boolean {
  // Runs in the background and doesn't delay the start below, whose result is what the caller
  // gets. The engine restarts a second time only if a demo TSE was bound; a failure is just
  // logged.
  void bindDemoTse().then(
    (isBound) => isBound && tseEngine.restart(),
    (error) => console.error("[TSE] The demo TSE could not be bound:", error),
  );
  return tseEngine.restart();
}

export async function stopTseService(): Promise<void> {
  tseEngine.stop();
  // The engine is stopped by now, but signing may still be under way, so callers have to await
  // this before they take away what signing needs.
  await waitForSigning();
}

export function restartTseService(): boolean {
  return tseEngine.restart();
}

export function refreshTseStatus(): Promise<TseRefreshResult> {
  return tseEngine.refresh();
}

export function getTseStatus(): TseStatus {
  return tseEngine.getStatus();
}

export function onTseStatusChange(listener: (status: TseStatus) => void): () => void {
  return tseEngine.onStatusChange(listener);
}

export function isTseBound(): boolean {
  return isTseConfigured();
}

export interface EpsonActivationInput {
  /** The printer that the user sees. Left out, the stored settings decide. */
  epsonPrinterId?: string;
  cashRegisterId: string;
  epsonPort: string;
  epsonSecretKey: string;
  epsonPuk: string;
  epsonAdminPin: string;
  epsonTimeAdminPin: string;
}

/** A chosen printer is the only one that counts: setting up another one's TSE can't be undone. */
function resolveActivationHost(epsonPrinterId: string | undefined): string {
  const tse = getTseSettings();
  const printer = getPrinterSettings();
  const id = epsonPrinterId?.trim();
  // An id that is unknown or belongs to an unsuitable printer gives an empty host; the stored
  // printer doesn't step in.
  if (id && !printer.printers.some((each) => each.id === id && isTseCapablePrinter(each))) return "";
  // Only a left-out id falls back to the stored one. An empty string is passed on as it is,
  // because ?? replaces just null and undefined.
  return getTsePrinterHost({ ...tse, epsonPrinterId: epsonPrinterId ?? tse.epsonPrinterId }, printer);
}

export async function activateEpsonTse(input: EpsonActivationInput): Promise<EpsonTseActivationResult> {
  // Resolved once, so the port that is stored below is the one used for the activation.
  const port = resolveEpsonPort(input.epsonPort);
  const result = await epsonProvisionAndActivate(
    { host: resolveActivationHost(input.epsonPrinterId), port },
    {
      clientId: input.cashRegisterId,
      secretKey: input.epsonSecretKey,
      puk: input.epsonPuk,
      adminPin: input.epsonAdminPin,
      timeAdminPin: input.epsonTimeAdminPin,
      // Stores PUK and PINs from within the activation. If a later step throws, the save further
      // down isn't reached, and credentials already set on the device would be lost.
      onCredentialsSet: () =>
        saveTseSettings({
          epsonPuk: input.epsonPuk,
          epsonAdminPin: input.epsonAdminPin,
          epsonTimeAdminPin: input.epsonTimeAdminPin,
        }),
    },
  );
  // Reached only after a successful activation. The input is spread first, so the trimmed id, the
  // resolved port and the key that was really used replace the typed values.
  saveEpsonTseSettings({
    ...input,
    cashRegisterId: input.cashRegisterId.trim(),
    epsonPort: String(port),
    epsonSecretKey: result.secretKeyUsed || input.epsonSecretKey,
    epsonEnabled: true,
  });
  tseEngine.restart();
  return result;
}

export async function disconnectEpsonTse(): Promise<void> {
  // Fetched before the settings change, because closing the connection still needs it afterwards.
  const endpoint = getEpsonEndpoint();
  disableEpsonTse();
  // A failed close is ignored, so the engine restarts even if the printer can't be reached.
  await closeEpsonTseConnection(endpoint).catch(() => false);
  tseEngine.restart();
}

export async function probePrinterTse(
  place: { host?: string; port?: number | string } = {},
): Promise<EpsonTseProbeResult> {
  const stored = getEpsonEndpoint();
  // Host and port fall back separately: a place with only a host is probed at the stored port.
  const result = await probePrinterForEpsonTse({ host: place.host ?? stored.host, port: place.port ?? stored.port });
  // Brings the status up to date unless a cloud TSE is configured. A failed refresh doesn't cost
  // the caller the probe result.
  if (!isCloudTseConfigured()) await tseEngine.refresh().catch(() => {});
  return result;
}

export async function syncEpsonTseTime(): Promise<void> {
  // A failed sync rejects to the caller, while a failed refresh afterwards is swallowed, since the
  // clock has been set by then.
  await epsonSyncTime(getEpsonEndpoint(), { ...getTimeAdminLogin(), isAutomatic: false });
  await tseEngine.refresh().catch(() => {});
}

export function exportEpsonTseTar(
  options: { deleteData?: boolean; isAutomatic?: boolean; onProgress?: (progress: TarExportProgress) => void } = {},
): Promise<TseArchive> {
  const { epsonAdminPin: adminPin } = getTseSettings();
  const login = { ...getTimeAdminLogin(), isAutomatic: false };
  // The options are spread last, so an isAutomatic given by the caller replaces the false set
  // above, as the export of the active TSE does.
  return epsonExportTarArchive(getEpsonEndpoint(), { ...login, adminPin, ...options });
}

export async function exportActiveTseTar(
  options: { reconciliationId?: number | string | null; onProgress?: (progress: TarExportProgress) => void } = {},
): Promise<TseTarExport> {
  const { reconciliationId = null, onProgress } = options;
  const tseSettings = getTseSettings();
  const source = getActiveTseType(tseSettings, getPrinterSettings());
  if (source === "none") throw new Error("No active TSE configured");
  // Progress is reported for an Epson export only; the cloud export takes no callback here.
  const archive = await (source === "cloud"
    ? exportCloudTseTar(tseSettings)
    : exportEpsonTseTar({ isAutomatic: true, onProgress }));
  // Taken after the archive has arrived, and used both in the payloads and in the result so that
  // they match.
  const exportedAt = new Date().toISOString();
  const payloads = buildTseTarBackupPayloads({
    ...archive,
    source,
    reconciliationId,
    tseStatus: getTseStatus(),
    baseInfo: getBaseInfoSettings(),
    tseSettings,
    exportedAt,
  });
  return { ...payloads, source, exportedAt, reconciliationId, tarExportSize: payloads.byteLength };
}

registerSalesServices({
  startTseTransaction: startReceiptTseTransaction,
  finishTseTransaction: finishReceiptTseTransaction,
  // Asks at each call, so the sales code gets the current serial and not the one at import.
  getTseSerial: () => getTseStatus().serial,
});

// The unsubscribe function isn't kept, so this subscription lasts as long as the engine's
// listeners do.
tseEngine.onStatusChange((status) => setTseError(hasTseTrouble(status)));
