import { createRateLimit } from "../../src/base/rate-limit";
import type { IotMqttModule } from "../../src/platform/iot-mqtt";

const PORT = 8883;
const CONNECT_TIMEOUT_MS = 15_000;
const RECONNECT_MS = 5_000;
const LONGEST_RECONNECT_MS = 5 * 60_000;
/** A connection that lived so long was not ended by another client with the same id. */
const STABLE_AFTER_MS = 60_000;
const THROWN_OFF_AFTER = 3;
/** The till asks for its payments by itself as well, so those beyond can go; anybody may cause them from outside. */
const MAX_MESSAGES_PER_SECOND = 20;

export function createIotMqttModule({ reconnectMs = RECONNECT_MS } = {}): IotMqttModule {
  return {
    async listen({ host, clientId, cert, key, ca, topic }, { onEvent, onMessage }, signal) {
      // Large, and of use only to tills with a card reader.
      const { connect } = await import("mqtt");
      return new Promise((resolve) => {
        const client = connect(`mqtts://${host}:${PORT}`, {
          clientId,
          cert,
          key,
          ca,
          clean: true,
          reconnectPeriod: reconnectMs,
          connectTimeout: CONNECT_TIMEOUT_MS,
        });
        let connectedAtMs = 0;
        let shortConnections = 0;

        client.on("connect", () => {
          connectedAtMs = Date.now();
          onEvent({ type: "connect" });
          client.subscribe(topic, { qos: 1 }, (error) => {
            if (!error) onEvent({ type: "subscribed" });
            else onEvent({ type: "subscribe-failed", message: error.message, isConnected: client.connected });
          });
        });
        client.on("reconnect", () => onEvent({ type: "reconnect" }));
        client.on("close", () => {
          if (connectedAtMs) {
            shortConnections = Date.now() - connectedAtMs < STABLE_AFTER_MS ? shortConnections + 1 : 0;
            connectedAtMs = 0;
            // Two tills with one id would throw each other off for ever. The library has already taken the pause
            // before this reconnect; the new one holds from the next.
            client.options.reconnectPeriod = Math.min(reconnectMs * 2 ** shortConnections, LONGEST_RECONNECT_MS);
          }
          onEvent({ type: "close", isThrownOff: shortConnections >= THROWN_OFF_AFTER });
        });
        // Stays until the end: without a listener, an error would end the host.
        client.on("error", (error) =>
          onEvent({ type: "error", message: error.message, isConnected: client.connected }),
        );
        const isWithinRate = createRateLimit(MAX_MESSAGES_PER_SECOND);
        client.on("message", (from, payload) => {
          if (isWithinRate()) onMessage(from, payload.toString("utf8"));
        });

        const end = () => client.end(false, () => resolve());
        if (signal.aborted) end();
        else signal.addEventListener("abort", end, { once: true });
      });
    },
  };
}
