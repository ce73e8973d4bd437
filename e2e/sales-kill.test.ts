/*
 * Sells in an endless random loop inside a browser page, kills the host at a random moment and
 * compares the database file with what the page was told. The map of known receipts outlives the
 * rounds, so each comparison covers the earlier rounds too. Order matters within a round: start
 * the loop, see that it sells, kill, collect its answers, read the file, and only then start the
 * host again.
 */
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import Database from "better-sqlite3";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Receipt } from "../src/sales/types";
import { DB_NAME } from "../src/storage/schema-layout";
import { DatabaseHarness } from "./database/harness";
import type {} from "./sales-page/main";

/** KILL_ROUNDS=50 gives the long run. */
const ROUNDS = Number(process.env.KILL_ROUNDS ?? 3);
/**
 * Upper bound of the random wait between the round's first finished sale and the kill.
 */
const LATEST_KILL_MS = 1500;

const harness = new DatabaseHarness(fileURLToPath(new URL("sales-page", import.meta.url)));
interface StoredReceipt {
  id: string;
  status: string;
  total: number;
  lines_json: string;
}

/**
 * Opens the file directly, while the host is down. The lines stay JSON text, so the later
 * comparison is exact to the character.
 */
function readReceipts(): Map<string, StoredReceipt> {
  const file = new Database(join(harness.folder, "data", DB_NAME));
  expect(file.pragma("integrity_check", { simple: true })).toBe("ok");
  const rows = file.prepare("SELECT id, status, total, lines_json FROM receipts").all() as StoredReceipt[];
  file.close();
  return new Map(rows.map((row) => [row.id, row]));
}

beforeAll(() => harness.start());
afterAll(() => harness.stop());

test(
  "a host that dies while the shop is busy loses no answered step and repeats no number",
  async () => {
    const known = new Map<string, StoredReceipt>();
    const page = await harness.openPage();
    await page.evaluate(() => sales.open());
    for (let round = 1; round <= ROUNDS; round++) {
      // Not awaited here: the loop has no exit of its own, so this settles only when a step
      // throws, which the kill brings about.
      const day = page.evaluate(async (round) => {
        const answered: Receipt[] = [];
        const opened: string[] = [];
        const random = (below: number) => Math.floor(Math.random() * below);
        const step = (run: () => Receipt) => {
          const receipt = run();
          answered.push(receipt);
          return receipt;
        };
        try {
          for (let sale = 0; ; sale++) {
            let receipt = step(sales.createOpenReceipt);
            opened.push(receipt.id);
            // Counts down to zero inclusive, so random(6) = 5 gives six lines and 0 still gives
            // one.
            for (let line = random(6); line >= 0; line--) {
              const values = {
                name: `Tee ${line}`,
                price: random(999) / 100,
                qty: 1 + random(3),
                rebatePct: 0,
                taxRate: 7,
              };
              receipt = step(() => sales.addCustomLineToReceipt(receipt, values));
            }
            const content = sales.receiptWriteArgs(receipt);
            // Cash stands twice, so about half of the receipts are paid and a quarter each parked
            // or cancelled.
            const ends = [sales.completeCashReceipt, sales.completeCashReceipt, sales.parkReceipt, sales.cancelReceipt];
            step(() => ends[random(ends.length)]!(content));
            document.title = `Round ${round}`;
            // The steps are synchronous. Without this pause the page would have no turn in which
            // to answer the title check below.
            if (sale % 10 === 0) await new Promise((resolve) => setTimeout(resolve));
          }
        } catch (error) {
          return { answered, opened, code: (error as { code?: string }).code };
        }
      }, round);
      await page.waitForFunction((round) => document.title === `Round ${round}`, round, { polling: 10 });
      await new Promise((resolve) => setTimeout(resolve, Math.random() * LATEST_KILL_MS));
      await harness.killHost();
      const { answered, opened, code } = await day;
      expect(code).toMatch(/^DATABASE_(INTERRUPTED|UNREACHABLE)$/);
      expect(opened.length).toBeGreaterThan(0);
      expect(new Set(opened).size).toBe(opened.length);
      expect(opened.filter((id) => known.has(id))).toEqual([]);

      for (const { id, status, total, lines } of answered) {
        // Later answers replace earlier ones of the same receipt, so its last answered state
        // remains.
        known.set(id, { id, status, total, lines_json: JSON.stringify(lines) });
      }
      const stored = readReceipts();
      // The step after the last answer may have arrived as well: one more line, another status or a new receipt.
      const { id: lastId, lines } = answered.at(-1)!;
      const last = stored.get(lastId)!;
      // With two lines answered, three stored lines pass and four do not, because only one step
      // can be under way.
      const isOneStepFurther = last.status !== "open" || JSON.parse(last.lines_json).length === lines.length + 1;
      if (known.get(lastId)!.status === "open" && isOneStepFurther) known.set(lastId, last);
      const unanswered = [...stored.values()].filter(({ id }) => !known.has(id));
      expect(unanswered.length).toBeLessThanOrEqual(1);
      for (const receipt of unanswered) known.set(receipt.id, receipt);
      expect(stored).toEqual(known);

      await harness.startHost();
    }
  },
  300_000 + ROUNDS * 60_000,
);
