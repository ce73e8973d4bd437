/*
 * Runs the storage layer against an SQLite connection from the platform: creating and upgrading
 * the schema, the check at start-up, the reset, transactions and the SQL log. `initDatabase` and
 * `getDatabase` share the connection that the database module holds; `createOldDatabase` opens
 * another that the module knows nothing of, so its tests pass it to the schema functions
 * themselves. Failures are staged by replacing `execute` on a connection, after unpacking batches
 * where the statement may sit in one. The tests count on an open after a close finding no earlier
 * data.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { getPlatform } from "../platform/platform";
import type { DatabaseConnection } from "../platform/sqlite";
import {
  closeDatabase,
  getDatabase,
  initDatabase,
  invalidateSchemaInit,
  isDatabaseLockedError,
  recreateCatalogTables,
  runInTransaction,
} from "./database";
import { createDatabaseLockedError } from "./database-locked-error";
import { onDatabaseReplaced } from "./database-replaced";
import { resetLocalDatabase } from "./database-reset";
import { checkDatabaseLayout, listTables, verifyDatabaseOnStartup } from "./layout-check";
import { createSchema, readColumns } from "./schema";
import { CATALOG_INDEXES, SALES_INDEXES } from "./schema-layout";
import { readDbVersion, runDatabaseUpgrades, writeDbVersion } from "./schema-upgrades";
import { defineServices } from "./services";
import { getSettingsCacheSnapshot } from "./settings-cache";
import { getSetting, setSetting } from "./settings-store";
import { setSqlLogEnabled } from "./sql-log";

/**
 * Dropped from `products` to age the file. The length of this list is also the lower bound for the
 * number of `ALTER` steps further down.
 */
const UPGRADED_COLUMNS = [
  "optionslist_id",
  "options_count",
  "optionslist",
  "articlelist_id",
  "articlelist_count",
  "articlelist",
];

/** What an older till kept in mind of a card payment stood within the card service's answer. */
const ATTEMPTS = [
  { id: "surplus", raw: { status: "PAID", till: { watchedSince: "2026", surplus: "open" } } },
  { id: "returned", raw: { till: { surplus: "returned" } } },
  { id: "plain", raw: { status: "PAID" } },
  { id: "broken", raw: '{"till"' },
];

/** A file from before versions were stored: no version, no option lists, no stock, receipts without `synced`. */
function createOldDatabase(): DatabaseConnection {
  const connection = getPlatform().sqlite.open("old.db");
  // Starts from today's complete schema and takes away what is newer, so tables that the upgrades
  // don't touch keep their present form.
  createSchema(connection);
  for (const column of [...UPGRADED_COLUMNS, "use_stock"])
    connection.execute(`ALTER TABLE products DROP COLUMN ${column}`);
  // SQLite refuses to drop a column that an index still uses, so the index goes before its column.
  // The same holds for the index on `watched_since` below.
  connection.execute("DROP INDEX idx_receipts_not_uploaded");
  connection.execute("ALTER TABLE receipts DROP COLUMN synced");
  // The version is a row in `settings`; without it `readDbVersion` gives null, and the upgrades
  // count the file as version 1.
  connection.execute("DELETE FROM settings");
  connection.execute("INSERT INTO products (id, name) VALUES ('p', 'Brot')");
  connection.execute("INSERT INTO receipts (id, created_at) VALUES ('r', '2024')");
  connection.execute("DROP INDEX idx_sumup_transactions_watched");
  for (const column of ["watched_since", "surplus"])
    connection.execute(`ALTER TABLE sumup_transactions DROP COLUMN ${column}`);
  // It bears the name of today's index but has another definition. An upgrade that looked for the
  // name alone would keep it, which is why the test reads the index's SQL afterwards.
  connection.execute(`CREATE INDEX idx_sumup_transactions_watched ON sumup_transactions(created_at)
    WHERE instr(raw_json, '"watchedSince"') > 0`);
  for (const { id, raw } of ATTEMPTS) {
    // A string goes in as it stands, so that the row "broken" really holds invalid JSON; objects
    // are serialised first.
    connection.execute(
      `INSERT INTO sumup_transactions (id, receipt_id, foreign_transaction_id, raw_json, created_at, updated_at)
       VALUES (?, 'r', '', ?, '2026', '2026')`,
      [id, typeof raw === "string" ? raw : JSON.stringify(raw)],
    );
  }
  return connection;
}

