import type { WebSocket } from "ws";

/** A reloaded page connects anew before the host has seen its old connection close. */
const HANDOVER_MS = 1_000;

/** Lets one socket at a time hold a service. Resolves to false when the present holder stays. */
export function createSingleHolder(): (socket: WebSocket) => Promise<boolean> {
  let holder: WebSocket | undefined;

  return async (socket) => {
    const deadline = Date.now() + HANDOVER_MS;
    while (holder && Date.now() < deadline) await new Promise((resolve) => setTimeout(resolve, 20));
    if (holder || socket.readyState !== socket.OPEN) return false;
    holder = socket;
    socket.once("close", () => {
      holder = undefined;
    });
    return true;
  };
}
