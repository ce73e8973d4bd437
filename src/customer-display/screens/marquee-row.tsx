/*
 * Renders one endless row of product cards, moved by a CSS animation whose duration is computed
 * from the row's length and speed. Pictures are looked up together for the whole row, and a card
 * without one shows the placeholder.
 */
import { type CSSProperties, memo, useMemo } from "react";
import placeholderUrl from "../../assets/product-placeholder.svg";
import { formatMoney } from "../../i18n";
import { readProductUris } from "../../sales/catalog/picture-uris";
import type { ShowcaseProduct } from "../../sales/types";

/**
 * Keeps a very short row from racing round.
 */
const MIN_CYCLE_MS = 4000;

export interface MarqueeRowProps {
  items: readonly ShowcaseProduct[];
  cardWidth: number;
  cardHeight: number;
  gap: number;
  direction?: "left" | "right";
  /** Pixels a second. */
  speed?: number;
  currency: string;
}

/** Goods that pass by without end. The row is there twice, so that the second half continues the first. */
export const MarqueeRow = memo(function MarqueeRow(props: MarqueeRowProps) {
  const { items, cardWidth, cardHeight, gap, direction = "left", speed = 48, currency } = props;
  // Looked up again only when the items list itself is replaced.
  const pictures = useMemo(() => readPictures(items), [items]);
  if (items.length === 0) return null;
  // The time for one copy to pass: 12 cards of 220 with a gap of 16 are 2832 pixels, which at 46 a
  // second take 61565 ms.
  const cycleMs = Math.max(MIN_CYCLE_MS, Math.round(((items.length * (cardWidth + gap)) / speed) * 1000));
  // The prefix keeps the keys of the two copies apart.
  const cards = (copy: string) =>
    items.map((item, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: goods recur
      <div key={`${copy}${index}`} className="card">
        <img src={pictures[index] ?? placeholderUrl} alt="" className={pictures[index] ? undefined : "missing"} />
        <div className="name">
          <span>{item.name}</span>
        </div>
        <div className="price">{formatMoney(item.price, { currency })}</div>
      </div>
    ));
  const sizes = { "--card-width": `${cardWidth}px`, "--card-height": `${cardHeight}px`, "--gap": `${gap}px` };
  return (
    <div className="marquee" aria-hidden style={sizes as CSSProperties}>
      <div className={`track ${direction}`} style={{ animationDuration: `${cycleMs}ms` }}>
        {cards("a")}
        {cards("b")}
      </div>
    </div>
  );
});

/**
 * The result matches the items by index. If the lookup fails, an empty list makes every card fall
 * back to the placeholder and the row keeps moving.
 */
function readPictures(items: readonly ShowcaseProduct[]): (string | null)[] {
  try {
    return readProductUris(items.map(({ id, imghash }) => ({ productId: id, imghash })));
  } catch (error) {
    console.warn("[CustomerDisplay] pictures not read:", error);
    return [];
  }
}
