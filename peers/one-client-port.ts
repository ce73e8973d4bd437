import { type AddressInfo, createServer, type Socket } from "node:net";
import { listen } from "./listen";

export interface OneClientPort {
  port: number;
  /** The one that is served now. */
  client(): Socket | undefined;
  close(): Promise<void>;
}

/** Printers serve one connection at a time: the next ones stand and hear nothing until it closes. */
export async function openOneClientPort(port: number, serve: (socket: Socket) => void): Promise<OneClientPort> {
  const clients: Socket[] = [];
  const server = createServer((socket) => {
    clients.push(socket);
    socket.on("error", () => {});
    socket.on("close", () => {
      const isServed = clients[0] === socket;
      clients.splice(clients.indexOf(socket), 1);
      if (isServed && clients[0]) serve(clients[0]);
    });
    if (clients.length === 1) serve(socket);
  });
  await listen(server, port);
  return {
    port: (server.address() as AddressInfo).port,
    client: () => clients[0],
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        for (const client of [...clients]) client.destroy();
      }),
  };
}
