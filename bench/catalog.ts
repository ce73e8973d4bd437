/*
 * Times the catalog's calls from inside a page: searching, finding a barcode, opening a category
 * and storing synced products. First 10,000 products and some pictures are stored, then the search
 * is prepared in steps, and after that each kind of call is repeated 200 times. The calls work on
 * one shared database, and the later ones overwrite products with new prices. Only the 95th
 * percentiles leave the page, with the longest step for the preparation.
 */
import { fileURLToPath } from "node:url";
import { DatabaseHarness } from "../e2e/database/harness";
import type {} from "../e2e/sales-page/main";

const PRODUCTS = 10_000;
const RUNS = 200;
const STEP_LIMIT_MS = 50;

/** The page's own clock, through the real channel to the host's database thread. */
export async function measureCatalog() {
  const harness = new DatabaseHarness(fileURLToPath(new URL("../e2e/sales-page", import.meta.url)));
  try {
    await harness.start();
    const page = await harness.openPage();
    const measured = await page.evaluate(
      async ({ products, runs }) => {
        await sales.open();
        const goods = ["Kräutertee", "Apfelsaft", "Roggenbrot", "Käsekuchen", "Kaffee"];
        const categories = 100;
        // Gives 50 products with consecutive ids, always the same ones for the same start. A
        // different price is thus the one thing that changes when a page is stored again. The
        // categories run from 2 to 101.
        const pageOfProducts = (start: number, price: number) =>
          Array.from({ length: 50 }, (_, at) => ({
            _id: start + at,
            name: `${goods[at % goods.length]} ${start + at}`,
            sku: `A-${start + at}`,
            barcode: `40${String(start + at).padStart(11, "0")}`,
            price,
            tax: 7,
            categories_id: 2 + ((start + at) % categories),
            imghash: `hash-${start + at}`,
            // Every tenth product is a variant of the one before it.
            ...(at % 10 === 9 ? { parent: start + at - 1, variants: "1 l" } : {}),
            ...(at % 10 === 5 ? { optionslist: [{ id: 1, articleId: "7", name: "Milch", price: 0.5 }] } : {}),
          }));
        // Starts at 1, 51, 101 and so on up to 9951, which makes 200 pages without a gap or an
        // overlap.
        for (let start = 1; start <= products; start += 50) sales.upsertProducts(pageOfProducts(start, 2.5));
        // 20,000 characters of Base64 stand for 15,000 bytes. Every tenth product gets such a
        // picture, under the same hash that the product names.
        const dataBase64 = "A".repeat(20_000);
        for (let id = 1; id <= products; id += 10)
          sales.upsertPicture({ productId: id, imghash: `hash-${id}`, dataBase64 });

        // What happens in before stays outside the time. Nothing is awaited, so a call has to be
        // finished when it returns.
        const timesOf = (run: (at: number) => unknown, before?: (at: number) => void) => {
          const times: number[] = [];
          for (let at = 0; at < runs; at++) {
            before?.(at);
            const startMs = performance.now();
            run(at);
            times.push(performance.now() - startMs);
          }
          return times;
        };
        // For 200 times this is the one at index 190, so the ten... nine slowest lie above it. It
        // sorts the list in place.
        const p95 = (times: number[]) => times.sort((a, b) => a - b)[Math.floor(times.length * 0.95)]!;
        /** A screenful of tiles asks for its pictures. */
        const show = (items: { imageUri: string | null }[]) => items.slice(0, 32).map(({ imageUri }) => imageUri);
        const typed = ["kaf", "kaff", "kaffe", "kaffee", "kaffee 1", "kaffee 12", "käs", "a-77", "brot 5"];

        const preparing: number[] = [];
        // Repeats until the call reports that nothing is left. The longest single step counts,
        // because that is how long the page would stand still at once.
        for (let isLeft = true; isLeft; ) {
          const startMs = performance.now();
          isLeft = sales.prepareCatalogSearch();
          preparing.push(performance.now() - startMs);
        }
        const search = (at: number) => show(sales.searchCatalogProducts(typed[at % typed.length]!));
        // The order matters: the plain search runs before any product is stored again. Then the
        // sync writes price 3 and the last measurement price 4, so each of them really changes the
        // rows.
        return {
          prepare: Math.max(...preparing),
          search: p95(timesOf(search)),
          duringSync: p95(timesOf(search, (at) => sales.upsertProducts(pageOfProducts(1 + at * 50, 3)))),
          barcode: p95(
            timesOf((at) => sales.findCatalogProductsByBarcode(`40${String(at * 49 + 1).padStart(11, "0")}`)),
          ),
          layer: p95(timesOf((at) => show(sales.getCatalogItemsAt(2 + (at % categories))))),
          store: p95(timesOf((at) => sales.upsertProducts(pageOfProducts(1 + at * 50, 4)))),
        };
      },
      { products: PRODUCTS, runs: RUNS },
    );
    // The longest preparing step goes under p95Ms too, so that one limit and one column serve
    // every row.
    const steps: [step: string, p95Ms: number][] = [
      [`Search key among ${PRODUCTS} products, with pictures`, measured.search],
      ["The same while the shop syncs", measured.duringSync],
      [`Barcode among ${PRODUCTS} products`, measured.barcode],
      ["Category opened, with pictures", measured.layer],
      ["Search prepared: longest idle step", measured.prepare],
      ["50 synced products stored", measured.store],
    ];
    return steps.map(([step, p95Ms]) => ({ step, p95Ms, limitMs: STEP_LIMIT_MS }));
  } finally {
    await harness.stop();
  }
}
