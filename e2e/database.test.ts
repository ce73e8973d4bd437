/*
 * Runs SQL from inside real pages against both ways to open the database, and checks results,
 * order, transactions and what happens when a second page or a dead host gets in the way. Tests
 * share one harness and its files, and some build on the table that an earlier one left, so they
 * have to run in the order written. Errors are turned into their codes within the page before they
 * come back to the test.
 */
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { DatabaseHarness } from "./database/harness";

const harness = new DatabaseHarness();
beforeAll(() => harness.start());
afterAll(() => harness.stop());
// An open page holds the database, and the next test could not open it.
afterEach(() => harness.closePages());

/** The error's code, or what came instead. */
const failureOf = (page: Page, sql: string) =>
  page.evaluate((sql) => {
    // Caught here because an error that leaves evaluate by being thrown loses its code on the way
    // to the test.
    try {
      return { result: database.execute(sql).rows._array };
    } catch (error) {
      return (error as { code?: string }).code;
    }
  }, sql);

describe.each(["device", "browser"] as const)("%s build", (build) => {
  test("answers the common statements as the other builds do", async () => {
    const page = await harness.openDatabase(build);
    expect(await page.evaluate(() => tools.findDeviations(database))).toEqual([]);
  });

  test("keeps the order of waiting and synchronous statements, and the page stays alive meanwhile", async () => {
    const page = await harness.openDatabase(build);
    const seen = await page.evaluate(async () => {
      database.execute("DROP TABLE IF EXISTS entry");
      database.execute("CREATE TABLE entry (id INTEGER PRIMARY KEY, label TEXT)");
      // Counting to two million keeps the database busy long enough for a timer of 5 ms to fire
      // meanwhile.
      const count = "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000000)";
      let ticks = 0;
      const timer = setInterval(() => ticks++, 5);
      await database.executeAsync(`${count} SELECT max(i) FROM n`);
      clearInterval(timer);

      // Left waiting on purpose: the synchronous insert comes second and must get id 2, though
      // nobody has awaited the first.
      const first = database.executeAsync("INSERT INTO entry (label) VALUES (?)", ["waiting"]);
      database.execute("INSERT INTO entry (label) VALUES (?)", ["synchronous"]);
      // Id 1 belongs to the row "waiting" by then, so this must fail. The catch is attached at
      // once, so the rejection is never unhandled.
      const failure = database.executeAsync("INSERT INTO entry (id) VALUES (1)").catch((error) => error.code);
      return {
        ticks,
        labels: database.execute("SELECT label FROM entry ORDER BY id").rows._array.map(({ label }) => label),
        insertId: (await first).insertId,
        failure: await failure,
      };
    });
    expect(seen).toEqual({
      ticks: expect.any(Number),
      labels: ["waiting", "synchronous"],
      insertId: 1,
      failure: "SQLITE_CONSTRAINT_PRIMARYKEY",
    });
    // It would be 0 if executeAsync blocked the page's thread, since no timer could fire.
    expect(seen.ticks).toBeGreaterThan(0);
  });

  test("a page that closes inside a transaction leaves nothing of it; the next page reads the rest", async () => {
    const page = await harness.openDatabase(build);
    await page.evaluate(() => {
      database.execute("DROP TABLE IF EXISTS kept");
      // The batch is complete before BEGIN, so row 1 must survive while row 2 hangs on a COMMIT
      // that never comes.
      database.executeBatch([{ sql: "CREATE TABLE kept (id INTEGER)" }, { sql: "INSERT INTO kept VALUES (1)" }]);
      database.execute("BEGIN");
      database.execute("INSERT INTO kept VALUES (2)");
    });
    // The reload throws away the page's globals without closing the connection, so the database
    // has to be opened anew.
    await page.reload();
    const ids = await page.evaluate(async (build) => {
      globalThis.database = (await tools.open[build]()).open("test.db");
      return database.execute("SELECT id FROM kept").rows._array;
    }, build);
    expect(ids).toEqual([{ id: 1 }]);
  });

  test("a second page is told that the database is taken, and the first works on", async () => {
    // The table and its single row come from the test before.
    const first = await harness.openDatabase(build);
    await expect(harness.openDatabase(build)).rejects.toThrow("database is open in another tab or process");
    expect(await failureOf(first, "SELECT count(*) AS count FROM kept")).toEqual({ result: [{ count: 1 }] });
  });
});

test("a host that died is reported, and found again after its restart without a half transaction", async () => {
  const page = await harness.openDatabase("device");
  // Empties the table that the device build's tests left, so that any row found at the end comes
  // from this test.
  await failureOf(page, "DELETE FROM kept");
  await failureOf(page, "BEGIN");
  await failureOf(page, "INSERT INTO kept VALUES (1)");
  await harness.killHost();
  expect(await failureOf(page, "INSERT INTO kept VALUES (2)")).toBe("DATABASE_TRANSACTION_LOST");

  await harness.startHost();
  // The new host knows nothing of the BEGIN. If it took this insert, the row would be stored on
  // its own, outside the transaction the page believes in; so everything but ROLLBACK is refused.
  expect(await failureOf(page, "INSERT INTO kept VALUES (3)")).toBe("DATABASE_TRANSACTION_LOST");
  expect(await failureOf(page, "COMMIT")).toBe("DATABASE_TRANSACTION_LOST");
  expect(await failureOf(page, "ROLLBACK")).toEqual({ result: [] });
  expect(await failureOf(page, "SELECT id FROM kept")).toEqual({ result: [] });

  await harness.killHost();
  // With no transaction open nothing is lost, so the code differs, and after the restart the next
  // statement works without a ROLLBACK.
  expect(await failureOf(page, "SELECT 1")).toBe("DATABASE_UNREACHABLE");
  await harness.startHost();
  expect(await failureOf(page, "SELECT 1 AS one")).toEqual({ result: [{ one: 1 }] });
});
