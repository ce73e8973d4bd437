/** Lettering has its given size on tiles like these, grows a little on larger ones and shrinks with smaller ones. */
const USUAL_TILE = 130;
const MAX_GROWTH = 1.25;
const SMALLEST_FONT = 10.5;
/** For one long word, which would break in its middle otherwise. */
const SMALLEST_WORD_FONT = 8;
/** By font size, on average. */
const LETTER_WIDTH = 0.56;
/** At both ends of a line. */
const TEXT_MARGIN = 2;

/** What can't be broken, a word or a price, fits into one line of the tile. */
export function fitLettering(
  text: string,
  tileSize: number,
  fontSize: number,
  separator = /[\s-]+/,
): { fontSize: number } {
  const longest = Math.max(...text.split(separator).map((part) => part.length), 1);
  const byTile = Math.max(SMALLEST_FONT, fontSize * Math.min(MAX_GROWTH, tileSize / USUAL_TILE));
  const byWord = Math.max(SMALLEST_WORD_FONT, (tileSize - 2 * TEXT_MARGIN) / (longest * LETTER_WIDTH));
  return { fontSize: Math.round(Math.min(byTile, byWord) * 10) / 10 };
}

/** For text that stays in one piece. */
export const NOWHERE = /$^/;
