/** The line to the broker that passes on the card service's messages: MQTT over TLS, with a client certificate. */

export interface IotMqttAccess {
  /** Without scheme and port. */
  host: string;
  /** The broker lets the newest connection of an id throw off the older one. */
  clientId: string;
  /** PEM texts. */
  cert: string;
  key: string;
  ca: string;
  topic: string;
}

export type IotMqttEvent =
  | { type: "connect" | "subscribed" | "reconnect" }
  /** `isThrownOff`: again and again, the connection was ended moments after it stood. */
  | { type: "close"; isThrownOff: boolean }
  | { type: "subscribe-failed" | "error"; message: string; isConnected: boolean };

export interface IotMqttHandlers {
  onEvent(event: IotMqttEvent): void;
  onMessage(topic: string, text: string): void;
}

export interface IotMqttModule {
  /** Keeps the line up, by new connections where needed, until the signal fires. Rejects when certificate or key can't be read. */
  listen(access: IotMqttAccess, handlers: IotMqttHandlers, signal: AbortSignal): Promise<void>;
}
