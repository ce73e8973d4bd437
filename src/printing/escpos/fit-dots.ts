import type { PixelSource } from "../render/png-canvas";
import { type Dots, toDots, WHITE } from "./raster";

const BLACK = 0xff000000;

/** Printers of this family have coarser dots: a picture as wide as the paper elsewhere would lose its right edge. */
export function getDotsPerLine(model: string): number {
  return /^TM-T88/i.test(model) ? 512 : 576;
}

/** Narrows black and white dots. A new dot is black when at least half of what it covers is. */
export function fitDots(dots: Dots, width: number): Dots {
  const oldWidth = dots.bytesPerRow * 8;
  if (oldWidth <= width) return dots;
  const scale = oldWidth / width;
  const rowCount = Math.round(dots.rowCount / scale);
  const bytesPerRow = Math.ceil(width / 8);
  const bits = new Uint8Array(bytesPerRow * rowCount);
  const isBlack = (column: number, row: number) =>
    row < dots.rowCount && (dots.bits[row * dots.bytesPerRow + (column >> 3)]! & (0x80 >> (column & 7))) !== 0;
  for (let row = 0; row < rowCount; row++) {
    for (let column = 0; column < width; column++) {
      let black = 0;
      for (const [oldRow, height] of splitRange(row * scale, (row + 1) * scale)) {
        for (const [oldColumn, part] of splitRange(column * scale, (column + 1) * scale)) {
          if (isBlack(oldColumn, oldRow)) black += part * height;
        }
      }
      if (black * 2 >= scale * scale) bits[row * bytesPerRow + (column >> 3)]! |= 0x80 >> (column & 7);
    }
  }
  return { bytesPerRow, rowCount, bits };
}

/** The whole steps that a range touches, each with the length that lies in it. */
function splitRange(from: number, to: number): [step: number, length: number][] {
  const parts: [number, number][] = [];
  for (let step = Math.floor(from); step < to; step++)
    parts.push([step, Math.min(step + 1, to) - Math.max(step, from)]);
  return parts;
}

/** The same for whoever wants pixels. */
export function fitPicture(picture: PixelSource, width: number): PixelSource {
  if (picture.width <= width) return picture;
  const { bytesPerRow, rowCount, bits } = fitDots(toDots(picture), width);
  const pixels = new Uint32Array(width * rowCount).fill(WHITE);
  for (let pixel = 0; pixel < pixels.length; pixel++) {
    const column = pixel % width;
    const byte = bits[Math.floor(pixel / width) * bytesPerRow + (column >> 3)]!;
    if (byte & (0x80 >> (column & 7))) pixels[pixel] = BLACK;
  }
  const data = new Uint8ClampedArray(pixels.buffer);
  return { width, height: rowCount, getContext: () => ({ getImageData: () => ({ width, height: rowCount, data }) }) };
}
