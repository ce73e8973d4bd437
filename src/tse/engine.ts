/*
 * Polls the one configured TSE, in the cloud or in an Epson printer, and publishes what it learns
 * to the shared status snapshot. start() polls at once and then by timer; refresh() hands each
 * request to SingleRun, which turns it away while a poll is running. A poll prefers the cloud TSE,
 * and after a success it goes on to sign what receipts still lack. Every poll carries isCurrent,
 * which turns false once the polls are cancelled, so results are published through publishIf and
 * steps after an await check it again. The snapshot and the started flag belong to the status
 * module; the timer, the certificate and the last printer belong to the engine.
 */
import { runtimeSingleton } from "../base/runtime-singleton";
import { type IsCurrent, SingleRun } from "../base/single-run";
import { callSafely } from "../base/status-holder";
import { errorMessage } from "../base/values";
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
import { epsonRunSelfTest } from "./epson/epson-self-test";
import { probePrinterForEpsonTse } from "./epson/epson-snapshot";
import { epsonGetStartedTransactions } from "./epson/epson-transactions";
import { notifyReceiptTseDataChange } from "./receipt-data-change";
import { completeReceiptContexts } from "./receipt-signing";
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
/** Also tells sales not to wait long for a signature. */
const SELF_TEST_RUNNING = "The TSE runs its self-test";

/**
 * `skipped` means that the call brought no result of its own. `ok: false` means that the Epson
 * probe found no usable TSE, while a failed request rejects instead. `snapshot` comes with a
 * successful Epson poll.
 */
export interface TseRefreshResult {
  skipped?: true;
  ok?: boolean;
  source?: "cloud" | "epson";
  reason?: "not-configured" | "in-flight" | "printer-offline" | "tse-unavailable";
  snapshot?: EpsonTseSnapshot;
}

type CertificateFields = Pick<EpsonTseSnapshot, "leafCertificate" | "brand" | "bsiModuleCert" | "certIssuer">;

/**
 * Any mode but "cloud" lets the printer be probed, even before its TSE is fully configured; that
 * is how an Epson TSE gets detected at all.
 */
function isUsableEpsonPrinter(tse: TseSettings, printer: PrinterSettings): boolean {
  return tse.tseMode !== "cloud" && getTsePrinterHost(tse, printer) !== "" && isEpsonTseTransportAvailable();
}

function hasTseToPoll(): boolean {
  const tse = getTseSettings();
  return isCloudTseConfigured(tse) || isUsableEpsonPrinter(tse, getPrinterSettings());
}

/** The only one who polls the TSE. After each successful poll it makes up for signatures that receipts still miss. */
export class TseEngine {
  private timer: ReturnType<typeof setInterval> | null = null;
  private readonly polls = new SingleRun((isCurrent) => this.poll(isCurrent));
  /**
   * A backfill can outlive its poll: after a restart the old one may still wait for a signature
   * when the new poll gets that far.
   */
  private isBackfilling = false;
  private certificate: { serial: string; fields: CertificateFields } | null = null;
  /**
   * The printer where the last probe found a TSE. Its connection is to be closed when polling
   * stops or moves on.
   */
  private lastEpsonTarget: { host: string; port: number } | null = null;

  getStatus(): TseStatus {
    return getAggregateStatus();
  }

  /**
   * The listener hears the present status before it is subscribed, so it need not wait for the
   * next change. The inner onStatusChange is the function of the status module, not this method.
   */
  onStatusChange(listener: (status: TseStatus) => void): () => void {
    const announce = () => listener(getAggregateStatus());
    callSafely(announce);
    return onStatusChange(announce);
  }

