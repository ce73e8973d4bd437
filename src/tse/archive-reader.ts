import { bytesToHex } from "@noble/hashes/utils.js";
import { sha256Bytes } from "../base/bytes";
import { joinBytes } from "../base/join-bytes";
import { readArchiveAnswer } from "./archive-answer";

const BLOCK_BYTES = 512;

export interface TseArchive {
  bytes: Uint8Array;
  tarSha256: string;
}

/** What a TSE sent: the cloud's JSON text, or a printer's parts with the size that it announced. */
export type ArchiveSource = { json: Uint8Array } | { parts: Uint8Array[]; tarExportSize: number };

export class IncompleteArchiveError extends Error {
  override readonly name = "IncompleteArchiveError";
}

/**
 * Fails unless the source is one whole TAR archive: an error page or half an export must not pass for tax records.
 * A large one takes seconds, so the page calls it through `archive-thread`.
 */
export async function readArchive(source: ArchiveSource): Promise<TseArchive> {
  const { bytes, tarExportSize } =
    "json" in source ? decodeAnswer(source.json) : { ...source, bytes: await joinBytes(source.parts) };
  requireCompleteTar(bytes, tarExportSize);
  return { bytes, tarSha256: bytesToHex(sha256Bytes(bytes)) };
}

/** Writes over the answer, to need no second room of its size: the bytes are fewer than the characters before them. */
function decodeAnswer(json: Uint8Array) {
  const { texts, tarExportSize } = readArchiveAnswer(json);
  let length = 0;
  for (const text of texts) length = decodeBase64(text, json, length);
  return { bytes: json.subarray(0, length), tarExportSize };
}

const ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
const SPACE = 64;
const END = 65;
const VALUES = Uint8Array.from({ length: 256 }, (_, code) => {
  const character = String.fromCharCode(code);
  if (/\s/.test(character)) return SPACE;
  const value = ALPHABET.indexOf(character);
  return value < 0 ? END : value;
});

/** Ends at the padding, or at what is no base64. Answers where the bytes end. */
function decodeBase64(text: Uint8Array, target: Uint8Array, start: number): number {
  let end = start;
  let bits = 0;
  let bitCount = 0;
  for (let at = 0; at < text.length; at++) {
    const value = VALUES[text[at]!]!;
    if (value === SPACE) continue;
    if (value === END) break;
    bits = (bits << 6) | value;
    bitCount += 6;
    if (bitCount < 8) continue;
    bitCount -= 8;
    target[end++] = bits >> bitCount;
  }
  return end;
}

function requireCompleteTar(bytes: Uint8Array, announcedSize: number): void {
  let hasEndMarker = false;
  let next = 0;
  while (!hasEndMarker && next + BLOCK_BYTES <= bytes.length) {
    const block = bytes.subarray(next, next + BLOCK_BYTES);
    hasEndMarker = block.every((byte) => byte === 0);
    const size = hasEndMarker ? 0 : readEntrySize(block);
    if (size === null) throw new IncompleteArchiveError("The TSE sent no TAR archive");
    if (!hasEndMarker) next += BLOCK_BYTES + Math.ceil(size / BLOCK_BYTES) * BLOCK_BYTES;
  }
  if (next === 0) throw new IncompleteArchiveError("The TSE sent no TAR archive");
  // Some writers leave the end marker out; then only the announced size tells that nothing is missing.
  const isWhole = next === bytes.length && announcedSize > 0 && bytes.length >= announcedSize;
  if (!hasEndMarker && !isWhole) throw new IncompleteArchiveError("The TSE archive is incomplete");
}

/** Size of the entry that a header block announces; null when its checksum says that it is no header. */
function readEntrySize(header: Uint8Array): number | null {
  const readOctal = (start: number, length: number) => {
    const text = String.fromCharCode(...header.subarray(start, start + length)).replace(/\0.*$/s, "");
    return /^\s*[0-7]+\s*$/.test(text) ? Number.parseInt(text, 8) : null;
  };
  let sum = 8 * 0x20;
  for (const [index, byte] of header.entries()) if (index < 148 || index >= 156) sum += byte;
  if (readOctal(148, 8) !== sum) return null;
  const firstSizeByte = header[124] ?? 0;
  if (firstSizeByte < 0x80) return readOctal(124, 12);
  // Sizes beyond 8 GiB stand as a binary number behind the marked first byte.
  return header.subarray(125, 136).reduce((size, byte) => size * 256 + byte, firstSizeByte & 0x7f);
}