/** Each statement passes through `execute`, also those of a batch, so that any of them can fail. */
function unpackBatches(connection: DatabaseConnection): void {
  // `connection.execute` is looked up at each call, so a replacement or a spy installed later sees
  // the statements of batches too.
  connection.executeBatch = (commands) => commands.map(({ sql, params }) => connection.execute(sql, params));
}

/** Lets the connection fail at one statement, counted from 0, as a killed process would. */
function failAt(connection: DatabaseConnection, position: number): { restore: () => void; hasFailed: () => boolean } {
  // Taken before `unpackBatches` replaces `executeBatch`, so that `restore` brings back both
  // originals.
  const { execute, executeBatch } = connection;
  unpackBatches(connection);
  let count = 0;
  connection.execute = (sql, params) => {
    // From `position` on, each statement fails, not just one: with 2, statements 0 and 1 run and
    // the third throws. `ROLLBACK` is let through, or the connection would stay inside a half-done
    // transaction and the second attempt could not begin its own.
    if (count++ >= position && sql !== "ROLLBACK") throw new Error("killed");
    return execute(sql, params);
  };
  return {
    restore: () => {
      Object.assign(connection, { execute, executeBatch });
    },
    // True once the statement at `position` was reached: with 2, the third call raises `count` to
    // 3. A run of only two statements leaves it at 2, so nothing has failed.
    hasFailed: () => count > position,
  };
}

// Spies are removed first, so that closing runs on the connection's own methods. Closing also
// drops the settings cache and the mark of a complete schema, which would otherwise carry over
// into the next test.
beforeEach(() => {
  vi.restoreAllMocks();
  closeDatabase();
});