  /**
   * Tells whether polling is on. A second call keeps the running timer and adds no poll; a call
   * that finds nothing to poll also ends what was running and clears the snapshot.
   */
  start(): boolean {
    if (isCustomerDisplayMode() || !hasTseToPoll()) {
      this.stop();
      resetTseSnapshot();
      return false;
    }
    if (!isEngineStarted()) setEngineStarted(true);
    if (this.timer === null) {
      setNextPollAt(Date.now() + TSE_POLL_MS);
      // The interval fires for the first time after 12 seconds, so the first poll is started by
      // hand.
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
    this.polls.cancel();
    this.forgetEpsonTarget();
    this.certificate = null;
    setEngineStarted(false);
    // The cancelled poll leaves this flag alone, as it is no longer current, so it has to be
    // lowered here.
    setPolling(false);
    setNextPollAt(null);
    notifyStatusListeners();
  }

  /**
   * The order counts: once stop() has cancelled the polls, a late answer can't fill the snapshot
   * again after it was cleared.
   */
  restart(): boolean {
    this.stop();
    resetTseSnapshot();
    return this.start();
  }

  async refresh(): Promise<TseRefreshResult> {
    if (!hasTseToPoll()) {
      this.polls.cancel();
      resetTseSnapshot();
      return { skipped: true, reason: "not-configured" };
    }
    // While a poll runs, start() gives no promise but notes the request for one more poll. The
    // caller learns "in-flight" and finds the result in the status later.
    return this.polls.start() ?? { skipped: true, reason: "in-flight" };
  }

  private async poll(isCurrent: IsCurrent): Promise<TseRefreshResult> {
    // A rerun may find other settings than the call that asked for it.
    if (!hasTseToPoll()) return { skipped: true, reason: "not-configured" };
    const tse = getTseSettings();
    setPolling(true);
    try {
      return await (isCloudTseConfigured(tse)
        ? this.refreshCloud(isCurrent, tse)
        : this.refreshEpson(isCurrent, tse, getPrinterSettings()));
    } catch (error) {
      // Just the error is published, so serial and last success stay visible. It is thrown on for
      // callers who wait for refresh().
      publishIf(isCurrent, { lastError: errorMessage(error, "Failed to refresh TSE status") });
      throw error;
    } finally {
      // By now the flag may belong to a newer poll, which a cancelled one must not show as ended.
      if (isCurrent()) setPolling(false);
    }
  }

  private refreshInBackground(): void {
    // The poll has already published its error; the empty catch keeps a timer tick from ending in
    // an unhandled rejection.
    this.refresh().catch(() => {});
  }

  private forgetEpsonTarget(): void {
    const target = this.lastEpsonTarget;
    // Cleared before the closing starts, so a second call in the meantime doesn't close the same
    // connection again.
    this.lastEpsonTarget = null;
    if (target) closeEpsonTseConnection(target).catch(() => {});
  }

  private async refreshCloud(isCurrent: IsCurrent, tse: TseSettings): Promise<TseRefreshResult> {
    this.forgetEpsonTarget();
    // The details have to arrive for the poll to succeed. A failed listing only becomes an error
    // text, and failed info adds no fields to the patch.
    const details = await fetchTssDetails(tse);
    const listing = await listOpenTransactions(() => fetchOpenTransactions(tse), "Failed to list open transactions.");
    const info = await fetchTseInfo(tse).catch(() => ({}));
    publishIf(isCurrent, {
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
    // Awaited, so the poll counts as running until the receipts are done, and requests made
    // meanwhile are still "in-flight".
    await this.backfill(isCurrent);
    return { ok: true, source: "cloud" };
  }

  /**
   * Probes the printer, then runs the self-test and sets the clock where needed, lists open
   * transactions, publishes and backfills. A TSE that is found but not configured is shown with
   * its open transactions, yet its clock, self-test and receipts are left alone.
   */
  private async refreshEpson(
    isCurrent: IsCurrent,
    tse: TseSettings,
    printer: PrinterSettings,
  ): Promise<TseRefreshResult> {
    const target = { host: getTsePrinterHost(tse, printer), port: resolveEpsonPort(tse.epsonPort) };
    const isConfigured = isEpsonTseConfigured(tse, printer);
    const last = this.lastEpsonTarget;
    // Another host or port may hold another TSE: going from port 8009 to 8010 on the same host
    // already drops the certificate and closes the old connection.
    if (last && (last.host !== target.host || last.port !== target.port)) {
      this.certificate = null;
      this.forgetEpsonTarget();
    }
    const isUsb = isUsbTarget(target.host);
    const place = { epsonHost: target.host, epsonPort: isUsb ? "USB" : String(target.port) };
    publishIf(isCurrent, { epsonProbeState: "probing", ...place });

    const probe = await probePrinterForEpsonTse(target, undefined, !this.certificate);
    // Checked before lastEpsonTarget is set, or a stopped engine would hold on to a printer again.
    if (!isCurrent()) return { skipped: true, reason: "in-flight" };
    if (!probe.printerReachable || !probe.tseAvailable || !probe.snapshot) {
      this.lastEpsonTarget = null;
      const isOffline = !probe.printerReachable;
      const { code } = probe;
      const printerName = isUsb ? `USB printer ${target.host}` : `Printer ${target.host}:${target.port}`;
      const trouble = isOffline
        ? `${printerName} unreachable (${code})`
        : `No Epson TSE available on printer (${code})`;
      // Missing hardware is an error only if this TSE is configured; otherwise the probe was just
      // a look whether there is one. lastOkAt stays as it was.
      publishIf(isCurrent, {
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
    const isInUse = isConfigured && isInitialized;
    if (isInUse && !snapshot.hasPassedSelfTest) {
      // Published before the self-test starts, so the status explains the wait while it runs.
      publishIf(isCurrent, { ...snapshot, source: "epson", epsonDetected: true, lastError: SELF_TEST_RUNNING });
      await epsonRunSelfTest(target);
      // After a self-test the clock counts as not set, whatever the probe said. A snapshot with
      // hasValidTime true thus still goes through syncClock below.
      Object.assign(snapshot, { hasPassedSelfTest: true, hasValidTime: false });
    }
    const timeError = isInUse && !snapshot.hasValidTime ? await syncClock(target, tse) : null;
    if (isInUse && !timeError) snapshot.hasValidTime = true;
    const listing = isInitialized
      ? await listOpenTransactions(
          () => epsonGetStartedTransactions(target, tse.cashRegisterId),
          "Failed to list open Epson TSE transactions.",
        )
      : { openTransactions: [], openTransactionsError: "" };
    publishIf(isCurrent, {
      source: "epson",
      epsonDetected: true,
      epsonProbeState: "available",
      epsonProbeCode: "OK",
      ...snapshot,
      ...listing,
      lastOkAt: Date.now(),
      lastError: (isConfigured && (timeError || listing.openTransactionsError)) || null,
    });
    // A TSE whose clock could not be set gets no receipts to sign in this poll, although the poll
    // itself counts as a success.
    if (isInUse && !timeError) await this.backfill(isCurrent);
    return { ok: true, source: "epson", snapshot };
  }

  /** Reading the certificate takes the printer seconds, so it is read once for each TSE; the next poll reads that of a new one. */
  private completeCertificate(snapshot: EpsonTseSnapshot): EpsonTseSnapshot {
    const { serial, leafCertificate, brand, bsiModuleCert, certIssuer } = snapshot;
    // With a certificate in the snapshot, it is kept under its serial. Without one, the kept
    // fields are added only if the serial matches: kept for A and now reading B, they are dropped,
    // and the empty field makes the next probe ask for the certificate.
    if (leafCertificate) {
      this.certificate = { serial, fields: { leafCertificate, brand, bsiModuleCert, certIssuer } };
    } else if (this.certificate?.serial !== serial) {
      this.certificate = null;
    }
    return { ...snapshot, ...this.certificate?.fields };
  }

  /**
   * Makes up for starts before finishes, so a paid receipt that lacks both can get them in one
   * poll. Failures are logged and not thrown, as the poll before it did succeed.
   */
  private async backfill(isCurrent: IsCurrent): Promise<void> {
    if (this.isBackfilling || !isCurrent()) return;
    this.isBackfilling = true;
    try {
      const startedIds = await ensureMissingReceiptTseStarts(isCurrent);
      if (!isCurrent()) return;
      const { finishedIds, notOpenErrorIds } = await ensureMissingReceiptTseFinishes(isCurrent);
      // Receipts completed here count as finished too, so that one notice covers them all.
      if (isCurrent()) finishedIds.push(...completeReceiptContexts());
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

/**
 * The way for a poll to publish: what a cancelled one still learns is dropped here.
 */
function publishIf(isCurrent: IsCurrent, patch: Parameters<typeof publishTseSnapshot>[0]): void {
  if (isCurrent()) publishTseSnapshot(patch);
}

/** A failed listing keeps the list that was known before. */
async function listOpenTransactions(
  list: () => Promise<OpenTseTransaction[]>,
  fallback: string,
): Promise<{ openTransactions?: OpenTseTransaction[]; openTransactionsError: string }> {
  try {
    return { openTransactions: await list(), openTransactionsError: "" };
  } catch (error) {
    // The list is left out altogether, since an empty one would read as if no transaction were
    // open.
    return { openTransactionsError: errorMessage(error, fallback) };
  }
}

/**
 * Gives the error text instead of throwing, so the poll can still list and publish; null means
 * that the clock is set.
 */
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

/**
 * A second engine would have a timer and a SingleRun of its own and poll the same TSE alongside
 * this one.
 */
export const tseEngine = runtimeSingleton("tseEngine", () => new TseEngine());
