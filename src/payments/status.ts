/*
 * Keeps one shared record of the card reader, the message line, the polling flags and the surplus
 * charges, and works out from it the status that the till shows. Writers publish partial changes
 * into the holder; getAggregateStatus joins the held record with the settings as they stand at
 * that moment. The result is not stored, so a changed setting shows at the next call, though
 * nothing here announces it to the listeners.
 */
import { runtimeSingleton } from "../base/runtime-singleton";
import { callSafely, StatusHolder } from "../base/status-holder";
import { trimmedText } from "../base/values";
import {
  getSumUpReaderId,
  getSumUpSettings,
  isSumUpConfigured,
  isSumUpIotConfigured,
  type SumUpCardVariant,
} from "../storage/settings/sumup";
import type { SumUpReader, SumUpReaderStatus } from "./readers";
import type { SumUpTransaction } from "./transaction-store";

export type SumUpPhase = "not-configured" | "no-reader" | "polling" | "online" | "offline" | "error";
export type SumUpIotPhase = "idle" | "not-configured" | "connecting" | "connected" | "disconnected" | "error";

/** The line by which the card service's messages come. */
export interface SumUpIotSnapshot {
  phase: SumUpIotPhase;
  connected: boolean;
  lastError: string | null;
  clientId: string;
  endpoint: string;
  /**
   * In milliseconds, from the device's clock; null while the line is not connected.
   */
  connectedSince: number | null;
  lastEventAt: number | null;
}

/**
 * Whether the line is configured is no part of the snapshot, because it is worked out from the
 * settings at each call.
 */
export interface SumUpIotStatus extends SumUpIotSnapshot {
  configured: boolean;
}

/** What the last refresh told of the readers. */
export interface ReaderSnapshot {
  readers: SumUpReader[];
  /**
   * Empty as long as no refresh has published a reader; the phase is then "no-reader" at best.
   */
  readerId: string;
  readerName: string;
  readerModel: string;
  /** Only of a reader that the device itself drives. */
  merchantCode: string;
  readerStatus: SumUpReaderStatus | null;
  lastOkAt: number | null;
  lastError: string | null;
}

/** The one picture of the card terminal that the whole till shows, and looks at before a payment. */
export interface SumUpStatus extends ReaderSnapshot {
  phase: SumUpPhase;
  configured: boolean;
  cardVariant: SumUpCardVariant | null;
  /**
   * False for a started engine too, as long as the settings are incomplete.
   */
  running: boolean;
  polling: boolean;
  /** All looks ready, but no payment could begin. */
  lacksAffiliateKey: boolean;
  iot: SumUpIotStatus;
  /** Paid by card, but taken by no receipt: somebody has to give them back. Newest last. */
  surplusCharges: readonly SumUpTransaction[];
}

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

/**
 * Both the start and the reset value, so the object itself must stay unchanged: publishers spread
 * it into a new one.
 */
const NO_READER: ReaderSnapshot = {
  readers: [],
  readerId: "",
  readerName: "",
  readerModel: "",
  merchantCode: "",
  readerStatus: null,
  lastOkAt: null,
  lastError: null,
};

const NO_IOT: SumUpIotSnapshot = {
  phase: "not-configured",
  connected: false,
  lastError: null,
  clientId: "",
  endpoint: "",
  connectedSince: null,
  lastEventAt: null,
};

const NOTHING_KNOWN = {
  reader: NO_READER,
  iot: NO_IOT,
  isStarted: false,
  isPolling: false,
  surplusCharges: [] as readonly SumUpTransaction[],
};

const known = runtimeSingleton("sumUpStatus", () => new StatusHolder(NOTHING_KNOWN));

export function publishReaderSnapshot(changes: Partial<ReaderSnapshot>): void {
  // Fields that are not named keep their values, but one passed as undefined overwrites, since the
  // spread copies it.
  known.setState({ reader: { ...known.getState().reader, ...changes } });
}

/**
 * Polling ends with the reader it belonged to, while the started flag, the line and the surplus
 * charges stay.
 */
export const resetReaderSnapshot = () => known.setState({ reader: NO_READER, isPolling: false });
export const setEngineStarted = (isStarted: boolean) => known.setState({ isStarted });
export const setPolling = (isPolling: boolean) => known.setState({ isPolling });

export const publishSurplus = (surplusCharges: readonly SumUpTransaction[]) => known.setState({ surplusCharges });

export function publishIotStatus(changes: Partial<SumUpIotSnapshot>): void {
  known.setState({ iot: { ...known.getState().iot, ...changes } });
}

export const resetIotStatus = () => known.setState({ iot: NO_IOT });

/**
 * What follows the spread of the reader overrides it, so the order counts. If the snapshot has no
 * reader but the settings name "R1", the status carries readerId "R1" and still the phase
 * "no-reader", because resolvePhase looks at the snapshot alone.
 */
export function getAggregateStatus(): SumUpStatus {
  const { reader, iot, isStarted, isPolling, surplusCharges } = known.getState();
  const settings = getSumUpSettings();
  const configured = isSumUpConfigured(settings);
  return {
    ...reader,
    phase: resolvePhase(configured, reader, isPolling),
    configured,
    cardVariant: settings.cardVariant,
    running: isStarted && configured,
    polling: isPolling,
    lacksAffiliateKey: configured && !settings.affiliateKey.trim(),
    surplusCharges,
    merchantCode: settings.cardVariant === "lite" ? reader.merchantCode : settings.merchantCode,
    readerId: reader.readerId || getSumUpReaderId(),
    iot: {
      ...iot,
      configured: isSumUpIotConfigured(settings),
      endpoint: iot.endpoint || trimmedText(settings.iotEndpoint),
    },
  };
}

/**
 * The first match wins. A reader with the status "online" in any case, or with the online flag
 * set, stays "online" even if lastError is filled; the error decides only between "error" and
 * "offline". While polling, neither is looked at.
 */
function resolvePhase(configured: boolean, reader: ReaderSnapshot, isPolling: boolean): SumUpPhase {
  if (!configured) return "not-configured";
  if (!reader.readerId) return "no-reader";
  if (isPolling) return "polling";
  const { status, online } = reader.readerStatus ?? {};
  if (status?.toUpperCase() === "ONLINE" || online) return "online";
  return reader.lastError ? "error" : "offline";
}

/** The listener hears the present status at once, too. */
export function onStatusChange(listener: (status: SumUpStatus) => void): () => void {
  const announce = () => listener(getAggregateStatus());
  callSafely(announce);
  // Registered only after the first call, so a change that the listener itself publishes during
  // that call does not call it again.
  return known.onChange(announce);
}
