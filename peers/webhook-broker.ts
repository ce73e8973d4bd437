import type { Socket } from "node:net";
import { createServer } from "node:tls";
import { Aedes } from "aedes";
import { createServerIdentity } from "./certificates";

/** Tills know no other port. */
const PORT = 8883;
const TOPIC = "webhooks/incoming";

export interface WebhookBroker {
  /** What a till must be given to reach it. */
  access: { iotEndpoint: string; iotCert: string; iotKey: string; iotCa: string };
  /** Client ids in the order in which they connected. */
  connections: string[];
  send(json: string): void;
  close(): Promise<void>;
}

/** One certificate serves both ends. */
async function createAccess(host: string): Promise<WebhookBroker["access"]> {
  const { certificate, key, caCertificate } = await createServerIdentity([host]);
  return { iotEndpoint: host, iotCert: certificate, iotKey: key, iotCa: caCertificate };
}

/** The shop's broker, to which the card service's messages are passed on. Of two clients with one id, the later one stays. */
export async function startWebhookBroker(
  address = "127.0.0.1",
  /** That of a stopped one, which its tills still know. */
  known?: WebhookBroker["access"],
): Promise<WebhookBroker> {
  const host = address === "127.0.0.1" ? "localhost" : address;
  const access = known ?? (await createAccess(host));
  const { iotKey: key, iotCert: cert, iotCa: ca } = access;
  const connections: string[] = [];
  const sockets = new Set<Socket>();
  const broker = await Aedes.createBroker({
    // The real one ends the connection of whoever asks for another topic.
    authorizeSubscribe: (_client, subscription, done) =>
      subscription.topic === TOPIC ? done(null, subscription) : done(new Error("Forbidden topic"), null),
  });
  broker.on("client", ({ id }) => connections.push(id));
  const server = createServer({ key, cert, ca, requestCert: true, rejectUnauthorized: true }, (socket) =>
    broker.handle(socket),
  );
  // Also those that haven't finished their handshake.
  server.on("connection", (socket: Socket) => {
    sockets.add(socket);
    socket.on("close", () => sockets.delete(socket));
  });
  server.on("tlsClientError", () => {});
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(PORT, address, resolve);
  });
  return {
    access,
    connections,
    send(json) {
      const packet = { cmd: "publish" as const, topic: TOPIC, payload: Buffer.from(json), qos: 1 as const };
      broker.publish({ ...packet, retain: false, dup: false }, () => {});
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => broker.close(() => resolve()));
        for (const socket of sockets) socket.destroy();
      }),
  };
}