describe("schema", () => {
  it("is complete on an empty file and costs nothing the second time", () => {
    const connection = initDatabase();
    expect(verifyDatabaseOnStartup()).toEqual({ ok: true, errors: [], reset: false, isUsable: true });
    expect([listTables(connection).length, readDbVersion(connection)]).toEqual([11, 2]);
    // Indexes that SQLite makes itself for primary keys and unique columns are named
    // `sqlite_autoindex_…`, so the pattern leaves them out of the count.
    const indexes = connection.execute("SELECT COUNT(*) AS c FROM sqlite_master WHERE name LIKE 'idx_%'");
    expect(indexes.rows.item(0)?.c).toBe(CATALOG_INDEXES.length + SALES_INDEXES.length);
    const execute = vi.spyOn(connection, "execute");
    initDatabase();
    expect(execute).not.toHaveBeenCalled();
    // Called directly, it passes by the check in `initDatabase` and does go through the file
    // again; on a complete one it must not drop anything.
    createSchema(connection);
    expect(execute).not.toHaveBeenCalledWith(expect.stringMatching(/^DROP/));
  });

  it("refuses a picture with two owners or none, and empties the catalog alone", () => {
    const database = initDatabase();
    database.execute("INSERT INTO products (id, name) VALUES ('p', 'Brot')");
    database.execute("INSERT INTO categories (id, name) VALUES ('c', 'Backwaren')");
    const insert = "INSERT INTO pictures (imghash, product_id, category_id) VALUES ('h', ?, ?)";
    expect(() => database.execute(insert, ["p", "c"])).toThrow(/CHECK/);
    expect(() => database.execute(insert, [null, null])).toThrow(/CHECK/);
    // One valid picture has to be there, or its count of 0 after the emptying would prove nothing.
    // The customer stays to show that other tables are spared.
    database.execute(insert, ["p", null]);
    database.execute("INSERT INTO customer (id) VALUES ('k')");
    recreateCatalogTables();
    const count = (table: string) => database.execute(`SELECT * FROM ${table}`).rows.length;
    expect(["products", "categories", "pictures", "customer"].map(count)).toEqual([0, 0, 0, 1]);
  });

  it("completes an old file from wherever its upgrade was interrupted", () => {
    // The loop has no end condition of its own: each round takes a fresh old file and lets the
    // upgrade die one statement later, until a round gets through before reaching `position`.
    for (let position = 0; ; position++) {
      const connection = createOldDatabase();
      const failure = failAt(connection, position);
      try {
        createSchema(connection);
      } catch {}
      failure.restore();
      // The second run meets whatever the first one left behind, on the same connection, and has
      // to finish it.
      createSchema(connection);
      expect(checkDatabaseLayout(connection), `killed at statement ${position}`).toMatchObject({ errors: [] });
      expect(readDbVersion(connection)).toBe(2);
      expect(connection.execute("SELECT name, use_stock, optionslist FROM products").rows._array).toEqual([
        { name: "Brot", use_stock: "0", optionslist: "[]" },
      ]);
      expect(connection.execute("SELECT synced FROM receipts").rows._array).toEqual([{ synced: "0" }]);
      // What stood under `till` moves into the two columns and leaves the JSON, while other keys
      // such as `status` stay. Text that can't be parsed is kept to the letter, with both columns
      // null, instead of stopping the upgrade.
      const attempts = connection.execute("SELECT id, watched_since, surplus, raw_json FROM sumup_transactions");
      expect(attempts.rows._array.map((row) => Object.values(row))).toEqual([
        ["surplus", "2026", "open", '{"status":"PAID"}'],
        ["returned", null, "returned", "{}"],
        ["plain", null, null, '{"status":"PAID"}'],
        ["broken", null, null, '{"till"'],
      ]);
      const index = "SELECT sql FROM sqlite_master WHERE name = 'idx_sumup_transactions_watched'";
      expect(connection.execute(index).rows.item(0)?.sql).toContain("watched_since");
      connection.close();
      if (!failure.hasFailed()) {
        // Guards the test itself: if the replaced `execute` were bypassed, nothing would fail at
        // position 0 and the loop would end at once, having interrupted nothing.
        expect(position).toBeGreaterThan(40);
        return;
      }
    }
  });

  it("removes parts of uploads that nobody will finish", () => {
    const connection = initDatabase();
    connection.execute(`INSERT INTO s3_backup_queue (object_key, event_type, payload, created_at, updated_at)
      VALUES ('whole.tar', 'tsetar', '', '2026', '2026')`);
    // Only `whole.tar` has an entry in the queue, so the piece of `half.tar` belongs to no upload
    // and `createSchema` deletes it.
    connection.execute("INSERT INTO s3_backup_pieces (object_key, bytes) VALUES ('whole.tar', 'a'), ('half.tar', 'b')");
    createSchema(connection);
    expect(connection.execute("SELECT object_key FROM s3_backup_pieces").rows._array).toEqual([
      { object_key: "whole.tar" },
    ]);
  });

  it("makes indexes once all columns are there, also those of upgrades", () => {
    const connection = createOldDatabase();
    unpackBatches(connection);
    const execute = vi.spyOn(connection, "execute");
    createSchema(connection);
    const steps = execute.mock.calls.map(([sql]) => /^(ALTER|CREATE INDEX)/.exec(sql)?.[0]).filter(Boolean);
    // An index above 6 takes at least eight steps, more than the six columns of the list, so
    // `ALTER` steps for other columns must be among them. It also rules out -1, with which the
    // next expectation would hold without any `ALTER`.
    expect(steps.lastIndexOf("ALTER")).toBeGreaterThan(UPGRADED_COLUMNS.length);
    expect(steps.indexOf("CREATE INDEX")).toBeGreaterThan(steps.lastIndexOf("ALTER"));
  });

  it("tries again while another connection holds the file", () => {
    const connection = createOldDatabase();
    const { execute } = connection;
    let refusals = 2;
    connection.execute = (sql, params) => {
      // The counter goes down at `BEGIN` alone: the first two are refused and the third passes.
      // That `createSchema` returns at all shows that it repeats a busy start.
      if (sql.startsWith("BEGIN") && refusals-- > 0)
        throw Object.assign(new Error("database is locked"), { code: "SQLITE_BUSY" });
      return execute(sql, params);
    };
    createSchema(connection);
    expect(checkDatabaseLayout(connection).ok).toBe(true);
  });

  it("names a missing upgrade step and keeps the version", () => {
    const connection = createOldDatabase();
    expect(() => runDatabaseUpgrades(connection, { migrations: [] })).toThrow(
      "Missing database upgrade step: sql_up_1_to_2",
    );
    // The failed run must not have stored a version; otherwise the next call, with the real steps,
    // would take the file for upgraded and skip what it lacks.
    expect(readDbVersion(connection)).toBeNull();
    expect(runDatabaseUpgrades(connection)).toEqual({
      fromVersion: 1,
      toVersion: 2,
      applied: ["sql_up_1_to_2"],
      initialized: false,
    });
  });
});

