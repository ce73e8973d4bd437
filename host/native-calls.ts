import type { RawData, WebSocket } from "ws";
import { decodeMessage, encodeMessage, type HostMessage, type PageMessage } from "../src/platform/device/wire";

type Method = (...args: unknown[]) => unknown;
export type ModuleTable = Record<string, object>;

export function listMethods(modules: ModuleTable): Record<string, string[]> {
  return Object.fromEntries(Object.entries(modules).map(([name, module]) => [name, Object.keys(module)]));
}

function findMethod(modules: ModuleTable, module: string, method: string): Method {
  const owner = Object.hasOwn(modules, module) ? (modules[module] as Record<string, unknown>) : {};
  const found = Object.hasOwn(owner, method) ? owner[method] : undefined;
  if (typeof found !== "function") throw new Error(`The host has no ${module}.${method}`);
  return (...args) => found.apply(owner, args);
}

/** Carries out the page's calls. A call's signal aborts on the page's wish and when the page goes away. */
export function serveNativeCalls(socket: WebSocket, modules: ModuleTable): void {
  const calls = new Map<number, AbortController>();
  const send = (message: HostMessage) => {
    if (socket.readyState === socket.OPEN) socket.send(encodeMessage(message));
  };

  async function run({ id, module, method, args }: Extract<PageMessage, { kind: "call" }>): Promise<void> {
    try {
      send({ kind: "result", id, value: await findMethod(modules, module, method)(...args) });
    } catch (error) {
      const { message, code } = (error ?? {}) as { message?: string; code?: unknown };
      const text = message || String(error);
      send({
        kind: "error",
        id,
        error: code === undefined ? { message: text } : { message: text, code: String(code) },
      });
    } finally {
      calls.delete(id);
    }
  }

  socket.on("message", (data: RawData) => {
    const controller = new AbortController();
    // Revived before the call's id is known to the reviver, hence the holder.
    const call = { id: 0 };
    let message: PageMessage;
    try {
      message = decodeMessage<PageMessage>(data as Buffer, {
        signal: () => controller.signal,
        callback:
          (callback) =>
          (...args: unknown[]) =>
            send({ kind: "callback", id: call.id, callback, args }),
      });
    } catch {
      socket.close(1007, "Unreadable message");
      return;
    }
    if (message.kind === "abort") {
      calls.get(message.id)?.abort();
      return;
    }
    call.id = message.id;
    calls.set(message.id, controller);
    void run(message);
  });

  socket.on("close", () => {
    for (const controller of calls.values()) controller.abort();
  });
}
