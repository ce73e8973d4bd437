export function normalizeBase64(text: string): string | null {
  const bare = text
    .replace(/-----(BEGIN|END) [^-]*-----/g, "")
    .replace(/\s+/g, "")
    .replaceAll("-", "+")
    .replaceAll("_", "/");
  if (bare.length % 4 === 1) return null;
  const padded = bare.padEnd(Math.ceil(bare.length / 4) * 4, "=");
  return /^[A-Za-z0-9+/]*={0,2}$/.test(padded) ? padded : null;
}

/** Unlike the lenient decoder of the storage layer it gives nothing when any character is wrong. */
export function decodeStrictBase64(text: string): Uint8Array {
  const base64 = normalizeBase64(text);
  if (!base64) return new Uint8Array();
  try {
    return Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  } catch {
    return new Uint8Array();
  }
}
