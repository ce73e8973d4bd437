/*
 * Runs a fixed table of SQL statements against whatever connection it is given and tells where the
 * outcome differs from the expected one. For each case the two tables are rebuilt, the statements
 * are executed in order, and what the last one returned or threw is kept. Both sides are then
 * turned into text, field by field, and compared. An empty list means that the connection behaves
 * as the table demands.
 */
import type { DatabaseConnection, SqlValue } from "../platform/sqlite";

/** Statements and what they must answer in the device build, the browser build and the unit tests alike. */
interface StatementCase {
  name: string;
  /** The last one's outcome counts. */
  statements: [sql: string, params?: unknown[]][];
  /**
   * Only the fields named here are compared, with two exceptions for cases with rows: a missing
   * `rowsAffected` stands for 0, and a missing `insertId` means that there must be none.
   */
  expected: Outcome;
}

/**
 * The key `rows` tells success from failure, both here and in the comparison.
 */
type Outcome =
  | { rows: Record<string, SqlValue>[]; rowsAffected?: number; insertId?: number }
  | { error: string; code?: string; name?: string };

/**
 * `child` goes first: with references enforced, dropping `item` while rows still point to it would
 * fail. The column types matter to the cases: a 5 becomes "5" in `label` and a real number in
 * `price`, but stays an integer in `anything`, which has no type.
 */
const PREPARATION = [
  "DROP TABLE IF EXISTS child",
  "DROP TABLE IF EXISTS item",
  "CREATE TABLE item (id INTEGER PRIMARY KEY, label TEXT UNIQUE, price REAL CHECK (price >= 0), anything, bytes BLOB)",
  "CREATE TABLE child (item_id INTEGER REFERENCES item(id))",
];

/**
 * Each byte value from 0 to 255 once.
 */
const bytes = Uint8Array.from({ length: 256 }, (_, index) => index);
/**
 * Six characters, but eight bytes in UTF-8: 3,000,000 characters make 4,000,000 bytes.
 */
const longText = "Größe ".repeat(500_000);

/**
 * `stored` is given where the value comes back as another one: 42n returns as the number 42, and
 * NaN as null.
 */
function echo(name: string, value: SqlValue, stored = value): StatementCase {
  return { name, statements: [["SELECT ? AS value", [value]]], expected: { rows: [{ value: stored }] } };
}

/**
 * Several cases end with a statement that changes nothing after one that did. Their bare `rows:
 * []` demands that neither the count nor the id of the earlier insert shows up again.
 */
const STATEMENT_CASES: StatementCase[] = [
  echo("umlauts, other scripts and NUL", "ÄÖÜß € 漢字 👩‍🍳 \0 end"),
  echo("empty text", ""),
  echo("bytes", bytes),
  echo("no bytes, apart from NULL", new Uint8Array()),
  echo("null", null),
  echo("largest integer", 2n ** 63n - 1n),
  echo("smallest integer", -(2n ** 63n)),
  echo("safe integer given as bigint", 42n, 42),
  echo("largest safe integer", Number.MAX_SAFE_INTEGER),
  echo("fraction", 0.1),
  echo("number past the integers", 1e300),
  echo("infinity", Number.NEGATIVE_INFINITY),
  echo("not a number becomes NULL, as SQLite has it", Number.NaN, null),
  echo("text larger than the channel's buffer", longText),
  echo("bytes larger than the channel's buffer", new Uint8Array(3_000_001).fill(7)),
  {
    name: "whole number in a text column stays whole",
    statements: [
      ["INSERT INTO item (label, price, anything) VALUES (?, ?, ?)", [5, 5, 5]],
      ["SELECT label, price, anything, typeof(price) AS price_type, typeof(anything) AS any_type FROM item"],
    ],
    expected: { rows: [{ label: "5", price: 5, anything: 5, price_type: "real", any_type: "integer" }] },
  },
  {
    name: "insert gives its id",
    statements: [["INSERT INTO item (id, label) VALUES (?, ?)", [77, "a"]]],
    expected: { rows: [], rowsAffected: 1, insertId: 77 },
  },
  {
    name: "ignored insert gives none",
    statements: [
      ["INSERT INTO item (id, label) VALUES (1, 'a')"],
      ["INSERT OR IGNORE INTO item (id, label) VALUES (2, 'a')"],
    ],
    expected: { rows: [] },
  },
  {
    name: "update counts its rows",
    statements: [
      ["INSERT INTO item (label) VALUES ('a'), ('b'), ('c')"],
      ["UPDATE item SET price = 1 WHERE label > 'a'"],
    ],
    expected: { rows: [], rowsAffected: 2 },
  },
  {
    name: "insert with RETURNING",
    statements: [["INSERT INTO item (label) VALUES ('a'), ('b') RETURNING id, label"]],
    expected: {
      rows: [
        { id: 1, label: "a" },
        { id: 2, label: "b" },
      ],
      rowsAffected: 2,
      insertId: 2,
    },
  },
  {
    name: "table definition changes no rows",
    statements: [["INSERT INTO item (label) VALUES ('a')"], ["CREATE INDEX IF NOT EXISTS item_price ON item (price)"]],
    expected: { rows: [] },
  },
  {
    name: "repeated query sees a column added meanwhile",
    statements: [
      ["INSERT INTO child VALUES (NULL)"],
      ["SELECT * FROM child"],
      ["ALTER TABLE child ADD COLUMN note TEXT DEFAULT 'x'"],
      ["SELECT * FROM child"],
    ],
    expected: { rows: [{ item_id: null, note: "x" }] },
  },
  {
    name: "broken UNIQUE",
    statements: [["INSERT INTO item (label) VALUES ('a')"], ["INSERT INTO item (label) VALUES ('a')"]],
    expected: { error: "UNIQUE constraint failed: item.label", code: "SQLITE_CONSTRAINT_UNIQUE", name: "SqliteError" },
  },
  {
    name: "broken reference",
    statements: [["INSERT INTO child VALUES (99)"]],
    expected: { error: "FOREIGN KEY constraint failed", code: "SQLITE_CONSTRAINT_FOREIGNKEY", name: "SqliteError" },
  },
  {
    name: "missing table",
    statements: [["SELECT * FROM nowhere"]],
    expected: { error: "no such table: nowhere", code: "SQLITE_ERROR", name: "SqliteError" },
  },
  {
    name: "double quotes never hold text",
    statements: [['SELECT "text"']],
    expected: {
      error: 'no such column: "text" - should this be a string literal in single-quotes?',
      code: "SQLITE_ERROR",
    },
  },
  {
    name: "end without a beginning",
    statements: [["COMMIT"]],
    expected: { error: "cannot commit - no transaction is active", code: "SQLITE_ERROR", name: "SqliteError" },
  },
  {
    name: "two statements in one text",
    statements: [["SELECT 1; SELECT 2"]],
    expected: { error: "The supplied SQL string contains more than one statement", name: "RangeError" },
  },
  {
    name: "comments around a statement",
    statements: [["-- first\nSELECT 1 AS one; /* last */ -- end"]],
    expected: { rows: [{ one: 1 }] },
  },
  {
    name: "empty statement",
    statements: [["  "]],
    expected: { error: "The supplied SQL string contains no statements", name: "RangeError" },
  },
  {
    name: "too few values",
    statements: [["SELECT ?, ?", [1]]],
    expected: { error: "Too few parameter values were provided", name: "RangeError" },
  },
  {
    name: "too many values",
    statements: [["SELECT ?", [1, 2]]],
    expected: { error: "Too many parameter values were provided", name: "RangeError" },
  },
  ...[true, undefined, { a: 1 }].map(
    (value): StatementCase => ({
      name: `refused value of type ${typeof value}`,
      statements: [["SELECT ?, ?", ["secret", value]]],
      expected: {
        error: `SQL parameter 2 is of type ${typeof value}; only text, numbers, bytes and null can be stored`,
        name: "TypeError",
      },
    }),
  ),
  {
    name: "integer of more than 64 bits",
    statements: [["SELECT ?", [2n ** 63n]]],
    expected: { error: "SQL parameter 1 is an integer of more than 64 bits", name: "RangeError" },
  },
];

