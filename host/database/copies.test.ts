/*
 * Tries export, mailed copy, import and replacement on real SQLite files in a temporary folder.
 * Before each test a live database with the company "Laden" is opened. Import tests lay a second
 * file beside it, let `prepareDatabase` examine it, and some then close the live connection and
 * swap the two. Whoever closes `live` has to assign a fresh connection to it, so that the cleanup
 * again holds the one in use.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gunzipSync, gzipSync } from "node:zlib";
import Database from "better-sqlite3";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createNoRoomError } from "../../src/platform/disk-room";
import type { DatabaseConnection } from "../../src/platform/sqlite";
import { createSchema } from "../../src/storage/schema";
import { createTableSql } from "../../src/storage/schema-layout";
import { SECRET_SETTING_KEYS } from "../../src/storage/settings-keys";
import { requireRoomFor } from "../disk-room";
import { createDatabaseBackup } from "../modules/database-backup";
import { removeAdminPin } from "./admin-pin";
import { createDatabaseCopies } from "./copies";
import { openDatabaseFile, replaceDatabaseFile } from "./database-files";
import { createFileEngine } from "./sqlite-engine";

// The module is spied on, not replaced: the real check of the disk runs unless a test queues an
// answer of its own.
vi.mock(import("../disk-room"), { spy: true });

let folder: string;
let live: DatabaseConnection;
/**
 * Where `prepareDatabase` looks for the chosen file.
 */
const staged = () => join(folder, "orvane-import.db");
const copies = () => createDatabaseCopies(folder);
/**
 * The company name is the mark by which the tests tell one database from another. The connection
 * is closed again at once, so that it doesn't stand in the way of a swap.
 */
const readCompany = (path: string) => {
  const database = new Database(path, { readonly: true });
  const company = database.prepare("SELECT value FROM settings WHERE key = 'company'").pluck().get();
  database.close();
  return company;
};

/**
 * Makes a complete till database. The caller closes it before the file is read as bytes or moved.
 */
