/**
 * Writes src/printing/render/bitmap-font-data.ts from the Terminus Font, which is free under the SIL Open Font License:
 *   apt-get install xfonts-terminus && node scripts/draw-bitmap-fonts.js [FOLDER]
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";

const folder = process.argv[2] ?? "/usr/share/fonts/X11/misc";
const target = join(import.meta.dirname, "../src/printing/render/bitmap-font-data.ts");

const ascii = Array.from({ length: 95 }, (_, index) => String.fromCharCode(32 + index)).join("");
const CODE_PAGE_437 =
  `\u00a0☺☻♥♦♣♠•◘○◙♂♀♪♫☼►◄↕‼¶§▬↨↑↓→←∟↔▲▼${ascii}⌂` +
  "ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐" +
  "└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0";

/** Letters of European names: Latin, Greek and Cyrillic, and the comma letters of Romanian. */
const LETTER_BLOCKS = [
  [0xc0, 0x17f],
  [0x370, 0x3ff],
  [0x400, 0x45f],
  [0x490, 0x491],
];

/** On goods and their prices. */
const SIGNS = "®™©¾³¹‰";

function listFurtherCharacters(hasGlyph) {
  const letters = LETTER_BLOCKS.flatMap(([first, last]) =>
    Array.from({ length: last - first + 1 }, (_, index) => String.fromCharCode(first + index)),
  );
  return ["€", ...letters, ..."ȘșȚț", ...SIGNS]
    .filter((character) => hasGlyph(character) && !CODE_PAGE_437.includes(character))
    .join("");
}

/** The compiled fonts of the X Window System, in the one form in which this package holds them. */
const TABLES = { bitmaps: 1 << 3, encodings: 1 << 5 };
const TABLE_FORMAT = 0x0e;
const BYTES_PER_LINE = 4;

/** Answers a function from a character to its lines, words whose highest bit is the leftmost pixel; null when the font lacks it. */
function readFont(name, height) {
  const file = gunzipSync(readFileSync(join(folder, name)));
  function findTable(type) {
    for (let at = 8; at < 8 + 16 * file.readUInt32LE(4); at += 16) {
      const start = file.readUInt32LE(at + 12);
      if (file.readUInt32LE(at) === type && file.readUInt32LE(start) === TABLE_FORMAT) return start + 4;
    }
    throw new Error(`${name} has another format`);
  }
  const encodings = findTable(TABLES.encodings);
  const [firstLow, lastLow, firstHigh] = [0, 2, 4].map((offset) => file.readUInt16BE(encodings + offset));
  const bitmaps = findTable(TABLES.bitmaps);
  const pixels = bitmaps + 4 + 4 * file.readUInt32BE(bitmaps) + 16;

  return (character) => {
    const code = character.charCodeAt(0);
    const place = ((code >> 8) - firstHigh) * (lastLow - firstLow + 1) + (code & 0xff) - firstLow;
    const glyph = file.readInt16BE(encodings + 10 + 2 * place);
    if (glyph < 0) return null;
    const start = pixels + file.readUInt32BE(bitmaps + 4 + 4 * glyph);
    return Array.from({ length: height }, (_, line) => file.readUInt16BE(start + line * BYTES_PER_LINE));
  };
}

/** Lines and blocks reach over the cell's last column to their neighbour. */
function widenBoxGlyph(word, index) {
  return index >= 0xc0 && index <= 0xdf && word & 0x0100 ? word | 0x0080 : word;
}

/**
 * By height. The font's own ß passes for a B on a receipt, as in "StraBe", and its struck-out zero for an 8 where the
 * screen shows paper at half its size.
 */
const REDRAWN = {
  ß: {
    24: [
      "  ######",
      " ##    ##",
      " ##    ##",
      " ##    ##",
      " ##    ##",
      " ##   ##",
      " ##  ##",
      " ##  ##",
      " ##   ###",
      " ##     ##",
      " ##      ##",
      " ##      ##",
      " ##      ##",
      " ##  #  ##",
      " ##  ####",
    ],
    16: ["  ###", " #   #", " #   #", " #  #", " # #", " #  ##", " #    #", " #    #", " #    #", " # ###"],
  },
  0: {
    24: ["    ####", "   ##  ##", ...Array(11).fill("  ##    ##"), "   ##  ##", "    ####"],
    16: ["   ##", "  #  #", ...Array(6).fill(" #    #"), "  #  #", "   ##"],
  },
};

function redraw(pattern, height) {
  const lines = pattern.map((line) => parseInt(line.padEnd(16).replace(/ /g, "0").replace(/#/g, "1"), 2));
  const top = height === 24 ? 4 : 2;
  return Array.from({ length: height }, (_, line) => lines[line - top] ?? 0);
}

function drawTable(drawFromFont, height) {
  const draw = (character) =>
    REDRAWN[character] ? redraw(REDRAWN[character][height], height) : drawFromFont(character);
  const words = [...characters].flatMap((character, index) => {
    const lines = character === "\u00a0" ? Array(height).fill(0) : draw(character);
    return height === 16 ? lines.map((word) => widenBoxGlyph(word, index)) : lines;
  });
  return Buffer.from(words.flatMap((word) => [word >> 8, word & 0xff])).toString("base64");
}

// The small font is the thin one: the sheets print it bold by a second stroke, which would fill the holes of a thick one.
const large = readFont("ter-u24b_unicode.pcf.gz", 24);
const small = readFont("ter-u16n_unicode.pcf.gz", 16);
const characters = CODE_PAGE_437 + listFurtherCharacters((character) => large(character) && small(character));
writeFileSync(
  target,
  `/**
 * Written by scripts/draw-bitmap-fonts.js. Derived from a font under the SIL Open Font License, see
 * bitmap-font-data.LICENSE.txt; under that licence these tables stay.
 */

/** One for each glyph: code page 437 first, then the euro sign and the other letters of European names. */
export const FONT_CHARACTERS =
  ${JSON.stringify(characters)};
export const FONT_A_BASE64 =
  "${drawTable(large, 24)}";
export const FONT_B_BASE64 =
  "${drawTable(small, 16)}";
`,
);
