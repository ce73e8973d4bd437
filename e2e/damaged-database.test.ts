/*
 * Damages the till's database in different ways before a start and checks what the till says and
 * which copies it keeps. All tests share one folder: at the beginning a till creates a database
 * there, and its bytes are kept in memory. Each test alters the file and then starts the till, and
 * the cleaning up puts the kept bytes back, so no test inherits another's damage. The last test
 * runs the browser build and uses the folder just for the downloaded copy.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { screenshot } from "./harness/screenshot";
import { startTill, type Till } from "./harness/till";

const folder = mkdtempSync(join(tmpdir(), "kolvani-"));
let till: Till | undefined;
let sound: Buffer;
const file = () => join(folder, "orvane.db");
/**
 * Finds the copies by the word in their name, "beiseite" for a file put aside and "kopie" for one
 * made before a reset.
 */
const listCopies = (word: string) => readdirSync(folder).filter((name) => name.startsWith(`orvane-${word}-`));

beforeAll(async () => {
  const first = await startTill({ dataFolder: folder });
  // Waits until the till is ready, so the database is complete before it is closed and copied.
  await first.page.getByTestId("pos-settings").waitFor();
  await first.close();
  const database = new Database(file());
  // This receipt is the mark by which a later test recognises that a copy contains the shop's
  // data.
  database.exec("INSERT INTO receipts (id, created_at, status, total) VALUES ('R-00001', '2026', 'paid', 5)");
  // Leaving WAL mode moves everything into the main file, so reading that one file captures the
  // whole database.
  database.pragma("journal_mode = DELETE");
  database.close();
  sound = readFileSync(file());
});
afterAll(() => rmSync(folder, { recursive: true }));
afterEach(async () => {
  // Closed before its files are deleted and replaced, so that it can't write to them any more.
  await till?.close();
  till = undefined;
  // The common beginning of the name also covers SQLite's companion files, the copies and the
  // download, so the next test counts only its own.
  for (const name of readdirSync(folder)) if (name.startsWith("orvane")) rmSync(join(folder, name));
  writeFileSync(file(), sound);
  // The loop deletes a file of this name too, so it is written again together with the database.
  writeFileSync(`${file()}.used`, "");
});

/**
 * Returns the change as a function, hence the second pair of brackets at the calls. The file is
 * closed again at once, so the till finds it free.
 */
const change = (sql: string) => () => {
  const database = new Database(file());
  database.exec(sql);
  database.close();
};

// Four kinds of damage lead to two explanations: an emptied file counts as gone, not as corrupt.
// The corrupt one keeps its length, as `Buffer.alloc` repeats the text until the buffer is full,
// so its size gives nothing away.
test.each([
  ["corrupt", "beschädigt", () => writeFileSync(file(), Buffer.alloc(sound.length, "no database"))],
  ["cut off", "beschädigt", () => truncateSync(file(), 5000)],
  ["emptied", "fehlt", () => truncateSync(file(), 0)],
  ["gone", "fehlt", () => rmSync(file())],
])("a database that is %s is explained, and kept when the shop begins anew", async (kind, word, damage) => {
  damage();
  till = await startTill({ dataFolder: folder });
  const notice = till.page.getByRole("alert");
  await notice
    .getByRole("heading", { name: `Die Datenbank der Kasse ${word === "fehlt" ? "fehlt" : "ist beschädigt"}` })
    .waitFor();
  expect(await notice.innerText()).toContain(folder);
  if (kind === "corrupt") await screenshot(till.page, "database-corrupt");
  await notice.getByRole("button", { name: "Mit leerer Kasse beginnen" }).click();
  await notice.getByRole("button", { name: "Ja, mit leerer Kasse beginnen" }).click();
  await notice.getByRole("button", { name: "Kasse öffnen" }).click();
  await till.page.getByTestId("pos-settings").waitFor();
  // A file that is gone leaves nothing to put aside. In the other three cases one copy is kept,
  // even of the emptied file.
  expect(listCopies("beiseite")).toHaveLength(kind === "gone" ? 0 : 1);
});

