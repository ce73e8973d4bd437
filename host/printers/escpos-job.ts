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
