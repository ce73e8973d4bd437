/*
 * Keeps the shared state of the TSE and derives from it the status that the app shows. Writers
 * patch the snapshot or set the engine's flags, and each of these writes notifies the listeners.
 * Listeners receive no data and have to call getAggregateStatus, which joins the snapshot with the
 * settings as they are at that moment. Settings aren't watched here, so a change to them reaches
 * listeners only with the next notification.
 */
import { createListenerSet } from "../base/listeners";
import { runtimeSingleton } from "../base/runtime-singleton";
import { getPrinterSettings } from "../storage/settings/printer";
import {
  DEFAULT_EPSON_TSE_PORT,
  getActiveTseType,
  getTsePrinterHost,
  getTseSettings,
  isCloudTseConfigured,
  isEpsonTseConfigured,
} from "../storage/settings/tse";
import type { OpenTseTransaction, TseDeviceHealth, TseDeviceInfo } from "./types";

export type TseSource = "none" | "cloud" | "epson";
export type EpsonProbeState = "idle" | "probing" | "printer-offline" | "unavailable" | "available";
export type TsePhase = "error" | "polling" | "online" | "offline" | "needs-setup" | "not-configured";

export interface ReceiptRefusal {
  receiptId: string;
  message: string;
  refusedAt: number;
}

/** What the last polls told about the TSE. Only the engine and what it calls write it. */
export interface TseSnapshot extends TseDeviceInfo, TseDeviceHealth {
  source: TseSource;
  epsonProbeState: EpsonProbeState;
  epsonDetected: boolean;
  epsonProbeCode: string;
  epsonHost: string;
  epsonPort: string;
  openTransactions: OpenTseTransaction[];
  openTransactionsError: string;
  /** Receipts that the TSE won't sign while it signs others. */
  refusals: ReceiptRefusal[];
  /**
   * Time of the last success, or null if none is known. It stays when an error is published
   * without naming it.
   */
  lastOkAt: number | null;
  lastError: string | null;
}

export interface TseStatus extends TseSnapshot {
  phase: TsePhase;
  /**
   * Follows from the settings alone, whereas source can also name an Epson device that was merely
   * detected.
   */
  activeType: TseSource;
  configured: boolean;
  cloudConfigured: boolean;
  epsonConfigured: boolean;
  printerConfigured: boolean;
  epsonNeedsSetup: boolean;
  epsonNeedsCredentials: boolean;
  running: boolean;
  polling: boolean;
  nextPollAt: number | null;
  serverHost: string;
  serverPort: string;
  cashRegisterId: string;
}

const DEFAULT_SNAPSHOT: TseSnapshot = {
  source: "none",
  epsonProbeState: "idle",
  epsonDetected: false,
  epsonProbeCode: "",
  epsonHost: "",
  epsonPort: DEFAULT_EPSON_TSE_PORT,
  serial: "",
  serialBase64: "",
  vendorType: "",
  bsiCertId: "",
  brand: "",
  bsiModuleCert: "",
  certIssuer: "",
  leafCertificate: "",
  publicKey: "",
  algorithm: "",
  timeFormat: "",
  signingTimeFormat: "",
  signatureCounter: "",
  transactionCounter: "",
  createdSignatures: null,
  remainingSignatures: null,
  maxSignatures: null,
  maxNumberClients: "",
  maxNumberTransactions: "",
  currentNumberOfTransactions: "",
  registeredClients: "",
  tseInitializationState: "",
  tseHealth: "",
  isReplacementNeeded: false,
  hasPassedSelfTest: false,
  isTSEUnlocked: false,
  hasValidTime: false,
  timeUntilNextSelfTest: null,
  certificateExpirationDate: "",
  tarExportSize: null,
  tseCapacity: null,
  tseCurrentSize: null,
  cdcId: "",
  openTransactions: [],
  openTransactionsError: "",
  refusals: [],
  lastOkAt: null,
  lastError: null,
};

/**
 * The functions below change this object in place. The snapshot inside is replaced as a whole and
 * not altered, which also keeps DEFAULT_SNAPSHOT intact.
 */
const state = runtimeSingleton("tseStatus", () => ({
  snapshot: DEFAULT_SNAPSHOT,
  isEngineStarted: false,
  isPolling: false,
  nextPollAt: null as number | null,
  listeners: createListenerSet<void>(),
}));

export function notifyStatusListeners(): void {
  state.listeners.notify();
}

export function onStatusChange(listener: () => void): () => void {
  return state.listeners.add(listener);
}

