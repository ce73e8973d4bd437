import { createHostKeyRefusedError, isHostKeyRefused, keepHostKey, listHostKeys } from "../host-key";
import { createLine } from "./line";
import type { HelloMessage, HostMessage, PageMessage } from "./wire";

const CONNECT_TIMEOUT_MS = 10_000;

export interface HostConnection {
  deployment: Record<string, unknown>;
  dataFolder: string;
  /** A module's methods as the host offers them; undefined when it has none of that name. */
  module<Contract>(name: string): Contract | undefined;
}

interface PendingCall {
  callbacks: ((...args: unknown[]) => void)[];
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/** Resolves to undefined when another page holds the host. `onLost` runs when the host went away. */
export async function connectHost(onLost: () => void): Promise<HostConnection | undefined> {
  for (const key of listHostKeys()) {
    try {
      return await connectWith(key, onLost);
    } catch (error) {
      if (!isHostKeyRefused(error)) throw error;
    }
  }
  throw createHostKeyRefusedError();
}

function connectWith(key: string, onLost: () => void): Promise<HostConnection | undefined> {
  const socket = new WebSocket(new URL("/native", location.href.replace(/^http/, "ws")), key);
  socket.binaryType = "arraybuffer";
  const calls = new Map<number, PendingCall>();
  let lastId = 0;

  const line = createLine<PageMessage, HostMessage>((frame) => socket.send(frame));

  function call(module: string, method: string, args: unknown[]): Promise<unknown> {
    const over = new AbortController();
    return new Promise((resolve, reject) => {
      if (socket.readyState !== WebSocket.OPEN) throw lostError();
      const id = ++lastId;
      const pending: PendingCall = { resolve, reject, callbacks: [] };
      const signals: AbortSignal[] = [];
      while (args.length > 0 && args.at(-1) === undefined) args.pop();
      const message: PageMessage = { kind: "call", id, module, method, args };
      const sending = line.send(message, { callbacks: pending.callbacks, signals }, over.signal);
      calls.set(id, pending);
      sending.catch((error) => {
        calls.delete(id);
        reject(error);
      });
      const abort = () => {
        over.abort();
        // The host answers what it has received; a call that was still being sent has just ended here.
        const tellHost = () => void (calls.has(id) && line.send({ kind: "abort", id }));
        sending.then(tellHost, () => undefined);
      };
      for (const signal of signals) {
        if (signal.aborted) abort();
        else signal.addEventListener("abort", abort, { once: true, signal: over.signal });
      }
      // A signal may outlive thousands of calls.
    }).finally(() => over.abort());
  }

  function receive(message: Extract<HostMessage, { id: number }>): void {
    const pending = calls.get(message.id);
    if (!pending) return;
    if (message.kind === "callback") {
      pending.callbacks[message.callback]?.(...message.args);
      return;
    }
    calls.delete(message.id);
    if (message.kind === "result") pending.resolve(message.value);
    else pending.reject(Object.assign(new Error(message.error.message), { code: message.error.code }));
  }

  function connectionOf(hello: HelloMessage): HostConnection {
    return {
      deployment: hello.deployment,
      dataFolder: hello.dataFolder,
      module<Contract>(name: string) {
        const methods = hello.modules[name];
        if (!methods) return undefined;
        const entries = methods.map((method) => [method, (...args: unknown[]) => call(name, method, args)]);
        return Object.fromEntries(entries) as Contract;
      },
    };
  }

  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      reject(lostError());
      socket.close();
    }, CONNECT_TIMEOUT_MS);
    let isLetIn = false;
    let isConnected = false;
    // Also kept where another page holds the till: it is this one's turn once that is closed.
    socket.onopen = () => {
      isLetIn = true;
      keepHostKey(key);
    };
    const accept = (message: HostMessage) => {
      if (message.kind === "hello") {
        isConnected = true;
        clearTimeout(timer);
        resolve(connectionOf(message));
      } else if (message.kind === "busy") {
        clearTimeout(timer);
        resolve(undefined);
      } else receive(message);
    };
    socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => line.receive(new Uint8Array(data), accept);
    socket.onclose = () => {
      clearTimeout(timer);
      // Browsers don't tell why a WebSocket didn't open; but this host has just sent the page.
      reject(isLetIn ? lostError() : createHostKeyRefusedError());
      for (const pending of calls.values()) pending.reject(lostError());
      calls.clear();
      if (isConnected) onLost();
    };
  });
}

function lostError(): Error {
  return Object.assign(new Error("The device host does not answer"), { code: "HOST_LOST" });
}
