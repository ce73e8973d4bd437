import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { ensureChromium } from "./chromium.js";

/**
 * Draws the pictures of the demo's goods anew, after a change of peers/bakery/drawings or shelves:
 * `node --import tsx scripts/draw-bakery.js`. Tills get them as photographs: drawing vectors would slow the catalog.
 */
const SIZE_PX = 256;

const { createBakeryCatalog, PICTURE_FOLDER } = await import("../peers/bakery/catalog.ts");
const folder = join(import.meta.dirname, "..", PICTURE_FOLDER);
const { drawings } = createBakeryCatalog();
mkdirSync(folder, { recursive: true });
for (const name of readdirSync(folder)) rmSync(join(folder, name));

const browser = await chromium.launch({ executablePath: ensureChromium(), args: ["--no-sandbox"] });
const page = await browser.newPage();
for (const [hash, svg] of drawings) {
  const picture = await page.evaluate(
    async ({ svg, size }) => {
      const image = new Image();
      image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
      await image.decode();
      const canvas = Object.assign(document.createElement("canvas"), { width: size, height: size });
      canvas.getContext("2d").drawImage(image, 0, 0, size, size);
      return canvas.toDataURL("image/webp", 0.82).split(",")[1];
    },
    { svg, size: SIZE_PX },
  );
  writeFileSync(join(folder, `${hash}.webp`), Buffer.from(picture, "base64"));
}
await browser.close();
console.log(`${drawings.size} Bilder in ${folder}`);