/** A member that the patch doesn't name keeps its value; null puts back the default. */
export function publishTseSnapshot(patch: { [Field in keyof TseSnapshot]?: TseSnapshot[Field] | null } = {}): void {
  // Goes by the fields of the default, so a field unknown there is dropped. Object.hasOwn tells a
  // field that is absent from one that is named with null.
  const known = Object.entries(DEFAULT_SNAPSHOT)
    .filter(([field]) => Object.hasOwn(patch, field))
    .map(([field, fallback]) => {
      // A named undefined acts like null: { serial: undefined } puts back "". Values such as 0,
      // false and "" are kept, because ?? doesn't replace them.
      const value = patch[field as keyof TseSnapshot] ?? fallback;
      if (typeof fallback === "boolean") return [field, Boolean(value)];
      // Anything but an array becomes an empty list here, so readers can rely on the type.
      return [field, field === "openTransactions" && !Array.isArray(value) ? [] : value];
    });
  // Has to happen before the notification, since listeners read the state when they are called.
  state.snapshot = { ...state.snapshot, ...Object.fromEntries(known) };
  notifyStatusListeners();
}

export function resetTseSnapshot(): void {
  // Clears what polls have brought, but leaves the listeners and the engine's started flag as they
  // are.
  state.snapshot = DEFAULT_SNAPSHOT;
  state.isPolling = false;
  state.nextPollAt = null;
  notifyStatusListeners();
}

export function isEngineStarted(): boolean {
  return state.isEngineStarted;
}

export function setEngineStarted(flag: boolean): void {
  state.isEngineStarted = flag;
  notifyStatusListeners();
}

export function setPolling(flag: boolean): void {
  state.isPolling = flag;
  notifyStatusListeners();
}

export function setNextPollAt(time: number | null = null): void {
  state.nextPollAt = time;
  notifyStatusListeners();
}

/** Whoever runs the till should look into it. */
export function hasTseTrouble({ phase, lastError, refusals }: TseStatus): boolean {
  // The phase alone isn't enough: it becomes "error" only for a configured TSE, and a refusal of
  // single receipts doesn't change it at all.
  return phase === "error" || Boolean(lastError) || refusals.length > 0;
}

export function getAggregateStatus(): TseStatus {
  const { snapshot } = state;
  const tse = getTseSettings();
  const printer = getPrinterSettings();
  const cloudConfigured = isCloudTseConfigured(tse);
  const epsonConfigured = isEpsonTseConfigured(tse, printer);
  const configured = cloudConfigured || epsonConfigured;
  const printerHost = getTsePrinterHost(tse, printer);
  // Choosing the cloud mode is enough to make the cloud the source, even before it is configured.
  // A detected Epson device then doesn't ask for setup or credentials.
  const source = resolveSource(cloudConfigured || tse.tseMode === "cloud", epsonConfigured);
  // The snapshot is spread first, because source, epsonHost and epsonPort are replaced by derived
  // values further down. A host found by a poll goes before the one from the settings.
  return {
    ...snapshot,
    phase: resolvePhase(configured, tse.tseMode === "cloud"),
    source,
    activeType: getActiveTseType(tse, printer),
    configured,
    cloudConfigured,
    epsonConfigured,
    printerConfigured: printerHost !== "",
    epsonNeedsSetup: source === "epson" && snapshot.tseInitializationState === "UNINITIALIZED",
    epsonNeedsCredentials: source === "epson" && snapshot.epsonDetected && !configured,
    epsonHost: snapshot.epsonHost || printerHost,
    epsonPort: snapshot.epsonPort || tse.epsonPort || DEFAULT_EPSON_TSE_PORT,
    running: state.isEngineStarted && (configured || snapshot.epsonDetected),
    polling: state.isPolling,
    nextPollAt: state.nextPollAt,
    serverHost: tse.serverHost,
    serverPort: tse.serverPort,
    cashRegisterId: tse.cashRegisterId,
  };
}

function resolveSource(isCloud: boolean, epsonConfigured: boolean): TseSource {
  if (isCloud) return "cloud";
  // With nothing configured, a detected device still gives "epson", from which the request for
  // credentials follows. Without one, the source last published stays.
  return epsonConfigured || state.snapshot.epsonDetected ? "epson" : state.snapshot.source;
}

/**
 * The order of the checks sets the rank. A configured TSE with an error that is being polled again
 * gives "error" and not "polling", so the retry doesn't hide the failure.
 */
function resolvePhase(configured: boolean, isCloudMode: boolean): TsePhase {
  const { lastError, lastOkAt, epsonDetected } = state.snapshot;
  // In cloud mode a detected Epson device is no reason for setup, so the phase stays
  // "not-configured".
  if (!configured) return epsonDetected && !isCloudMode ? "needs-setup" : "not-configured";
  if (lastError) return "error";
  if (state.isPolling) return "polling";
  // Asks only whether there was a success, not how long ago; the age has to be judged by whoever
  // shows the status.
  return lastOkAt ? "online" : "offline";
}
