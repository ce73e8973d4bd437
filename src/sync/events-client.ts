import { GrowingPause } from "../base/growing-pause";
import { runtimeSingleton } from "../base/runtime-singleton";
import { errorMessage, isRecord, parseJson, toRecord, toText } from "../base/values";
import type { SseSnapshot } from "../storage/app-store";
import { isCustomerDisplayMode } from "../storage/settings/customer-display";
import { getSyncCursors, getSyncSettings } from "../storage/settings/sync";
import type { SseEvent, SseFailure, SseStream } from "./event-stream";
import { syncLog, syncWarn } from "./log";
import { buildBaseUrl, openSyncEventsStream, type SseConnectedPayload, type SyncQueuePayload } from "./server-api";
import {
  getSseSnapshot,
  isAwaitingVerification,
  isShopSettled,
  isSyncAllowed,
  notifySyncUnauthorized,
  publishSseSnapshot,
} from "./status";

/** A value of 0 switches the limit off. */
const DEFAULT_OPTIONS = {
  /** The longest silence after a sign of life. */
  watchdogMs: 30_000,
  maxConnectionAgeMs: 200_000,
  /** The next connection is opened so long before the old one reaches its age. */
  handoverLeadMs: 5_000,
  connectTimeoutMs: 10_000,
  healthCheckIntervalMs: 1_000,
};

const RETRY_PAUSES_MS = [5_000, 10_000, 15_000, 30_000] as const;
/** A connection that lived so long earns an immediate retry. */
const PROVEN_MS = 5_000;
/** For so long an event of one connection may also come through the other one. */
const DUPLICATE_MS = 2_000;
const MAX_REMEMBERED_EVENTS = 32;

interface Connection {
  stream: SseStream | null;
  openedAt: number;
  connectedAt: number | null;
  /** Null until the first event. */
  lastSignAt: number | null;
  hasHandoverStarted: boolean;
}

type Handler<Payload> = (payload: Payload) => void;
/** `isLive` tells what was just sent from what the server had kept. */
type DisplayHandler = (payload: Record<string, unknown>, isLive: boolean) => void;

/**
 * Keeps one event stream of the shop's server alive. Shortly before a connection grows too old, a second one is opened,
 * so that no event falls between them.
 */
export class EventsClient {
  private readonly options: typeof DEFAULT_OPTIONS;
  private running = false;
  /** Its events make up the stream. */
  private active: Connection | null = null;
  private replacement: Connection | null = null;
  private isImmediateRetrySpent = false;
  private readonly retry = new GrowingPause(RETRY_PAUSES_MS, () => {
    if (canRun()) this.active = this.open();
    else this.stop();
  });
  private checkTimer: ReturnType<typeof setInterval> | undefined;
  private readonly recentEvents = new Map<string, { connection: Connection; at: number }>();
  private readonly handlers: {
    syncQueue?: Handler<SyncQueuePayload>;
    customerDisplay?: DisplayHandler;
    connected?: Handler<SseConnectedPayload>;
    gap?: Handler<void>;
  } = {};

  constructor(options: Partial<typeof DEFAULT_OPTIONS> = {}) {
    this.options = { ...DEFAULT_OPTIONS, ...options };
  }

  setSyncQueueHandler(handler?: Handler<SyncQueuePayload> | null): void {
    this.handlers.syncQueue = handler ?? undefined;
  }

  setCustomerDisplayHandler(handler?: DisplayHandler | null): void {
    this.handlers.customerDisplay = handler ?? undefined;
  }

  setConnectedHandler(handler?: Handler<SseConnectedPayload> | null): void {
    this.handlers.connected = handler ?? undefined;
  }

  /** Called when a stream begins that follows no other one: what changed before it was told to nobody. */
  setGapHandler(handler: Handler<void>): void {
    this.handlers.gap = handler;
  }

  isRunning(): boolean {
    return this.running;
  }

  isHealthy(): boolean {
    return this.running && getSseSnapshot().state === "connected";
  }

  getSnapshot(): SseSnapshot {
    return getSseSnapshot();
  }

