/*
 * Runs DayClosing against the till's database, with mails, backups and drawing spied on so that
 * single calls can fail or hang. A new DayClosing stands for a restart: whatever it still knows
 * must have come from the database. Promises that a test settles by hand fix the order in which
 * overlapping work ends.
 */
import { beforeEach, expect, test, vi } from "vitest";
import * as backupMail from "../backup/mail/backup-mail";
import * as closingMail from "../backup/mail/closing-mail";
import * as rendering from "../printing/receipt-render";
import { openReceiptWith, payCash, resetTill } from "../sales/testing";
import { getDatabase } from "../storage/database";
import { DayClosing, RESEND_DELAY_MS } from "./day-closing";

let closing: DayClosing;
let backups: ReturnType<typeof vi.spyOn>;
const listeners = new Set<unknown>();

vi.mock(import("../backup/mail/backup-mail"), { spy: true });
vi.mock(import("../backup/mail/closing-mail"), { spy: true });
vi.mock(import("../printing/receipt-render"), { spy: true });

beforeEach(() => {
  // Collects the listeners that keepWindowDuring sets, so a test can see from their number whether
  // the window is being held.
  vi.stubGlobal("window", {
    addEventListener: (_type: string, listener: unknown) => listeners.add(listener),
    removeEventListener: (_type: string, listener: unknown) => listeners.delete(listener),
  });
  vi.spyOn(console, "error").mockReturnValue();
  resetTill();
  closing = new DayClosing();
  backups = vi.mocked(backupMail.runPostReconciliationBackups) as typeof backups;
  // The spies last for the whole file, so the calls of earlier tests must not count.
  backups.mockClear();
  return () => vi.unstubAllGlobals();
});

const countClosings = () => getDatabase().execute("SELECT id FROM reconciliations").rows.length;
const listFailures = ({ failedParcels } = closing.getState()) => failedParcels.flatMap(({ failures }) => failures);
const readUnsent = () =>
  getDatabase()
    .execute("SELECT unsent FROM reconciliations")
    .rows._array.map(({ unsent }) => unsent);

test("what fails is told until it is sent or dismissed, also after a restart, and the window is kept until then", async () => {
  // Replaced at once by the reject function below, as a promise runs its executor immediately. The
  // mail thus hangs until the test lets it fail.
  let failMail = (_error: Error) => {};
  vi.mocked(closingMail.sendReconciliationEmail).mockReturnValueOnce(
    new Promise((_resolve, reject) => {
      failMail = reject;
    }),
  );
  backups.mockResolvedValueOnce({ tseTarExport: null, failures: ["Archiv fehlt"] });
  payCash(openReceiptWith({ price: 8 }));
  closing.openDialog();
  const run = closing.closeDay();
  closing.closeDialog();
  closing.openDialog();
  // The button of the dialog that was opened again.
  await closing.closeDay();
  await expect.poll(() => closing.getState().preview?.width).toBeGreaterThan(0);
  await expect.poll(() => listFailures()).toEqual(["Archiv fehlt"]);
  // The mail is still pending, so the one run that was started holds the window.
  expect(listeners.size).toBe(1);
  closing.closeDialog();
  failMail(new Error("Postfach voll"));
  await run;
  const [{ closing: day } = {}] = closing.getState().failedParcels;
  // The failures now have to be read from the database, as the new object starts with none.
  closing = new DayClosing();
  await closing.refresh();
  expect(listFailures()).toEqual(["Archiv fehlt", expect.stringContaining("Postfach voll")]);
  const [archive, report] = closing.getState().failedParcels;
  vi.mocked(closingMail.sendReconciliationEmail).mockRejectedValueOnce(new Error("kein Internet"));
  await closing.sendAgain(report!);
  // The new reason replaces the old one of the same parcel, and the other parcel is left alone.
  expect(listFailures()).toEqual(["Archiv fehlt", expect.stringContaining("kein Internet")]);
  vi.mocked(closingMail.sendReconciliationEmail).mockResolvedValueOnce(true);
  await closing.sendAgain(report!);
  expect(closing.getState().failedParcels).toEqual([{ closing: day, parcel: "backups", failures: ["Archiv fehlt"] }]);
  await closing.dismiss(archive!);
  expect(listFailures()).toEqual([]);
  expect(listeners.size).toBe(0);
  expect(backups).toHaveBeenCalledOnce();
  expect(countClosings()).toBe(1);
});

