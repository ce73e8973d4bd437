/*
 * Keeps the published snapshot of the card reader up to date for the variant set in the settings.
 * The interval, a retry or an outside call all lead to refresh(), which runs readTerminal through
 * SingleRun; from there the path splits into readSolo, which asks the card service, and
 * LiteReader, which asks the device's own module. What a read finds reaches the snapshot through
 * publish alone, and publish drops it once the run is no longer current. The solo interval and the
 * lite retry share one timer field, so at most one of them is pending.
 */
import { runtimeSingleton } from "../base/runtime-singleton";
import { type IsCurrent, SingleRun } from "../base/single-run";
import { errorMessage } from "../base/values";
import { t } from "../i18n";
import { isCustomerDisplayMode } from "../storage/settings/customer-display";
import { getSumUpCardVariant, getSumUpReaderId, isSumUpConfigured, setSumUpReaderId } from "../storage/settings/sumup";
import { describePairing } from "./credential-checks";
import { LiteReader } from "./lite/lite-reader";
import { isReaderUsableForCheckout, pickActiveReader } from "./reader-states";
import { getReaderStatus, listReaders } from "./readers";
import {
  getAggregateStatus,
  onStatusChange,
  publishReaderSnapshot,
  type ReaderSnapshot,
  resetReaderSnapshot,
  type SumUpRefreshResult,
  type SumUpStatus,
  setEngineStarted,
  setPolling,
} from "./status";
import { iotMqttEngine } from "./webhook-engine";

export const STATUS_POLL_MS = 120_000;
/** While the reader is away: somebody has just switched it on, and wants to sell. */
const ABSENT_POLL_MS = 5_000;

/** Knows which card reader the till uses and whether it is there. */
export class SumUpEngine {
  private timer: ReturnType<typeof setInterval> | undefined;
  private readonly refreshes = new SingleRun((isCurrent) => this.readTerminal(isCurrent));
  /**
   * LiteReader calls this after a login that found no screen to open on. The wait takes the shared
   * timer field, so stop() calls it off too.
   */
  private readonly liteReader = new LiteReader((pauseMs) => {
    this.clearTimer();
    this.timer = setTimeout(() => this.refreshInBackground(), pauseMs);
  });

  readonly getStatus = (): SumUpStatus => getAggregateStatus();
  readonly onStatusChange = onStatusChange;

  start(): boolean {
    if (isCustomerDisplayMode() || !isSumUpConfigured()) {
      void this.stop();
      resetReaderSnapshot();
      return false;
    }
    setEngineStarted(true);
    if (getSumUpCardVariant() === "solo") {
      // A repeated start() leaves a running interval alone; restart() gets a new one because
      // stop() has emptied the field.
      if (this.timer === undefined) this.armTimer();
      void iotMqttEngine.start();
    } else {
      this.clearTimer();
      void iotMqttEngine.stop();
      // Lite is read once here and has no interval; another read comes from a login retry or a
      // call to refresh().
      this.refreshInBackground();
    }
    return true;
  }

  stop(): Promise<void> {
    this.clearTimer();
    this.refreshes.cancel();
    setEngineStarted(false);
    // readTerminal clears this flag only while its run is current, so after the cancel it must be
    // cleared here.
    setPolling(false);
    return iotMqttEngine.stop();
  }

  restart(): boolean {
    // Timer, run and flags are dealt with before stop() returns its promise, so start() can follow
    // without waiting for it.
    void this.stop();
    resetReaderSnapshot();
    this.liteReader.forgetLogin();
    return this.start();
  }

  async refresh(): Promise<SumUpRefreshResult> {
    if (!isSumUpConfigured()) {
      this.refreshes.cancel();
      resetReaderSnapshot();
      return { skipped: true, reason: "not-configured" };
    }
    return this.refreshes.start() ?? { skipped: true, reason: "in-flight" };
  }

  private refreshInBackground(): void {
    this.refresh().catch(() => {});
  }

  private clearTimer(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  private armTimer(): void {
    this.refreshInBackground();
    let refreshedAt = Date.now();
    this.timer = setInterval(() => {
      const { phase, polling, readerId } = getAggregateStatus();
      const isAway = phase !== "online" && readerId !== "";
      // Ticks come every 5 s. A known reader that isn't online is asked about at each of them,
      // unless a read is still polling. An online one, or none at all, waits for 120 s: a tick
      // after 115 s returns, one after 120 s refreshes.
      if (polling || (!isAway && Date.now() - refreshedAt < STATUS_POLL_MS)) return;
      refreshedAt = Date.now();
      this.refreshInBackground();
    }, ABSENT_POLL_MS);
  }

  private async readTerminal(isCurrent: IsCurrent): Promise<SumUpRefreshResult> {
    const variant = getSumUpCardVariant();
    if (!variant) return { skipped: true, reason: "not-configured" };
    const publish = (changes: Partial<ReaderSnapshot>) => {
      if (isCurrent()) publishReaderSnapshot(changes);
    };
    if (variant === "lite") return this.liteReader.read(publish);
    setPolling(true);
    try {
      return await readSolo(isCurrent, publish);
    } catch (error) {
      publish({ lastError: errorMessage(error, "Failed to refresh reader status") });
      throw error;
    } finally {
      if (isCurrent()) setPolling(false);
    }
  }
}

async function readSolo(
  isCurrent: IsCurrent,
  publish: (changes: Partial<ReaderSnapshot>) => void,
): Promise<SumUpRefreshResult> {
  const readers = await listReaders();
  // publish checks this by itself, but the write to the settings below doesn't: without this line
  // an outdated run could still change the stored reader.
  if (!isCurrent()) return { skipped: true, reason: "in-flight" };
  const storedId = getSumUpReaderId().trim();
  const reader = pickActiveReader(readers, storedId);
  const none = { readerStatus: null, lastOkAt: null, lastError: null };
  if (!reader) {
    publish({ readers, readerId: "", readerName: "", readerModel: "", ...none });
    return { ok: true, readers: readers.length };
  }
  const readerId = reader.id;
  if (readerId !== storedId) setSumUpReaderId(readerId);
  const known = { readers, readerId, readerName: reader.name ?? "", readerModel: reader.device?.model ?? "" };
  if (!isReaderUsableForCheckout(reader)) {
    const lastError = t(
      "checkout.readerStatusUnusable",
      'Reader "{{readerName}}" is {{status}} — choose a paired reader in Settings → SumUp',
      { readerName: reader.name || readerId, status: describePairing(reader.status || "unknown") },
    );
    publish({ ...known, ...none, lastError });
    return { ok: true, readerId, notReady: true };
  }
  try {
    // The status is awaited before the clock is read, so lastOkAt is the time of the answer, not
    // of the question.
    publish({ ...known, readerStatus: await getReaderStatus(readerId), lastOkAt: Date.now(), lastError: null });
  } catch (error) {
    const lastError = errorMessage(error, "Could not fetch live reader status — checkout may still work");
    publish({ ...known, ...none, lastError });
  }
  return { ok: true, readerId };
}

export const sumUpEngine = runtimeSingleton("sumUpEngine", () => new SumUpEngine());