describe("start-up check", () => {
  it.each([
    ["a newer file", "3", /^unable to initialize schema: .*version 3.*update the app/],
    ["a spoilt version", "x2", /^unable to initialize schema: Invalid database version in settings.dbversion: "x2"$/],
  ])("refuses %s without writing to it or offering a reset", (_name, version, message) => {
    // `getDatabase` opens the file without creating the schema, so `settings` is the only table
    // and any other one found later was written by the check.
    const connection = getDatabase();
    connection.execute("CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT)");
    connection.execute("INSERT INTO settings VALUES ('dbversion', ?)", [version]);
    const result = verifyDatabaseOnStartup();
    expect(result).toMatchObject({ ok: false, reset: false, errors: [expect.stringMatching(message)] });
    expect(listTables(connection)).toEqual(["settings"]);
    // A connection is marked as initialised only after `createSchema` has succeeded, so a store's
    // access meets the same refusal instead of working on the file.
    expect(() => getSetting("company")).toThrow();
  });

  it("tells of a lost table that it has created anew, and only once", () => {
    initDatabase().execute("DROP TABLE settings");
    // Without this, `initDatabase` would skip `createSchema`, and the table would be reported as
    // still missing, with `isUsable` false.
    invalidateSchemaInit();
    const lost = { errors: ["missing table: settings"], reset: true, isUsable: true };
    expect(verifyDatabaseOnStartup()).toMatchObject(lost);
    // The next run of `createSchema` finds the table and replaces the list of lost ones with an
    // empty one.
    invalidateSchemaInit();
    expect(verifyDatabaseOnStartup()).toMatchObject({ ok: true, errors: [] });
  });

  it("lists problems in order and allows what is additional", () => {
    const connection = initDatabase();
    connection.execute("ALTER TABLE categories DROP COLUMN imghash");
    connection.execute("ALTER TABLE customer ADD COLUMN fax TEXT");
    connection.execute("CREATE TABLE extra (id)");
    connection.execute("INSERT INTO ledger (id, \"transaction\") VALUES ('1', 't')");
    connection.execute("DROP TABLE sumup_transactions");
    // Missing tables come first, then missing columns, then rows, whatever the order of the damage
    // above. `isUsable` is false because of the first two; the ledger row alone would leave it
    // true.
    expect(checkDatabaseLayout(connection)).toEqual({
      ok: false,
      reset: true,
      isUsable: false,
      errors: [
        "missing table: sumup_transactions",
        "missing column: categories.imghash",
        "unexpected rows in ledger: 1",
      ],
    });
  });

  it("names the one table that can't be read", () => {
    const connection = initDatabase();
    const { execute } = connection;
    // Reading all tables at once fails, as "customer" is among the names; the check then reads
    // them one by one, and only the call for that table fails again.
    vi.spyOn(connection, "execute").mockImplementation((sql, params) => {
      if (String(params).includes('"customer"')) throw new Error("malformed");
      return execute(sql, params);
    });
    expect(checkDatabaseLayout(connection).errors).toEqual(["unable to inspect table customer: malformed"]);
  });
});

describe("reset", () => {
  it("repairs a damaged file, ledger included, between stopping and restarting the services", async () => {
    const connection = initDatabase();
    setSetting("company", "Laden");
    // Reading it fills the settings cache, so that a cache surviving the reset would show up as
    // "replaced Laden" in the steps.
    expect(getSetting("company")).toBe("Laden");
    connection.execute("INSERT INTO ledger (id, \"transaction\") VALUES ('1', 't')");
    connection.execute("INSERT INTO reconciliations (created_at) VALUES ('2024')");
    connection.execute("INSERT INTO receipts (id, created_at, reconciliation_id) VALUES ('r', '2024', 1)");
    // Version 9 is newer than the app's 2, so an ordinary start would refuse this file; the reset
    // has to get past that.
    writeDbVersion(connection, 9);
    invalidateSchemaInit();
    const steps: string[] = [];
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const serve = (name: string, stop: () => unknown) => ({
      name,
      stop,
      start: () => steps.push(`${name} on`),
      runsOnCustomerDisplay: true,
    });
    const stuck = () => {
      throw new Error("stuck");
    };
    // The second service throws when told to stop. It must neither hold up the reset nor be left
    // out of the restart, hence "TSE on" at the end.
    defineServices([serve("sync", async () => steps.push("sync off")), serve("TSE", stuck)]);
    const stop = onDatabaseReplaced(() => steps.push(`replaced ${getSetting("company")}`));
    // Two calls at once share one run: each step is listed a single time.
    await Promise.all([resetLocalDatabase(), resetLocalDatabase()]);
    stop();
    // The services are state of their module and would be stopped and started by the next test's
    // reset.
    defineServices([]);
    expect(steps).toEqual(["sync off", "replaced ", "sync on", "TSE on"]);
    expect(verifyDatabaseOnStartup()).toEqual({ ok: true, errors: [], reset: false, isUsable: true });
    expect(connection.execute("SELECT * FROM receipts").rows.length).toBe(0);
  });

  it("takes everything back when one statement fails, and says so", async () => {
    const connection = initDatabase();
    setSetting("company", "Laden");
    const { execute, executeBatch } = connection;
    unpackBatches(connection);
    connection.execute = (sql, params) => {
      // Fails midway, when tables are being created again, so the old setting can only be there
      // afterwards if the whole reset was rolled back.
      if (sql.includes("CREATE TABLE IF NOT EXISTS receipts")) throw new Error("disk full");
      return execute(sql, params);
    };
    await expect(resetLocalDatabase()).rejects.toThrow("disk full");
    Object.assign(connection, { execute, executeBatch });
    expect(getSetting("company")).toBe("Laden");
  });
});

