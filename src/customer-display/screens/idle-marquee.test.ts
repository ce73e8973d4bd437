/*
 * Checks how the idle goods are laid out for different windows, and how a running layout takes
 * over changed goods. The order is random, so the tests compare counts, sizes and ids but no fixed
 * sequence.
 */
import { expect, test } from "vitest";
import type { ShowcaseProduct } from "../../sales/types";
import { computeIdleMarqueeLayout, refreshIdleMarquee } from "./idle-marquee";

/**
 * Ids run from "0" up and each product is a new object, so a Set can count how many different ones
 * are shown.
 */
const listProducts = (count: number) =>
  Array.from({ length: count }, (_, id) => ({ id: String(id), name: `Brot ${id}`, price: 1 }) as ShowcaseProduct);

// Rows are the top and bottom counts, card is width, height and gap. Three goods are repeated to
// 12, a hundred are cut to 28 a row, and a window of 0 by 0 is treated as 1024 by 768.
test.each([
  { products: 50, window: [1280, 800], rows: [25, 25], card: [186, 210, 16] },
  { products: 3, window: [1280, 800], rows: [12, 0], card: [220, 250, 16] },
  { products: 10, window: [1280, 630], rows: [12, 0], card: [220, 250, 16] },
  { products: 10, window: [1280, 600], rows: [12, 0], card: [156, 176, 12] },
  { products: 100, window: [2560, 1600], rows: [28, 28], card: [186, 210, 16] },
  { products: 4, window: [0, 0], rows: [12, 12], card: [186, 210, 16] },
  { products: 0, window: [1280, 800], rows: [0, 0], card: [220, 250, 16] },
])("$products goods pass by in a window of $window", ({ products, window: [width, height], rows, card }) => {
  const layout = computeIdleMarqueeLayout(listProducts(products), { width: width!, height: height! });
  const { topItems, bottomItems, cardWidth, cardHeight, gap } = layout;
  expect([topItems.length, bottomItems.length]).toEqual(rows);
  expect([cardWidth, cardHeight, gap]).toEqual(card);
  expect(new Set([...topItems, ...bottomItems]).size).toBe(Math.min(products, rows[0]! + rows[1]!));
});

// With 50 goods in two rows of 25 every product is on show, so leaving out the first surely hits
// one in the layout and gives null.
test("new prices appear where the goods pass by; goods that are gone make room for others", () => {
  const products = listProducts(50);
  const layout = computeIdleMarqueeLayout(products, { width: 1280, height: 800 });
  const dearer = products.map((product) => ({ ...product, price: 2 }));
  const refreshed = refreshIdleMarquee(layout, dearer)!;
  expect(refreshed.topItems.map(({ id, price }) => [id, price])).toEqual(layout.topItems.map(({ id }) => [id, 2]));
  expect(refreshIdleMarquee(layout, products.slice(1))).toBeNull();
});