  /** Answers whether the client runs: it may not while it is uncertain whose shop the server serves. */
  start(): boolean {
    if (!canRun()) {
      this.stop();
      return false;
    }
    if (!this.running) {
      this.running = true;
      this.isImmediateRetrySpent = false;
      const { healthCheckIntervalMs } = this.options;
      if (healthCheckIntervalMs > 0) this.checkTimer = setInterval(() => this.checkLimits(), healthCheckIntervalMs);
      this.publish("connecting");
      this.active = this.open();
    }
    return true;
  }

  stop(): void {
    this.end("disconnected");
  }

  private end(state: SseSnapshot["state"]): void {
    this.running = false;
    this.retry.reset();
    clearInterval(this.checkTimer);
    for (const connection of this.listConnections()) this.close(connection);
    this.recentEvents.clear();
    this.publish(state);
  }

  private publish(state: SseSnapshot["state"], more: Partial<SseSnapshot> = {}): void {
    publishSseSnapshot({ state, connected: state === "connected", lastError: null, ...more });
  }

  private listConnections(): Connection[] {
    return [this.active, this.replacement].filter((connection) => connection !== null);
  }

  private open(): Connection {
    const connection: Connection = {
      stream: null,
      openedAt: Date.now(),
      connectedAt: null,
      lastSignAt: null,
      hasHandoverStarted: false,
    };
    const { synchost, syncport } = getSyncSettings();
    // A closed stream reports nothing more, except for the rest of a delivery that was being read.
    const ifOpen =
      <Args extends unknown[]>(react: (...args: Args) => void) =>
      (...args: Args) => {
        if (this.listConnections().includes(connection)) react(...args);
      };
    connection.stream = openSyncEventsStream(buildBaseUrl(synchost, syncport), getSyncCursors(), {
      role: isCustomerDisplayMode() ? "customer_display" : "pos",
      onOpen: () => syncLog("sse", "stream opened"),
      onEvent: ifOpen((event) => this.handleEvent(connection, event)),
      onError: ifOpen((error, failure) => this.handleFailure(connection, error, failure)),
    });
    return connection;
  }

  private close(connection: Connection): void {
    if (this.active === connection) this.active = null;
    if (this.replacement === connection) this.replacement = null;
    connection.stream?.close();
  }

  private handleEvent(connection: Connection, { event, data }: SseEvent): void {
    const now = Date.now();
    const payload = parseJson(data);
    if (event === "connected") this.handleConnected(connection, toRecord(payload), now);
    else if (event === "heartbeat") {
      this.promote(connection, now);
      this.publish("connected", { lastHeartbeatAt: now, lastEventAt: now });
    } else if (event === "syncqueue" || event === "customer_display") {
      connection.lastSignAt ??= now;
      if (this.isDuplicate(connection, event, data, now)) return;
      publishSseSnapshot({ lastEventAt: now });
      if (!isRecord(payload)) return;
      if (event === "syncqueue") this.handlers.syncQueue?.(payload);
      else this.handlers.customerDisplay?.(payload, true);
    }
  }

  private handleConnected(connection: Connection, payload: SseConnectedPayload, now: number): void {
    const isHandover = this.promote(connection, now);
    const before = getSseSnapshot();
    const posterminalId = payload.posterminalId ?? before.posterminalId;
    const terminalName = toText(payload.name ?? before.terminalName);
    syncLog("sse", isHandover ? "handover connected" : "connected", { posterminalId, name: terminalName });
    this.publish("connected", { lastConnectedAt: now, lastEventAt: now, posterminalId, terminalName });
    if (!isHandover || posterminalId !== before.posterminalId) this.handlers.connected?.(payload);
    if (isRecord(payload.customerDisplay)) this.handlers.customerDisplay?.(payload.customerDisplay, false);
  }

  /** The connection has shown that it works, and stands alone from now on. Answers whether it takes over from another. */
  private promote(connection: Connection, now: number): boolean {
    const others = this.listConnections().filter((other) => other !== connection);
    const isHandover = others.some(({ connectedAt }) => connectedAt !== null);
    for (const other of others) this.close(other);
    this.active = connection;
    this.replacement = null;
    const isNew = connection.connectedAt === null;
    connection.connectedAt ??= now;
    connection.lastSignAt = now;
    if (isNew && !isHandover) this.handlers.gap?.();
    return isHandover;
  }

