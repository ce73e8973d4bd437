/*
 * Lets a page call the methods of the host's modules over a WebSocket. The line decodes incoming
 * frames; a call goes through findMethod, and its value or error returns under the same id. The
 * map of running calls holds their controllers, so that an abort message or the closing of the
 * socket can reach them. Functions among the arguments turn into callback messages to the page.
 */
import type { RawData, WebSocket } from "ws";
import { createLine } from "../src/platform/device/line";
import type { HostMessage, PageMessage } from "../src/platform/device/wire";

type Method = (...args: unknown[]) => unknown;
type CallMessage = Extract<PageMessage, { kind: "call" }>;
export type ModuleTable = Record<string, object>;

export function listMethods(modules: ModuleTable): Record<string, string[]> {
  return Object.fromEntries(Object.entries(modules).map(([name, module]) => [name, Object.keys(module)]));
}

function findMethod(modules: ModuleTable, module: string, method: string): Method {
  // Names come from the page, so only own properties count: constructor or toString would
  // otherwise be found on the prototype. listMethods goes by own keys as well.
  const owner = Object.hasOwn(modules, module) ? (modules[module] as Record<string, unknown>) : {};
  const found = Object.hasOwn(owner, method) ? owner[method] : undefined;
  if (typeof found !== "function") throw new Error(`The host has no ${module}.${method}`);
  return (...args) => found.apply(owner, args);
}

/** Carries out the page's calls. A call's signal aborts on the page's wish and when the page goes away. */
export function serveNativeCalls(socket: WebSocket, modules: ModuleTable): void {
  const calls = new Map<number, AbortController>();
  /** Settles when all that was said so far has left the host. */
  let isFlushed = Promise.resolve();
  const line = createLine<HostMessage, PageMessage>((frame) => {
    if (socket.readyState !== socket.OPEN) return;
    // Resolves even if sending fails, as the callback ignores its error; a waiting callback would
    // otherwise hang.
    isFlushed = new Promise((resolve) => socket.send(frame, () => resolve()));
  });

  async function run(
    { id, module, method, args }: CallMessage,
    say: (message: HostMessage) => Promise<void>,
  ): Promise<void> {
    try {
      // Sending stands inside the try as well, so when the value can't be sent, the page gets an
      // error instead of silence.
      await say({ kind: "result", id, value: await findMethod(modules, module, method)(...args) });
    } catch (error) {
      // Anything can be thrown: null gives the text "null", and a string gives itself, both
      // without a code.
      const { message, code } = (error ?? {}) as { message?: string; code?: unknown };
      const text = message || String(error);
      await say({
        kind: "error",
        id,
        error: code === undefined ? { message: text } : { message: text, code: String(code) },
      });
    } finally {
      calls.delete(id);
    }
  }

  function receive(frame: Buffer): void {
    const controller = new AbortController();
    // Revived before the call's id is known to the reviver, hence the holder.
    const call = { id: 0 };
    // A call's messages keep their order, also behind a large one.
    let last = Promise.resolve();
    const say = (message: HostMessage) => {
      // One failed message must not hold back the next, so its error is swallowed here; whoever
      // said it still gets the rejection.
      last = last.catch(() => undefined).then(() => line.send(message, {}, controller.signal));
      return last;
    };
    const accept = (message: PageMessage) => {
      if (message.kind === "abort") {
        // run removes a call when it ends, so an abort that comes too late finds nothing and has
        // no effect.
        calls.get(message.id)?.abort();
        return;
      }
      call.id = message.id;
      calls.set(message.id, controller);
      void run(message, say);
    };
    line.receive(frame, accept, {
      signal: () => controller.signal,
      callback:
        (callback) =>
        (...args: unknown[]) =>
          say({ kind: "callback", id: call.id, callback, args })
            .then(() => isFlushed)
            .catch(() => undefined),
    });
  }

  socket.on("message", (data: RawData) => {
    try {
      receive(data as Buffer);
    } catch {
      socket.close(1007, "Unreadable message");
    }
  });

  socket.on("close", () => {
    for (const controller of calls.values()) controller.abort();
  });
}
