import { encode } from "fast-png";
import { base64ToBytes, bytesToBase64 } from "../../storage/bytes";
import { FONT_A_BASE64, FONT_B_BASE64, FONT_CHARACTERS } from "./bitmap-font-data";

/** Pixels across the paper of a receipt printer. */
export const RECEIPT_BITMAP_WIDTH = 576;
export const PAPER = 255;
export const INK = 0;

/** Glyphs of 24 lines, each a 16-bit word whose upper 12 bits are pixels. */
export const fontAData = base64ToBytes(FONT_A_BASE64);
/** Glyphs of 16 lines, each a 16-bit word whose upper 9 bits are pixels. */
export const fontBData = base64ToBytes(FONT_B_BASE64);

/** Characters that are drawn as another one. */
const SUBSTITUTES: Record<string, string> = {
  "\u00a0": " ",
  "–": "-",
  "—": "-",
  "−": "-",
  "“": '"',
  "”": '"',
  "„": '"',
  "‘": "'",
  "’": "'",
  "•": "·",
  "…": ".",
  ẞ: "ß",
};
const GLYPHS = new Map([...FONT_CHARACTERS].map((character, glyph) => [character, glyph]));
const QUESTION_MARK = GLYPHS.get("?")!;

/** Place of a UTF-16 code unit's glyph in the font tables; letters that the code page lacks stand behind its 256. */
export function unicodeToCp437(code: number): number {
  const character = String.fromCharCode(code);
  return GLYPHS.get(SUBSTITUTES[character] ?? character) ?? QUESTION_MARK;
}

export function grayscaleToDataUrl(buffer: Uint8Array, width: number, height: number): string {
  const data = new Uint8Array(width * height).fill(PAPER);
  data.set(buffer.subarray(0, data.length));
  return `data:image/png;base64,${bytesToBase64(encode({ width, height, data, channels: 1, depth: 8 }))}`;
}
