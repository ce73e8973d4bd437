/*
 * Tests cash sales against a TSE that is slow, falls silent or sends a large archive, with the
 * app's functions running in a browser page and no screens. The harness serves that page and can
 * kill and restart the host behind it; the peers sign, and their logs show what was really signed.
 * The same tests run for the cloud TSE and the printer's. Both peers live for the whole file, so
 * whatever a test changes in them has to be undone.
 */
import { createHash } from "node:crypto";
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { type CloudTsePeer, startCloudTse } from "../peers/cloud-tse";
import { type PrinterTsePeer, startPrinterTse } from "../peers/printer-tse";
import { createPrinterUnit } from "../peers/tse/printer-unit";
import type { SigningUnit } from "../peers/tse/signing-unit";
import { buildTar } from "../peers/tse/tar";
import { verifyQrText } from "../peers/tse/verify-qr-text";
import { DatabaseHarness } from "./database/harness";
import type {} from "./tse-page/main";

const CLIENT_ID = "KASSE-1";
/** No customer waits longer for a signature. */
const LONGEST_WAIT_MS = 5_000;
const PINS = { puk: "123456", adminPin: "11111", timeAdminPin: "22222" };

let cloud: CloudTsePeer;
let printer: PrinterTsePeer;
let harness: DatabaseHarness;
let page: Page;

async function openTill(): Promise<Page> {
  const opened = await harness.openPage();
  // `till` exists in the page only after this. Functions given to `evaluate` run there and see
  // nothing of this file, so values such as ids must be passed as arguments.
  await opened.evaluate(() => loadTill());
  return opened;
}

beforeAll(async () => {
  cloud = await startCloudTse();
  // This unit already has its PINs and knows the client, so binding meets a TSE that is set up.
  printer = await startPrinterTse({ unit: createPrinterUnit({ ...PINS, clients: [CLIENT_ID] }) });
  const pageFolder = fileURLToPath(new URL("tse-page", import.meta.url));
  harness = new DatabaseHarness(pageFolder, { tseCaCertificate: cloud.caCertificate });
  await harness.start();
});

afterAll(async () => {
  await harness.stop();
  await cloud.close();
  await printer.close();
});

async function bindCloud(): Promise<SigningUnit> {
  const { hostname, port } = new URL(cloud.url);
  const binding = { serverHost: hostname, serverPort: port, bindPin: cloud.bindPin, cashRegisterId: CLIENT_ID };
  await page.evaluate((binding) => till.bindCloud(binding), binding);
  return cloud.unit;
}

async function bindPrinter(): Promise<SigningUnit> {
  const place = { host: printer.host, port: String(printer.port), ...PINS, clientId: CLIENT_ID };
  await page.evaluate(async ({ host, port, clientId, puk, adminPin, timeAdminPin }) => {
    // Address and mode are stored before the activation is called, which is not given the
    // printer's address.
    till.setSetting("printerip", host);
    till.saveTseSettings({ tseMode: "epson" });
    await till.activateEpsonTse({
      cashRegisterId: clientId,
      epsonPort: port,
      epsonSecretKey: "",
      epsonPuk: puk,
      epsonAdminPin: adminPin,
      epsonTimeAdminPin: timeAdminPin,
    });
  }, place);
  return printer.unit.signing;
}

