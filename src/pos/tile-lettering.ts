export interface Lettering {
  fontSize: number;
  lineHeight: string;
}

/** Lettering has its full size down to tiles this small, then shrinks with them. */
const FULL_SIZE_TILE = 130;
const SMALLEST_FONT = 9.5;
/** For one long word, which would break in its middle otherwise. */
const SMALLEST_WORD_FONT = 8.5;
/** By font size, on average. */
const LETTER_WIDTH = 0.6;
/** At both ends of a line. */
const TEXT_MARGIN = 4;

/** What can't be broken, a word or a price, fits into one line of the tile. */
export function fitLettering(text: string, tileSize: number, fontSize: number, separator = /[\s-]+/): Lettering {
  const longest = Math.max(...text.split(separator).map((part) => part.length), 1);
  const byTile = Math.max(SMALLEST_FONT, fontSize * Math.min(1, tileSize / FULL_SIZE_TILE));
  const byWord = Math.max(SMALLEST_WORD_FONT, (tileSize - 2 * TEXT_MARGIN) / (longest * LETTER_WIDTH));
  const fitted = Math.round(Math.min(byTile, byWord) * 10) / 10;
  return { fontSize: fitted, lineHeight: `${Math.round(fitted * 1.25)}px` };
}

/** For text that stays in one piece. */
export const NOWHERE = /$^/;
