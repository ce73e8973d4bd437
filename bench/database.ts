/*
 * Measures what single calls, large results and batches cost when a page talks to its database,
 * for the "device" build and the "browser" build in turn. Each build gets its own page, in which a
 * table of 10,000 rows is created and filled before the reads begin. The calls are synchronous, so
 * the time until they return is their whole cost.
 */
import { type Build, DatabaseHarness } from "../e2e/database/harness";

const RUNS = 300;
const ROWS = 10_000;
const READS_IN_A_ROW = 1000;

/** What one call from the page costs, by the page's own clock. */
export async function measureDatabase() {
  const harness = new DatabaseHarness();
  try {
    await harness.start();
    return [...(await measureBuild(harness, "device")), ...(await measureBuild(harness, "browser"))];
  } finally {
    await harness.stop();
  }
}

async function measureBuild(harness: DatabaseHarness, build: Build) {
  const page = await harness.openDatabase(build);
  const timings = await page.evaluate(
    ({ runs, rows, reads }) => {
      // Sorts the times and picks by position: of 300 the p95 is at index 285, of 20 or of 5 it is
      // simply the slowest.
      const timesOf = (count: number, run: (at: number) => void) => {
        const times = Array.from({ length: count }, (_, at) => {
          const startMs = performance.now();
          run(at);
          return performance.now() - startMs;
        }).sort((left, right) => left - right);
        return { medianMs: times[Math.floor(count * 0.5)]!, p95Ms: times[Math.floor(count * 0.95)]! };
      };
      const insert = "INSERT INTO product (name, price, barcode) VALUES (?, ?, ?)";
      const valuesOf = (at: number) => [`Käsekuchen ${at}`, at / 100, String(4_000_000_000_000 + at)];
      // Wraps around and adds 1, because the ids in the new table start at 1. So at 0 reads id 1,
      // and at 10,000 would read id 1 again.
      const readOne = (at: number) => database.execute("SELECT * FROM product WHERE id = ?", [1 + (at % rows)]);

      database.execute("CREATE TABLE product (id INTEGER PRIMARY KEY, name TEXT, price REAL, barcode TEXT)");
      // Runs a single time, so its median and its p95 are the same figure.
      const fill = timesOf(1, () =>
        database.executeBatch(Array.from({ length: rows }, (_, at) => ({ sql: insert, params: valuesOf(at) }))),
      );
      // Warms up; the times are dropped.
      timesOf(runs, readOne);
      // The inserts add 300 rows before the large read, whose LIMIT keeps it at 10,000 rows all
      // the same.
      return {
        "One read": timesOf(runs, readOne),
        "One insert": timesOf(runs, (at) => database.execute(insert, valuesOf(at))),
        [`${rows} rows read`]: timesOf(20, () => database.execute("SELECT * FROM product LIMIT ?", [rows])),
        [`${rows} rows inserted in one batch`]: fill,
        [`${reads} reads in a row`]: timesOf(5, () => {
          // One time covers all 1,000 reads, not a single one.
          for (let at = 0; at < reads; at++) readOne(at);
        }),
      };
    },
    { runs: RUNS, rows: ROWS, reads: READS_IN_A_ROW },
  );
  // Closed before the next build is opened, so the two do not compete.
  await page.close();
  return Object.entries(timings).map(([step, times]) => ({ build, step, ...times }));
}
