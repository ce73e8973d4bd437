import type { SqlCommand, SqlValue } from "../sqlite";
import type { StatementResult } from "./statements";

/**
 * A message is one flag byte, the length of its JSON text, the text, and after it the bytes of all BLOBs.
 * JSON, because browsers read it several times faster than any decoder written in JavaScript.
 */
const HEADER_BYTES = 5;

/** What can be done with a database as a whole. */
export type FileAction = "copyFile" | "setFileAside" | "replaceFile";

/** Concerns no database in particular. */
export type ReserveAction = "makeReserve" | "giveUpReserve";

export interface DatabaseRequest {
  action: "open" | "run" | "batch" | "close" | FileAction | ReserveAction;
  database: string;
  commands: readonly SqlCommand[];
}

export interface ErrorFacts {
  name: string;
  message: string;
  code?: string;
}

/** Values without a JSON form: integers past 2^53, infinities, and BLOBs by their place behind the text. */
type WireValue = string | number | null | { integer: string } | { float: string } | { bytes: [number, number] };

type WireReply = { error: ErrorFacts } | { results: (Omit<StatementResult, "rows"> & { rows: WireValue[][] })[] };

const encoder = new TextEncoder();
const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

class BlobList {
  readonly blobs: Uint8Array[] = [];
  length = 0;

  pack = (value: SqlValue): WireValue => {
    if (typeof value === "string" || value === null) return value;
    if (typeof value === "number") return Number.isFinite(value) ? value : { float: String(value) };
    if (typeof value === "bigint") return { integer: String(value) };
    const start = this.length;
    this.blobs.push(value);
    this.length += value.length;
    return { bytes: [start, this.length] };
  };
}

function unpackInPlace(values: WireValue[], blobs: Uint8Array): SqlValue[] {
  for (let index = 0; index < values.length; index++) {
    const value = values[index];
    if (typeof value !== "object" || value === null) continue;
    if ("integer" in value) (values as SqlValue[])[index] = BigInt(value.integer);
    else if ("float" in value) values[index] = Number(value.float);
    else (values as SqlValue[])[index] = blobs.slice(...value.bytes);
  }
  return values as SqlValue[];
}

function encodeMessage(flag: boolean, content: unknown, list: BlobList): Uint8Array<ArrayBuffer> {
  const text = encoder.encode(JSON.stringify(content));
  const message = new Uint8Array(HEADER_BYTES + text.length + list.length);
  message[0] = flag ? 1 : 0;
  new DataView(message.buffer).setUint32(1, text.length);
  message.set(text, HEADER_BYTES);
  let offset = HEADER_BYTES + text.length;
  for (const blob of list.blobs) {
    message.set(blob, offset);
    offset += blob.length;
  }
  return message;
}

function decodeMessage(message: Uint8Array): { content: unknown; blobs: Uint8Array } {
  const textEnd = HEADER_BYTES + new DataView(message.buffer, message.byteOffset).getUint32(1);
  const content: unknown = JSON.parse(decoder.decode(message.subarray(HEADER_BYTES, textEnd)));
  // A plain Uint8Array: Node's Buffer would hand out BLOBs that share its memory.
  return { content, blobs: new Uint8Array(message.buffer, message.byteOffset + textEnd, message.length - textEnd) };
}

export function encodeRequest({ action, database, commands }: DatabaseRequest): Uint8Array<ArrayBuffer> {
  const list = new BlobList();
  const wire = commands.map(({ sql, params = [] }) => ({ sql, params: params.map(list.pack) }));
  return encodeMessage(false, { action, database, commands: wire }, list);
}

export function decodeRequest(message: Uint8Array): DatabaseRequest {
  const { content, blobs } = decodeMessage(message);
  const request = content as DatabaseRequest;
  for (const { params } of request.commands) unpackInPlace(params as WireValue[], blobs);
  return request;
}

export function encodeResults(results: readonly StatementResult[], isInTransaction: boolean): Uint8Array<ArrayBuffer> {
  const list = new BlobList();
  const wire = results.map((result) => ({ ...result, rows: result.rows.map((values) => values.map(list.pack)) }));
  return encodeMessage(isInTransaction, { results: wire }, list);
}

export function encodeError(error: unknown, isInTransaction = false): Uint8Array<ArrayBuffer> {
  const { name = "Error", message = String(error), code } = (error ?? {}) as Partial<ErrorFacts>;
  return encodeMessage(isInTransaction, { error: { name, message, code } }, new BlobList());
}

/** Readable without decoding the reply: whether a transaction is open after it. */
export function isInTransactionAfter(reply: Uint8Array): boolean {
  return reply[0] === 1;
}

/** Throws the error that the reply carries. */
export function decodeResults(reply: Uint8Array): StatementResult[] {
  const { content, blobs } = decodeMessage(reply);
  const wire = content as WireReply;
  if ("error" in wire) throw createCodedError(wire.error);
  return wire.results.map((result) => ({ ...result, rows: result.rows.map((row) => unpackInPlace(row, blobs)) }));
}

export function createCodedError({ name, message, code }: ErrorFacts): Error {
  const error = new Error(message);
  Object.defineProperty(error, "name", { value: name, configurable: true, writable: true });
  return code === undefined ? error : Object.assign(error, { code });
}
