const BYTES_PER_TURN = 4_000_000;

/** Counts the bytes that pass, and lets other work in after each few megabytes. */
export function createTurns(): (byteCount: number) => Promise<void> | undefined {
  let passed = 0;
  return (byteCount) => {
    passed += byteCount;
    if (passed < BYTES_PER_TURN) return undefined;
    passed = 0;
    return new Promise((resolve) => setTimeout(resolve, 0));
  };
}

/** Copying hundreds of megabytes at once would hold up a page, or the host with its database. */
export async function joinBytes(parts: readonly Uint8Array[]): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  const takeTurn = createTurns();
  let length = 0;
  for (const part of parts) {
    bytes.set(part, length);
    length += part.length;
    await takeTurn(part.length);
  }
  return bytes;
}
