import { decodeMessage, encodeMessage, MAX_FRAME_BYTES, type References, type Revivers } from "./wire";

/**
 * Sends and receives messages of any size on one WebSocket. What exceeds a frame follows in pieces, the next one when
 * the other side has taken the last: so neither side is held up, nor any other message, and nothing piles up.
 */

type DeliveryMessage =
  | { kind: "piece"; delivery: number; bytes: Uint8Array }
  | { kind: "taken"; delivery: number }
  | { kind: "dropped"; delivery: number };

interface Arrival {
  deliver(): void;
  /** Empty room, in the order in which it is filled. */
  rooms: Uint8Array[];
  filled: number;
}

export interface Line<Sent, Received> {
  /** Resolves when the whole message is on its way, and fails when the signal comes before. Small ones go at once. */
  send(message: Sent, references?: Partial<References>, signal?: AbortSignal): Promise<void>;
  /** Hands the frame's message over as soon as it is complete. */
  receive(frame: Uint8Array, deliver: (message: Received) => void, revivers?: Partial<Revivers>): void;
}

export function createLine<Sent extends object, Received extends { kind: string }>(
  sendFrame: (frame: Uint8Array<ArrayBuffer>) => void,
): Line<Sent, Received> {
  const senders = new Map<number, () => void>();
  const arrivals = new Map<number, Arrival>();
  let lastDelivery = 0;

  const say = (message: DeliveryMessage) => sendFrame(encodeMessage(message));

  async function send(message: Sent, references?: Partial<References>, signal?: AbortSignal): Promise<void> {
    const later: Uint8Array[] = [];
    const delivery = ++lastDelivery;
    sendFrame(encodeMessage({ ...message, delivery }, { ...references, later }));
    for (const bytes of later) {
      for (let start = 0; start < bytes.length; start += MAX_FRAME_BYTES) {
        if (signal?.aborted) {
          say({ kind: "dropped", delivery });
          throw Object.assign(new Error("The call was aborted"), { code: "aborted" });
        }
        const isTaken = new Promise<void>((resolve) => senders.set(delivery, resolve));
        say({ kind: "piece", delivery, bytes: bytes.subarray(start, start + MAX_FRAME_BYTES) });
        await isTaken;
      }
    }
    senders.delete(delivery);
  }

  function fill({ delivery, bytes }: Extract<DeliveryMessage, { kind: "piece" }>): void {
    const arrival = arrivals.get(delivery);
    const room = arrival?.rooms[0];
    if (!room) throw new Error("A piece of no message");
    say({ kind: "taken", delivery });
    room.set(bytes, arrival.filled);
    arrival.filled += bytes.length;
    if (arrival.filled < room.length) return;
    arrival.rooms.shift();
    arrival.filled = 0;
    if (arrival.rooms.length > 0) return;
    arrivals.delete(delivery);
    arrival.deliver();
  }

  function receive(frame: Uint8Array, deliver: (message: Received) => void, revivers?: Partial<Revivers>): void {
    const rooms: Uint8Array[] = [];
    const later = (length: number) => {
      const room = new Uint8Array(length);
      rooms.push(room);
      return room;
    };
    const message = decodeMessage<DeliveryMessage | (Received & { delivery: number })>(frame, { ...revivers, later });
    if (isDelivery(message, "piece")) fill(message);
    else if (isDelivery(message, "taken")) senders.get(message.delivery)?.();
    else if (isDelivery(message, "dropped")) arrivals.delete(message.delivery);
    else if (rooms.length === 0) deliver(message as Received);
    else arrivals.set(message.delivery, { deliver: () => deliver(message as Received), rooms, filled: 0 });
  }

  return { send, receive };
}

function isDelivery<Kind extends DeliveryMessage["kind"]>(
  message: { kind: string },
  kind: Kind,
): message is Extract<DeliveryMessage, { kind: Kind }> {
  return message.kind === kind;
}