function openShop(company: string, name = "orvane.db"): DatabaseConnection {
  const connection = createFileEngine(folder).open(name);
  createSchema(connection);
  connection.execute("INSERT INTO settings VALUES ('company', ?)", [company]);
  return connection;
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kolvani-"));
  // Keeps the exports inside the temporary folder, which the cleanup removes.
  vi.stubEnv("XDG_DOWNLOAD_DIR", join(folder, "downloads"));
  live = openShop("Laden");
});
afterEach(() => {
  live.close();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test("an export holds what the log holds, takes no other file's place, and lands with the data where there is no downloads folder", async () => {
  const first = await copies().exportDatabase();
  const second = await copies().exportDatabase();
  // The temporary folder has another name on each run, so only the part behind it is compared.
  expect([first, second].map(({ path }) => path.slice(folder.length))).toEqual([
    "/downloads/orvane-backup.db",
    "/downloads/orvane-backup (1).db",
  ]);
  // The company was written over a connection that is still open, so it may not have reached the
  // main file yet. The copy must hold it all the same.
  expect(readCompany(first.path)).toBe("Laden");
  // No folder can be made below a device file, so reserving a name fails and the data folder takes
  // the copy.
  vi.stubEnv("XDG_DOWNLOAD_DIR", "/dev/null/downloads");
  expect(await copies().exportDatabase()).toEqual({
    path: join(folder, "orvane-backup.db"),
    savedToPublicDownloads: false,
  });
  // Neither a half-written file nor a log beside a copy may remain.
  expect(readdirSync(folder).filter((name) => /part|backup.*-(wal|shm)/.test(name))).toEqual([]);
});

test("the mailed copy holds receipts, but no credential, goods or uploads, not even in its unused pages", async () => {
  // Each value has more than 3000 characters, so blanking them frees much space in which the old
  // text would linger if the file weren't written anew.
  const marker = (key: string) => `GEHEIM-${key}-${"x".repeat(3000)}`;
  for (const key of SECRET_SETTING_KEYS) live.execute("INSERT INTO settings VALUES (?, ?)", [key, marker(key)]);
  live.execute("INSERT INTO settings VALUES ('lastChangedProduct', '4711')");
  live.execute("INSERT INTO products (id, name) VALUES ('p', 'GEHEIMBROT')");
  live.execute("INSERT INTO pictures (imghash, product_id, data) VALUES ('h', 'p', ?)", [
    Buffer.alloc(500_000, "GEHEIM"),
  ]);
  live.execute("INSERT INTO s3_backup_pieces (object_key, bytes) VALUES ('k', ?)", [Buffer.from("GEHEIM")]);
  live.execute("INSERT INTO receipts (id, created_at) VALUES ('R-1', '2026')");
  live.execute("INSERT INTO reconciliations (created_at, unsent) VALUES ('2026', 'backups report')");
  // The limit lies above the size of the stripped copy, which therefore comes unpacked.
  const slim = await copies().exportSlimDatabase(1_000_000);
  expect(slim).toMatchObject({ fileName: "orvane-backup-slim.db", byteLength: slim.bytes.length });
  // Searches the raw bytes, because a query sees only rows and not what is left in free pages.
  expect(Buffer.from(slim.bytes).includes("GEHEIM")).toBe(false);
  const copy = new Database(Buffer.from(slim.bytes));
  expect(copy.prepare("SELECT id FROM receipts").pluck().all()).toEqual(["R-1"]);
  expect(copy.prepare("SELECT unsent FROM reconciliations").pluck().all()).toEqual([""]);
  expect(copy.prepare("SELECT value FROM settings WHERE key = 'lastChangedProduct'").pluck().get()).toBe("0");
  copy.close();
  // The stripping touches the copy alone; the live database still has its product.
  expect(live.execute("SELECT * FROM products").rows.length).toBe(1);

  // One byte less than the plain size is enough to have the copy packed.
  const packed = await copies().exportSlimDatabase(slim.byteLength - 1);
  expect(packed.fileName).toBe("orvane-backup-slim.db.gz");
  expect(gunzipSync(packed.bytes)).toHaveLength(slim.byteLength);
  // Not even the packed copy fits into 100 bytes: its size is still reported, but the bytes stay
  // empty.
  expect(await copies().exportSlimDatabase(100)).toMatchObject({
    byteLength: packed.byteLength,
    bytes: new Uint8Array(),
  });
});

// Each row gives a title, the expected error code and a function that writes the bad file to the
// staged path.
test.each<[what: string, code: string, write: () => void]>([
  ["a picture", "DB_IMPORT_FOREIGN", () => writeFileSync(staged(), "\x89PNG\r\n")],
  ["nothing", "DB_IMPORT_FOREIGN", () => writeFileSync(staged(), "")],
  [
    "half a packed file",
    "SQLITE_CORRUPT",
    () => writeFileSync(staged(), gzipSync(Buffer.alloc(90_000, "ab")).subarray(0, 50)),
  ],
  [
    "another program's database",
    "DB_IMPORT_FOREIGN",
    () => void new Database(staged()).exec("CREATE TABLE a (b)").close(),
  ],
  ...(
    [
      "CREATE TRIGGER cheap AFTER UPDATE ON receipts BEGIN UPDATE receipts SET total = 0.01; END",
      "CREATE VIEW bons AS SELECT * FROM receipts",
      "CREATE TABLE notes (id TEXT UNIQUE ON/**/CONFLICT REPLACE)",
      "CREATE TABLE notes (id TEXT REFERENCES products(id) ON/**/DELETE CASCADE)",
    ] as const
  ).map((sql): [string, string, () => void] => [
    `a till's database with ${sql.slice(7, 20)}`,
    "DB_IMPORT_FOREIGN",
    () => {
      // Apart from the one added statement this is a complete till database, so nothing else can
      // cause the refusal. The empty SQL comments in two of the statements stand where a space
      // would, so that a search for the plain words would miss them.
      const brought = openShop("Fremd", "orvane-import.db");
      brought.execute(sql);
      brought.close();
    },
  ]),
  [
    "a till's database that takes each mail address once",
    "DB_IMPORT_FOREIGN",
    () => {
      const brought = openShop("Fremd", "orvane-import.db");
      brought.execute("DROP TABLE customer");
      // In the replacement, `$&` stands for the matched text: the column keeps its definition and
      // gets UNIQUE behind it.
      brought.execute(createTableSql("customer").replace('"email" TEXT', "$& UNIQUE"));
      brought.close();
    },
  ],
  [
    "a newer till's database",
    "DATABASE_NEWER",
    () => {
      const newer = openShop("Neu", "orvane-import.db");
      // Only the stored version differs from a database that would be accepted.
      newer.execute("UPDATE settings SET value = '99' WHERE key = 'dbversion'");
      newer.close();
    },
  ],
  [
    "a damaged database",
    "SQLITE_CORRUPT",
    () => {
      openShop("Kaputt", "orvane-import.db").close();
      const bytes = readFileSync(staged());
      // Overwrites bytes 12288 to 36863 and leaves the header alone, so the file still passes for
      // SQLite and the damage shows only when its content is examined.
      writeFileSync(staged(), bytes.fill(7, 4096 * 3, 4096 * 9));
    },
  ],
])("%s is refused and leaves nothing behind", async (_what, code, write) => {
  write();
  await expect(copies().prepareDatabase()).rejects.toMatchObject({ code });
  expect(readdirSync(folder).filter((name) => name.includes("import"))).toEqual([]);
});

test("a packed file that the disk has no room for is given up while there is still room to sell", async () => {
  // Fifty megabytes of zeros pack into a small file, so the size of the packed file says nothing
  // about the room needed.
  writeFileSync(staged(), gzipSync(Buffer.alloc(50_000_000)));
  // The first unpacked piece finds room and the second doesn't, so the unpacking breaks off
  // midway.
  vi.mocked(requireRoomFor).mockResolvedValueOnce().mockRejectedValueOnce(createNoRoomError(0));
  await expect(copies().prepareDatabase()).rejects.toMatchObject({ code: "ENOSPC" });
  expect(readdirSync(folder).filter((name) => name.includes("import"))).toEqual([]);
});

test("a till that has triggers and views drops them before it writes, and keeps its receipts", () => {
  vi.spyOn(console, "warn").mockReturnValue();
  live.execute("INSERT INTO receipts (id, created_at) VALUES ('R-1', '2026')");
  // The view's name contains quotation marks itself, so dropping it works only if the name is
  // escaped.
  live.execute('CREATE VIEW "all ""bons""" AS SELECT * FROM receipts');
  live.execute("CREATE TRIGGER a AFTER UPDATE ON settings BEGIN DELETE FROM receipts; END");
  // Deleting the PIN would fire this trigger and take the receipts along, unless it is dropped
  // beforehand.
  live.execute("CREATE TRIGGER b AFTER DELETE ON settings BEGIN DELETE FROM receipts; END");
  live.execute("INSERT INTO settings VALUES ('adminpin', '1234')");
  live.close();
  removeAdminPin(folder);
  live = createFileEngine(folder).open("orvane.db");
  // The removal has dropped the first trigger of this name, or creating it again would fail here.
  live.execute("CREATE TRIGGER a AFTER UPDATE ON settings BEGIN DELETE FROM receipts; END");
  createSchema(live);
  // Would empty the receipts if `createSchema` had left the trigger in place.
  live.execute("UPDATE settings SET value = 'Neu'");
  expect(live.execute("SELECT id FROM receipts").rows.length).toBe(1);
  expect(live.execute("SELECT * FROM sqlite_master WHERE type IN ('trigger', 'view')").rows.length).toBe(0);
});

test("foreign indexes of a chosen file go, whatever their names; foreign tables may stay", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const file = openShop("Fremd", "orvane-import.db");
  file.execute("CREATE TABLE notes (text UNIQUE)");
  // With this index, a second receipt paid in cash would be refused.
  file.execute("CREATE UNIQUE INDEX once ON receipts(payment_method)");
  // The word "cash" is no valid JSON, so this index would make each such insert fail.
  file.execute("CREATE INDEX never ON receipts(json(payment_method))");
  file.execute("DROP INDEX idx_receipts_return_of");
  // A foreign index under one of the till's own names: a check by name alone would keep it.
  file.execute("CREATE UNIQUE INDEX idx_receipts_return_of ON receipts(currency)");
  file.close();
  await copies().prepareDatabase();
  live.close();
  replaceDatabaseFile(folder, "orvane.db");
  live = createFileEngine(folder).open("orvane.db");
  live.execute(
    `INSERT INTO receipts (id, created_at, payment_method) VALUES ('1', '2026', 'cash'), ('2', '2026', 'cash')`,
  );
  // The index has to be back with the till's own definition, on `return_of` instead of `currency`.
  const { rows } = live.execute("SELECT sql FROM sqlite_master WHERE name = 'idx_receipts_return_of'");
  expect(rows.item(0)?.sql).toBe("CREATE INDEX idx_receipts_return_of ON receipts(return_of)");
});

test("a packed database of an older version takes the live one's place, which is kept", async () => {
  const old = openShop("Alt", "old.db");
  // SQLite refuses to drop a column that an index still uses, so the index goes first.
  old.execute("DROP INDEX idx_receipts_external_order_nocase");
  old.execute("ALTER TABLE receipts DROP COLUMN external_order_number");
  old.execute("DROP TABLE s3_backup_pieces");
  // Brings all content into the main file, the only one that is packed below.
  old.execute("PRAGMA journal_mode = DELETE");
  old.close();
  writeFileSync(staged(), gzipSync(readFileSync(join(folder, "old.db"))));
  await copies().prepareDatabase();
  // A sale or change after the preparation must be in the kept database, so it has to be the live
  // file itself and not an earlier copy.
  live.execute("UPDATE settings SET value = 'Laden heute' WHERE key = 'company'");
  live.close();
  const former = replaceDatabaseFile(folder, "orvane.db");
  expect(readCompany(former)).toBe("Laden heute");
  expect(readCompany(join(folder, "orvane.db"))).toBe("Alt");
  live = createFileEngine(folder).open("orvane.db");
  // The query would throw if the preparation hadn't added the missing column again.
  expect(live.execute("SELECT external_order_number FROM receipts").rows.length).toBe(0);
});

// With the same prefix the higher number wins: 50 against 41 gives 50, and 9 against 41 gives 41.
// Under K2- the live till counts a different series, so its 50 is ignored and 41 stays.
test.each([
  ["R-", "50", "50"],
  ["R-", "9", "41"],
  ["K2-", "50", "41"],
])("numbers given as %s%s are taken already when the other database takes over", async (prefix, number, next) => {
  const setNumber = (on: DatabaseConnection, text: string) =>
    on.execute("INSERT INTO settings VALUES ('receiptnextnumber', ?)", [text]);
  const old = openShop("Alt", "orvane-import.db");
  setNumber(old, "41");
  old.close();
  setNumber(live, number);
  live.execute("INSERT INTO settings VALUES ('receiptprefix', ?)", [prefix]);
  await copies().prepareDatabase();
  live.close();
  replaceDatabaseFile(folder, "orvane.db");
  live = createFileEngine(folder).open("orvane.db");
  expect(live.execute("SELECT value FROM settings WHERE key = 'receiptnextnumber'").rows._array).toEqual([
    { value: next },
  ]);
});

test("receipts that a chosen file lacks are counted, and so are those that were paid since", async () => {
  const insert = `INSERT INTO receipts (id, created_at, completed_at, status, lines_json) VALUES
    ('R-1', '2026-01', '2026-01', 'paid', '[]'), ('R-2', '2026-02', NULL, 'parked', '[{}]')`;
  live.execute(insert);
  // Each call stages a new file with the same two receipts: R-1 paid and R-2 parked.
  const prepare = async () => {
    const file = openShop("Alt", "orvane-import.db");
    file.execute(insert);
    file.close();
    return copies().prepareDatabase();
  };
  // Without lines and payment, R-3 doesn't count as missing yet.
  live.execute("INSERT INTO receipts (id, created_at) VALUES ('R-3', '2026-03')");
  live.execute("UPDATE receipts SET status = 'open' WHERE id = 'R-2'");
  expect(await prepare()).toEqual({ missingReceipts: null, isMailedCopy: false });
  // A successful preparation leaves its file staged, so it has to go before the next one is made.
  rmSync(staged());
  // The file has R-2 as well, but only parked; now that it is paid here, the swap would lose the
  // payment.
  live.execute("UPDATE receipts SET status = 'paid', completed_at = '2026-04' WHERE id = 'R-2'");
  live.execute("UPDATE receipts SET lines_json = '[{}]' WHERE id = 'R-3'");
  // R-2 counts from its completion in 2026-04 and R-3, which has none, from its creation in
  // 2026-03; the earlier of the two is reported.
  expect(await prepare()).toMatchObject({ missingReceipts: { count: 2, since: "2026-03" } });
});

test("the live database comes back when the other one doesn't open, and stays while something reads it", () => {
  writeFileSync(staged(), Buffer.alloc(9000, "no database"));
  const reader = new Database(join(folder, "orvane.db"), { timeout: 0 });
  // BEGIN alone takes no lock; the SELECT starts the read that has to block the swap.
  reader.exec("BEGIN; SELECT * FROM settings");
  expect(() => replaceDatabaseFile(folder, "orvane.db")).toThrow();
  // The refusal comes before anything is moved, so the chosen file is still there for another try.
  expect(existsSync(staged())).toBe(true);
  reader.close();
  live.close();
  // With nobody on the live file the swap goes ahead, fails on opening the new one, and must be
  // undone.
  expect(() => replaceDatabaseFile(folder, "orvane.db")).toThrow(/not a database/);
  expect(readCompany(join(folder, "orvane.db"))).toBe("Laden");
  live = createFileEngine(folder).open("orvane.db");
});

test("a till that starts removes what an interrupted import or mail left, and nothing else", () => {
  const left = ["orvane-import.db", "orvane-import.db-wal", "orvane-import.db.gz", "orvane-backup-slim.db"];
  for (const name of left) writeFileSync(join(folder, name), "Passwort");
  // Holds the live database too, so the comparison below would show if that were removed.
  const before = readdirSync(folder);
  createDatabaseBackup(folder);
  expect(before.filter((name) => !existsSync(join(folder, name)))).toEqual(left.toSorted());
});

test("a database that was put there by hand is missed as well when it is gone", () => {
  live.close();
  // Opening the file this way once is enough for its later absence to be noticed.
  openDatabaseFile(folder, "orvane.db").close();
  rmSync(join(folder, "orvane.db"));
  // An error, instead of a new empty database that would look like a till without receipts.
  expect(() => openDatabaseFile(folder, "orvane.db")).toThrow(expect.objectContaining({ code: "DATABASE_MISSING" }));
  live = createFileEngine(folder).open("orvane.db");
});