test("what a till that ended had not sent yet leaves it after the next start, once", async () => {
  const report = vi.mocked(closingMail.sendReconciliationEmail).mockClear().mockResolvedValue(true);
  payCash(openReceiptWith({}));
  // Never settles, like a backup cut off by a power failure. The report is noted as sent, and only
  // the backups stay unsent.
  const power = new Promise<never>(() => {});
  backups.mockReturnValueOnce(power);
  void closing.closeDay();
  await expect.poll(() => readUnsent()).toEqual(["backups"]);
  expect(report).toHaveBeenCalledOnce();

  const restart = async () => {
    // Faked before startResending sets its timer, so the three minutes pass at once. The real
    // timers must be back before the polling below, which waits by them.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const restarted = new DayClosing();
    restarted.startResending();
    await vi.advanceTimersByTimeAsync(RESEND_DELAY_MS);
    vi.useRealTimers();
    await expect.poll(readUnsent).toEqual([""]);
    await restarted.refresh();
    return listFailures(restarted.getState());
  };
  backups.mockResolvedValueOnce({ tseTarExport: null, failures: ["Postfach voll"] });
  expect(await restart()).toEqual(["Postfach voll"]);
  // The parcel was tried after the first restart and is no longer unsent, so the second one only
  // reports the stored failure. That makes two backup calls: the one cut off and one repeat.
  expect(await restart()).toEqual(["Postfach voll"]);
  expect(backups).toHaveBeenCalledTimes(2);
  expect(report).toHaveBeenCalledOnce();
});

test("a report that can't be drawn doesn't look like a day that is still open", async () => {
  payCash(openReceiptWith({}));
  vi.mocked(rendering.renderReconciliation).mockRejectedValueOnce(new Error("no canvas"));
  // Only with the dialog open does closing the day go on to draw the report.
  closing.openDialog();
  await closing.closeDay();
  expect(closing.getState()).toMatchObject({
    isPreviewLoading: false,
    unreconciledCount: 0,
    last: { id: expect.any(Number) },
  });
  expect(closing.getState().error).toMatch(/^Der Tag ist abgeschlossen\..*no canvas/);
});

test("an open receipt keeps the day open, and is counted at once", async () => {
  openReceiptWith({});
  await closing.closeDay();
  // The refused closing reads the figures again before it reports the error, so the open receipt
  // is already counted.
  expect(closing.getState()).toMatchObject({ blockingCount: 1, isClosing: false, last: null });
  expect(closing.getState().error).toContain("Zuerst alle offenen");
  expect(backups).not.toHaveBeenCalled();
});

test("figures that were read earlier don't replace later ones", async () => {
  const database = getDatabase();
  // Bound before the spy is set; otherwise the mock would call itself.
  const execute = database.executeAsync.bind(database);
  let goOn = () => {};
  const held = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // Reads first and waits afterwards, so the early refresh holds figures from before the payment.
  const slow = vi.spyOn(database, "executeAsync").mockImplementation(async (...args) => {
    const result = await execute(...args);
    await held;
    return result;
  });
  const early = closing.refresh();
  slow.mockRestore();
  payCash(openReceiptWith({}));
  await closing.refresh();
  // The early read, number 1, ends after number 2 has been stored and is dropped. Otherwise its
  // count of 0 would replace the 1.
  goOn();
  await early;
  expect(closing.getState().unreconciledCount).toBe(1);
});
