/*
 * Plays one business day through to its closing, while the mail server and the backup storage fail
 * and later recover. It is a single long test whose steps build on each other: a parked receipt
 * first blocks the closing, then the failures leave warnings and a queued copy, and a restart lets
 * the copy through. What happened is read from the page, the till's database, the stored objects
 * and the mails received. The servers and the shop are registered for cleaning up in the order
 * they were started.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import { afterEach, expect, test } from "vitest";
import { startMailServer } from "../peers/mail-server";
import { startS3Bucket } from "../peers/s3-bucket";
import { DB_NAME } from "../src/storage/schema-layout";
import { findAccessibilityFaults } from "./harness/axe";
import { Cashier, listGoods } from "./harness/cashier";
import { screenshot, USUAL_SIZES } from "./harness/screenshot";
import { startShop } from "./harness/shop";

const cleanUps: (() => unknown)[] = [];
afterEach(async () => {
  // `splice(0)` empties the list while handing over its entries, and `reverse` closes the latest
  // first: the shop before the storage and the mail server it uses.
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

test("the day is closed once, whatever fails around it, and its copy survives a power cut", async () => {
  const mailServer = await startMailServer();
  const s3Bucket = await startS3Bucket();
  const shop = await startShop({ mailServer, s3Bucket });
  cleanUps.push(mailServer.close, s3Bucket.close, shop.close);
  const { page } = shop.till;
  const cashier = new Cashier(page);
  const jam = listGoods().find(({ barcode, options }) => barcode && options.length === 0)!;
  await cashier.scan(jam.barcode);
  await cashier.payCash();
  await cashier.press("panel-receipt-detail-close");
  // The second sale is parked instead of paid, so that an open receipt stands in the way of the
  // closing.
  await cashier.scan(jam.barcode);
  await cashier.press("receipt-action-park");

  // Expects the dialog to be closed and leaves it closed, with the window back at the first size.
  // The dialog is opened anew for each size, so `lookAt` runs each time too and has to lead from
  // the dialog's first view to the one wanted.
  const shoot = async (name: string, lookAt = async () => {}) => {
    for (const size of USUAL_SIZES) {
      await page.setViewportSize(size);
      await cashier.press("pos-reconciliation");
      await page.getByText("Aktueller Zeitraum").waitFor();
      await lookAt();
      expect(await findAccessibilityFaults(page)).toEqual([]);
      await screenshot(page, name, [size]);
      await cashier.press("dialog-pos-reconciliation-close");
    }
    await page.setViewportSize(USUAL_SIZES[0]!);
  };
  await shoot("closing-blocked");
  await cashier.press("pos-reconciliation");
  expect(await cashier.get("reconciliation-create").isDisabled()).toBe(true);
  await cashier.press("dialog-pos-reconciliation-close");
  await cashier.openParked("R-00002");
  await cashier.payCash();
  await cashier.press("panel-receipt-detail-close");

  // Both failures are in place before the closing is created, so it has to succeed without mail
  // and without storage.
  mailServer.setFaults({ refusesLogin: true });
  s3Bucket.setMishaps(() => "SlowDown");
  await cashier.press("pos-reconciliation");
  await cashier.press("reconciliation-create");
  await cashier.get("reconciliation-report").waitFor();
  const warnings = cashier.get("reconciliation-warnings").getByText("Der Mailserver lehnt die Anmeldung ab.");
  // Two mails failed, the report and the backups. The end of the test settles one by sending it
  // again and the other by dismissing it.
  await expect.poll(() => warnings.count()).toBe(2);
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await screenshot(page, "closing-warning", [USUAL_SIZES[0]!]);
  await cashier.press("dialog-pos-reconciliation-close");
  await shoot("closing-empty");
  await shoot("closing-report", async () => {
    await cashier.press("reconciliation-last");
    await cashier.get("reconciliation-report").waitFor();
  });

  // Opens the file afresh on every call and closes it again, so a poll sees what the running till
  // has written since.
  const queued = () => {
    const file = new Database(join(shop.till.dataFolder, DB_NAME), { readonly: true });
    const rows = file.prepare("SELECT entity_id FROM s3_backup_queue WHERE event_type = 'reconciliation'").all();
    file.close();
    return rows;
  };
  expect(queued()).toEqual([{ entity_id: "1" }]);
  // The queue was checked just before, while uploads still failed. The storage recovers only
  // during the restart, so the row has to come through it in the database for the upload to happen
  // at all.
  await shop.restart(() => s3Bucket.setMishaps(() => "none"));
  await expect.poll(queued).toEqual([]);
  const [, copy] = [...s3Bucket.objects].find(([key]) => key.includes("/reconciliation_"))!;
  // Amounts are in cents here and in euros in the copy: two jars at 250 cents give 5. Further
  // fields are allowed, but the receipts must be exactly these two, the later one first.
  expect(JSON.parse(copy.bytes.toString())).toMatchObject({
    report: { salesCount: 2, grossTotal: (2 * jam.priceCents) / 100 },
    receipts: [{ id: "R-00002" }, { id: "R-00001" }],
  });

  mailServer.setFaults({});
  // The restart has replaced the page, and the same cashier goes on with the new one.
  cashier.page = shop.till.page;
  await cashier.press("pos-reconciliation");
  await cashier.press("send-again-1-report");
  await cashier.get("reconciliation-failed-1-report").waitFor({ state: "detached" });
  // Exactly one mail has arrived, the one sent again. The refused attempts left none.
  expect(mailServer.mails).toMatchObject([{ subject: "Kassenabschluss #1" }]);
  await cashier.press("dismiss-1-backups");
  await cashier.get("reconciliation-warnings").waitFor({ state: "detached" });
});
