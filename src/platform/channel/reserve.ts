/** For the sales of a moment, and for what SQLite moves from its log into the database meanwhile. */
export const RESERVE_BYTES = 8_000_000;
/**
 * Given up one by one. Other programs may take the room of the first while the TSE signs what was noted there, and the
 * signature must be stored all the same, or a cancellation.
 */
export const RESERVE_PARTS = 2;
const PART_BYTES = RESERVE_BYTES / RESERVE_PARTS;

export const sizeWithoutPart = (size: number): number => Math.max(0, Math.ceil(size / PART_BYTES) - 1) * PART_BYTES;

/** A write that fails with so much room has another reason. */
export const TRIAL_BYTES = 1_000_000;
const RANDOM_BYTES_AT_ONCE = 65_536;

/** Random, since some file systems pack what they store. */
export function makeFiller(size: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(size);
  for (let start = 0; start < bytes.length; start += RANDOM_BYTES_AT_ONCE) {
    crypto.getRandomValues(bytes.subarray(start, start + RANDOM_BYTES_AT_ONCE));
  }
  return bytes;
}
