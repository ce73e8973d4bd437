/** Splits what a till sends into ESC/POS commands. What a receipt printer might guess at is an error of the till here. */

export interface Command {
  /** The bytes that name it, as hexadecimal digits. */
  name: string;
  /** Whole, with its name. */
  bytes: Buffer;
}

const INCOMPLETE = Number.POSITIVE_INFINITY;

function readWord(bytes: Buffer, at: number): number {
  return at + 2 <= bytes.length ? bytes.readUInt16LE(at) : INCOMPLETE;
}

/** Whole lengths in bytes, by name. */
const LENGTHS: Record<string, number | ((bytes: Buffer) => number)> = {
  "0a": 1,
  "1b40": 2,
  "1b61": 3,
  "1b64": 3,
  "1b70": 5,
  "1d61": 3,
  "1d72": 3,
  "1d49": 3,
  "1004": 3,
  "1005": 3,
  "101401": 5,
  "1d56": (bytes) => (bytes.length < 3 ? INCOMPLETE : bytes[2]! >= 0x41 ? 4 : 3),
  "1d7630": (bytes) => 8 + readWord(bytes, 4) * readWord(bytes, 6),
  "1d284b": (bytes) => 5 + readWord(bytes, 3),
  "1d2844": (bytes) => 5 + readWord(bytes, 3),
  "1d2848": (bytes) => 5 + readWord(bytes, 3),
  "1d284c": (bytes) => 5 + readWord(bytes, 3),
};

/** Undefined while the command is incomplete. */
export function readCommand(bytes: Buffer): Command | undefined {
  const start = bytes.subarray(0, 3).toString("hex");
  const name = Object.keys(LENGTHS).find((each) => start.startsWith(each));
  if (!name) {
    if (Object.keys(LENGTHS).some((each) => each.startsWith(start))) return undefined;
    throw new Error(`Unknown command ${bytes.subarray(0, 8).toString("hex")}`);
  }
  const rule = LENGTHS[name]!;
  const length = typeof rule === "number" ? rule : rule(bytes);
  return length <= bytes.length ? { name, bytes: bytes.subarray(0, length) } : undefined;
}

/** Finds the commands that a printer carries out at once, wherever they stand, pictures included. */
export function createRealtimeScanner(onCommand: (bytes: Buffer) => void): (chunk: Buffer) => void {
  let tail: Buffer = Buffer.alloc(0);
  return (chunk) => {
    const bytes = Buffer.concat([tail, chunk]);
    let at = 0;
    while (at < bytes.length) {
      if (bytes[at] !== 0x10) {
        at++;
        continue;
      }
      const length = { 4: 3, 5: 3, 20: 5 }[bytes[at + 1] ?? 0];
      if (bytes.length < at + (length ?? 2)) break;
      if (length) onCommand(bytes.subarray(at, at + length));
      at += length ?? 1;
    }
    tail = bytes.subarray(at);
  };
}
