/*
 * Takes room away from the till in two ways and checks what it says, keeps and makes up for. The
 * first test lets triggers refuse inserts into single tables, so sales go on while their backup
 * fails. The others mount a small file system, fill it to within a few blocks and watch the
 * reserve being used; they are skipped where mounting isn't possible. Whatever a test sets up goes
 * onto one shared list that is undone after it.
 */
import { spawnSync } from "node:child_process";
import { closeSync, ftruncateSync, mkdtempSync, openSync, rmSync, statfsSync, statSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { chromium } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { startS3Bucket } from "../peers/s3-bucket";
import { RESERVE_BYTES } from "../src/platform/channel/reserve";
import { DB_NAME } from "../src/storage/schema-layout";
import { DatabaseHarness } from "./database/harness";
import { findAccessibilityFaults } from "./harness/axe";
import { BROWSER } from "./harness/browser";
import { Cashier, listGoods } from "./harness/cashier";
import { screenshot } from "./harness/screenshot";
import { startShop } from "./harness/shop";

const cleanUps: (() => unknown)[] = [];
afterEach(async () => {
  // Undone in reverse, so that a disk is unmounted before its folder is removed. The splice
  // empties the list for the next test.
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

/**
 * Has a barcode to scan and no options, so no dialog comes between the scan and the receipt.
 */
const GOODS = listGoods().find(({ barcode, options }) => barcode && options.length === 0)!;

test("what finds no room beside the sales is named, also after a restart, and made up for", async () => {
  const s3Bucket = await startS3Bucket();
  const shop = await startShop({ s3Bucket });
  cleanUps.push(s3Bucket.close, shop.close);
  const file = () => new Database(join(shop.till.dataFolder, DB_NAME));
  const run = (sql: string) => void file().exec(sql).close();
  // The trigger is part of the database's schema, so it outlasts a restart of the till until it is
  // dropped. Only the named table refuses; the sale itself is still stored.
  const refuse = (table: string) =>
    run(`CREATE TRIGGER full_${table} BEFORE INSERT ON ${table} BEGIN SELECT RAISE(ABORT, 'disk is full'); END`);
  const countPieces = () => file().prepare("SELECT COUNT(*) FROM s3_backup_pieces").pluck().get();
  const { page } = shop.till;
  let cashier = new Cashier(page);
  // Reads the variable cashier at each call, since a restart brings a new page and a new Cashier.
  const openStatus = async () => {
    await cashier.press("pos-backups");
    await cashier.page.getByText("Die Warteschlange ist leer, aber es ist nicht alles gesichert.").waitFor();
  };

  await page.getByTestId("pos-backups").waitFor();
  refuse("s3_backup_queue");
  await cashier.scan(GOODS.barcode);
  await cashier.payCash();
  await cashier.press("panel-receipt-detail-close");
  await openStatus();
  await page.getByText("Nicht alle Belege konnten für die Datensicherung vorgemerkt werden.").waitFor();
  await shop.restart(() => run("DROP TRIGGER full_s3_backup_queue"));
  const listBackedUp = () =>
    [...s3Bucket.objects]
      .filter(([key]) => key.includes("/receipt_"))
      .map(([, { bytes }]) => JSON.parse(bytes.toString()).receipt.id);
  // Polled, because the upload goes on in the background after the restart.
  await expect.poll(listBackedUp).toEqual(["R-00001"]);

  cashier = new Cashier(shop.till.page);
  // Refuses only the archive's pieces, known by their key, while pieces of other objects pass.
  // ABORT undoes the whole statement, so the row just inserted goes too.
  run(`CREATE TRIGGER full_pieces AFTER INSERT ON s3_backup_pieces WHEN NEW.object_key LIKE '%.tar'
    BEGIN SELECT RAISE(ABORT, 'disk is full'); END`);
  await cashier.press("pos-reconciliation");
  await cashier.press("reconciliation-create");
  await cashier.get("reconciliation-warnings").getByText("Das TSE-Archiv wurde nicht gesichert.").waitFor();
  await cashier.press("dialog-pos-reconciliation-close");
  await expect.poll(countPieces).toBe(0);
  // The piece's loss has to be known from storage, as the page that saw the warning is gone.
  cashier = new Cashier((await shop.restart(() => run("DROP TRIGGER full_pieces"))).page);
  await openStatus();
  await cashier.get("backup-archive-not-kept").getByText("fehlt in der Datensicherung").waitFor();
  expect(await findAccessibilityFaults(cashier.page)).toEqual([]);
  await screenshot(cashier.page, "backup-incomplete");
  await cashier.press("dialog-pos-backups-close");
  // The second reconciliation has to bring the archive along. Just one .tar may then be in the
  // bucket, since the first never got there.
  await cashier.press("pos-reconciliation");
  await cashier.press("reconciliation-create");
  await cashier.get("reconciliation-report").waitFor();
  await cashier.press("dialog-pos-reconciliation-close");
  await cashier.press("pos-backups");
  await cashier.page.getByText("alle Datensicherungen hochgeladen").waitFor();
  expect([...s3Bucket.objects.keys()].filter((key) => key.endsWith(".tar"))).toHaveLength(1);
});

const NO_MOUNT = "no file system can be mounted here";

interface SmallDisk {
  folder: string;
  /**
   * Leaves this many blocks of the file system free, so 0 leaves none.
   */
  fillUpTo(freeBlocks: number): void;
  clear(): void;
}

/** A file system of its own, which only root can make. */
function mountSmallDisk(folder = mkdtempSync(join(tmpdir(), "kolvani-disk-"))): SmallDisk | undefined {
  // Put on the list before the unmounting, which therefore happens first.
  cleanUps.push(() => rmSync(folder, { recursive: true }));
  // The status is null when the command can't be started at all, which counts as a failure too.
  if (spawnSync("mount", ["-t", "tmpfs", "-o", "size=128m", "tmpfs", folder]).status !== 0) return undefined;
  // Lazy, so that files still held open don't keep the folder from being detached.
  cleanUps.push(() => spawnSync("umount", ["--lazy", folder]));
  const filler = join(folder, "filler");
  return {
    folder,
    fillUpTo(freeBlocks) {
      // Whatever the browser writes meanwhile: first there is no room, then just as much as is to be.
      const { bsize } = statfsSync(folder);
      // Opening with "w" empties an earlier filler, so each call measures afresh.
      const file = openSync(filler, "w");
      let size = 0;
      try {
        // The last write may be cut short, so the sum of what writeSync reports is the true size.
        // With blocks of 4096 bytes and 3 to be free, the file then shrinks by 12288 bytes.
        for (;;) size += writeSync(file, Buffer.alloc(256 * bsize));
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "ENOSPC") throw error;
      }
      ftruncateSync(file, size - freeBlocks * bsize);
      closeSync(file);
    },
    clear: () => rmSync(filler),
  };
}

test.for(["device", "browser"] as const)(
  "%s build: a full disk is named; a reserve frees its room",
  async (build, { skip }) => {
    const harness = new DatabaseHarness();
    cleanUps.push(() => harness.stop());
    await harness.start();
    // Mounted over the data folder that start() made, before any page opens a database in it.
    const disk = mountSmallDisk(join(harness.folder, "data"));
    if (!disk) return skip(NO_MOUNT);
    // Without a profile, the browser's private files lie in its memory.
    harness.context = await chromium.launchPersistentContext(join(disk.folder, "profile"), BROWSER);
    cleanUps.push(() => harness.context.close());
    // Not openDatabase, since the test needs the engine itself to reach the reserve.
    const page = await harness.openPage();
    await page.exposeFunction("fillDisk", () => disk.fillUpTo(3));
    const outcomes = await page.evaluate(async (build) => {
      const engine = await tools.open[build]();
      const database = engine.open("test.db");
      database.execute("CREATE TABLE entry (bytes)");
      const attempt = (step: () => unknown) => {
        try {
          step();
          return "done";
        } catch (error) {
          return (error as { code?: string }).code;
        }
      };
      // A million bytes can't fit into the three blocks left free, so a success means that the
      // reserve gave its room.
      const store = () => database.execute("INSERT INTO entry VALUES (zeroblob(1000000))");
      // Has to come before the disk is filled, or there would be no room to set aside.
      engine.makeReserve();
      await (globalThis as unknown as { fillDisk(): Promise<void> }).fillDisk();
      // The first store fails, and makeReserve has nothing to add while the reserve is whole.
      // Giving it up lets the next store through; after that the reserve can't be completed, but a
      // further store still succeeds. The engine's functions are called without their object, so
      // they must work without "this".
      const steps = [store, engine.makeReserve, engine.giveUpReserve, store, engine.makeReserve, store];
      return steps.map(attempt);
    }, build);
    expect(outcomes).toEqual(["SQLITE_FULL", "done", "done", "done", "ENOSPC", "done"]);
    // What is left of the reserve stays, also where it can't be completed.
    if (build === "device") expect(statSync(join(disk.folder, "orvane.reserve")).size).toBe(RESERVE_BYTES / 2);
  },
);

test("on a disk with ever less room, the TSE has signed exactly what the receipts say", async ({ skip }) => {
  const disk = mountSmallDisk();
  if (!disk) return skip(NO_MOUNT);
  const shop = await startShop({ dataFolder: disk.folder });
  cleanUps.push(shop.close);
  const cashier = new Cashier(shop.till.page);
  const { unit } = shop.tse;
  const isRefused = cashier.page.getByText("Der Speicherplatz ist voll. Es wurde nichts gespeichert", { exact: false });
  /** Answers whether the sale was made. */
  const finishSale = async () => {
    // A message left from the sale before would otherwise be taken for the answer to this one.
    await isRefused.waitFor({ state: "hidden" });
    await cashier.beginCashPayment();
    await cashier.get("panel-receipt-detail").or(isRefused).first().waitFor();
    if (await isRefused.isVisible()) return false;
    await cashier.press("panel-receipt-detail-close");
    return true;
  };
  const openReceipt = async () => {
    await cashier.scan(GOODS.barcode);
    await cashier.page.getByText("Warten auf TSE…").waitFor({ state: "hidden" });
  };
  // The disk is cleared whether or not the sale was made, so the steps between two attempts have
  // room.
  const finishOnFullDisk = async (freeBlocks: number) => {
    disk.fillUpTo(freeBlocks);
    const isSold = await finishSale();
    disk.clear();
    return isSold;
  };

  // Finds one receipt at most, as each round parks one and finishes it before the next begins.
  const readParkedId = () =>
    new Database(join(disk.folder, DB_NAME)).prepare("SELECT id FROM receipts WHERE status = 'parked'").pluck().get();

  let refusals = 0;
  // Eleven rounds, from ten free blocks down to none, so that the room runs out at different steps
  // of a sale.
  for (let freeBlocks = 10; freeBlocks >= 0; freeBlocks--) {
    // A receipt's start brings the reserve back, so the one that finds none has to be started before.
    await openReceipt();
    await cashier.press("receipt-action-park");
    await openReceipt();
    // This sale may use the reserve and must succeed. The parked one then meets the full disk with
    // the reserve already spent.
    expect(await finishOnFullDisk(freeBlocks)).toBe(true);
    // Counted after the successful sale, so any growth would come from the refused one.
    const signatures = unit.log.length;
    await cashier.openParked(String(readParkedId()));
    if (await finishOnFullDisk(freeBlocks)) continue;
    refusals++;
    // It is open still, and may change.
    expect(unit.log.length).toBe(signatures);
    await cashier.scan(GOODS.barcode);
    expect(await finishSale()).toBe(true);
  }
  // Without enough refusals the loop would have proved nothing about them.
  expect(refusals).toBeGreaterThan(3);

  const sales = new Database(join(disk.folder, DB_NAME))
    .prepare(
      `SELECT CAST(tse_finish_json ->> 'signatureCounter' AS INTEGER) AS signatureCounter,
         tse_context_json ->> 'processData' AS processData, status FROM receipts ORDER BY 1`,
    )
    .all();
  const signed = unit.log.filter(({ operation }) => operation === "FinishTransaction");
  // Compared as whole lists in signing order: a signature without a receipt fails the test, and so
  // does a receipt that is unsigned, unpaid or has other data.
  expect(sales).toEqual(
    signed.map(({ signatureCounter, processData }) => ({ signatureCounter, processData, status: "paid" })),
  );
});
