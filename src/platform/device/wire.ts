/**
 * The message form between page and host: four bytes with the length of a JSON text, the text, then the bytes that
 * the text refers to. A method's callbacks and abort signal travel as references, so that a host module has exactly
 * the signature of its contract.
 */

const REFERENCE_KEY = "$wire";
type Reference = ["bytes", number, number] | ["later", number] | ["callback", number] | ["signal"];

/** What one frame carries besides its text: more would hold up page and host, and all that waits behind it. */
export const MAX_FRAME_BYTES = 250_000;

export interface WireError {
  message: string;
  code?: string;
}

export interface HelloMessage {
  kind: "hello";
  /** The methods that the host offers, by module. */
  modules: Record<string, string[]>;
  deployment: Record<string, unknown>;
  dataFolder: string;
}

export type HostMessage =
  | HelloMessage
  | { kind: "busy" }
  | { kind: "result"; id: number; value?: unknown }
  | { kind: "error"; id: number; error: WireError }
  | { kind: "callback"; id: number; callback: number; args: unknown[] };

export type PageMessage =
  { kind: "call"; id: number; module: string; method: string; args: unknown[] } | { kind: "abort"; id: number };

/** What a message refers to and doesn't carry itself. */
export interface References {
  callbacks: ((...args: unknown[]) => void)[];
  signals: AbortSignal[];
  /** Bytes beyond the frame, which follow in this order. */
  later: Uint8Array[];
}

/** A kind of reference that isn't collected is left out like in any JSON text; bytes then all go into the frame. */
export function encodeMessage(
  message: object,
  { callbacks, signals, later }: Partial<References> = {},
): Uint8Array<ArrayBuffer> {
  const parts: Uint8Array[] = [];
  let offset = 0;

  function refer(value: unknown): Reference | undefined {
    if (value instanceof Uint8Array) {
      if (later && offset + value.length > MAX_FRAME_BYTES) {
        later.push(value);
        return ["later", value.length];
      }
      parts.push(value);
      offset += value.length;
      return ["bytes", offset - value.length, value.length];
    }
    if (callbacks && typeof value === "function") return ["callback", callbacks.push(value as () => void) - 1];
    if (signals && value instanceof AbortSignal) {
      signals.push(value);
      return ["signal"];
    }
    return undefined;
  }

  /** Ahead of the JSON text, as Node's Buffer turns itself into a list of numbers there. */
  function replace(value: unknown): unknown {
    const reference = refer(value);
    if (reference) return { [REFERENCE_KEY]: reference };
    if (Array.isArray(value)) return value.map(replace);
    if (typeof value !== "object" || value === null || "toJSON" in value) return value;
    return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, replace(each)]));
  }

  const text = new TextEncoder().encode(JSON.stringify(replace(message)));
  const frame = new Uint8Array(4 + text.length + offset);
  new DataView(frame.buffer).setUint32(0, text.length);
  frame.set(text, 4);
  let position = 4 + text.length;
  for (const part of parts) {
    frame.set(part, position);
    position += part.length;
  }
  return frame;
}

export interface Revivers {
  callback(index: number): unknown;
  signal(): unknown;
  /** Room for bytes that follow. */
  later(length: number): Uint8Array;
}

export function decodeMessage<Message>(frame: Uint8Array, revivers: Partial<Revivers> = {}): Message {
  const textLength = new DataView(frame.buffer, frame.byteOffset).getUint32(0);
  const bytesStart = 4 + textLength;
  const text = new TextDecoder().decode(frame.subarray(4, bytesStart));
  return JSON.parse(text, (_key, value) => {
    const reference = value?.[REFERENCE_KEY] as Reference | undefined;
    if (!Array.isArray(reference)) return value;
    switch (reference[0]) {
      case "bytes": {
        const [, offset, length] = reference;
        // Bytes that have the frame to themselves need no copy, which halves the memory that large ones pass through.
        if (bytesStart + length === frame.length) return frame.subarray(bytesStart);
        return frame.slice(bytesStart + offset, bytesStart + offset + length);
      }
      case "later":
        return revivers.later?.(reference[1]);
      case "callback":
        return revivers.callback?.(reference[1]);
      default:
        return revivers.signal?.();
    }
  });
}
