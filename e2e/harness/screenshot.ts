import type { Page } from "playwright-core";

export interface Size {
  width: number;
  height: number;
}

/** A till's monitor, a tablet held upright, a phone. */
export const USUAL_SIZES: Size[] = [
  { width: 1280, height: 800 },
  { width: 800, height: 1280 },
  { width: 390, height: 844 },
];

/** Writes test-results/NAME-WIDTHxHEIGHT.png for each size and leaves the page at its former one. */
export async function screenshot(page: Page, name: string, sizes: readonly Size[] = USUAL_SIZES): Promise<void> {
  const former = page.viewportSize();
  for (const size of sizes) {
    await page.setViewportSize(size);
    await page.screenshot({ path: `test-results/${name}-${size.width}x${size.height}.png`, animations: "disabled" });
  }
  if (former) await page.setViewportSize(former);
}
