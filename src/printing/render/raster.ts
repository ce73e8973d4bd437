import { encode } from "fast-png";
import { bytesToBase64 } from "../../base/bytes";
import { type BitmapFont, FONTS, unicodeToCp437 } from "./bitmap-font";

/** Pixels across the paper of a receipt printer. */
export const RECEIPT_BITMAP_WIDTH = 576;

export interface TextStyle {
  font: keyof typeof FONTS;
  bold: boolean;
  doubleHeight: boolean;
}

/** Black ink on white paper, one bit for each pixel. What lies beyond the right edge is cut off. */
export class Raster {
  readonly width: number;
  readonly height: number;
  private readonly bytesPerLine: number;
  /** As PNG has it: 0 is ink. */
  private readonly bits: Uint8Array;

  constructor(width: number, height: number) {
    this.width = width;
    this.height = height;
    this.bytesPerLine = Math.ceil(width / 8);
    this.bits = new Uint8Array(this.bytesPerLine * height).fill(0xff);
  }

  drawText(text: string, x: number, y: number, style: TextStyle): void {
    const font = FONTS[style.font];
    for (let index = 0; index < text.length; index++) {
      const code = text.charCodeAt(index);
      if (code !== 0x20) this.drawGlyph(unicodeToCp437(code), x + index * font.width, y, font, style);
    }
  }

  fillRectangle(x: number, y: number, width: number, height: number): void {
    for (let line = y; line < y + height; line++) {
      for (let done = 0; done < width; done += 16) {
        this.ink(line, x + done, 0xffff << Math.max(0, 16 - (width - done)));
      }
    }
  }

  toDataUrl(): string {
    const { width, height, bits: data } = this;
    return `data:image/png;base64,${bytesToBase64(encode({ width, height, data, channels: 1, depth: 1 }))}`;
  }

  private drawGlyph(glyph: number, x: number, y: number, font: BitmapFont, style: TextStyle): void {
    const { data, height } = font;
    const repeat = style.doubleHeight ? 2 : 1;
    for (let line = 0; line < height; line++) {
      const at = (glyph * height + line) * 2;
      const word = (data[at]! << 8) | data[at + 1]!;
      if (word === 0) continue;
      const pixels = style.bold ? embolden(word, font.width) : word;
      for (let copy = 0; copy < repeat; copy++) this.ink(y + line * repeat + copy, x, pixels);
    }
  }

  /** Inks the pixels of a 16-bit word whose highest bit lies at x. */
  private ink(line: number, x: number, word: number): void {
    const shifted = ((word & 0xffff) << 8) >> (x & 7);
    const first = x >> 3;
    const start = line * this.bytesPerLine;
    for (let index = 0; index < 3 && first + index < this.bytesPerLine; index++) {
      this.bits[start + first + index]! &= ~(shifted >> (16 - 8 * index));
    }
  }
}

/** A second stroke to the right of the first, except where it would close a gap in the letter or before the next one. */
function embolden(word: number, width: number): number {
  const lastColumn = 0x8000 >> (width - 1);
  return word | ((word >> 1) & ~(word << 1) & ~(word << 2) & ~lastColumn);
}
