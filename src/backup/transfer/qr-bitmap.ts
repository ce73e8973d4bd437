import { create, type QRCodeErrorCorrectionLevel } from "qrcode";
import { t } from "../../i18n";
import { FONTS } from "../../printing/render/bitmap-font";
import { Raster } from "../../printing/render/raster";
import { wrapText } from "../../printing/text/wrap-text";

/** White modules that readers need around the code. */
const MIN_QUIET_ZONE = 4;
const MIN_MODULE_PX = 3;
const DEFAULT_MODULE_PX = 4;
const CAPTION_MARGIN = 12;
const CAPTION_LINE_GAP = 4;
const CAPTION_FONT = { font: "A", bold: false, doubleHeight: false } as const;
const { width: LETTER_WIDTH, height: LETTER_HEIGHT } = FONTS[CAPTION_FONT.font];

export interface QrCodeModules {
  /** Of a side. */
  size: number;
  get(row: number, column: number): boolean;
}

export interface SettingsQrBitmapOptions {
  quietZoneModules?: number;
  /** CSS pixels of a module, unless `maxCssSize` decides. */
  moduleScale?: number;
  /** Of the code with its quiet zone. A code that needs more gets it, or nobody could read it. */
  maxCssSize?: number;
  /** Bitmap pixels per CSS pixel. */
  pixelRatio?: number;
  caption?: string;
  /** The bitmap is at least as wide, with the code in its middle. */
  canvasWidth?: number;
  padTop?: number;
  padBottom?: number;
}

export interface SettingsQrBitmap {
  /** PNG. */
  dataUrl: string;
  cssWidth: number;
  cssHeight: number;
  bitmapWidth: number;
  bitmapHeight: number;
}

/** Throws when the text is longer than any code. */
export function createQrCodeModules(
  text: string,
  { errorCorrectionLevel }: { errorCorrectionLevel: QRCodeErrorCorrectionLevel },
): QrCodeModules {
  try {
    const { modules } = create(text, { errorCorrectionLevel });
    return { size: modules.size, get: (row, column) => Boolean(modules.get(row, column)) };
  } catch (cause) {
    throw new Error(t("importExport.qrTooLarge"), { cause });
  }
}

export function buildSettingsQrBitmap(text: string, options: SettingsQrBitmapOptions = {}): SettingsQrBitmap {
  const { maxCssSize = 0, canvasWidth = 0, padTop = 0, padBottom = 0 } = options;
  // Much has to fit in, and a screen or fresh paper is clean.
  const modules = createQrCodeModules(text, { errorCorrectionLevel: "L" });
  const quietZone = Math.max(MIN_QUIET_ZONE, options.quietZoneModules || MIN_QUIET_ZONE);
  const side = modules.size + 2 * quietZone;
  const wantedPx = maxCssSize > 0 ? Math.floor(maxCssSize / side) : options.moduleScale || DEFAULT_MODULE_PX;
  const cssModulePx = Math.max(MIN_MODULE_PX, wantedPx);
  const modulePx = cssModulePx * Math.max(1, Math.round(options.pixelRatio || globalThis.devicePixelRatio || 1));

  const codeWidth = side * modulePx;
  const caption = wrapCaptionText(options.caption, Math.max(1, Math.floor((codeWidth - 16) / LETTER_WIDTH)));
  const width = Math.max(codeWidth, canvasWidth);
  const left = Math.floor((width - codeWidth) / 2);
  const raster = new Raster(width, padTop + codeWidth + measureCaption(caption) + padBottom);
  for (let row = 0; row < modules.size; row++) {
    for (let column = 0; column < modules.size; column++) {
      if (!modules.get(row, column)) continue;
      const [x, y] = [column, row].map((position) => (quietZone + position) * modulePx);
      raster.fillRectangle(left + x!, padTop + y!, modulePx, modulePx);
    }
  }
  caption.forEach((line, index) => {
    const x = left + Math.max(0, Math.floor((codeWidth - line.length * LETTER_WIDTH) / 2));
    const y = padTop + codeWidth + CAPTION_MARGIN + index * (LETTER_HEIGHT + CAPTION_LINE_GAP);
    raster.drawText(line, x, y, CAPTION_FONT);
  });

  const cssWidth = side * cssModulePx;
  return {
    dataUrl: raster.toDataUrl(),
    cssWidth,
    cssHeight: Math.round((raster.height / raster.width) * cssWidth),
    bitmapWidth: raster.width,
    bitmapHeight: raster.height,
  };
}

function measureCaption({ length }: readonly string[]): number {
  if (length === 0) return 0;
  return 2 * CAPTION_MARGIN + length * LETTER_HEIGHT + (length - 1) * CAPTION_LINE_GAP;
}

/** Without a text, there are no lines. */
export function wrapCaptionText(text = "", width: number): string[] {
  const words = text.trim().replace(/\s+/g, " ");
  return words ? wrapText(words, width) : [];
}
