import { randomInt } from "node:crypto";
import { once } from "node:events";
import { createServer, type Server } from "node:net";

/**
 * Below the ports that systems give away by themselves: of those, another program could get the one of a peer that is
 * switched off for a while.
 */
const FIRST_PORT = 20_000;
const LAST_PORT = 30_000;

const kept = new Map<number, Server>();

/** Takes a port for whichever peer listens on it later. False: another program has it. */
export async function keepPort(port: number): Promise<boolean> {
  const server = createServer();
  try {
    await once(server.listen(port, "127.0.0.1"), "listening");
  } catch {
    return false;
  }
  kept.set(port, server);
  return true;
}

export function giveUpPort(port: number): void {
  kept.get(port)?.close();
  kept.delete(port);
}

/** On the loopback address; 0 takes any free port. */
export async function listen(server: Server, port = 0): Promise<void> {
  const keeper = kept.get(port);
  if (keeper) {
    kept.delete(port);
    // Both are one socket from now on, which the keeper must not close.
    await once(server.listen(keeper), "listening");
    return;
  }
  for (;;) {
    try {
      await once(server.listen(port || randomInt(FIRST_PORT, LAST_PORT), "127.0.0.1"), "listening");
      return;
    } catch (error) {
      if (port || (error as NodeJS.ErrnoException).code !== "EADDRINUSE") throw error;
    }
  }
}
