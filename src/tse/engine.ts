import { errorMessage } from "../platform/values";
import { runtimeSingleton } from "../storage/runtime-singleton";
import { isCustomerDisplayMode } from "../storage/settings/customer-display";
import { getPrinterSettings, isUsbTarget, type PrinterSettings } from "../storage/settings/printer";
import {
  getTsePrinterHost,
  getTseSettings,
  isCloudTseConfigured,
  isEpsonTseConfigured,
  type TseSettings,
} from "../storage/settings/tse";
import { getTimeAdminLogin } from "./active-tse";
import { fetchOpenTransactions, fetchTseInfo, fetchTssDetails } from "./cloud/cloud-client";
import { epsonSyncTime } from "./epson/epson-login";
import {
  closeEpsonTseConnection,
  type EpsonEndpoint,
  isEpsonTseTransportAvailable,
  resolveEpsonPort,
} from "./epson/epson-requests";
import { probePrinterForEpsonTse } from "./epson/epson-snapshot";
import { epsonGetStartedTransactions } from "./epson/epson-transactions";
import { notifyReceiptTseDataChange } from "./receipt-data-change";
import { ensureMissingReceiptTseFinishes, ensureMissingReceiptTseStarts } from "./signing-backfill";
import {
  getAggregateStatus,
  isEngineStarted,
  notifyStatusListeners,
  onStatusChange,
  publishTseSnapshot,
  resetTseSnapshot,
  setEngineStarted,
  setNextPollAt,
  setPolling,
  type TseStatus,
} from "./status";
import type { EpsonTseSnapshot, OpenTseTransaction } from "./types";

export const TSE_POLL_MS = 12_000;

export interface TseRefreshResult {
  skipped?: true;
  ok?: boolean;
  source?: "cloud" | "epson";
  reason?: "not-configured" | "in-flight" | "printer-offline" | "tse-unavailable";
  snapshot?: EpsonTseSnapshot;
}

interface Poll {
  isRerunWanted: boolean;
}

type CertificateFields = Pick<EpsonTseSnapshot, "leafCertificate" | "brand" | "bsiModuleCert" | "certIssuer">;

function isUsableEpsonPrinter(tse: TseSettings, printer: PrinterSettings): boolean {
  return tse.tseMode !== "cloud" && getTsePrinterHost(tse, printer) !== "" && isEpsonTseTransportAvailable();
}

/** The only one who polls the TSE. After each successful poll it makes up for signatures that receipts still miss. */
export class TseEngine {
  private timer: ReturnType<typeof setInterval> | null = null;
  /** The poll under way; what an older one still learns belongs to settings that have changed and is dropped. */
  private poll: Poll | null = null;
  private isBackfilling = false;
  private certificate: { serial: string; fields: CertificateFields } | null = null;
  private lastEpsonTarget: { host: string; port: number } | null = null;

  getStatus(): TseStatus {
    return getAggregateStatus();
  }

  onStatusChange(listener: (status: TseStatus) => void): () => void {
    const announce = () => listener(getAggregateStatus());
    try {
      announce();
    } catch {
      // A listener's own trouble must not keep it from later changes.
    }
    return onStatusChange(announce);
  }

  start(): boolean {
    if (!this.canMonitor()) {
      this.stop();
      resetTseSnapshot();
      return false;
    }
    if (!isEngineStarted()) setEngineStarted(true);
    if (this.timer === null) {
      setNextPollAt(Date.now() + TSE_POLL_MS);
      this.refreshInBackground();
      this.timer = setInterval(() => {
        setNextPollAt(Date.now() + TSE_POLL_MS);
        this.refreshInBackground();
      }, TSE_POLL_MS);
    }
    return true;
  }

  stop(): void {
    if (this.timer !== null) clearInterval(this.timer);
    this.timer = null;
    this.poll = null;
    this.forgetEpsonTarget();
    this.certificate = null;
    setEngineStarted(false);
    setPolling(false);
    setNextPollAt(null);
    notifyStatusListeners();
  }