/**
 * A statement that throws doesn't end the case: the next one still runs and replaces the outcome.
 * Errors in the preparation aren't caught and end the whole check.
 */
function run(database: DatabaseConnection, { statements }: StatementCase): Outcome {
  for (const sql of PREPARATION) database.execute(sql);
  let outcome: Outcome = { rows: [] };
  for (const [sql, params] of statements) {
    try {
      // The cast lets values through that the type forbids, such as `true`, since some cases
      // expect them to be refused.
      const { rows, rowsAffected, insertId } = database.execute(sql, params as SqlValue[]);
      outcome = { rows: rows._array, rowsAffected, insertId };
    } catch (error) {
      const { message, code, name } = error as Error & { code?: string };
      outcome = { error: message, code, name };
    }
  }
  return outcome;
}

/** The cases that went wrong, with what came instead; comparable texts, since a page can't hand out BLOBs and bigints. */
export function findDeviations(database: DatabaseConnection): string[] {
  return STATEMENT_CASES.flatMap((statementCase) => {
    const { expected, name } = statementCase;
    // The case's own count wins, as it is spread last: the update keeps its 2, while a plain
    // SELECT must report 0.
    const wanted = "rows" in expected ? { rowsAffected: 0, ...expected } : expected;
    const actual = run(database, statementCase);
    // Goes by the expected fields, so an error case without `name` accepts any name. If rows were
    // expected but an error came, `rows` is undefined and equals no text.
    const isSame = Object.entries(wanted).every(
      ([key, value]) => toText(actual[key as keyof Outcome]) === toText(value),
    );
    // The comparison above can't notice an id that nobody expected. The key is there after every
    // success, hence the look at its value.
    const hasStrayId = "insertId" in actual && actual.insertId !== undefined && !("insertId" in wanted);
    // Cut short, because some cases return millions of characters.
    return isSame && !hasStrayId ? [] : [`${name}: ${toText(actual).slice(0, 300)}`];
  });
}

function toText(value: unknown): string {
  // Plain JSON would throw on a bigint and write NaN and the infinities as null, which would hide
  // a difference. The prefixes also keep 42n apart from 42. Columns must come in the expected
  // order, as JSON keeps the order of keys.
  return JSON.stringify(value, (_, part) => {
    if (typeof part === "bigint") return `bigint ${part}`;
    if (part instanceof Uint8Array) return `${part.constructor.name} ${part.join()}`;
    return typeof part === "number" && !Number.isFinite(part) ? `number ${part}` : part;
  });
}
