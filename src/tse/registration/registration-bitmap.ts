/*
 * Paints the rows of the tax registration sheet into a one-byte-per-pixel canvas and returns it as
 * a PNG data URL together with the rows. The rows are built first, since their heights and gaps
 * decide how tall the canvas must be; then they are drawn from top to bottom.
 */
import { fontAData, fontBData, grayscaleToDataUrl, INK, PAPER, RECEIPT_BITMAP_WIDTH, unicodeToCp437 } from "./bitmap";
import { buildTseTaxRegistrationRows, type TseTaxRegistrationRow } from "./registration-sheet";
import type { TseTaxRegistrationData } from "./tax-registration-data";

const LEFT_MARGIN = 12;
const TOP_MARGIN = 16;
const BOTTOM_MARGIN = 28;
const MIN_HEIGHT = 64;
const FONTS = {
  A: { data: fontAData, width: 12, height: 24 },
  B: { data: fontBData, width: 9, height: 16 },
};

export interface TseTaxRegistrationBitmap {
  dataUrl: string;
  width: number;
  height: number;
  rows: TseTaxRegistrationRow[];
}

interface Canvas {
  pixels: Uint8Array;
  width: number;
  height: number;
}

function lineHeight({ font, doubleHeight }: TseTaxRegistrationRow): number {
  return FONTS[font].height * (doubleHeight ? 2 : 1);
}

/**
 * Without the check on x, a pixel past the right edge would land at the start of the next line.
 */
function putInk({ pixels, width, height }: Canvas, x: number, y: number): void {
  if (x >= 0 && x < width && y >= 0 && y < height) pixels[y * width + x] = INK;
}

function drawRow(canvas: Canvas, row: TseTaxRegistrationRow, top: number): void {
  const font = FONTS[row.font];
  const scale = row.doubleHeight ? 2 : 1;
  // Ten characters of font A on 576 pixels start at (576 - 120) / 2 = 228. Text wider than the
  // canvas gives a negative number, so the left margin takes over.
  const centredX = Math.floor((canvas.width - row.text.length * font.width) / 2);
  let x = row.align === "center" ? Math.max(LEFT_MARGIN, centredX) : LEFT_MARGIN;
  for (let index = 0; index < row.text.length; index++, x += font.width) {
    const glyph = unicodeToCp437(row.text.charCodeAt(index)) * font.height * 2;
    for (let line = 0; line < lineHeight(row); line++) {
      const at = glyph + 2 * Math.floor(line / scale);
      const word = ((font.data[at] ?? 0) << 8) | (font.data[at + 1] ?? 0);
      for (let column = 0; column < font.width; column++) {
        if (!(word & (0x8000 >> column))) continue;
        putInk(canvas, x + column, top + line);
        // Bold widens strokes by one pixel but leaves the advance per character unchanged.
        if (row.bold) putInk(canvas, x + column + 1, top + line);
      }
    }
  }
}

/** The data sheet for the tax office as the receipt printer prints it. */
export function buildTseTaxRegistrationBitmap(
  data: TseTaxRegistrationData,
  { width = RECEIPT_BITMAP_WIDTH }: { width?: number } = {},
): TseTaxRegistrationBitmap {
  const rows = buildTseTaxRegistrationRows(data, { width });
  const contentHeight = rows.reduce((sum, row) => sum + lineHeight(row) + row.gapAfter, 0);
  // Must add up the same heights and gaps as the loop below, or rows would be cut off. Without
  // rows 16 + 0 + 28 = 44, so the minimum of 64 applies.
  const height = Math.max(MIN_HEIGHT, TOP_MARGIN + contentHeight + BOTTOM_MARGIN);
  const canvas = { pixels: new Uint8Array(width * height).fill(PAPER), width, height };
  let top = TOP_MARGIN;
  for (const row of rows) {
    drawRow(canvas, row, top);
    top += lineHeight(row) + row.gapAfter;
  }
  return { dataUrl: grayscaleToDataUrl(canvas.pixels, width, height), width, height, rows };
}
