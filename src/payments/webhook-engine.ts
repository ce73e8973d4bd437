/*
 * Holds the one MQTT line on which the card service's messages arrive, and turns word of a
 * transaction into a wake-up for the poll that waits for it. Starting opens a line from the
 * settings or keeps the present one if they are the same; stopping ends it. Connection events go
 * into the shared status, while messages are first noted through takeMessage and then wake the
 * poll by their client transaction id.
 */
import { runtimeSingleton } from "../base/runtime-singleton";
import { errorMessage, parseJson, toRecord, toText, trimmedText } from "../base/values";
import { t } from "../i18n";
import type { IotMqttEvent } from "../platform/iot-mqtt";
import { nativeModule } from "../platform/platform";
import { getSumUpSettings, isSumUpConfigured, isSumUpIotConfigured } from "../storage/settings/sumup";
import { readText } from "./answers";
import { wakeCheckoutPoll } from "./checkout-wake";
import { takeMessage } from "./left-payments";
import { sumupLog, sumupWarn } from "./log";
import {
  getAggregateStatus,
  publishIotStatus,
  resetIotStatus,
  type SumUpIotSnapshot,
  type SumUpIotStatus,
} from "./status";

export const IOT_WEBHOOK_TOPIC = "webhooks/incoming";

/**
 * " mc12 " becomes "pos-MC12". A blank code gives an empty text instead of a bare prefix, which
 * start reports as an error.
 */
export function iotClientIdFromMerchant(merchantCode: string): string {
  const code = merchantCode.trim().toUpperCase();
  return code && `pos-${code}`;
}

interface Line {
  /** The settings that it was opened with: others need another line. */
  fingerprint: string;
  /**
   * Aborting it tells the module to end the line and silences the line's handlers at once.
   */
  end: AbortController;
  /**
   * Settles after a failure too, because the failure is caught and turned into a status; stop can
   * simply wait for it.
   */
  ended: Promise<void>;
}

/** Listens for the card service's messages, which are a reason to ask, never a proof. */
export class IotMqttEngine {
  private line: Line | null = null;

  readonly getStatus = (): SumUpIotStatus => getAggregateStatus().iot;

