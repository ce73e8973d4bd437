import type { PixelSource } from "../render/png-canvas";

export const SHOWROOM_ESCPOS_MAX_HEIGHT = 2800;

/**
 * Opaque white has four equal bytes, so the comparison with a 32-bit word holds in either byte
 * order.
 */
export const WHITE = 0xffffffff;
const WHITE_FROM_LUMINANCE = 160;
const RESET = [0x1b, 0x40];
export const CENTRE = Uint8Array.of(0x1b, 0x61, 1);
export const DRAWER_PULSE = Uint8Array.of(0x1b, 0x70, 0, 0x19, 0xfa);
export const FEED_AND_CUT = Uint8Array.of(0x1d, 0x56, 0x42, 0);

/** One bit for each dot, the leftmost highest; 1 is black. Every row begins with a new byte. */
export interface Dots {
  bytesPerRow: number;
  rowCount: number;
  bits: Uint8Array;
}

/** A plain threshold: dithering would blur the QR code. */
export function toDots(image: PixelSource, maxRows = Number.POSITIVE_INFINITY): Dots {
  // A missing or unreadable size becomes 0 and is refused below, before any buffer is made.
  const width = Math.trunc(Number(image.width) || 0);
  const height = Math.trunc(Number(image.height) || 0);
  if (width <= 0 || height <= 0) throw new Error("Invalid receipt image dimensions for ESC/POS printing");
  const rowCount = Math.min(height, maxRows);
  const pixels = image.getContext("2d")?.getImageData(0, 0, width, rowCount).data;
  if (!pixels) throw new Error("Canvas 2D context unavailable for ESC/POS rasterizing");
  if (pixels.length < width * rowCount * 4) {
    throw new Error("Failed to read receipt pixel buffer for ESC/POS printing");
  }
  // A width of 570 needs 72 bytes; the six bits left over in each row stay 0 and print white.
  const bytesPerRow = Math.ceil(width / 8);
  const bits = new Uint8Array(bytesPerRow * rowCount);
  // Most of a receipt is white; passing over it whole pixels at a time halves the time of long ones.
  const { buffer, byteOffset } = pixels.byteOffset % 4 === 0 ? pixels : pixels.slice();
  // A 32-bit view must begin at a multiple of four, which is why pixels at an odd offset are
  // copied first.
  const colors = new Uint32Array(buffer, byteOffset, width * rowCount);
  for (let row = 0, pixel = 0; row < rowCount; row++) {
    for (let column = 0; column < width; column++, pixel++) {
      if (colors[pixel] === WHITE) continue;
      const at = pixel * 4;
      if (isBlack(pixels[at]!, pixels[at + 1]!, pixels[at + 2]!, pixels[at + 3]!)) {
        // Column 10 lands in byte 1 under the mask 0x20, the third bit from the left.
        bits[row * bytesPerRow + (column >> 3)]! |= 0x80 >> (column & 7);
      }
    }
  }
  return { bytesPerRow, rowCount, bits };
}

/** Seen on white paper. */
function isBlack(red: number, green: number, blue: number, alpha: number): boolean {
  if (alpha === 0) return false;
  const luminance = 0.299 * red + 0.587 * green + 0.114 * blue;
  // The paper shines through by what alpha lacks: black with alpha 128 gives 127 and prints, with
  // alpha 90 it gives 165 and stays white.
  return (luminance * alpha + 255 * (255 - alpha)) / 255 < WHITE_FROM_LUMINANCE;
}

export function buildRasterHeader(bytesPerRow: number, rowCount: number): Uint8Array {
  // Low byte first: 2800 rows become 240 and 10. Both numbers must stay below 65536 to fit their
  // two bytes.
  return Uint8Array.of(0x1d, 0x76, 0x30, 0, bytesPerRow & 255, bytesPerRow >> 8, rowCount & 255, rowCount >> 8);
}

export interface EscPosOptions {
  cut?: boolean;
  pulseDrawer?: boolean;
  maxHeight?: number;
}

/** A whole job for the showroom's printer. */
export function encodeCanvasToEscPosBytes(image: PixelSource, options: EscPosOptions = {}): Uint8Array {
  const { cut = true, pulseDrawer = false, maxHeight } = options;
  // Missing, 0 or unreadable means the default height, and a negative value ends at one row. Rows
  // below the limit are not printed.
  const limit = Math.max(1, Math.trunc(Number(maxHeight) || SHOWROOM_ESCPOS_MAX_HEIGHT));
  const { bytesPerRow, rowCount, bits } = toDots(image, limit);
  return joinBytes([
    RESET,
    CENTRE,
    buildRasterHeader(bytesPerRow, rowCount),
    bits,
    pulseDrawer ? DRAWER_PULSE : [],
    cut ? FEED_AND_CUT : [],
  ]);
}

export function buildEscPosCutBytes({ pulseDrawer = false } = {}): Uint8Array {
  return joinBytes([RESET, pulseDrawer ? DRAWER_PULSE : [], FEED_AND_CUT]);
}

function joinBytes(parts: ArrayLike<number>[]): Uint8Array {
  const joined = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length;
  }
  return joined;
}