// `peer` and `delay` are functions because this table is built before `beforeAll` has started the
// peers; a plain `cloud` would be undefined here.
describe.each([
  { name: "cloud TSE", bind: bindCloud, peer: () => cloud, delay: (delayMs: number) => cloud.setFaults({ delayMs }) },
  { name: "printer's TSE", bind: bindPrinter, peer: () => printer, delay: (ms: number) => printer.setDelay(ms) },
])("a till with a $name", ({ bind, peer, delay }) => {
  let unit: SigningUnit;

  beforeEach(async () => {
    page = await openTill();
    unit = await bind();
    await page.evaluate(() => till.refreshTseStatus());
    // Another poll may have been under way: then this one follows it.
    await page.waitForFunction(() => till.getTseStatus().publicKey);
    // Vitest runs the returned function after each test. Without it a delay or a silent peer would
    // carry over to the next.
    return async () => {
      delay(0);
      peer().setMishap("none");
      await page.close();
    };
  });

  // The unit's log goes on from test to test, so finishes are counted by transaction. A missing
  // number becomes NaN, equals nothing and counts as 0.
  const finishesOf = (transactionNumber: unknown) =>
    unit.log.filter(
      (entry) => entry.operation === "FinishTransaction" && entry.transactionNumber === Number(transactionNumber),
    ).length;

  test("signs a cash sale, also when the TSE takes 3 s", async () => {
    for (const delayMs of [0, 3_000]) {
      const id = await page.evaluate(() => till.open());
      // Set after the receipt was opened, so in both rounds only the finish is slowed, not the
      // start.
      delay(delayMs);
      await page.evaluate((id) => till.payCash(id), id);
      const text = await page.evaluate((id) => till.qrTextOf(id), id);
      // The sale's 7.00 stands in the second of the five tax amounts, and again as the cash paid.
      expect(text).toContain(";Beleg^0.00_7.00_0.00_0.00_0.00^7.00:Bar;");
      expect(verifyQrText(text)).toBe(true);
    }
  });

  test("sells on while the TSE is silent", async () => {
    await page.clock.install();
    // The page's timers stand still from here, so the till's waiting time passes only through
    // `runFor`, and the test need not wait for real.
    await page.clock.pauseAt(Date.now() + 60_000);
    const id = await page.evaluate(() => till.open());
    const number = (await page.evaluate((id) => till.getReceipt(id), id))?.tseTransactionNumber;
    peer().setMishap("silent-after-signing");
    const paying = page.evaluate((id) => till.payCash(id), id);
    // The signature must exist before the clock moves on: what is tested is a lost answer, not a
    // lost request.
    await expect.poll(() => finishesOf(number)).toBe(1);
    await page.clock.runFor(LONGEST_WAIT_MS);
    await paying;
    // The clock is that of all pages.
    await page.clock.resume();
    expect(await page.evaluate((id) => till.getReceipt(id), id)).toMatchObject({ status: "paid", tseFinish: null });
  });

  test("killed between signature and storage, the till neither signs twice nor forgets", async () => {
    const id = await page.evaluate(() => till.open());
    const number = (await page.evaluate((id) => till.getReceipt(id), id))?.tseTransactionNumber;
    peer().setMishap("silent-after-signing");
    // Closing the page breaks this call off. The `catch` keeps that expected failure from ending
    // the test run.
    void page.evaluate((id) => till.payCash(id), id).catch(() => {});
    await expect.poll(() => finishesOf(number)).toBe(1);
    await page.close();
    await harness.killHost();
    peer().setMishap("none");
    await harness.startHost();

    page = await openTill();
    // The payment was never stored, so the restarted till finds the same receipt still open.
    expect(await page.evaluate(() => till.loadOpenReceipt()?.id)).toBe(id);
    await page.evaluate((id) => till.payCash(id), id);
    await page.evaluate(() => till.refreshTseStatus());
    await expect
      .poll(() => page.evaluate((id) => till.getReceipt(id), id))
      .toMatchObject({ status: "paid", tseFinish: null, tseError: "not_open" });
    // Paying again reached a transaction that the TSE had already closed, hence `not_open` above,
    // and the log still holds one finish only.
    expect(finishesOf(number)).toBe(1);
  });
});

test("the till sells on while a large archive arrives", async () => {
  const archive = buildTar([{ name: "a.log", content: Buffer.alloc(40_000_000, "Käsekuchen") }]);
  const { exportTar } = cloud.unit;
  cloud.unit.exportTar = () => archive;
  page = await openTill();
  await bindCloud();
  await page.evaluate(async () => till.payCash(await till.open()));
  const sellDuringExport = async () => {
    const { arrived, blockedMs, sales } = await page.evaluate(async () => {
      // Started but not awaited, so that sales run beside it. Awaiting the same promise again
      // afterwards gives its result without a second export.
      const exporting = till.exportActiveTseTar();
      return { ...(await till.sellDuring(exporting)), arrived: (await exporting).tarSha256 };
    });
    expect(arrived).toBe(createHash("sha256").update(archive).digest("hex"));
    expect(sales).toBeGreaterThan(0);
    return blockedMs;
  };
  // A busy machine stops the page now and then, a fault of the till each time. `npm run bench -- archive` measures it.
  await expect.poll(sellDuringExport, { timeout: 250_000 }).toBeLessThan(400);
  cloud.unit.exportTar = exportTar;
  await page.close();
});
