/**
 * Packs files into a ustar archive in memory, each as a header block followed by its content, and
 * ends with two zero blocks.
 */
const BLOCK_BYTES = 512;

export function buildTar(files: readonly { name: string; content: Uint8Array }[], modifiedSeconds = 0): Buffer {
  const blocks = files.flatMap(({ name, content }) => {
    // The outer remainder matters for full blocks: 513 bytes get 511 of padding, 512 get none.
    const padding = (BLOCK_BYTES - (content.length % BLOCK_BYTES)) % BLOCK_BYTES;
    return [buildHeader(name, content.length, modifiedSeconds), content, Buffer.alloc(padding)];
  });
  return Buffer.concat([...blocks, Buffer.alloc(2 * BLOCK_BYTES)]);
}

function buildHeader(name: string, size: number, modifiedSeconds: number): Buffer {
  const header = Buffer.alloc(BLOCK_BYTES);
  const writeOctal = (value: number, offset: number, digits: number) =>
    header.write(value.toString(8).padStart(digits, "0"), offset);
  header.write(name, 0, 100);
  writeOctal(0o600, 100, 7);
  writeOctal(0, 108, 7);
  writeOctal(0, 116, 7);
  writeOctal(size, 124, 11);
  writeOctal(modifiedSeconds, 136, 11);
  // The checksum counts its own field as eight spaces, so they must be written before summing.
  header.write("        ", 148);
  header.write("0", 156);
  header.write("ustar\x0000", 257, "latin1");
  writeOctal(
    header.reduce((sum, byte) => sum + byte, 0),
    148,
    6,
  );
  header.write("\0 ", 154, "latin1");
  return header;
}
