/*
 * Lets five tills sell by card at the same time, each with its own seed, and passes only if none
 * of them reports a problem.
 */
import { beforeAll, expect, test } from "vitest";
import { sellAtRandom } from "./card-sales/random-sales";
import { liveTogether } from "./card-sales/shared-time";
import { buildTill, type TillProcess } from "./card-sales/till-process";

/** `CARD_SALES=600 npm test -- e2e/card-sales` for a long run; another `SEED` brings other sales. */
const SALES = Number(process.env.CARD_SALES ?? 30);
const SEED = Number(process.env.SEED ?? 1);
const TILLS = 5;
const SLOWEST_SALE_MS = 60_000;

beforeAll(buildTill);

test("whatever happens to a card sale, till and card service agree on who paid what", {
  timeout: (SALES / TILLS) * SLOWEST_SALE_MS,
}, async () => {
  const tills = new Set<TillProcess>();
  // SEED 1 gives the seeds 1 to 5 and SEED 2 gives 6 to 10. Thirty sales make six for each till.
  const seeds = Array.from({ length: TILLS }, (_, till) => (SEED - 1) * TILLS + till + 1);
  const problems = await liveTogether(tills, () =>
    Promise.all(seeds.map((seed) => sellAtRandom(tills, seed, Math.ceil(SALES / TILLS)))),
  );
  expect(problems.flat().join("\n")).toBe("");
});
