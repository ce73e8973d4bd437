import { base64ToBytes } from "../../base/bytes";
import { FONT_A_BASE64, FONT_B_BASE64, FONT_CHARACTERS } from "./bitmap-font-data";

/** Each line of a glyph is a 16-bit word, high byte first, whose upper bits are its pixels. */
export interface BitmapFont {
  data: Uint8Array;
  width: number;
  height: number;
}

export const FONTS = {
  A: { data: base64ToBytes(FONT_A_BASE64), width: 12, height: 24 },
  B: { data: base64ToBytes(FONT_B_BASE64), width: 9, height: 16 },
} satisfies Record<string, BitmapFont>;

/** What is drawn, and the characters that it stands for. */
const DRAWN_FOR = {
  " ": "\u00a0\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200a\u202f\u205f\u3000",
  "-": "\u2010\u2011‒–—―−",
  '"': "“”„‟″",
  "'": "‘’‚‛′´",
  "/": "⁄",
  "·": "•",
  ".": "…",
  e: "℮",
  ß: "ẞ",
};
const SUBSTITUTES = new Map(
  Object.entries(DRAWN_FOR).flatMap(([drawn, characters]) => [...characters].map((each) => [each, drawn] as const)),
);
const GLYPHS = new Map([...FONT_CHARACTERS].map((character, glyph) => [character, glyph]));
const QUESTION_MARK = GLYPHS.get("?")!;

/**
 * Place of a UTF-16 code unit's glyph in the font tables; letters that the code page lacks stand behind its 256.
 * A letter with an accent that the fonts don't know is drawn without it.
 */
export function unicodeToCp437(code: number): number {
  const character = String.fromCharCode(code);
  const drawn = SUBSTITUTES.get(character) ?? character;
  return GLYPHS.get(drawn) ?? GLYPHS.get(drawn.normalize("NFD").charAt(0)) ?? QUESTION_MARK;
}
