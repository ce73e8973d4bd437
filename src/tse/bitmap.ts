import { encode } from "fast-png";
import { base64ToBytes, bytesToBase64 } from "../storage/bytes";
import { FONT_A_BASE64, FONT_B_BASE64 } from "./bitmap-font-data";

/** Pixels across the paper of a receipt printer. */
export const RECEIPT_BITMAP_WIDTH = 576;
export const PAPER = 255;
export const INK = 0;

/** Glyphs of 24 lines, each a 16-bit word whose upper 12 bits are pixels. */
export const fontAData = base64ToBytes(FONT_A_BASE64);
/** Glyphs of 16 lines, each a 16-bit word whose upper 9 bits are pixels. */
export const fontBData = base64ToBytes(FONT_B_BASE64);

const QUESTION_MARK = 0x3f;
const GLYPHS: Record<string, number> = {
  "\u00a0": 0x20,
  "§": 0x15,
  "°": 0xf8,
  "·": 0xfa,
  Ä: 0x8e,
  Å: 0x8f,
  É: 0x90,
  Ö: 0x99,
  Ü: 0x9a,
  ß: 0xe1,
  à: 0x85,
  á: 0xa0,
  â: 0x83,
  ä: 0x84,
  è: 0x8a,
  é: 0x82,
  ê: 0x88,
  ö: 0x94,
  ü: 0x81,
  "–": 0x2d,
  "—": 0x2d,
  "−": 0x2d,
  "“": 0x22,
  "”": 0x22,
  "„": 0x22,
  "•": 0xfa,
  "…": 0x2e,
  "→": 0x1a,
};

/** Place of a UTF-16 code unit's glyph in the font tables. */
export function unicodeToCp437(code: number): number {
  if (code >= 32 && code <= 126) return code;
  return GLYPHS[String.fromCharCode(code)] ?? QUESTION_MARK;
}

export function grayscaleToDataUrl(buffer: Uint8Array, width: number, height: number): string {
  const data = new Uint8Array(width * height).fill(PAPER);
  data.set(buffer.subarray(0, data.length));
  return `data:image/png;base64,${bytesToBase64(encode({ width, height, data, channels: 1, depth: 8 }))}`;
}
