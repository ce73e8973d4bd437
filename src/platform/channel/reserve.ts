/** For the sales of a moment, and for what SQLite moves from its log into the database meanwhile. */
export const RESERVE_BYTES = 8_000_000;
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
