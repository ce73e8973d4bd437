/** The piece of shared memory through which a reply reaches a page that waits for it without returning to its event loop. */

const STATE = 0;
const TOTAL_BYTES = 1;
const HEADER_BYTES = 8;
const PART_BYTES = 1024 * 1024;

const EMPTY = 0;
const PART_READY = 1;

/** How long the worker waits for the page to fetch one part; a page that gave up never will. */
const FETCH_LIMIT_MS = 5000;

export function createSharedReply(): SharedArrayBuffer {
  return new SharedArrayBuffer(HEADER_BYTES + PART_BYTES);
}

/** Worker's side. Replies larger than the buffer travel in parts. */
export function writeSharedReply(buffer: SharedArrayBuffer, reply: Uint8Array): void {
  const header = new Int32Array(buffer, 0, 2);
  const data = new Uint8Array(buffer, HEADER_BYTES);
  header[TOTAL_BYTES] = reply.length;
  for (let offset = 0; offset < reply.length; offset += PART_BYTES) {
    if (Atomics.wait(header, STATE, PART_READY, FETCH_LIMIT_MS) === "timed-out") return;
    data.set(reply.subarray(offset, offset + PART_BYTES));
    Atomics.store(header, STATE, PART_READY);
  }
}

/** Page's side: spins until the whole reply is there; undefined when the worker let a part wait past the limit. */
export function readSharedReply(buffer: SharedArrayBuffer, limitMs: number): Uint8Array | undefined {
  const header = new Int32Array(buffer, 0, 2);
  const data = new Uint8Array(buffer, HEADER_BYTES);
  let reply: Uint8Array | undefined;
  let offset = 0;
  do {
    if (!spinUntilReady(header, limitMs)) return undefined;
    reply ??= new Uint8Array(header[TOTAL_BYTES]!);
    reply.set(data.subarray(0, Math.min(PART_BYTES, reply.length - offset)), offset);
    offset += PART_BYTES;
    Atomics.store(header, STATE, EMPTY);
    Atomics.notify(header, STATE);
  } while (offset < reply.length);
  return reply;
}

function spinUntilReady(header: Int32Array, limitMs: number): boolean {
  const deadline = performance.now() + limitMs;
  while (Atomics.load(header, STATE) !== PART_READY) {
    if (performance.now() > deadline) return false;
  }
  return true;
}
