/*
 * Keeps the open event streams and passes messages between terminals as server-sent events. A
 * pushed state or command goes through relay(), which adds the sender, to the streams it is
 * addressed to. States are also remembered by target, so that a display connecting later starts
 * with the newest one meant for it. A stream belongs to the set from open() until its response
 * closes.
 */
import type { ServerResponse } from "node:http";
import type { SyncShop, Terminal } from "./shop";

type Fields = Readonly<Record<string, unknown>>;

interface OpenStream {
  terminal: Terminal;
  response: ServerResponse;
}

export interface Relay {
  readonly streamCount: number;
  open(terminal: Terminal, response: ServerResponse): void;
  /** Sends the event to every till, or to one of them. */
  send(event: string, data: Fields, targetTerminalId?: unknown): void;
  pushState(source: Terminal, body: Fields): void;
  pushCommand(source: Terminal, body: Fields): void;
  listTargets(own: Terminal): Fields;
  /** Ends all streams as a server does that stops. */
  drop(): void;
}

/** The event streams of the shop's tills, and what tills and customer displays tell each other through them. */
export function createRelay(shop: SyncShop, heartbeatMs: number): Relay {
  const streams = new Set<OpenStream>();
  /** By its target, the newest last; null stands for every display. */
  const latestStates = new Map<string | null, Fields>();

  const write = (response: ServerResponse, event: string, data: Fields) =>
    response.write(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`);

  function send(event: string, data: Fields, targetTerminalId: unknown = null): void {
    for (const { terminal, response } of streams) {
      // Ids are compared as text, so 7 and "7" address the same terminal. Null, or no target at
      // all, reaches every stream.
      const isAddressed = targetTerminalId === null || String(targetTerminalId) === String(terminal.posterminalId);
      if (isAddressed) write(response, event, data);
    }
  }

  function relay(source: Terminal, { mandantId: _, ...message }: Fields): Fields {
    // The sender's id and name come last, so they win over members of the same name in the
    // message.
    const event = { ...message, sourceTerminalId: source.posterminalId, sourceTerminalName: source.name };
    send("customer_display", event, message.targetTerminalId);
    return event;
  }

  return {
    get streamCount() {
      return streams.size;
    },
    open(terminal, response) {
      response.writeHead(200, { "Content-Type": "text/event-stream; charset=utf-8", "Cache-Control": "no-cache" });
      const stream = { terminal, response };
      streams.add(stream);
      // The event has no data line, so an EventSource dispatches nothing for it; it only keeps
      // bytes flowing.
      const heartbeat = setInterval(() => response.write("event: heartbeat\n\n"), heartbeatMs);
      // Without this, the timer would go on writing to a closed response and the terminal would
      // still count as online.
      response.on("close", () => {
        clearInterval(heartbeat);
        streams.delete(stream);
      });
      const addresses = [null, String(terminal.posterminalId)];
      // Looks for the newest state among those for every display and those for this terminal;
      // whichever was pushed last wins.
      const state = [...latestStates].findLast(([target]) => addresses.includes(target))?.[1];
      const isDisplay = terminal.role === "customer_display";
      write(response, "connected", { ...terminal, ...(isDisplay && state && { customerDisplay: state }) });
    },
    send,
    pushState(source, body) {
      const target = body.targetTerminalId === null ? null : String(body.targetTerminalId);
      // Setting an existing key leaves it at its old place in a Map. Deleting it first moves it to
      // the end, where findLast expects the newest.
      latestStates.delete(target);
      latestStates.set(target, relay(source, body));
    },
    // Unlike a state, a command is not kept; a display that connects later does not get it.
    pushCommand: (source, body) => void relay(source, body),
    // Lists the asking terminal too. A terminal is online while some stream holds the very same
    // object.
    listTargets: (own) => ({
      selfTerminalId: own.posterminalId,
      targets: [...shop.terminals.values()].map((terminal) => ({
        ...terminal,
        online: [...streams].some((stream) => stream.terminal === terminal),
      })),
    }),
    drop() {
      // Each response's close handler then removes its stream and timer; the remembered states
      // stay.
      for (const { response } of streams) response.destroy();
    },
  };
}