  /**
   * True means that a line was opened or already stands, not that it is connected: that shows
   * later in the status, by the events.
   */
  async start(): Promise<boolean> {
    const module = nativeModule("IotMqtt");
    const settings = getSumUpSettings();
    if (!module || !isSumUpConfigured(settings) || !isSumUpIotConfigured(settings)) {
      sumupLog("[SumUp MQTT] Not configured — skipping connect");
      // Stopping comes first, because it publishes "disconnected", which would otherwise replace
      // the status set after it.
      await this.stop();
      resetIotStatus();
      return false;
    }
    const clientId = iotClientIdFromMerchant(settings.merchantCode);
    if (!clientId) {
      await this.stop();
      this.publish({ phase: "error", connected: false, lastError: "Merchant code required for IoT client id" });
      return false;
    }
    const endpoint = settings.iotEndpoint.trim();
    // The separator keeps neighbouring values apart: without it, "ab" and "c" would look the same
    // as "a" and "bc".
    const fingerprint = [endpoint, clientId, settings.iotCert, settings.iotKey, settings.iotCa].join("\0");
    if (this.line?.fingerprint === fingerprint) {
      sumupLog(`[SumUp MQTT] Already connected as ${clientId} @ ${endpoint}`);
      return true;
    }
    // Not awaited: up to its first await, stop has already cleared the line, aborted it and
    // published "disconnected", so "connecting" below comes after that.
    void this.stop();
    const end = new AbortController();
    // Events of a line that was ended or replaced say nothing about this one.
    const ifCurrent =
      <Args extends unknown[]>(act: (...args: Args) => void) =>
      (...args: Args) => {
        if (!end.signal.aborted) act(...args);
      };
    sumupLog(`[SumUp MQTT] Connecting as ${clientId} @ ${endpoint} (topic=${IOT_WEBHOOK_TOPIC})`);
    // Before the phase, because publish takes the endpoint and client id for its log line from the
    // status.
    publishIotStatus({ clientId, endpoint });
    this.publish({ phase: "connecting", connected: false, lastError: null });
    const access = {
      host: endpoint.replace(/^mqtts?:\/\//i, "").replace(/\/$/, ""),
      clientId,
      cert: settings.iotCert.trim(),
      key: settings.iotKey.trim(),
      ca: settings.iotCa.trim(),
      topic: IOT_WEBHOOK_TOPIC,
    };
    const handlers = {
      onEvent: ifCurrent((event: IotMqttEvent) => this.publish(describeEvent(event))),
      onMessage: ifCurrent((topic: string, text: string) => this.handleWebhookMessage(topic, text)),
    };
    // Forgetting the line lets the next start with the same settings open a new one instead of
    // finding it "already connected". For an aborted line this must not run, as its successor may
    // already stand in the field.
    const fail = ifCurrent((error: unknown) => {
      this.line = null;
      this.publish({ phase: "error", connected: false, lastError: errorMessage(error) });
    });
    this.line = { fingerprint, end, ended: module.listen(access, handlers, end.signal).catch(fail) };
    return true;
  }

  async stop(): Promise<void> {
    // Taken out of the field before anything is awaited, so a second stop meanwhile finds nothing
    // to do.
    const { line } = this;
    this.line = null;
    if (!line) return;
    sumupLog("[SumUp MQTT] Disconnecting…");
    // Aborted before the status is published, so a late event of this line can't overwrite
    // "disconnected".
    line.end.abort();
    this.publish({ phase: "disconnected", connected: false, lastError: null });
    await line.ended;
  }

  /**
   * Writes the status each time but logs only if one of the three fields has changed, so the old
   * status must be read before the new one is published.
   */
  private publish(changes: Pick<SumUpIotSnapshot, "phase" | "connected" | "lastError">): void {
    const before = getAggregateStatus().iot;
    const isNews = (Object.keys(changes) as (keyof typeof changes)[]).some((field) => changes[field] !== before[field]);
    // Connected at 1000 and subscribed at 1500, the line counts from 1000; only a change without
    // connection clears the time.
    const connectedSince = changes.connected ? (before.connectedSince ?? Date.now()) : null;
    publishIotStatus({ ...changes, connectedSince });
    if (!isNews) return;
    const parts = [
      `[SumUp MQTT] ${changes.phase}`,
      before.endpoint && `endpoint=${before.endpoint}`,
      before.clientId && `clientId=${before.clientId}`,
      changes.lastError && `error=${changes.lastError}`,
    ];
    (changes.lastError ? sumupWarn : sumupLog)(parts.filter(Boolean).join(" | "));
  }

  private handleWebhookMessage(topic: string, text: string): void {
    // Noted before the text is read: even an unreadable or ignored message shows that the line is
    // alive.
    publishIotStatus({ lastEventAt: Date.now() });
    const message = parseJson(text);
    if (message === undefined) {
      sumupWarn("[SumUp MQTT] Non-JSON webhook on", topic, text);
      return;
    }
    sumupLog(`[SumUp MQTT] --- Webhook on [${topic}] ---`, message);
    const { event_type, payload } = toRecord(message);
    if (event_type !== "solo.transaction.updated") {
      sumupLog(`[SumUp MQTT] Ignoring event_type=${toText(event_type) || "unknown"}`);
      return;
    }
    const { client_transaction_id, clientTransactionId, status } = toRecord(payload);
    // Either spelling will do, and an empty first one gives way to the second.
    const id = trimmedText(readText(client_transaction_id) || readText(clientTransactionId));
    if (!id) {
      sumupWarn("[SumUp MQTT] Webhook missing client_transaction_id");
      return;
    }
    try {
      // Any other status, or none, is passed on as false.
      takeMessage(id, readText(status)?.toLowerCase() === "successful");
    } catch (error) {
      // On a full disk, say. Whoever waits for the payment asks at once all the same.
      sumupWarn("[SumUp MQTT] Message not noted:", errorMessage(error));
    }
    // Outside the try, so it happens even if the note failed. A waiting poll then asks in steps of
    // 250 ms for 10 s instead of every 2 s.
    wakeCheckoutPoll(id);
  }
}

function describeEvent(event: IotMqttEvent): Pick<SumUpIotSnapshot, "phase" | "connected" | "lastError"> {
  switch (event.type) {
    case "connect":
    case "subscribed":
      return { phase: "connected", connected: true, lastError: null };
    case "reconnect":
      return { phase: "connecting", connected: false, lastError: null };
    case "close": {
      const reason = t(
        "sumup.iotThrownOff",
        "Another till uses this merchant code, or the certificate does not permit it",
      );
      // An ordinary close clears the last error; being thrown off is shown as an error with its
      // likely reasons.
      return event.isThrownOff
        ? { phase: "error", connected: false, lastError: reason }
        : { phase: "disconnected", connected: false, lastError: null };
    }
    default:
      // An error need not end the connection: with isConnected true, publish keeps the time since
      // when it stands.
      return { phase: "error", connected: event.isConnected, lastError: event.message };
  }
}

/**
 * One shared engine, because each instance knows and ends only the line that it opened itself.
 */
export const iotMqttEngine = runtimeSingleton("iotMqttEngine", () => new IotMqttEngine());