test("on a full disk the till starts far enough to say so, and sells once there is room", async () => {
  // In WAL mode SQLite writes changes to a companion file first, so the till meets the full disk
  // with a database that works this way.
  change("PRAGMA journal_mode = WAL")();
  till = await startTill({ dataFolder: folder, isDiskFull: true });
  await till.page.getByRole("heading", { name: "Der Speicherplatz ist voll" }).waitFor();
  await screenshot(till.page, "database-disk-full");
  await till.close();
  // The same folder with room on the disk. The variable now holds the second till, so the cleaning
  // up closes that one.
  till = await startTill({ dataFolder: folder });
  await till.page.getByTestId("pos-settings").waitFor();
});

test("a newer database is left alone", async () => {
  change("UPDATE settings SET value = '99' WHERE key = 'dbversion'")();
  till = await startTill({ dataFolder: folder });
  await till.page.getByRole("heading", { name: "Die Datenbank stammt von einer neueren Version" }).waitFor();
  // Trying again is the only button, so there is no way from here to an empty till that would
  // replace the newer data.
  expect(await till.page.getByRole("button").allInnerTexts()).toEqual(["Erneut versuchen"]);
});

test("a missing column shows only the reset, which keeps a copy with all receipts first", async () => {
  change("ALTER TABLE products DROP COLUMN price")();
  till = await startTill({ dataFolder: folder });
  const { page } = till;
  const dialog = page.getByTestId("dialog-database-reset");
  await dialog.getByText("missing column: products.price").waitFor();
  await screenshot(page, "database-reset");
  await page.keyboard.press("Escape");
  // Escape must not lead past the dialog, as the till can't work with this database before the
  // reset.
  expect(await page.getByTestId("pos-settings").count()).toBe(0);
  await page.getByTestId("database-reset-confirm").click();
  await page.getByTestId("database-reset-copy").waitFor();
  await screenshot(page, "database-reset-done");
  const [copy] = listCopies("kopie");
  const kept = new Database(join(folder, copy!), { readonly: true });
  // The receipt from the preparation is in the copy, so it was taken before the reset emptied the
  // tables.
  expect(kept.prepare("SELECT id FROM receipts").all()).toEqual([{ id: "R-00001" }]);
  kept.close();
  await dialog.getByRole("button", { name: "Schließen" }).click();
  await page.getByTestId("pos-settings").waitFor();
});

test("foreign rows are reported, and the shop sells on", async () => {
  // The column is called like an SQL keyword and therefore stands in double quotes.
  change('INSERT INTO ledger (id, "transaction") VALUES (1, 1)')();
  till = await startTill({ dataFolder: folder });
  await till.page.getByTestId("database-reset-cancel").click();
  await till.page.getByTestId("pos-settings").click();
  // Declining the reset leaves no copy behind, since nothing was replaced.
  expect(listCopies("kopie")).toEqual([]);
});

test("in the browser build, a reset hands over a copy of the data first", async () => {
  till = await startTill({ build: "browser" });
  const { page } = till;
  // Opens the section and returns the field, so it can be used both before the reset and after it,
  // when the page may show something else.
  const openCompany = async () => {
    await page.getByTestId("settings-section-baseinfo").click();
    return page.getByTestId("base-info-company");
  };
  await page.getByTestId("pos-settings").click();
  await (await openCompany()).fill("Laden Nord");
  await page.getByTestId("base-info-save").click();
  await page.getByTestId("settings-section-importexport").click();
  await page.getByTestId("database-reset").click();
  // Listening starts before the click, because a download that began earlier would go unnoticed.
  const downloading = page.waitForEvent("download");
  await page.getByTestId("database-reset-confirm").click();
  // The name begins like the database's, so the cleaning up removes this file as well.
  const copy = join(folder, "orvane-download.db");
  await (await downloading).saveAs(copy);
  const kept = new Database(copy, { readonly: true });
  expect(kept.prepare("SELECT value FROM settings WHERE key = 'company'").get()).toEqual({ value: "Laden Nord" });
  kept.close();
  // Each attempt opens the section anew, until the field no longer shows the name that the copy
  // still holds.
  await expect.poll(async () => (await openCompany()).inputValue()).toBe("");
});
