import { runtimeSingleton } from "../base/runtime-singleton";
import { type IsCurrent, SingleRun } from "../base/single-run";
import { errorMessage, toNumberOrNull, trimmedText } from "../base/values";
import { t } from "../i18n";
import { isCustomerDisplayMode } from "../storage/settings/customer-display";
import {
  getSumUpCardVariant,
  getSumUpReaderId,
  getSumUpSettings,
  isSumUpConfigured,
  setSumUpReaderId,
} from "../storage/settings/sumup";
import { describePairing } from "./credential-checks";
import { getMerchantSdkStatus, isMerchantSdkNativeAvailable, loginMerchantSdk } from "./lite/merchant-sdk";
import { isReaderUsableForCheckout, pickActiveReader } from "./reader-states";
import { getReaderStatus, listReaders, type SumUpReader } from "./readers";
import {
  getAggregateStatus,
  onStatusChange,
  publishReaderSnapshot,
  type ReaderSnapshot,
  resetReaderSnapshot,
  type SumUpStatus,
  setEngineStarted,
  setPolling,
} from "./status";
import { LITE_READER_ID } from "./transaction-store";
import { iotMqttEngine } from "./webhook-engine";

export const STATUS_POLL_MS = 120_000;
/** While the reader is away: somebody has just switched it on, and wants to sell. */
const ABSENT_POLL_MS = 5_000;
const LITE_RELOGIN_RETRY_MS = 1_500;

export interface SumUpRefreshResult {
  skipped?: true;
  ok?: boolean;
  reason?: "not-configured" | "in-flight" | "native-unavailable" | "not-logged-in" | "lite-status-failed";
  /** How many were found when none of them is the active one. */
  readers?: number;
  readerId?: string;
  notReady?: true;
  lite?: true;
  connected?: boolean;
}

const NO_LITE_READER = {
  readers: [],
  readerId: "",
  readerName: "Lite/Air",
  readerModel: "lite",
  merchantCode: "",
  readerStatus: null,
  lastOkAt: null,
} satisfies Partial<ReaderSnapshot>;

/** Knows which card reader the till uses and whether it is there. */
export class SumUpEngine {
  private timer: ReturnType<typeof setInterval> | undefined;
  private readonly refreshes = new SingleRun((isCurrent) => this.readTerminal(isCurrent));
  private hasTriedLiteLogin = false;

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
      if (this.timer === undefined) this.armTimer();
      void iotMqttEngine.start();
    } else {
      this.clearTimer();
      void iotMqttEngine.stop();
      this.refreshInBackground();
    }
    return true;
  }

  stop(): Promise<void> {
    this.clearTimer();
    this.refreshes.cancel();
    setEngineStarted(false);
    setPolling(false);
    return iotMqttEngine.stop();
  }

  restart(): boolean {
    void this.stop();
    resetReaderSnapshot();
    this.hasTriedLiteLogin = false;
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
    if (variant === "lite") return this.readLite(publish);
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

  private async readLite(publish: (changes: Partial<ReaderSnapshot>) => void): Promise<SumUpRefreshResult> {
    const fail = (reason: SumUpRefreshResult["reason"], lastError: string): SumUpRefreshResult => {
      publish({ ...NO_LITE_READER, lastError });
      return { ok: false, reason };
    };
    if (!isMerchantSdkNativeAvailable()) {
      return fail("native-unavailable", t("checkout.liteNativeUnavailable", "Lite/Air native module is unavailable"));
    }
    try {
      const affiliateKey = getSumUpSettings().affiliateKey.trim();
      let status = await getMerchantSdkStatus();
      if (!status.loggedIn && affiliateKey && (await this.logInOnce(affiliateKey))) {
        status = await getMerchantSdkStatus();
      }
      if (!status.loggedIn) {
        return fail(
          "not-logged-in",
          affiliateKey
            ? t("sumup.sdkLoggedOut", "SDK not logged in")
            : t("sumup.liteAffiliateRequired", "Affiliate key is required for Lite/Air"),
        );
      }
      const connected = Boolean(status.cardReaderConnected);
      publish(describeLiteReader(status, connected));
      return { ok: true, lite: true, connected };
    } catch (error) {
      return fail("lite-status-failed", errorMessage(error, "Lite/Air status failed"));
    }
  }

  /** It opens a screen of its own, so it never comes twice by itself, unless there was no screen to open it on. */
  private async logInOnce(affiliateKey: string): Promise<boolean> {
    if (this.hasTriedLiteLogin) return false;
    this.hasTriedLiteLogin = true;
    try {
      await loginMerchantSdk(affiliateKey);
      return true;
    } catch (error) {
      const { code } = error as { code?: unknown };
      if (/NO_ACTIVITY/i.test(`${code ?? ""} ${errorMessage(error)}`)) {
        this.hasTriedLiteLogin = false;
        this.clearTimer();
        this.timer = setTimeout(() => this.refreshInBackground(), LITE_RELOGIN_RETRY_MS);
      }
      return false;
    }
  }
}

async function readSolo(
  isCurrent: IsCurrent,
  publish: (changes: Partial<ReaderSnapshot>) => void,
): Promise<SumUpRefreshResult> {
  const readers = await listReaders();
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
    publish({ ...known, readerStatus: await getReaderStatus(readerId), lastOkAt: Date.now(), lastError: null });
  } catch (error) {
    const lastError = errorMessage(error, "Could not fetch live reader status — checkout may still work");
    publish({ ...known, ...none, lastError });
  }
  return { ok: true, readerId };
}

function describeLiteReader(
  { merchantCode, savedReader }: Awaited<ReturnType<typeof getMerchantSdkStatus>>,
  connected: boolean,
): Partial<ReaderSnapshot> {
  const serialNumber = trimmedText(savedReader?.serialNumber);
  const model = trimmedText(savedReader?.type) || "AIR";
  const readerId = serialNumber || (connected ? LITE_READER_ID : "");
  const reader: SumUpReader = { id: readerId, name: `SumUp ${model}`, device: { model } };
  if (serialNumber) reader.serial_number = serialNumber;
  return {
    readers: readerId ? [reader] : [],
    readerId,
    readerName: readerId ? reader.name! : "Lite/Air",
    readerModel: model,
    merchantCode: trimmedText(merchantCode),
    readerStatus: {
      ...(connected ? { status: "ONLINE", state: "IDLE" } : { status: "OFFLINE", state: "DISCONNECTED" }),
      online: connected,
      battery_level: toNumberOrNull(savedReader?.batteryPercentage),
      connection_type: "btle",
    },
    lastOkAt: connected ? Date.now() : null,
    lastError: connected ? null : t("sumup.readerDisconnected", "No reader connected"),
  };
}

export const sumUpEngine = runtimeSingleton("sumUpEngine", () => new SumUpEngine());