  private isDuplicate(connection: Connection, event: string, data: string, now: number): boolean {
    const key = `${event}:${data}`;
    for (const [old, { at }] of this.recentEvents) if (now - at > DUPLICATE_MS) this.recentEvents.delete(old);
    const known = this.recentEvents.get(key);
    if (known && known.connection !== connection) {
      // Goods that change twice are told in the same words: only what both connections bring is surely the same change.
      if (event !== "syncqueue" || this.listConnections().includes(known.connection)) return true;
    }
    this.recentEvents.set(key, { connection, at: now });
    if (this.recentEvents.size > MAX_REMEMBERED_EVENTS) {
      this.recentEvents.delete(this.recentEvents.keys().next().value!);
    }
    return false;
  }

  /** By the clock, not by timers of their own: those run late on a device that was asleep. It may also be set back. */
  private checkLimits(): void {
    const { connectTimeoutMs, watchdogMs, maxConnectionAgeMs, handoverLeadMs } = this.options;
    const now = Date.now();
    const hasPassed = (limitMs: number, since: number) => limitMs > 0 && Math.abs(now - since) >= limitMs;
    const leadMs = Math.min(handoverLeadMs, Math.floor(maxConnectionAgeMs / 2));
    for (const connection of this.listConnections()) {
      const { openedAt, connectedAt, lastSignAt } = connection;
      if (connectedAt === null && hasPassed(connectTimeoutMs, openedAt)) {
        this.handleFailure(connection, new Error("SSE connection timed out"), {});
      } else if (lastSignAt !== null && hasPassed(watchdogMs, lastSignAt)) {
        syncWarn("sse", "heartbeat AWOL — killing connection and reconnecting");
        this.renew(connection);
      } else if (hasPassed(maxConnectionAgeMs, openedAt)) {
        syncLog("sse", "connection reached max age — terminating");
        this.renew(connection);
      } else if (connectedAt !== null && leadMs > 0 && hasPassed(maxConnectionAgeMs - leadMs, openedAt)) {
        this.startHandover(connection);
      }
    }
  }

  private startHandover(connection: Connection): void {
    if (connection.hasHandoverStarted) return;
    connection.hasHandoverStarted = true;
    syncLog("sse", "connection approaching its max age — opening handover stream");
    this.replacement = this.open();
  }

  /** Ends the connection. Answers whether another one carries the stream on. */
  private replace(connection: Connection): boolean {
    this.close(connection);
    const other = this.active ?? this.replacement;
    if (!other) return false;
    this.active = other;
    this.replacement = null;
    this.publish(other.connectedAt === null ? "reconnecting" : "connected");
    return true;
  }

  private renew(connection: Connection): void {
    if (!this.replace(connection)) this.reopen();
  }

  private reopen(): void {
    if (!canRun()) {
      this.stop();
      return;
    }
    this.publish("reconnecting");
    this.active = this.open();
  }

  private handleFailure(connection: Connection, error: Error, { status, unsupported }: SseFailure): void {
    if (status === 404 || unsupported) {
      syncLog("sse", "SSE endpoint unsupported — falling back to init polling", { status });
      this.end("unsupported");
      return;
    }
    this.replace(connection);
    if (status === 401) notifySyncUnauthorized({ source: "sse", status, error });
    // A listener may have ended the sync, or started it anew.
    if (!this.running) return;
    if (this.active) {
      syncWarn("sse", "handover stream failed — keeping the other one", { error: error.message });
      return;
    }
    const { connectedAt } = connection;
    if (connectedAt !== null && Date.now() - connectedAt >= PROVEN_MS) {
      this.retry.reset();
      this.isImmediateRetrySpent = false;
    }
    if (connectedAt !== null && !this.isImmediateRetrySpent) {
      this.isImmediateRetrySpent = true;
      syncWarn("sse", "stream dropped — attempting silent first-try reconnect");
      this.reopen();
    } else this.retryLater(errorMessage(error, "SSE connection failed"));
  }

  private retryLater(lastError: string): void {
    syncWarn("sse", "reconnect failed — scheduling retry", { ...this.retry.start(), error: lastError });
    this.publish("error", { lastError });
  }
}

function canRun(): boolean {
  return isSyncAllowed() && isShopSettled() && !isAwaitingVerification();
}

export const eventsClient = runtimeSingleton("eventsClient", () => new EventsClient());
