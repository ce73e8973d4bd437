/*
 * Runs the backup service against a bucket peer and the till's real database code, from a sale up
 * to the stored object. Tests sell or save something, wait for the queue to empty, and then read
 * the documents out of `bucket.objects`. Mishaps and held uploads stand for a bad network,
 * triggers and page limits for a full disk. Bucket and database are shared by all tests, so
 * `beforeEach` empties the queue and the bucket, and a test that changes settings, limits or mocks
 * puts them back itself.
 */
import { createHash } from "node:crypto";
import type { ServerResponse } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import type { S3BucketPeer, S3Mishap } from "../../peers/s3-bucket";
import { ROOM_TO_SELL_BYTES } from "../platform/disk-room";
import { getPlatform } from "../platform/platform";
import { receiptWriteArgs } from "../sales/line-operations";
import { cancelReceipt } from "../sales/receipt-lifecycle";
import { getReceipt } from "../sales/receipt-queries";
import { createReconciliation } from "../sales/reconciliation";
import { registerSalesServices } from "../sales/services";
import { openReceiptWith, payCash, resetTill } from "../sales/testing";
import { getDatabase, runInTransaction } from "../storage/database";
import { resetLocalDatabase } from "../storage/database-reset";
import { defineServices } from "../storage/services";
import { saveBaseInfoSettings } from "../storage/settings/base-info";
import { setCustomerDisplayMode } from "../storage/settings/customer-display";
import { getSetting, S3_BACKUP_KEYS, setSetting } from "../storage/settings-store";
import { setUpBucket, startBackupBucket } from "../testing/s3-peer";
import { CREDENTIAL_SETTING_KEYS } from "./documents";
import {
  enqueueReceiptS3Backup,
  enqueueReconciliationS3Backup,
  enqueueSettingsS3Backup,
  enqueueTseTarS3Backup,
  flushS3BackupQueue,
  getS3BackupStatus,
  retryS3BackupQueue,
  startS3BackupService,
  stopS3BackupService,
} from "./service";

let bucket: S3BucketPeer;

/**
 * Uploads run in the background, so results are polled for: looked at every 10 ms, for 20 seconds
 * at most.
 */
const SLOW = { timeout: 20_000, interval: 10 };
const listKeys = () => [...bucket.objects.keys()];
const countOpen = () => getS3BackupStatus().openCount;
const untilEmpty = () => expect.poll(countOpen, SLOW).toBe(0);

function documentsOf(
  type: string,
): { receipt: { id: string }; reason?: string; source?: string; settings: Record<string, string> }[] {
  // The key tells the kind of document, as in `/receipt_`. Only JSON kinds may be asked for, since
  // the content is parsed; the result keeps the order in which the objects arrived.
  return [...bucket.objects]
    .filter(([key]) => key.includes(`/${type}_`))
    .map(([, { bytes }]) => JSON.parse(bytes.toString()));
}

/** One pass over what was queued while the service rested. */
async function sellAndUpload(sales: number): Promise<string[]> {
  await stopS3BackupService();
  const ids = Array.from({ length: sales }, () => payCash(openReceiptWith({})).id);
  await sleep(5);
  startS3BackupService();
  // Waits for the end of the pass and not for an empty queue, because failed items stay open and
  // `untilEmpty` would then time out.
  await expect.poll(() => getS3BackupStatus().flushing, SLOW).toBe(false);
  return ids;
}

/** Lets uploads of this kind wait, until the answer is called. */
function holdUploads(kind: string) {
  // Requests made before the hold are skipped, so an earlier upload of the same kind doesn't pass
  // for the one being waited for.
  const before = bucket.requests.length;
  const letPass = bucket.hold(`/${kind}_`);
  const isUnderWay = () => bucket.requests.slice(before).some(({ path }) => path.includes(`/${kind}_`));
  return { letPass, untilUnderWay: () => expect.poll(isUnderWay, SLOW).toBe(true) };
}

/**
 * Hands out one mishap per request, in order, and none after that: with three given, the fourth
 * request succeeds.
 */
function failWith(...mishaps: S3Mishap[]): void {
  bucket.setMishaps(() => mishaps.shift() ?? "none");
}

beforeAll(async () => {
  bucket = await startBackupBucket();
});
afterAll(() => bucket.close());