  restart(): boolean {
    this.stop();
    resetTseSnapshot();
    return this.start();
  }

  async refresh(): Promise<TseRefreshResult> {
    const tse = getTseSettings();
    const printer = getPrinterSettings();
    const isCloud = isCloudTseConfigured(tse);
    if (!isCloud && !isUsableEpsonPrinter(tse, printer)) {
      this.poll = null;
      resetTseSnapshot();
      return { skipped: true, reason: "not-configured" };
    }
    if (this.poll) {
      this.poll.isRerunWanted = true;
      return { skipped: true, reason: "in-flight" };
    }
    const poll: Poll = { isRerunWanted: false };
    this.poll = poll;
    setPolling(true);
    try {
      return await (isCloud ? this.refreshCloud(poll, tse) : this.refreshEpson(poll, tse, printer));
    } catch (error) {
      this.publish(poll, { lastError: errorMessage(error, "Failed to refresh TSE status") });
      throw error;
    } finally {
      if (this.poll === poll) {
        this.poll = null;
        setPolling(false);
        if (poll.isRerunWanted) this.refreshInBackground();
      }
    }
  }

  private canMonitor(): boolean {
    if (isCustomerDisplayMode()) return false;
    const tse = getTseSettings();
    return isCloudTseConfigured(tse) || isUsableEpsonPrinter(tse, getPrinterSettings());
  }

  private refreshInBackground(): void {
    this.refresh().catch(() => {});
  }

  private publish(poll: Poll, patch: Parameters<typeof publishTseSnapshot>[0]): void {
    if (this.poll === poll) publishTseSnapshot(patch);
  }

  private forgetEpsonTarget(): void {
    const target = this.lastEpsonTarget;
    this.lastEpsonTarget = null;
    if (target) closeEpsonTseConnection(target).catch(() => {});
  }

  private async refreshCloud(poll: Poll, tse: TseSettings): Promise<TseRefreshResult> {
    this.forgetEpsonTarget();
    const details = await fetchTssDetails(tse);
    const listing = await listOpenTransactions(() => fetchOpenTransactions(tse), "Failed to list open transactions.");
    const info = await fetchTseInfo(tse).catch(() => ({}));
    this.publish(poll, {
      source: "cloud",
      epsonDetected: false,
      epsonProbeState: "idle",
      epsonProbeCode: "",
      ...details,
      ...info,
      ...listing,
      lastOkAt: Date.now(),
      lastError: listing.openTransactionsError || null,
    });
    await this.backfill(poll);
    return { ok: true, source: "cloud" };
  }

