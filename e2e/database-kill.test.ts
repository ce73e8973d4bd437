/*
 * Lets a page stream batches of inserts to a host process, kills the host at a random moment, and
 * then reads the database file directly to compare it with what the page was told. One page lives
 * through all rounds, because the host comes back at the same address after each kill. The rounds
 * also share one file, so whatever an earlier round left damaged would show up in a later one as
 * well.
 */
import Database from "better-sqlite3";
import { afterAll, beforeAll, expect, test } from "vitest";
import { DatabaseHarness } from "./database/harness";

/** KILL_ROUNDS=50 gives the long run. */
const ROUNDS = Number(process.env.KILL_ROUNDS ?? 5);
/** At least so many inserts come before each kill, however busy the machine is. */
const FEWEST_INSERTS = 20;
const LONGEST_STREAM_MS = 300;

const harness = new DatabaseHarness();
beforeAll(() => harness.start());
afterAll(() => harness.stop());

test(
  "every insert that was answered outlives the sudden death of the host",
  async () => {
    const page = await harness.openDatabase("device");
    await page.evaluate(() => {
      database.execute("CREATE TABLE sale (id INTEGER PRIMARY KEY, note TEXT)");
      database.execute("CREATE TABLE line (sale_id INTEGER, number INTEGER)");
    });

    for (let round = 1; round <= ROUNDS; round++) {
      // Round 2 starts at id 200000, so the query for ids from firstId up finds this round's sales
      // alone.
      const firstId = round * 100_000;
      // Not awaited yet: the loop inside ends only when a batch throws, which the kill brings
      // about.
      const stream = page.evaluate(async (firstId) => {
        const answered: number[] = [];
        try {
          for (let id = firstId; ; id++) {
            const lines = [1, 2, 3].map((number) => ({ sql: "INSERT INTO line VALUES (?, ?)", params: [id, number] }));
            // The note has id % 3000 characters, 1001 for id 100001, so the batches differ in
            // size.
            database.executeBatch([
              { sql: "INSERT INTO sale VALUES (?, ?)", params: [id, "ä".repeat(id % 3000)] },
              ...lines,
            ]);
            // Reached only after the batch returned, so the list holds no id that went unanswered.
            answered.push(id);
            document.title = String(id);
            // executeBatch blocks the page's thread; without this pause the test could never read
            // the title.
            if (id % 20 === 0) await new Promise((resolve) => setTimeout(resolve));
          }
        } catch (error) {
          return { answered, code: (error as { code?: string }).code };
        }
      }, firstId);
      await page.waitForFunction((id) => Number(document.title) >= id, firstId + FEWEST_INSERTS, { polling: 10 });
      await new Promise((resolve) => setTimeout(resolve, Math.random() * LONGEST_STREAM_MS));
      await harness.killHost();
      const { answered, code } = await stream;
      expect(code).toMatch(/^DATABASE_(INTERRUPTED|UNREACHABLE)$/);

      const file = new Database(harness.databaseFile);
      expect(file.pragma("integrity_check", { simple: true })).toBe("ok");
      const stored = file.prepare("SELECT id FROM sale WHERE id >= ?").pluck().all(firstId);
      expect(stored).toEqual(expect.arrayContaining(answered));
      // The one in flight may have arrived, with all its lines or not at all.
      expect(stored.length - answered.length).toBeLessThanOrEqual(1);
      // Finds sales with one or two lines, but not those with none, which have no group here. The
      // totals below catch these: 40 sales need exactly 120 lines.
      const halves = "SELECT sale_id FROM line GROUP BY sale_id HAVING count(*) <> 3";
      expect(file.prepare(halves).all()).toEqual([]);
      expect(file.prepare("SELECT count(*) - 3 * (SELECT count(*) FROM sale) FROM line").pluck().get()).toBe(0);
      file.close();

      await harness.startHost();
    }
  },
  300_000 + ROUNDS * 60_000,
);