beforeEach(async () => {
  resetTill();
  registerSalesServices({ enqueueReceiptS3Backup, enqueueReconciliationS3Backup });
  // The service rests while queue and bucket are emptied, so an upload left from the previous test
  // can't write into the new one. It is started last, on an empty queue.
  await stopS3BackupService();
  getDatabase().execute("DELETE FROM s3_backup_queue");
  (bucket.objects as Map<string, unknown>).clear();
  bucket.setMishaps(() => "none");
  bucket.setFaults({});
  startS3BackupService();
});
afterEach(() => stopS3BackupService());

describe("a sale", () => {
  test("reaches the bucket by itself, once, and a cancelled one with its signature", async () => {
    const paid = payCash(openReceiptWith({}));
    await untilEmpty();
    const cancelled = cancelReceipt(receiptWriteArgs(openReceiptWith({})));
    // Gives a wrongly queued cancellation time to arrive; without the wait the check for its
    // absence would pass too early. Only the call with the signed receipt may bring it into the
    // bucket.
    await sleep(50);
    expect(documentsOf("storno")).toEqual([]);
    enqueueReceiptS3Backup({ ...cancelled, tseTransactionNumber: "signed" });
    await untilEmpty();
    expect(documentsOf("receipt")).toMatchObject([{ receipt: { id: paid.id, status: "paid" } }]);
    expect(documentsOf("storno")).toMatchObject([
      { receipt: { id: cancelled.id }, tse: { transactionNumber: "signed" } },
    ]);
    expect(documentsOf("storno")).toHaveLength(1);
  });

  test("is paid although its backup can't be queued, which the status tells until it is made up for", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    getDatabase().execute(
      "CREATE TRIGGER refuse BEFORE INSERT ON s3_backup_queue BEGIN SELECT RAISE(ABORT, 'no room'); END",
    );
    // The service is started again after the faking so that its interval is set on the fake clock.
    // Only `setInterval` is faked; other timers keep running.
    vi.useFakeTimers({ toFake: ["setInterval"] });
    startS3BackupService();
    const { id } = payCash(openReceiptWith({}));
    expect(getReceipt(id)?.status).toBe("paid");
    expect(getS3BackupStatus().lastError).toContain("no room");
    expect(log).toHaveBeenCalled();
    getDatabase().execute("DROP TRIGGER refuse");
    // Half a minute passes at once, which lets the service's interval make up for the refused
    // backup now that the trigger is gone.
    vi.advanceTimersByTime(30_000);
    vi.useRealTimers();
    log.mockRestore();
    await expect.poll(() => documentsOf("receipt"), SLOW).toMatchObject([{ receipt: { id } }]);
    expect(getS3BackupStatus().lastError).toBeNull();
  });

  test("whose payment was undone with its backup isn't backed up later", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    getDatabase().execute(
      "CREATE TRIGGER refuse BEFORE INSERT ON s3_backup_queue BEGIN SELECT RAISE(ABORT, 'no room'); END",
    );
    vi.useFakeTimers({ toFake: ["setInterval"] });
    startS3BackupService();
    const receipt = openReceiptWith({});
    // The backup is refused inside the sale, and the payment is then rolled back by the later
    // error. What the service remembers as missing therefore belongs to a payment that doesn't
    // exist, and must be forgotten, not queued at the next interval.
    const undone = () =>
      runInTransaction(() => {
        payCash(receipt);
        throw new Error("disk");
      });
    expect(undone).toThrow("disk");
    getDatabase().execute("DROP TRIGGER refuse");
    vi.advanceTimersByTime(30_000);
    vi.useRealTimers();
    log.mockRestore();
    expect(getS3BackupStatus()).toMatchObject({ lastError: null, openCount: 0 });
  });

  test("is paid although the disk has no room for its backup", async () => {
    // The 300 lines make the document far longer than what paying still has to write.
    const receipt = openReceiptWith(...Array.from({ length: 300 }, (_, line) => ({ name: `Tee ${line}` })));
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    const setRoom = (pages: number) => getDatabase().execute(`PRAGMA max_page_count = ${pages}`);
    // Enough for the receipt, not for its far longer document.
    getDatabase().execute("VACUUM");
    // Free pages inside the file could be filled without the file growing, so they are removed by
    // `VACUUM` before counting. With 1000 pages in use the limit becomes 1012, which leaves room
    // for 12 new ones.
    const [{ page_count: pages } = {}] = getDatabase().execute("PRAGMA page_count").rows._array;
    setRoom(Number(pages) + 12);
    expect(payCash(receipt).status).toBe("paid");
    // Lifts the limit again, which later tests on the same database need.
    setRoom(1e6);
    expect(getReceipt(receipt.id)?.status).toBe("paid");
    expect(countOpen()).toBe(0);
    expect(getS3BackupStatus().lastError).toContain("full");
    log.mockRestore();
  });

  test("that is undone takes its backup along", () => {
    const sellAndFail = () => {
      payCash(openReceiptWith({}));
      throw new Error("undone");
    };
    expect(() => runInTransaction(sellAndFail)).toThrow("undone");
    expect(countOpen()).toBe(0);
  });

  test("on a customer display, or without a bucket, queues nothing", () => {
    setCustomerDisplayMode(true);
    payCash(openReceiptWith({}));
    expect(getS3BackupStatus()).toMatchObject({ configured: false, active: false, openCount: 0 });
    // The mode is a stored setting, and later tests need an active backup.
    setCustomerDisplayMode(false);
  });
});

