import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";

/** What a screen reader or a keyboard would stumble over on the page as it stands. */
export async function findAccessibilityFaults(page: Page): Promise<string[]> {
  // Not as a script element: the host's page accepts none from elsewhere.
  await page.evaluate(readFileSync(`${import.meta.dirname}/../../node_modules/axe-core/axe.min.js`, "utf8"));
  return page.evaluate(async () => {
    // biome-ignore lint/suspicious/noExplicitAny: axe comes as a script
    const results = await (window as any).axe.run({
      runOnly: ["wcag2a", "wcag2aa"],
      // The palettes are given.
      rules: { "color-contrast": { enabled: false } },
    });
    return results.violations.flatMap((violation: { id: string; nodes: { html: string }[] }) =>
      violation.nodes.map((node) => `${violation.id}: ${node.html.slice(0, 200)}`),
    );
  });
}
