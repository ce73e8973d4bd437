import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { base64ToBytes, bytesToBase64 } from "../storage/bytes";

/** Archives reach hundreds of megabytes: they are worked on in slices, between which the page can draw and sell. */
const SLICE_BYTES = 3 * 256 * 1024;
const SLICE_CHARACTERS = 4 * 256 * 1024;
const BLOCK_BYTES = 512;

export interface ArchiveChunks {
  tarExportSize: number;
  chunks: string[];
}

export class IncompleteArchiveError extends Error {
  override readonly name = "IncompleteArchiveError";
}

function letPageWork(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, 0));
}

/** Each chunk carries its own padding, so the texts can't be joined before decoding. */
async function* decodeChunks(chunks: readonly string[]): AsyncGenerator<Uint8Array> {
  let charactersSincePause = 0;
  for (const chunk of chunks) {
    const text = chunk.length > SLICE_CHARACTERS ? chunk.replace(/\s+/g, "") : chunk;
    for (let start = 0; start < text.length; start += SLICE_CHARACTERS) {
      const slice = text.slice(start, start + SLICE_CHARACTERS);
      yield base64ToBytes(slice);
      charactersSincePause += slice.length;
      if (charactersSincePause < SLICE_CHARACTERS) continue;
      charactersSincePause = 0;
      await letPageWork();
    }
  }
}

export async function combineBase64Chunks(
  chunks: readonly string[],
): Promise<{ byteLength: number; base64: string; sha256: string }> {
  const parts: Uint8Array[] = [];
  const hash = sha256.create();
  for await (const part of decodeChunks(chunks)) {
    parts.push(part);
    hash.update(part);
  }
  const bytes = joinBytes(parts);
  const texts: string[] = [];
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    texts.push(bytesToBase64(bytes.subarray(start, start + SLICE_BYTES)));
    await letPageWork();
  }
  return { byteLength: bytes.length, base64: texts.join(""), sha256: bytesToHex(hash.digest()) };
}

function joinBytes(parts: readonly Uint8Array[]): Uint8Array {
  const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let offset = 0;
  for (const part of parts) {
    bytes.set(part, offset);
    offset += part.length;
  }
  return bytes;
}

/** Fails unless the chunks are one whole TAR archive: an error page or half an export must not pass for tax records. */
export async function requireCompleteTar({ chunks, tarExportSize }: ArchiveChunks): Promise<void> {
  const reader = createTarReader();
  for await (const part of decodeChunks(chunks)) reader.read(part);
  reader.finish(tarExportSize);
}

function createTarReader() {
  let rest: Uint8Array = new Uint8Array();
  let bytesToSkip = 0;
  let byteCount = 0;
  let entryCount = 0;
  let hasEndMarker = false;

  function readBlock(block: Uint8Array): void {
    if (block.every((byte) => byte === 0)) {
      hasEndMarker = true;
      return;
    }
    const size = readEntrySize(block);
    if (size === null) throw new IncompleteArchiveError("The TSE sent no TAR archive");
    entryCount++;
    bytesToSkip = Math.ceil(size / BLOCK_BYTES) * BLOCK_BYTES;
  }

  return {
    read(part: Uint8Array): void {
      byteCount += part.length;
      if (hasEndMarker) return;
      let data = rest.length ? joinBytes([rest, part]) : part;
      while (!hasEndMarker) {
        const skipped = Math.min(bytesToSkip, data.length);
        bytesToSkip -= skipped;
        data = data.subarray(skipped);
        if (bytesToSkip > 0 || data.length < BLOCK_BYTES) break;
        readBlock(data.subarray(0, BLOCK_BYTES));
        data = data.subarray(BLOCK_BYTES);
      }
      rest = data;
    },
    finish(announcedSize: number): void {
      if (entryCount === 0) throw new IncompleteArchiveError("The TSE sent no TAR archive");
      // Some writers leave the end marker out; then only the announced size tells that nothing is missing.
      const isWhole = hasEndMarker || (announcedSize > 0 && byteCount >= announcedSize);
      if (bytesToSkip > 0 || (!hasEndMarker && rest.length > 0) || !isWhole) {
        throw new IncompleteArchiveError("The TSE archive is incomplete");
      }
    },
  };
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