describe("settings", () => {
  test("that follow each other quickly become one document, unless it is already on its way", async () => {
    const { letPass, untilUnderWay } = holdUploads("settings");
    saveBaseInfoSettings({ company: "first" });
    // The first document must be on its way before the next save, or all would be merged into one.
    await untilUnderWay();
    saveBaseInfoSettings({ company: "second" });
    saveBaseInfoSettings({ company: "third" });
    enqueueSettingsS3Backup("tse");
    // One is the upload held in the bucket, the other stands for the three later requests. Merged,
    // it has the source of the last request, `tse`, and the newest content, `third`.
    expect(countOpen()).toBe(2);
    letPass();
    await untilEmpty();
    expect(documentsOf("settings").map(({ source, settings }) => [source, settings.company])).toEqual([
      ["baseinfo", "first"],
      ["tse", "third"],
    ]);
  });
});

describe("the queue", () => {
  test("gives each item its turn, however many always fail, and tells of the failures", async () => {
    // Three sales meet a different failure each and the fourth gets through, which shows that a
    // failed item doesn't block those behind it.
    failWith("AccessDenied", "cut", "SlowDown");
    const ids = await sellAndUpload(4);
    expect(documentsOf("receipt")).toMatchObject([{ receipt: { id: ids[3] } }]);
    const { items, lastError, lastSuccessAt } = getS3BackupStatus();
    expect(items).toMatchObject(
      ids.slice(0, 3).map((entityId) => ({ entityId, eventType: "receipt", status: "failed", attempts: 1 })),
    );
    expect(items[0]?.lastError).toBe("S3 PUT failed (403): AccessDenied: Access Denied");
    // The success of the fourth upload leaves no overall error, although three items still carry
    // their own.
    expect([lastError, lastSuccessAt]).toEqual([null, expect.any(String)]);

    const order: string[] = [];
    bucket.setMishaps(() => {
      // The bucket refuses everything here, so the order is read from the bodies of the requests.
      // The new sale has to come before the three that failed already.
      order.push(JSON.parse(bucket.requests.at(-1)!.body.toString()).receipt.id);
      return "AccessDenied";
    });
    const latest = payCash(openReceiptWith({}));
    await flushS3BackupQueue();
    expect(order[0]).toBe(latest.id);
    bucket.setMishaps(() => "none");
    // The three old failures and the latest sale make 4; with the one stored at first, the bucket
    // holds 5.
    expect(await retryS3BackupQueue()).toEqual({ uploaded: 4, failed: 0 });
    expect(documentsOf("receipt")).toHaveLength(5);
  });

  test("isn't tried through to its end against a bucket that doesn't answer, and is counted beyond its list", async () => {
    bucket.setMishaps(() => "cut");
    await sellAndUpload(201);
    const { items, openCount } = getS3BackupStatus();
    // The pass gives up after three items without an answer, so the other 198 aren't marked as
    // failed. The list ends at 200 items, while `openCount` counts all 201.
    expect(items.filter(({ status }) => status === "failed")).toHaveLength(3);
    expect([items.length, openCount]).toEqual([200, 201]);
  });

  test("an answer that drips holds up no other upload", async () => {
    await stopS3BackupService();
    for (let count = 0; count < 3; count++) payCash(openReceiptWith({}));
    // Time passes while that answer drips, and stands still for all others.
    let time: NodeJS.Timeout | undefined;
    const stopTime = (_request: unknown, response: ServerResponse) =>
      void response.once("close", () => clearInterval(time));
    bucket.server.on("request", stopTime);
    bucket.setMishaps(() => {
      if (time) return "none";
      time = setInterval(() => vi.advanceTimersByTime(1_000), 20);
      return "drip-after-storing";
    });
    // Only the timeouts are faked; the interval that drives them must stay real.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    startS3BackupService();
    const result = await flushS3BackupQueue();
    vi.useRealTimers();
    bucket.server.off("request", stopTime);
    // One attempt counts as failed although the bucket had stored its object. The set counts
    // distinct receipts, so a repeated upload can't hide a missing one.
    expect([result.failed, new Set(documentsOf("receipt").map(({ receipt }) => receipt.id)).size]).toEqual([1, 3]);
    expect(countOpen()).toBe(0);
  });

  test("an upload whose answer was lost is repeated under the same key", async () => {
    failWith("cut-after-storing");
    payCash(openReceiptWith({}));
    await flushS3BackupQueue();
    const keys = listKeys();
    await retryS3BackupQueue();
    // A new key for the repeat would leave the same receipt in the bucket twice.
    expect([keys.length, listKeys()]).toEqual([1, keys]);
    expect(countOpen()).toBe(0);
  });

  test("a reset breaks an upload off, and the new database keeps what has the old one's numbers", async () => {
    defineServices([
      { name: "backup", start: startS3BackupService, stop: stopS3BackupService, runsOnCustomerDisplay: false },
    ]);
    // The copy of the database file is replaced by a fixed answer, so the reset runs without
    // writing one.
    const file = vi.spyOn(getPlatform().sqlite, "copyFile").mockResolvedValue("copy");
    const { letPass, untilUnderWay } = holdUploads("receipt");
    payCash(openReceiptWith({}));
    await untilUnderWay();
    await resetLocalDatabase();
    expect(getS3BackupStatus()).toMatchObject({ configured: false, items: [], lastError: null, lastSuccessAt: null });
    setUpBucket(bucket);
    resetTill();
    registerSalesServices({ enqueueReceiptS3Backup });
    const { id } = payCash(openReceiptWith({}));
    // The old upload gets its answer only now, when the new database has a queue of its own. If
    // that late answer removed an item by number, it could hit the new sale; the wait gives it the
    // time to do so.
    letPass();
    await sleep(50);
    expect(getS3BackupStatus().items.map(({ entityId }) => entityId)).toContain(id);
    startS3BackupService();
    await untilEmpty();
    file.mockRestore();
    defineServices([]);
  });
});

