import { buildRasterHeader, CENTRE, type Dots, FEED_AND_CUT } from "../../src/printing/escpos/raster";
import { buildEpsonPrintConfigBytes, type PrintTuning } from "../../src/printing/escpos/tuning";

/**
 * Comes before every job: a reset, the printer's word at every change, and no drawer pulses by bytes that can stand
 * anywhere. Those overtake waiting orders, so a picture must not follow before the printer has carried this out.
 */
export const PREPARATION = Uint8Array.of(0x1b, 0x40, 0x1d, 0x61, 0xff, 0x1d, 0x28, 0x44, 3, 0, 0x14, 1, 0);
/** Short pieces start the print early. */
const BAND_ROWS = 256;

export function buildPictureJob(
  { bytesPerRow, rowCount, bits }: Dots,
  cut: boolean,
  tuning: PrintTuning,
): Uint8Array[] {
  const job = [buildEpsonPrintConfigBytes(tuning), CENTRE];
  for (let top = 0; top < rowCount; top += BAND_ROWS) {
    const rows = Math.min(BAND_ROWS, rowCount - top);
    job.push(buildRasterHeader(bytesPerRow, rows), bits.subarray(top * bytesPerRow, (top + rows) * bytesPerRow));
  }
  return cut ? [...job, FEED_AND_CUT] : job;
}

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
