import { base64ToBytes } from "./bytes";

const BLOCK = /-----BEGIN ([A-Z ]+)-----([\s\S]*?)-----END \1-----/g;
/** An encrypted key has lines like "DEK-Info: …" before its base64. */
const hasHeaders = (body: string) => body.includes(":");

/** Certificates and keys lose their line breaks, or get blanks and quotation marks, when they are copied out of mails and files. */
export function repairPem(text: string): string {
  const blocks = [...text.matchAll(BLOCK)].map(([block, kind, body = ""]) => {
    if (hasHeaders(body)) return block;
    // A text out of a JSON file has its line breaks as two characters.
    const lines = body.replace(/\\[rn]|[^A-Za-z0-9+/=]/g, "").match(/.{1,64}/g) ?? [];
    return [`-----BEGIN ${kind}-----`, ...lines, `-----END ${kind}-----`].join("\n");
  });
  return blocks.join("\n") || text.trim();
}

/** Finds a text that was copied only in part: what it holds begins with its own length. */
export function isWholePem(text: string): boolean {
  const bodies = [...repairPem(text).matchAll(BLOCK)].map(([, , body = ""]) => body);
  return bodies.length > 0 && bodies.every((body) => hasHeaders(body) || isWholeDer(base64ToBytes(body)));
}

function isWholeDer(bytes: Uint8Array): boolean {
  const [tag, first = 0] = bytes;
  if (tag !== 0x30) return false;
  const lengthBytes = first < 0x80 ? 0 : first - 0x80;
  const length = lengthBytes ? bytes.slice(2, 2 + lengthBytes).reduce((sum, byte) => sum * 256 + byte, 0) : first;
  return bytes.length === 2 + lengthBytes + length;
}
