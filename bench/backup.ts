/*
 * Times sales in three situations: with no backup service running, with 2,000 receipts queued for
 * a bucket that cannot be reached, and while a 50 MB archive is being queued. All three run one
 * after the other in the same page, so the queue filled for the second is there when the third
 * begins. The times travel back to Node, where the quiet sales help to set the limit for every
 * row.
 */
import { fileURLToPath } from "node:url";
import type {} from "../e2e/backup-page/main";
import { DatabaseHarness } from "../e2e/database/harness";
import { percentile95 } from "./stopwatch";

const WAITING = 2_000;
const SALES = 200;
const ARCHIVE_BYTES = 50_000_000;
const SALE_LIMIT_MS = 50;
/**
 * The name goes into the redirected host names as well as into the settings saved in the page.
 * Both must agree, or the service would call a host that is not redirected.
 */
const BUCKET = "unreachable";

/** A whole sale at the store, on the page's own clock: a receipt is opened, gets four lines and is paid. */
export async function measureBackup() {
  // Nobody listens there.
  const serverAddresses = Object.fromEntries(
    ["s3", "s3.eu-central-1"].map((name) => [`${BUCKET}.${name}.amazonaws.com:443`, "127.0.0.1:1"]),
  );
  const page = fileURLToPath(new URL("../e2e/backup-page", import.meta.url));
  const harness = new DatabaseHarness(page, { serverAddresses });
  try {
    await harness.start();
    const till = await harness.openPage();
    const { quiet, waiting, archive, archiveMs } = await till.evaluate(
      async ({ bucket, waitingCount, sales, archiveBytes }) => {
        await loadBackupTill();
        const pause = () => new Promise((resolve) => setTimeout(resolve, 20));
        // Asks isDone before each sale with the number of sales so far, so a run ends by count or
        // by an outside event. The 20 ms between sales stay out of the times.
        const timeSales = async (isDone: (count: number) => boolean) => {
          const times: number[] = [];
          while (!isDone(times.length)) {
            await pause();
            const startMs = performance.now();
            backupTill.sell();
            times.push(performance.now() - startMs);
          }
          return times;
        };
        const enough = (count: number) => count >= sales;
        // A first round of 200 sales warms up and is thrown away.
        await timeSales(enough);
        const quiet = await timeSales(enough);

        backupTill.saveS3BackupSettings({ bucket, accessKey: "key", secretKey: "secret" });
        backupTill.startS3BackupService();
        const receipt = backupTill.sell();
        // One receipt is queued again and again, so filling the queue needs no further sales.
        for (let item = 0; item < waitingCount; item++) backupTill.enqueueReceiptS3Backup(receipt);
        await pause();
        const waiting = await timeSales(enough);

        const bytes = new Uint8Array(archiveBytes);
        let isQueued = false;
        const startMs = performance.now();
        // The flag is set on failure too, otherwise the selling loop would never end. The await
        // after the loop then passes the error on.
        const queued = backupTill.enqueueTseTarS3Backup({ bytes, tarSha256: "known", source: "epson" }).finally(() => {
          isQueued = true;
        });
        const archive = await timeSales(() => isQueued);
        await queued;
        return { quiet, waiting, archive, archiveMs: performance.now() - startMs };
      },
      { bucket: BUCKET, waitingCount: WAITING, sales: SALES, archiveBytes: ARCHIVE_BYTES },
    );
    // On a busy machine the sale without backups is the measure.
    const limitMs = Math.max(SALE_LIMIT_MS, percentile95(quiet) * 1.2);
    // The limit is the same in all three rows: a quiet p95 of 60 ms raises it to 72, one of 30 ms
    // leaves it at 50.
    const toRow = (step: string, times: number[]) => ({
      step,
      sales: times.length,
      p95Ms: percentile95(times),
      limitMs,
      longestMs: Math.max(...times),
    });
    return [
      toRow("Sale without backups", quiet),
      toRow(`Sale while ${WAITING} backups wait for an unreachable bucket`, waiting),
      toRow(`The same while ${ARCHIVE_BYTES / 1e6} MB are queued (${(archiveMs / 1000).toFixed(1)} s)`, archive),
    ];
  } finally {
    await harness.stop();
  }
}