  private async refreshEpson(poll: Poll, tse: TseSettings, printer: PrinterSettings): Promise<TseRefreshResult> {
    const target = { host: getTsePrinterHost(tse, printer), port: resolveEpsonPort(tse.epsonPort) };
    const isConfigured = isEpsonTseConfigured(tse, printer);
    const last = this.lastEpsonTarget;
    if (last && (last.host !== target.host || last.port !== target.port)) {
      this.certificate = null;
      this.forgetEpsonTarget();
    }
    const isUsb = isUsbTarget(target.host);
    const place = { epsonHost: target.host, epsonPort: isUsb ? "USB" : String(target.port) };
    this.publish(poll, { epsonProbeState: "probing", ...place });

    const probe = await probePrinterForEpsonTse(target, undefined, !this.certificate);
    if (this.poll !== poll) return { skipped: true, reason: "in-flight" };
    if (!probe.printerReachable || !probe.tseAvailable || !probe.snapshot) {
      this.lastEpsonTarget = null;
      const isOffline = !probe.printerReachable;
      const { code } = probe;
      const printerName = isUsb ? `USB printer ${target.host}` : `Printer ${target.host}:${target.port}`;
      const trouble = isOffline
        ? `${printerName} unreachable (${code})`
        : `No Epson TSE available on printer (${code})`;
      this.publish(poll, {
        source: isConfigured ? "epson" : "none",
        epsonDetected: false,
        epsonProbeState: isOffline ? "printer-offline" : "unavailable",
        epsonProbeCode: code,
        ...place,
        lastError: isConfigured ? trouble : null,
      });
      return { ok: false, source: "epson", reason: isOffline ? "printer-offline" : "tse-unavailable" };
    }

    this.lastEpsonTarget = target;
    const snapshot = this.completeCertificate(probe.snapshot);
    const isInitialized = snapshot.tseInitializationState === "INITIALIZED";
    const timeError = isConfigured && isInitialized && !snapshot.hasValidTime ? await syncClock(target, tse) : null;
    if (isConfigured && isInitialized && !timeError) snapshot.hasValidTime = true;
    const listing = isInitialized
      ? await listOpenTransactions(
          () => epsonGetStartedTransactions(target, tse.cashRegisterId),
          "Failed to list open Epson TSE transactions.",
        )
      : { openTransactions: [], openTransactionsError: "" };
    this.publish(poll, {
      source: "epson",
      epsonDetected: true,
      epsonProbeState: "available",
      epsonProbeCode: "OK",
      ...snapshot,
      ...listing,
      lastOkAt: Date.now(),
      lastError: (isConfigured && (timeError || listing.openTransactionsError)) || null,
    });
    if (isConfigured && isInitialized && !timeError) await this.backfill(poll);
    return { ok: true, source: "epson", snapshot };
  }

  /** Reading the certificate takes the printer seconds, so it is read once for each TSE; the next poll reads that of a new one. */
  private completeCertificate(snapshot: EpsonTseSnapshot): EpsonTseSnapshot {
    const { serial, leafCertificate, brand, bsiModuleCert, certIssuer } = snapshot;
    if (leafCertificate) {
      this.certificate = { serial, fields: { leafCertificate, brand, bsiModuleCert, certIssuer } };
    } else if (this.certificate?.serial !== serial) {
      this.certificate = null;
    }
    return { ...snapshot, ...this.certificate?.fields };
  }

  private async backfill(poll: Poll): Promise<void> {
    if (this.isBackfilling || this.poll !== poll) return;
    this.isBackfilling = true;
    try {
      const startedIds = await ensureMissingReceiptTseStarts();
      const { finishedIds, notOpenErrorIds } = await ensureMissingReceiptTseFinishes();
      if (startedIds.length || finishedIds.length || notOpenErrorIds.length) {
        notifyReceiptTseDataChange({ startedIds, finishedIds, notOpenErrorIds });
      }
    } catch (error) {
      console.error("[TSE] Failed to backfill receipt TSE data:", errorMessage(error));
    } finally {
      this.isBackfilling = false;
    }
  }
}

/** A failed listing keeps the list that was known before. */
async function listOpenTransactions(
  list: () => Promise<OpenTseTransaction[]>,
  fallback: string,
): Promise<{ openTransactions?: OpenTseTransaction[]; openTransactionsError: string }> {
  try {
    return { openTransactions: await list(), openTransactionsError: "" };
  } catch (error) {
    return { openTransactionsError: errorMessage(error, fallback) };
  }
}

async function syncClock(target: EpsonEndpoint, tse: TseSettings): Promise<string | null> {
  console.log("[EpsonTSE] hasValidTime=false — running proactive AuthenticateUserForTimeAdmin + UpdateTime");
  try {
    await epsonSyncTime(target, getTimeAdminLogin(tse));
    return null;
  } catch (error) {
    const message = errorMessage(error, "Epson TSE time sync failed");
    console.warn("[EpsonTSE] Proactive UpdateTime failed:", message);
    return message;
  }
}

export const tseEngine = runtimeSingleton("tseEngine", () => new TseEngine());
