/**
 * The message form between page and host: four bytes with the length of a JSON text, the text, then the bytes that
 * the text refers to. A method's callbacks and abort signal travel as references, so that a host module has exactly
 * the signature of its contract.
 */

const REFERENCE_KEY = "$wire";
type Reference = ["bytes", number, number] | ["callback", number] | ["signal"];

export interface WireError {
  message: string;
  code?: string;
}

export interface HelloMessage {
  kind: "hello";
  /** The methods that the host offers, by module. */
  modules: Record<string, string[]>;
  deployment: Record<string, unknown>;
}

export type HostMessage =
  | HelloMessage
  | { kind: "busy" }
  | { kind: "result"; id: number; value?: unknown }
  | { kind: "error"; id: number; error: WireError }
  | { kind: "callback"; id: number; callback: number; args: unknown[] };

export type PageMessage =
  { kind: "call"; id: number; module: string; method: string; args: unknown[] } | { kind: "abort"; id: number };

export interface References {
  callbacks: ((...args: unknown[]) => void)[];
  signals: AbortSignal[];
}

/** Functions and signals are collected in `references`; without it they are left out like in any JSON text. */
export function encodeMessage(message: HostMessage | PageMessage, references?: References): Uint8Array<ArrayBuffer> {
  const parts: Uint8Array[] = [];
  let offset = 0;

  function refer(this: Record<string, unknown>, key: string, value: unknown): unknown {
    // Node's Buffer has a toJSON that runs before this function; the holder still has the bytes themselves.
    const original = this[key];
    let reference: Reference | undefined;
    if (original instanceof Uint8Array) {
      reference = ["bytes", offset, original.byteLength];
      parts.push(original);
      offset += original.byteLength;
    } else if (references && typeof original === "function") {
      reference = ["callback", references.callbacks.push(original as () => void) - 1];
    } else if (references && original instanceof AbortSignal) {
      references.signals.push(original);
      reference = ["signal"];
    }
    return reference ? { [REFERENCE_KEY]: reference } : value;
  }

  const text = new TextEncoder().encode(JSON.stringify(message, refer));
  const frame = new Uint8Array(4 + text.length + offset);
  new DataView(frame.buffer).setUint32(0, text.length);
  frame.set(text, 4);
  let position = 4 + text.length;
  for (const part of parts) {
    frame.set(part, position);
    position += part.byteLength;
  }
  return frame;
}

export interface Revivers {
  callback(index: number): unknown;
  signal(): unknown;
}

export function decodeMessage<Message>(frame: Uint8Array, revivers?: Revivers): Message {
  const textLength = new DataView(frame.buffer, frame.byteOffset).getUint32(0);
  const bytesStart = 4 + textLength;
  const text = new TextDecoder().decode(frame.subarray(4, bytesStart));
  return JSON.parse(text, (_key, value) => {
    const reference = value?.[REFERENCE_KEY] as Reference | undefined;
    if (!Array.isArray(reference)) return value;
    if (reference[0] === "bytes") {
      const start = bytesStart + Number(reference[1]);
      return frame.slice(start, start + Number(reference[2]));
    }
    return reference[0] === "callback" ? revivers?.callback(reference[1]) : revivers?.signal();
  });
}
