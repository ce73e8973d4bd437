/*
 * Draws the rows of the registration sheet onto a raster and returns it as a data URL with its
 * size. The raster needs its height up front, so the rows are measured in a first pass and drawn
 * in a second.
 */
import { FONTS } from "../../../printing/render/bitmap-font";
import { Raster, RECEIPT_BITMAP_WIDTH } from "../../../printing/render/raster";
import { buildTseTaxRegistrationRows, type TseTaxRegistrationRow } from "./registration-sheet";
import type { TseTaxRegistrationData } from "./tax-registration-data";

const LEFT_MARGIN = 12;
const TOP_MARGIN = 16;
const BOTTOM_MARGIN = 28;
const MIN_HEIGHT = 64;

export interface TseTaxRegistrationBitmap {
  dataUrl: string;
  width: number;
  height: number;
  rows: TseTaxRegistrationRow[];
}

/**
 * Both passes use this height; if they differed, the last rows could run past the bottom edge.
 */
function lineHeight({ font, doubleHeight }: TseTaxRegistrationRow): number {
  return FONTS[font].height * (doubleHeight ? 2 : 1);
}

/** The data sheet for the tax office as the receipt printer prints it. */
export function buildTseTaxRegistrationBitmap(
  data: TseTaxRegistrationData,
  { width = RECEIPT_BITMAP_WIDTH }: { width?: number } = {},
): TseTaxRegistrationBitmap {
  const rows = buildTseTaxRegistrationRows(data, { width });
  const contentHeight = rows.reduce((sum, row) => sum + lineHeight(row) + row.gapAfter, 0);
  // Without any rows this would be 16 + 0 + 28 = 44, which the minimum raises to 64.
  const height = Math.max(MIN_HEIGHT, TOP_MARGIN + contentHeight + BOTTOM_MARGIN);
  const raster = new Raster(width, height);
  let top = TOP_MARGIN;
  for (const row of rows) {
    // Text wider than the raster makes this negative. The left margin then takes over, so the
    // beginning stays visible and the end is cut off.
    const centredX = Math.floor((width - row.text.length * FONTS[row.font].width) / 2);
    raster.drawText(row.text, row.align === "center" ? Math.max(LEFT_MARGIN, centredX) : LEFT_MARGIN, top, row);
    top += lineHeight(row) + row.gapAfter;
  }
  return { dataUrl: raster.toDataUrl(), width, height, rows };
}
