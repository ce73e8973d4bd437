/*
 * Works out which goods pass by on the idle screen, in how many rows and on what size of card. A
 * layout is computed once from the goods and the window; later changes to the goods go through the
 * refresh, which keeps order and sizes or answers null when a shown product is gone. Goods are
 * shuffled, so two computations with the same input differ.
 */
import type { ShowcaseProduct } from "../../sales/types";
import type { WindowSize } from "../../widgets/dialog-layout";

export interface IdleMarqueeLayout {
  twoRows: boolean;
  cardWidth: number;
  cardHeight: number;
  gap: number;
  /** In the order in which they pass, with repeats. */
  topItems: ShowcaseProduct[];
  bottomItems: ShowcaseProduct[];
}

/**
 * Below TWO_ROWS_HEIGHT, so a compact window has one row. Heights from 620 to 639 get one row of
 * the largest cards.
 */
const COMPACT_HEIGHT = 620;
const TWO_ROWS_HEIGHT = 640;
const TWO_ROWS_PRODUCTS = 4;
const MIN_ROW_ITEMS = 12;
const MAX_ROW_ITEMS = 28;
/** So many window widths are filled before anything comes round again. */
const WIDTHS_FILLED = 1.4;
const CARD = {
  compact: { cardWidth: 156, cardHeight: 176, gap: 12 },
  twoRows: { cardWidth: 186, cardHeight: 210, gap: 16 },
  oneRow: { cardWidth: 220, cardHeight: 250, gap: 16 },
};

export function computeIdleMarqueeLayout(products: readonly ShowcaseProduct[], window: WindowSize): IdleMarqueeLayout {
  // A window not yet measured reports 0, which would leave no width to fill.
  const [width, height] = [window.width || 1024, window.height || 768];
  const twoRows = height >= TWO_ROWS_HEIGHT && products.length >= TWO_ROWS_PRODUCTS;
  const card = CARD[height < COMPACT_HEIGHT ? "compact" : twoRows ? "twoRows" : "oneRow"];
  const shuffled = shuffle(products);
  // With an odd number the top row gets one more: 5 goods are split into 3 and 2.
  const topCount = twoRows ? Math.ceil(shuffled.length / 2) : shuffled.length;
  const fillRow = (items: ShowcaseProduct[]) => buildInfiniteRowItems(items, width, card.cardWidth + card.gap);
  return {
    twoRows,
    ...card,
    topItems: fillRow(shuffled.slice(0, topCount)),
    bottomItems: fillRow(shuffled.slice(topCount)),
  };
}

export function buildInfiniteRowItems(
  products: readonly ShowcaseProduct[],
  viewportWidth: number,
  cardStep: number,
): ShowcaseProduct[] {
  // Needed for more than speed: with no goods the loop below would never end.
  if (products.length === 0) return [];
  // A window of 2560 with a card step of 202 needs 3584 / 202, rounded up to 18 cards; one of 1280
  // needs 9 and gets the minimum of 12.
  const needed = Math.max(MIN_ROW_ITEMS, Math.ceil((viewportWidth * WIDTHS_FILLED) / cardStep));
  const count = Math.min(Math.max(products.length, needed), MAX_ROW_ITEMS);
  const items: ShowcaseProduct[] = [];
  // Whole shuffled rounds are added, so no product recurs before all have had their turn. The last
  // round is cut to the count.
  while (items.length < count) items.push(...shuffle(products));
  return items.slice(0, count);
}

/** Takes over new names, prices and pictures where the goods pass by; null when these goods should no longer. */
export function refreshIdleMarquee(
  layout: IdleMarqueeLayout,
  products: readonly ShowcaseProduct[],
): IdleMarqueeLayout | null {
  const byId = new Map(products.map((product) => [product.id, product]));
  // A product that is gone yields an empty list and drops out, so a shorter row shows below that
  // something is missing.
  const refresh = (items: ShowcaseProduct[]) => items.flatMap(({ id }) => byId.get(id) ?? []);
  const [topItems, bottomItems] = [refresh(layout.topItems), refresh(layout.bottomItems)];
  const areAllLeft = topItems.length === layout.topItems.length && bottomItems.length === layout.bottomItems.length;
  return areAllLeft ? { ...layout, topItems, bottomItems } : null;
}

/**
 * A Fisher-Yates shuffle on a copy; the caller's list keeps its order.
 */
function shuffle<Item>(items: readonly Item[]): Item[] {
  const shuffled = [...items];
  for (let last = shuffled.length - 1; last > 0; last--) {
    const other = Math.floor(Math.random() * (last + 1));
    [shuffled[last], shuffled[other]] = [shuffled[other]!, shuffled[last]!];
  }
  return shuffled;
}
