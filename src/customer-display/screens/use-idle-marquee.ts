/*
 * Keeps the layout of the goods that pass by while no receipt is shown, and renews it when the
 * window changes or the catalog has been written. Products and window are held together with the
 * layout made from them, so either can change without the other being read again.
 */
import { useEffect, useState } from "react";
import { useWindowDimensions } from "react-native";
import { listCustomerDisplayShowcaseProducts } from "../../sales/catalog/catalog-browse";
import type { ShowcaseProduct } from "../../sales/types";
import { onCatalogFlushed } from "../../sync/service";
import type { WindowSize } from "../../widgets/dialog-layout";
import { computeIdleMarqueeLayout, type IdleMarqueeLayout, refreshIdleMarquee } from "./idle-marquee";

const ENOUGH_PICTURED = 12;

interface Showcase {
  products: readonly ShowcaseProduct[];
  window: WindowSize;
  layout: IdleMarqueeLayout;
}

/** The goods that pass by. While a whole assortment arrives, they change places only as it doubles. */
export function useIdleMarquee(): IdleMarqueeLayout {
  const { width, height } = useWindowDimensions();
  const [showcase, setShowcase] = useState(() => arrange(readProducts(), { width, height }));
  // Set during render, so React starts over before anything is drawn in the old size. Without the
  // condition this would never end.
  if (showcase.window.width !== width || showcase.window.height !== height) {
    setShowcase(arrange(showcase.products, { width, height }));
  }
  useEffect(
    () =>
      onCatalogFlushed(() => {
        const products = readProducts();
        setShowcase((last) => update(last, products));
      }),
    [],
  );
  return showcase.layout;
}

function update(showcase: Showcase, products: readonly ShowcaseProduct[]): Showcase {
  // Refreshing keeps the old product list, so growth is measured from the last full arrangement:
  // after one with 15 products, 29 are refreshed and 30 arranged anew. An empty showcase counts as
  // doubled.
  const hasDoubled = products.length >= 2 * showcase.products.length;
  const layout = hasDoubled ? null : refreshIdleMarquee(showcase.layout, products);
  return layout ? { ...showcase, layout } : arrange(products, showcase.window);
}

function arrange(products: readonly ShowcaseProduct[], window: WindowSize): Showcase {
  return { products, window, layout: computeIdleMarqueeLayout(products, window) };
}

/** "Without butter" and the like have no picture, and tempt nobody. */
function readProducts(): ShowcaseProduct[] {
  try {
    const products = listCustomerDisplayShowcaseProducts();
    const pictured = products.filter(({ hasImage }) => hasImage);
    // With 11 pictured among 40, all 40 are shown; with 12, only those 12.
    return pictured.length >= ENOUGH_PICTURED ? pictured : products;
  } catch (error) {
    console.warn("[CustomerDisplay] showcase not read:", error);
    return [];
  }
}
