import { readdirSync } from "node:fs";
import { loadavg } from "node:os";

/**
 * Every other file here exports functions named `measure…`; each answers the rows of one table.
 * `npm run bench -- database` runs the files whose names contain the word.
 */
type Measure = () => Promise<Record<string, unknown>[]>;

const filters = process.argv.slice(2);
const files = readdirSync(import.meta.dirname)
  .filter((name) => name.endsWith(".ts") && name !== "main.ts")
  .filter((name) => filters.length === 0 || filters.some((filter) => name.includes(filter)))
  .sort();

function round(value: unknown): unknown {
  return typeof value === "number" ? Number(value.toPrecision(3)) : value;
}

/** A row with a limit says whether it was kept. */
function mark(row: Record<string, unknown>): Record<string, unknown> {
  const { p95Ms, longestMs, limitMs } = row;
  const measuredMs = p95Ms ?? longestMs;
  if (typeof measuredMs !== "number" || typeof limitMs !== "number") return row;
  const isMissed = measuredMs > limitMs;
  if (isMissed) process.exitCode = 1;
  return { ...row, kept: isMissed ? "NO" : "yes" };
}

for (const file of files) {
  const exported: Record<string, unknown> = await import(`./${file}`);
  for (const [name, measure] of Object.entries(exported)) {
    if (!name.startsWith("measure")) continue;
    // Other work on the machine spoils the figures, so the load stands beside them.
    console.log(`\n${name.slice("measure".length)} (load ${loadavg()[0]!.toFixed(1)})`);
    const rows = await (measure as Measure)();
    console.table(
      rows.map((row) => Object.fromEntries(Object.entries(mark(row)).map(([key, value]) => [key, round(value)]))),
    );
  }
}

if (process.exitCode) console.error("\nA limit was missed.");
