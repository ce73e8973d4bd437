import { pbkdf2 } from "@noble/hashes/pbkdf2.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, hexToBytes, randomBytes } from "@noble/hashes/utils.js";
import { utf8ToBytes } from "../../base/bytes";

const MARKER = "pbkdf2-sha256";
/** New records only; each record names the count it was made with. */
const ITERATIONS = 100_000;
/** About a second. A record from elsewhere that asks for more matches nothing, as it would freeze the page. */
const MAX_ITERATIONS = 1_000_000;
const SALT_BYTES = 16;
const KEY_BYTES = 32;
const RECORD_PATTERN = new RegExp(
  `^${MARKER}\\$([1-9]\\d*)\\$([0-9a-f]{${SALT_BYTES * 2}})\\$([0-9a-f]{${KEY_BYTES * 2}})$`,
);

/** A one-way record of the trimmed PIN: marker, iterations, salt and derived key, joined by "$". */
export function hashAdminPin(pin: string): string {
  const salt = randomBytes(SALT_BYTES);
  return [MARKER, ITERATIONS, bytesToHex(salt), bytesToHex(deriveKey(pin, salt, ITERATIONS))].join("$");
}

export function isAdminPinRecord(stored: string): boolean {
  return RECORD_PATTERN.test(stored);
}

export function matchesAdminPinRecord(candidate: string, record: string): boolean {
  const [, iterations, salt, key] = RECORD_PATTERN.exec(record) ?? [];
  if (!salt || !key || !(Number(iterations) <= MAX_ITERATIONS)) return false;
  return areEqual(deriveKey(candidate, hexToBytes(salt), Number(iterations)), hexToBytes(key));
}

function deriveKey(pin: string, salt: Uint8Array, iterations: number): Uint8Array {
  return pbkdf2(sha256, utf8ToBytes(pin.trim()), salt, { c: iterations, dkLen: KEY_BYTES });
}

/** Takes the same time wherever the first difference lies. */
function areEqual(a: Uint8Array, b: Uint8Array): boolean {
  let difference = a.length ^ b.length;
  for (let index = 0; index < a.length; index++) difference |= (a[index] ?? 0) ^ (b[index] ?? 0);
  return difference === 0;
}