describe("connection", () => {
  it("opens anew after closing, and closing while closed keeps the settings cache", () => {
    const first = initDatabase();
    getSetting("company");
    closeDatabase();
    expect(getSettingsCacheSnapshot()).toBeNull();
    expect(initDatabase()).not.toBe(first);
    // SQLite keeps this switch per connection, not in the file, so it has to be on again after
    // reopening.
    expect(getDatabase().execute("PRAGMA foreign_keys").rows._array).toEqual([{ foreign_keys: 1 }]);
    expect([...readColumns(getDatabase(), ["settings"])]).toEqual([["settings", new Set(["key", "value"])]]);
  });

  it("keeps all of a transaction or nothing, nested calls included", () => {
    const database = initDatabase();
    const insert = (id: string) => database.execute("INSERT INTO customer (id) VALUES (?)", [id]);
    const ids = () => database.execute("SELECT id FROM customer ORDER BY id").rows._array.map(({ id }) => id);
    runInTransaction(() => {
      insert("a");
      runInTransaction(() => insert("b"));
    });
    expect(() =>
      runInTransaction(() => {
        insert("c");
        runInTransaction(() => insert("d"));
        // "a" exists already, so the outer transaction fails and takes "d" with it, although the
        // inner call had ended well: it only joined the outer one.
        insert("a");
      }),
    ).toThrow(/UNIQUE/);
    // Shows that the failure left no transaction open: the next one begins and commits by itself.
    runInTransaction(() => insert("e"));
    expect(ids()).toEqual(["a", "b", "e"]);
  });

  it("logs statements when asked, with secrets masked", async () => {
    const lines: string[] = [];
    vi.spyOn(console, "log").mockImplementation((line) => lines.push(String(line)));
    // Before the log is switched on, so that the statements of the schema don't add to the three
    // lines expected.
    initDatabase();
    setSqlLogEnabled(true);
    try {
      setSetting("smtppassword", "geheim");
      // The token contains an escaped quote. Masking that stopped at the first quote would leave
      // `eim`, the ending that both secrets share and that is searched for below.
      getDatabase().execute("SELECT\n  ? AS payload ", ['{"syncauthtoken": "geh\\"eim", "company":"Laden"}']);
      await expect(getDatabase().executeAsync("SELEC")).rejects.toThrow();
    } finally {
      // The switch outlives the connection, so it is turned off even if an expectation fails.
      setSqlLogEnabled(false);
    }
    getDatabase().execute("SELECT 1");
    expect(lines).toHaveLength(3);
    expect(lines.join()).not.toContain("eim");
    expect(lines[1]).toMatch(/^\[sql\] \d+\.\d\dms SELECT \? AS payload \[.*Laden.*\]$/);
    expect(lines[2]).toMatch(/ms SELEC$/);
  });

  it("recognises a file that another tab holds", () => {
    expect(isDatabaseLockedError(createDatabaseLockedError())).toBe(true);
    // The name browsers give to the error when a file's access handle is already taken elsewhere.
    expect(isDatabaseLockedError(new DOMException("", "NoModificationAllowedError"))).toBe(true);
    expect([null, undefined, new Error("x"), {}].some(isDatabaseLockedError)).toBe(false);
  });
});