test("nothing with which the till logs in anywhere reaches the bucket", async () => {
  // The bucket's own secret key keeps its value, because uploading needs it, and is looked for
  // separately below. Each other credential gets a recognisable value.
  const secrets = [...CREDENTIAL_SETTING_KEYS].filter((key) => key !== S3_BACKUP_KEYS.secretKey);
  const before = secrets.map((key) => [key, getSetting(key)] as const);
  for (const key of secrets) setSetting(key, `secret-${key}`);
  payCash(openReceiptWith({}));
  await createReconciliation();
  await enqueueTseTarS3Backup({ bytes: new Uint8Array(3), tarSha256: "", source: "cloud" });
  enqueueSettingsS3Backup();
  await untilEmpty();
  const content = [...bucket.objects.values()].map(({ bytes }) => bytes.toString()).join();
  // Receipt, day closing, archive, its metadata and the settings make 5. The count shows that the
  // search covers each kind and didn't pass on an empty bucket.
  expect(bucket.objects.size).toBe(5);
  expect(content).not.toMatch(/secret-/);
  expect(content).not.toContain(bucket.secretKey);
  for (const [key, value] of before) setSetting(key, value);
});

describe("large content", () => {
  test("a day closing arrives with its report and receipts, also after a crash in the middle", async () => {
    const { id } = payCash(openReceiptWith({}));
    await stopS3BackupService();
    const closing = await createReconciliation();
    const [item] = getS3BackupStatus().items.filter(({ eventType }) => eventType === "reconciliation");
    // A piece under the closing's own key imitates a crash while its document was being written.
    // If it were kept and continued, the uploaded JSON would be spoilt.
    getDatabase().execute("INSERT INTO s3_backup_pieces (object_key, bytes) VALUES (?, 'half')", [item!.objectKey]);
    startS3BackupService();
    await untilEmpty();
    expect(documentsOf("reconciliation")).toMatchObject([
      { reconciliation: closing, report: { salesCount: 1 }, receipts: [{ id }] },
    ]);
  });

  test("an archive lies in pieces beside the queue, arrives whole, and is gone from the database then", async () => {
    // The filling repeats every eleven bytes and includes a zero byte, so content handled as text
    // or joined in the wrong place would fail the comparison below.
    const archive = Buffer.alloc(2_500_000, "TSE\0archive");
    await stopS3BackupService();
    const queued = await enqueueTseTarS3Backup({
      bytes: archive,
      tarSha256: createHash("sha256").update(archive).digest("hex"),
      source: "epson",
      reconciliationId: 17,
    });
    expect(queued).toMatchObject({ tarItem: { entityId: "recon-17" }, metaItem: { eventType: "tsetar_meta" } });
    const countPieces = () => getDatabase().execute("SELECT id FROM s3_backup_pieces").rows.length;
    expect(countPieces()).toBeGreaterThan(2);
    startS3BackupService();
    await untilEmpty();
    expect(countPieces()).toBe(0);
    // A map keeps the order of insertion, so this also checks that the archive is uploaded before
    // the metadata that names its key.
    const [tar, meta] = [...bucket.objects.values()];
    expect(tar!.bytes.equals(archive)).toBe(true);
    expect(JSON.parse(meta!.bytes.toString())).toMatchObject({
      tarObjectKey: listKeys()[0],
      tarSha256: createHash("sha256").update(archive).digest("hex"),
    });
  });

  test("an archive that doesn't fit leaves nothing behind but the reason, until the next one is queued", async () => {
    await stopS3BackupService();
    const setRoom = (pages: number) => getDatabase().execute(`PRAGMA max_page_count = ${pages}`);
    const enqueue = () => enqueueTseTarS3Backup({ bytes: new Uint8Array(5e6), tarSha256: "", source: "epson" });
    getDatabase().execute("VACUUM");
    const [{ page_count: pages } = {}] = getDatabase().execute("PRAGMA page_count").rows._array;
    // With SQLite's usual pages of 4096 bytes, 700 of them are about 2.9 MB. The archive of 5 MB
    // starts to be written and fails midway, so the pieces written by then have to be removed
    // again, and a sale must still fit afterwards.
    setRoom(Number(pages) + 700);
    await expect(enqueue()).rejects.toThrow("zu wenig Speicherplatz");
    expect(getDatabase().execute("SELECT id FROM s3_backup_pieces").rows.length).toBe(0);
    expect(payCash(openReceiptWith({})).status).toBe("paid");
    expect(getS3BackupStatus().archiveNotKept).toMatch(/fehlt in der Datensicherung.*\(5 MB\)/);
    setRoom(1e6);

    const modules = getPlatform().modules;
    // One byte below the room kept for selling. Here the archive is turned down by measuring
    // alone, before a single `INSERT`, unlike above, where the database itself ran full.
    const measureFreeBytes = vi.fn().mockResolvedValue(ROOM_TO_SELL_BYTES - 1);
    modules.StoredUpload = { send: vi.fn(), measureFreeBytes };
    const writing = vi.spyOn(getDatabase(), "executeAsync");
    await expect(enqueue()).rejects.toThrow("zu wenig Speicherplatz");
    expect(writing.mock.calls.filter(([sql]) => sql.startsWith("INSERT"))).toEqual([]);
    writing.mockRestore();
    // Without the module no free space is reported as short, so the next archive is queued and
    // clears the reason.
    delete modules.StoredUpload;
    await enqueue();
    expect(getS3BackupStatus().archiveNotKept).toBe("");
  });
});
