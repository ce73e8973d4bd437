/*
 * Times the selling steps of the `sales` object inside a real page that a database harness serves.
 * The page first stores 5,000 paid receipts, then runs two groups of steps through `timesOf`:
 * adding a line to a short and a long receipt, and paying, listing and searching. The 95th
 * percentiles return to Node and become rows with one common limit. The harness is stopped even if
 * a step fails.
 */
import { fileURLToPath } from "node:url";
import { DatabaseHarness } from "../e2e/database/harness";
import type {} from "../e2e/sales-page/main";

export interface Timing {
  step: string;
  p95Ms: number;
  limitMs: number;
}

const RECEIPTS = 5000;
const RUNS = 400;
const STEP_LIMIT_MS = 50;

/** The page's own clock, through the real channel to the host's database thread. */
export async function measureSales(): Promise<Timing[]> {
  const harness = new DatabaseHarness(fileURLToPath(new URL("../e2e/sales-page", import.meta.url)));
  try {
    await harness.start();
    const page = await harness.openPage();
    const measured = await page.evaluate(
      async ({ receipts, runs }) => {
        await sales.open();
        const tea = { id: "tea", type: "product", name: "Kräutertee", price: 3.5, taxRate: 7, imghash: "a1b2c3" };
        // The id differs with the number, which makes each number a product of its own.
        const product = (number: number) => ({ ...tea, id: `tea-${number}`, name: `Kräutertee ${number}` });
        const lookup = { resolveProduct: () => null };
        const add = (receipt: ReturnType<typeof sales.createOpenReceipt>, number: number) =>
          sales.addProductToReceipt(receipt, product(number), [], lookup)!;

        // Four products added one after the other to an empty receipt; what is stored later is a
        // copy of this with a new id and the exact sum as cash.
        const sample = sales.receiptWriteArgs([1, 2, 3, 4].reduce(add, sales.createOpenReceipt()));
        for (let sold = 0; sold < receipts; sold++) {
          sales.completeCashReceipt({ ...sample, id: sales.createOpenReceipt().id, cashGiven: sample.total });
        }

        // Runs the steps in turn, not one after the other in blocks, and awaits each, so a step
        // may answer at once or later. Of 400 sorted times it takes index 380, which leaves 19
        // slower ones.
        const timesOf = async (steps: ((at: number) => unknown)[]) => {
          const times = steps.map((): number[] => []);
          // The first runs warm up.
          for (let at = -20; at < runs; at++) {
            for (const [index, run] of steps.entries()) {
              const startMs = performance.now();
              await run(at);
              if (at >= 0) times[index]!.push(performance.now() - startMs);
            }
          }
          return times.map((list) => list.sort((a, b) => a - b)[Math.floor(runs * 0.95)]!);
        };
        const withLines = (count: number) =>
          Array.from({ length: count }, (_, at) => at).reduce(add, sales.createOpenReceipt());
        // These hold products 0 to 4 and 0 to 199. The timed steps add numbers 980 to 1399, so no
        // run brings a product that is already on the receipt.
        const [small, large] = [withLines(5), withLines(200)];
        // Both sizes in turn, so that neither profits from a quieter moment.
        const [toSmall = 0, toLarge = 0] = await timesOf([
          (at) => add(small, 1000 + at),
          (at) => add(large, 1000 + at),
        ]);
        // Carries the place in the list from run to run: each run asks for the page after the last
        // item seen. An empty page sets it back to undefined, and the next run starts at the top.
        let lastListed: Awaited<ReturnType<typeof sales.queryReceiptsPage>>["items"][number] | undefined;
        const [cash = 0, listed = 0, found = 0] = await timesOf([
          () => sales.completeCashReceipt({ ...sample, id: sales.createOpenReceipt().id, cashGiven: sample.total }),
          async () => {
            const { items } = await sales.queryReceiptsPage({ after: lastListed });
            lastListed = items.at(-1);
          },
          (at) => sales.queryReceiptsPage({ terms: ["kräuter", String(at)] }),
        ]);
        return { toSmall, toLarge, cash, listed, found };
      },
      { receipts: RECEIPTS, runs: RUNS },
    );
    return [
      { step: "Line added to a receipt of 5", p95Ms: measured.toSmall, limitMs: STEP_LIMIT_MS },
      { step: "Line added to a receipt of 200", p95Ms: measured.toLarge, limitMs: STEP_LIMIT_MS },
      { step: "Cash receipt opened and paid", p95Ms: measured.cash, limitMs: STEP_LIMIT_MS },
      { step: `Receipt page among ${RECEIPTS}`, p95Ms: measured.listed, limitMs: STEP_LIMIT_MS },
      { step: `Search among ${RECEIPTS} receipts`, p95Ms: measured.found, limitMs: STEP_LIMIT_MS },
    ];
  } finally {
    await harness.stop();
  }
}
