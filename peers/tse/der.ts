/** Just enough DER to write log messages and certificates. */

export function encodeElement(tag: number, ...contents: Uint8Array[]): Buffer {
  const content = Buffer.concat(contents);
  return Buffer.concat([Buffer.from([tag]), encodeLength(content.length), content]);
}

/**
 * Lengths below 128 fit in one byte. Longer ones start with 0x80 plus the count of length bytes:
 * 300 is hex 12c and becomes 82 01 2c.
 */
function encodeLength(length: number): Buffer {
  if (length < 0x80) return Buffer.from([length]);
  const bytes = encodeUnsigned(length);
  return Buffer.concat([Buffer.from([0x80 | bytes.length]), bytes]);
}

/**
 * Pads to an even number of hex digits, since Buffer.from drops a lone last digit: 1 becomes 01,
 * and 0 still yields one byte.
 */
function encodeUnsigned(value: number): Buffer {
  const hex = value.toString(16);
  return Buffer.from(hex.padStart(hex.length + (hex.length % 2), "0"), "hex");
}

/** Whole numbers from 0; a leading zero byte keeps the highest bit from reading as a sign. */
export function encodeInteger(value: number, tag = 0x02): Buffer {
  const bytes = encodeUnsigned(value);
  return encodeElement(tag, (bytes[0] ?? 0) >= 0x80 ? Buffer.concat([Buffer.from([0]), bytes]) : bytes);
}

export function encodeOid(oid: string): Buffer {
  // The first two arcs share one number: 1.2 becomes 42.
  const [first = 0, second = 0, ...rest] = oid.split(".").map(Number);
  const bytes = [first * 40 + second, ...rest].flatMap((arc) => {
    const digits = [arc & 0x7f];
    // Seven bits a byte, with the high bit set on all but the last: 840 becomes 86 48.
    for (let left = arc >> 7; left > 0; left >>= 7) digits.unshift((left & 0x7f) | 0x80);
    return digits;
  });
  return encodeElement(0x06, Buffer.from(bytes));
}

export function encodeText(text: string, tag = 0x0c): Buffer {
  return encodeElement(tag, Buffer.from(text, "utf8"));
}
