import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";

const BASE64_ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
/** `String.fromCharCode` takes its bytes as arguments, of which engines allow only so many. */
const CHARACTERS_PER_CALL = 0x8000;

const encoder = new TextEncoder();
const decoder = new TextDecoder();

export function utf8ToBytes(text?: string | null): Uint8Array {
  return encoder.encode(text ?? "");
}

export function bytesToUtf8(bytes: Uint8Array): string {
  return decoder.decode(bytes);
}

export function bytesToBase64(bytes: Uint8Array): string {
  let binary = "";
  for (let start = 0; start < bytes.length; start += CHARACTERS_PER_CALL) {
    binary += String.fromCharCode(...bytes.subarray(start, start + CHARACTERS_PER_CALL));
  }
  return btoa(binary);
}

/** Never fails: what can't be decoded ends or shortens the result. */
export function base64ToBytes(base64?: string | null): Uint8Array {
  const text = (base64 ?? "").replace(/\s+/g, "").replaceAll("-", "+").replaceAll("_", "/");
  try {
    const binary = atob(text);
    const bytes = new Uint8Array(binary.length);
    for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index);
    return bytes;
  } catch {
    return decodeDamagedBase64(text);
  }
}

function decodeDamagedBase64(text: string): Uint8Array {
  const bytes: number[] = [];
  const valueAt = (index: number) => (index < text.length ? BASE64_ALPHABET.indexOf(text.charAt(index)) : -1);
  for (let start = 0; start < text.length; start += 4) {
    const first = valueAt(start);
    const second = valueAt(start + 1);
    const third = valueAt(start + 2);
    const fourth = valueAt(start + 3);
    if (first < 0 || second < 0) break;
    bytes.push((first << 2) | (second >> 4));
    if (third < 0) continue;
    bytes.push(((second & 15) << 4) | (third >> 2));
    if (fourth >= 0) bytes.push(((third & 3) << 6) | fourth);
  }
  return Uint8Array.from(bytes);
}

export function base64ToHex(base64?: string | null): string {
  return bytesToHex(base64ToBytes(base64)).toUpperCase();
}

export function base64ToUtf8(base64?: string | null): string {
  return bytesToUtf8(base64ToBytes(base64));
}

export function utf8ToBase64(text?: string | null): string {
  return bytesToBase64(utf8ToBytes(text));
}

export function sha256Bytes(data: Uint8Array | string): Uint8Array {
  return sha256(typeof data === "string" ? utf8ToBytes(data) : data);
}

export function computeEpsonAuthHash(challenge?: string | null, secretKey?: string | null): string {
  return bytesToBase64(sha256Bytes(`${challenge ?? ""}${secretKey ?? ""}`));
}
