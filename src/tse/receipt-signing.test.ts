/*
 * Takes receipts through start, payment, signature and QR text, once with a cloud TSE and once
 * with a printer's, and disturbs that path at a different point in each test: silence, a late or
 * lost answer, a full or failing disk, a replaced database, another TSE. The outcome is read from
 * the stored receipt, from the TSE's own log and from whether the QR text verifies.
 * `tseEngine.refresh()` is called by hand wherever the engine is to catch up on what a sale left
 * undone. Till, settings and TSE snapshot are shared state, which is why setup and teardown keep a
 * fixed order.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { encodeElement } from "../../peers/tse/der";
import { verifyQrText } from "../../peers/tse/verify-qr-text";
import { checkoutCashActiveReceipt } from "../sales/checkout";
import { cancelReceipt, finalizeReceipt, updateOpenReceiptContent } from "../sales/receipt-lifecycle";
import { getReceipt } from "../sales/receipt-queries";
import { registerSalesServices } from "../sales/services";
import { openReceiptWith, payCash, resetTill, writeColumns } from "../sales/testing";
import type { Receipt } from "../sales/types";
import { getDatabase } from "../storage/database";
import { resetLocalDatabase } from "../storage/database-reset";
import { getAllSettingsSnapshot, setSetting, writeSettings } from "../storage/settings-store";
import { fillDisk, refuseWrites, spendReserve } from "../testing/full-disk";
import { holdPauses } from "../testing/held-pauses";
import {
  type BoundTse,
  bindCloudTse,
  bindPrinterTse,
  countFinishes,
  openSignableReceipt,
  qrTextOf,
  sell,
} from "../testing/tse-peers";
import { tseEngine } from "./engine";
import {
  finishReceiptTseTransaction,
  restartReceiptTseFinish,
  retryReceiptTseFinish,
  startReceiptTseTransaction,
} from "./receipt-signing";
import { finalizeOpenTseTransactionWithZero } from "./signing-backfill";
import { publishTseSnapshot, resetTseSnapshot } from "./status";

/** Answers what the cashier is told. */
async function payCashOnScreen(activeReceipt: Receipt): Promise<string[]> {
  const messages: string[] = [];
  const showMessage = (text: string) => void messages.push(text);
  // Messages and failures go into one list, so an empty list means that the checkout had nothing
  // to complain about.
  const screen = {
    showMessage,
    showFailure: showMessage,
    showPayment: () => {},
    showPaid: () => {},
    showReceiptOnReader: () => {},
  };
  await checkoutCashActiveReceipt({ activeReceipt, screen, amountGiven: 10 });
  return messages;
}

// Each test below runs twice, so it can rely just on what both kinds of TSE have in common.
describe.each([
  ["cloud TSE", bindCloudTse],
  ["printer's TSE", bindPrinterTse],
])("signing with a %s", (_name, bind) => {
  let tse: BoundTse;
  /** A sale's wait for its signature, and the pause before another attempt to store one. */
  let pauses: ReturnType<typeof holdPauses>;

  beforeEach(async () => {
    vi.spyOn(console, "log").mockReturnValue();
    vi.spyOn(console, "error").mockReturnValue();
    resetTill();
    tse = await bind();
    // The first poll comes before the test, so that receipts signed in it already get the TSE's
    // public key in their context.
    await tseEngine.refresh();
    // 5_000 and 1_000 are the limits finishReceiptTseTransaction sets for a sale, the shorter one
    // after a TSE error. Holding them lets a test decide when the customer's patience ends,
    // without real waiting.
    pauses = holdPauses([1_000, 2_000, 5_000]);
  });

  afterEach(async () => {
    // The engine stops before the TSE closes, or a poll could meet a TSE that is gone.
    tseEngine.stop();
    await tse.close();
    vi.restoreAllMocks();
  });

  /** The TSE has the request, and the customer waits in vain. */
  async function sellUnsigned(receipt: Receipt): Promise<Receipt> {
    // Counted before the sale begins, because its request may go out at once. The pauses end after
    // the count has risen: ended earlier, the sale could give up before the TSE was asked.
    const before = tse.countRequests();
    const sale = sell(receipt);
    await vi.waitUntil(() => tse.countRequests() > before);
    await pauses.end();
    return sale;
  }

  test("an auditor can verify a sold receipt with nothing but its QR text", async () => {
    const { id } = await sell(await openSignableReceipt(12.5));
    const text = qrTextOf(id);
    expect(text).toContain(";Beleg^12.50_0.00_0.00_0.00_0.00^12.50:Bar;");
    expect(verifyQrText(text)).toBe(true);
    // A changed amount must break the signature, or the check above would prove nothing.
    expect(verifyQrText(text.replaceAll("12.50", "1.00"))).toBe(false);
    // Some TSEs write the same signature as two DER integers.
    const signature = text.split(";")[10] ?? "";
    // The signature is two numbers of equal length, one after the other; each half of the hex text
    // is one of them.
    const pair = Buffer.from(signature, "base64").toString("hex");
    const numbers = [pair.slice(0, pair.length / 2), pair.slice(pair.length / 2)].map((half) => {
      // DER wants integers as short as possible, so leading zero bytes go. A first byte of 0x80 or
      // more would make the number negative and gets one zero byte in front: 0x9c >> 7 is 1, 0x7f
      // >> 7 is 0.
      const bytes = Buffer.from(half.replace(/^(00)+/, ""), "hex");
      return encodeElement(0x02, Buffer.alloc((bytes[0] ?? 0) >> 7), bytes);
    });
    const der = encodeElement(0x30, ...numbers).toString("base64");
    expect(verifyQrText(text.replace(signature, der))).toBe(true);
  });

  test("starts and finishes of one receipt that are asked for at once sign it once", async () => {
    // The delay keeps the first request under way while the other three calls queue up behind it
    // for the same receipt. The second start then finds a stored number, and the second finish a
    // signature over the same process data.
    tse.setDelay(50);
    const receipt = openReceiptWith({});
    const starts = [startReceiptTseTransaction(receipt), startReceiptTseTransaction(receipt.id)];
    const sales = [finishReceiptTseTransaction(receipt), finishReceiptTseTransaction(receipt.id)];
    await Promise.all([...starts, ...sales]);
    expect(tse.signing.log.map((entry) => entry.operation)).toEqual(["StartTransaction", "FinishTransaction"]);
    expect(verifyQrText(qrTextOf(receipt.id))).toBe(true);
  });

  test("a sale goes on without a TSE that says nothing; its receipt is signed once the TSE is back", async () => {
    const receipt = await openSignableReceipt();
    // A known error makes the sale choose the short limit of 1_000 ms.
    publishTseSnapshot({ lastError: "no answer" });
    tse.setMishap("stall");
    expect(await sellUnsigned(receipt)).toMatchObject({ status: "paid", tseFinish: null });
    expect(pauses.begun).toEqual([1]);

    await tse.restart();
    await tseEngine.refresh();
    expect(verifyQrText(qrTextOf(receipt.id))).toBe(true);
    // The stalled request was never signed, so the one finish is the one made after the restart.
    expect(countFinishes(tse.signing)).toBe(1);
  });

  test("an answer that comes after the sale went on is kept", async () => {
    const receipt = await openSignableReceipt();
    const answer = tse.hold();
    expect((await sellUnsigned(receipt)).tseFinish).toBeNull();
    answer();
    // The sale has long returned, so the late signature has to be looked for until it is stored.
    await vi.waitFor(() => expect(getReceipt(receipt.id)?.tseFinish).not.toBeNull());
    expect(countFinishes(tse.signing)).toBe(1);
  });

  test("a receipt paid before the first poll gets its QR code with it, and is backed up again", async () => {
    // Without a snapshot there is no public key to note when the receipt is signed, hence the
    // error two lines on. The next poll brings the key, and completeReceiptContexts adds it and
    // queues the new backup in one step.
    resetTseSnapshot();
    const { id } = await sell(await openSignableReceipt());
    expect(() => qrTextOf(id)).toThrow("public key");
    const enqueueReceiptS3Backup = vi.fn();
    registerSalesServices({ enqueueReceiptS3Backup });
    await tseEngine.refresh();
    expect(verifyQrText(qrTextOf(id))).toBe(true);
    expect(enqueueReceiptS3Backup).toHaveBeenCalledOnce();
  });

  test("a receipt that was paid by card behind the screen's back isn't signed as a cash sale", async () => {
    const receipt = await openSignableReceipt();
    // The stored receipt is now paid, while the screen still holds its open copy and offers it for
    // cash.
    finalizeReceipt({ id: receipt.id });
    expect(await payCashOnScreen(receipt)).toEqual(["Bereits mit Karte bezahlt"]);
    expect(countFinishes(tse.signing)).toBe(0);
  });

  test("a sale that a read-only database can't store isn't signed", async () => {
    const receipt = await openSignableReceipt();
    // The real signing is hooked into the checkout; otherwise a count of zero finishes would say
    // nothing.
    registerSalesServices({ finishTseTransaction: finishReceiptTseTransaction });
    const allowWrites = refuseWrites("SQLITE_READONLY");
    expect(await payCashOnScreen(receipt)).toHaveLength(1);
    allowWrites();
    expect(countFinishes(tse.signing)).toBe(0);
    expect(getReceipt(receipt.id)?.status).toBe("open");
  });

  test("on a full disk, what the TSE starts and signs is noted all the same", async () => {
    const receipt = openReceiptWith({});
    fillDisk();
    await tseEngine.refresh();
    await tseEngine.refresh();
    // The second poll must find the number of the first start on the receipt. Had it been lost on
    // the full disk, a second start would be in the log.
    expect(tse.signing.log).toHaveLength(1);
    expect(getReceipt(receipt.id)?.tseTransactionNumber).toBe("1");

    // Filled again for the finish. The process data is stored before the TSE is asked, so the note
    // exists although the answer is dropped.
    fillDisk();
    tse.setMishap("drop-after-signing");
    await expect(finishReceiptTseTransaction(receipt)).rejects.toThrow();
    expect(getReceipt(receipt.id)?.tseContext?.processData).toContain("^10.00:Bar");
  });

  test("a start that the database doesn't take is stored later, not repeated, also for a cancelled receipt", async () => {
    const receipts = [openReceiptWith({}), openReceiptWith({})];
    // Fails every update that touches the transaction number, so the TSE has started a transaction
    // which the receipt can't record.
    getDatabase().execute(`CREATE TEMP TRIGGER broken BEFORE UPDATE OF tse_transaction_number ON receipts
      BEGIN SELECT RAISE(ABORT, 'disk I/O error'); END`);
    await tseEngine.refresh();
    await tseEngine.refresh();
    expect(tse.signing.log).toHaveLength(1);
    // Transaction 1 looks like a stray one, since no stored receipt carries its number, but its
    // answer is still kept for a receipt and it must not be closed.
    await expect(finalizeOpenTseTransactionWithZero({ transactionNumber: 1 })).rejects.toThrow("I/O");
    const cancelled = receipts[0]!;
    cancelReceipt({ ...cancelled, completedAt: undefined });
    // The rejection comes from storing the kept start, which inTurn tries before each step.
    // Without that, the finish would find no number and be skipped with false.
    await expect(finishReceiptTseTransaction(cancelled)).rejects.toThrow("I/O");

    getDatabase().execute("DROP TRIGGER broken");
    await tseEngine.refresh();
    expect(verifyQrText(qrTextOf(cancelled.id))).toBe(true);
    // Transaction 1 was started and finished for the cancelled receipt, 2 just started for the
    // open one. Another 1 or a 3 would mean a repeated request.
    expect(tse.signing.log.map(({ transactionNumber }) => transactionNumber).sort()).toEqual([1, 1, 2]);
  });

  test("a start that was never stored is forgotten with its database", async () => {
    const { id } = openReceiptWith({});
    const settings = getAllSettingsSnapshot();
    const allowWrites = refuseWrites("SQLITE_IOERR_WRITE");
    await expect(startReceiptTseTransaction(id)).rejects.toThrow("not written");
    allowWrites();
    await resetLocalDatabase();
    // The same settings and a counter set back make the new database give out the same receipt id,
    // so that a start kept from the old one would fit by its id.
    writeSettings(Object.entries(settings));
    setSetting("receiptnextnumber", "0");
    expect(openReceiptWith({}).id).toBe(id);
    // Number 1 belongs to the forgotten start; 2 shows that the TSE was asked anew.
    expect((await startReceiptTseTransaction(id))?.tseTransactionNumber).toBe("2");
  });

  test("without a reserve on the disk, sales are refused unsigned; cancellations are stored, and signed later", async () => {
    const [sold, cancelled] = [await openSignableReceipt(), await openSignableReceipt()];
    registerSalesServices({ finishTseTransaction: finishReceiptTseTransaction });
    // From here on requireReserve throws, which happens before the TSE is asked for a start or a
    // signature.
    const makeRoom = spendReserve();
    await expect(startReceiptTseTransaction(openReceiptWith({}))).rejects.toThrow("no space");
    // These two are the starts of the receipts opened above; the third start never reached the
    // TSE.
    expect(tse.signing.log).toHaveLength(2);
    expect(await payCashOnScreen(sold)).toEqual([expect.stringContaining("Speicherplatz ist voll")]);
    expect(getReceipt(sold.id)?.status).toBe("open");
    // A cancellation is stored without its signature, whereas the sale above stayed open: the
    // goods can be withheld, but a cancellation has to be on record.
    cancelReceipt({ ...cancelled, completedAt: undefined });
    await expect(finishReceiptTseTransaction(cancelled)).rejects.toThrow("no space");
    await tseEngine.refresh();
    expect(countFinishes(tse.signing)).toBe(0);

    makeRoom();
    expect(await payCashOnScreen(sold)).toEqual([]);
    // The sale was signed at checkout; this poll signs the cancelled receipt.
    await tseEngine.refresh();
    for (const { id } of [sold, cancelled]) expect(verifyQrText(qrTextOf(id))).toBe(true);
    expect(countFinishes(tse.signing)).toBe(2);
  });

  test.each([false, true])(
    "a signature for which the disk had no room is stored once there is some (late: %s)",
    async (isLate) => {
      const receipt = await openSignableReceipt();
      // Refuses just the signature itself, so the receipt is still completed and the note of its
      // process data still stored.
      getDatabase().execute(`CREATE TEMP TRIGGER full BEFORE UPDATE OF tse_finish_json ON receipts
      BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
      // When late, the answer is held until the sale has gone on, which leads through the other
      // branch that stores a signature.
      const answer = isLate ? tse.hold() : () => {};
      expect((await (isLate ? sellUnsigned : sell)(receipt)).tseFinish).toBeNull();
      answer();
      await tseEngine.refresh();
      // The signature is kept in memory, so the poll must not take it for lost and mark the
      // receipt.
      expect(getReceipt(receipt.id)?.tseError).toBeNull();
      getDatabase().execute("DROP TRIGGER full");
      // Ends the pause before the next attempt to store, which now succeeds without asking the TSE
      // again.
      await pauses.end();
      expect(getReceipt(receipt.id)?.tseFinish).not.toBeNull();
      expect(verifyQrText(qrTextOf(receipt.id))).toBe(true);
      expect(countFinishes(tse.signing)).toBe(1);
    },
  );

  test("a signature lost on its way back is marked, never repeated by itself, and made anew on request", async () => {
    const receipt = await openSignableReceipt();
    tse.setMishap("drop-after-signing");
    expect((await sell(receipt)).tseFinish).toBeNull();
    tse.setMishap("none");
    // This poll tries to finish once more, learns that the TSE has no such open transaction and
    // marks the receipt. The one after it must leave a marked receipt alone.
    await tseEngine.refresh();
    await tseEngine.refresh();
    expect(getReceipt(receipt.id)?.tseError).toBe("not_open");
    expect(countFinishes(tse.signing)).toBe(1);

    // Drops the old transaction number and the mark, then starts and signs in a new transaction.
    await restartReceiptTseFinish(receipt.id);
    expect(getReceipt(receipt.id)?.tseError).toBeNull();
    expect(verifyQrText(qrTextOf(receipt.id))).toBe(true);
  });

  test("a receipt changed or cancelled after the power failed while the TSE signed it is signed anew", async () => {
    // Raises the total from 10 to 99 after the TSE has signed 10, so the noted process data no
    // longer matches the receipt.
    const payChanged = (receipt: Receipt) => {
      const lines = receipt.lines.map((line) => ({ ...line, price: 99 }));
      return sell(updateOpenReceiptContent({ ...receipt, total: 99, lines }));
    };
    const cancel = (receipt: Receipt) => {
      cancelReceipt({ ...receipt, completedAt: new Date().toISOString() });
      return finishReceiptTseTransaction(receipt);
    };
    // Both ways end in startAnew: the TSE refuses the old transaction, and the receipt differs
    // from what was noted for it.
    for (const [goOn, signed] of [[payChanged, "^99.00:Bar"] as const, [cancel, "^0.00:Bar"] as const]) {
      const receipt = await openSignableReceipt();
      tse.setMishap("drop-after-signing");
      await expect(finishReceiptTseTransaction(receipt)).rejects.toThrow();
      tse.setMishap("none");
      await goOn(receipt);
      expect(qrTextOf(receipt.id)).toContain(signed);
      expect(verifyQrText(qrTextOf(receipt.id))).toBe(true);
    }
    // Two for each of the two receipts: the signature whose answer was lost, and the new one.
    expect(countFinishes(tse.signing)).toBe(4);
  });

  test("such a receipt is signed anew also when the till ended once more before it could start", async () => {
    const receipt = await openSignableReceipt();
    tse.setMishap("drop-after-signing");
    await expect(finishReceiptTseTransaction(receipt)).rejects.toThrow();
    tse.setMishap("none");
    const lines = receipt.lines.map((line) => ({ ...line, price: 99 }));
    const changed = updateOpenReceiptContent({ ...receipt, total: 99, lines });
    // Breaks off the attempt to sign anew where the transaction number changes on the receipt, as
    // if the till had ended there.
    getDatabase().execute(`CREATE TEMP TRIGGER ended BEFORE UPDATE OF tse_transaction_number ON receipts
      BEGIN SELECT RAISE(ABORT, 'ended'); END`);
    await expect(finishReceiptTseTransaction(changed)).rejects.toThrow("ended");
    getDatabase().execute("DROP TRIGGER ended");
    // What the broken attempt left on the receipt must still lead to a signature over 99.00, not
    // over the 10.00 noted first.
    await sell(changed);
    expect(qrTextOf(receipt.id)).toContain("^99.00:Bar");
  });

  test("a receipt left open between signature and payment is signed again only if it has changed", async () => {
    const receipt = await openSignableReceipt();
    await finishReceiptTseTransaction(receipt);
    // The receipt is still open, but its process data equals the signed one, so this call returns
    // without a request.
    await finishReceiptTseTransaction(receipt);
    expect(countFinishes(tse.signing)).toBe(1);

    const lines = receipt.lines.map((line) => ({ ...line, price: 99 }));
    const changed = updateOpenReceiptContent({ ...receipt, total: 99, lines });
    await sell(changed);
    // The receipt is paid by now, and a paid one keeps its signature without a comparison; the
    // count stays at two.
    await retryReceiptTseFinish(receipt.id);
    expect(countFinishes(tse.signing)).toBe(2);
    expect(qrTextOf(receipt.id)).toContain("^99.00:Bar");
    expect(verifyQrText(qrTextOf(receipt.id))).toBe(true);
  });

  test("a receipt that the TSE refuses for good is named and keeps no other from its signature", async () => {
    const [refused, next] = [await openSignableReceipt(), await openSignableReceipt()];
    // Both are paid without a signature, which leaves the work to the poll below.
    payCash(refused);
    payCash(next);
    writeColumns(refused.id, { tse_transaction_number: "none" });
    // The number of open transactions before the poll. It falls by one, for `next`; the refused
    // receipt's transaction stays open.
    const lostStart = tse.signing.openTransactions.size;
    await tseEngine.refresh();
    expect(getReceipt(next.id)?.tseFinish).not.toBeNull();
    expect(tse.signing.openTransactions.size).toBe(lostStart - 1);
    // A refusal concerns one receipt and is listed apart: lastError would say that the TSE itself
    // is in trouble.
    expect(tseEngine.getStatus()).toMatchObject({ lastError: null, refusals: [{ receiptId: refused.id }] });
  });

  test("a receipt that can't be read keeps no other that was sold without the TSE from its signature", async () => {
    // The third receipt has no transaction yet, so the engine has to start it as well as sign it.
    const receipts = [await openSignableReceipt(), await openSignableReceipt(), openReceiptWith({})];
    publishTseSnapshot({ lastError: "no answer" });
    tse.setMishap("stall");
    const [first, ...later] = receipts;
    await sellUnsigned(first!);
    const sales = Promise.all(later.map(sell));
    await pauses.end();
    await sales;
    // The damaged start below has a logTime whose toString is no function, so turning it into text
    // throws a TypeError.
    const [damaged, ...others] = receipts.map(({ id }) => id);
    // The oldest one is the first to be signed.
    writeColumns(damaged!, { tse_start_json: '{"logTime":{"toString":1}}', completed_at: "2026-01-01" });

    await tse.restart();
    await tseEngine.refresh();
    for (const id of others) expect(verifyQrText(qrTextOf(id))).toBe(true);
    expect(tseEngine.getStatus()).toMatchObject({ lastError: null, refusals: [{ receiptId: damaged }] });
  });

  test("only transactions that no receipt needs can be closed with zero", async () => {
    const receipt = await openSignableReceipt();
    // Started directly on the TSE, so no receipt knows this transaction.
    const stray = tse.signing.start("KASSE-1", "", "");
    const open = getReceipt(receipt.id)?.tseTransactionNumber ?? "";
    // The open receipt still needs its transaction: closed with zero, it couldn't be signed with
    // its amount.
    await expect(finalizeOpenTseTransactionWithZero({ transactionNumber: open })).rejects.toThrow();
    await finalizeOpenTseTransactionWithZero({ transactionNumber: stray.transactionNumber });
    expect([...tse.signing.openTransactions.keys()].map(String)).toEqual([open]);
  });

  test("a transaction whose number the till doesn't know yet can't be closed with zero", async () => {
    const { id } = payCash(openReceiptWith({}));
    const { start } = tse.signing;
    let closing: Promise<unknown> | undefined;
    // Asks for the closing at the worst moment: the transaction exists on the TSE, but its number
    // hasn't reached the till.
    tse.signing.start = (...request) => {
      const entry = start(...request);
      // The error is turned into a value, so that it can be checked below and doesn't surface as
      // an unhandled rejection in the meantime.
      closing = finalizeOpenTseTransactionWithZero(entry).catch((error) => error);
      return entry;
    };
    expect((await retryReceiptTseFinish(id)).tseContext?.processData).toContain("^10.00:Bar");
    expect(await closing).toBeInstanceOf(Error);
  });

  test("a signature stays with the TSE that made it when the till changes to another one meanwhile", async () => {
    const receipt = await openSignableReceipt();
    tse.setDelay(30);
    const signing = finishReceiptTseTransaction(receipt);
    // Lets the signing get under way before the snapshot changes. The key for the receipt's
    // context is read before the request goes out.
    await Promise.resolve();
    // A key of 65 bytes and a serial of 32, both well formed but of another TSE. With this key in
    // its context, the receipt's signature wouldn't verify.
    publishTseSnapshot({ publicKey: "ab".repeat(65), serial: "CD".repeat(32) });
    await signing;
    expect(verifyQrText(qrTextOf(receipt.id))).toBe(true);
  });

  test("a transaction number of another TSE never closes a stranger's transaction", async () => {
    const [open, paid] = [await openSignableReceipt(), await openSignableReceipt()];
    payCash(paid);
    // A serial that isn't this TSE's, while number 1 is open on this one too: by its number alone,
    // the wrong transaction would be closed.
    const serialNumber = Buffer.alloc(32, 0xab).toString("base64");
    const elsewhere = JSON.stringify({ transactionNumber: 1, serialNumber });
    for (const { id } of [open, paid]) writeColumns(id, { tse_transaction_number: "1", tse_start_json: elsewhere });
    // As after a change of settings: which TSE this is, nobody knows yet.
    resetTseSnapshot();
    // Not awaited yet, because the sale first waits for the serial that the poll on the next line
    // brings.
    const sale = sell(open);
    await tseEngine.refresh();
    await sale;
    expect(tse.signing.openTransactions.has(1)).toBe(true);
    expect(verifyQrText(qrTextOf(open.id))).toBe(true);

    // The open receipt could move to a new transaction. The paid one can't, as the other TSE may
    // have signed it already, so it is marked instead.
    await tseEngine.refresh();
    expect(getReceipt(paid.id)).toMatchObject({ tseFinish: null, tseError: "not_open" });
    expect(tse.signing.openTransactions.has(1)).toBe(true);
  });

  test("a late answer doesn't reach the receipt of the same number in a new database", async () => {
    const receipt = await openSignableReceipt();
    const settings = getAllSettingsSnapshot();
    const answer = tse.hold();
    const signing = finishReceiptTseTransaction(receipt);
    await resetLocalDatabase();
    writeSettings(Object.entries(settings));
    setSetting("receiptnextnumber", "0");
    expect(openReceiptWith({}).id).toBe(receipt.id);
    answer();
    // forThisDatabase notices the replacement when the answer arrives and rejects it, although a
    // receipt with the same id exists again.
    await expect(signing).rejects.toThrow("database");
    expect(getReceipt(receipt.id)?.tseFinish).toBeNull();
  });

  test("the engine starts what was opened while the TSE was away", async () => {
    // Opened without a start, as if the TSE had been out of reach.
    const receipt = openReceiptWith({});
    await tseEngine.refresh();
    expect(getReceipt(receipt.id)?.tseTransactionNumber).toBe("1");
    expect(tseEngine.getStatus()).toMatchObject({
      phase: "online",
      serial: tse.signing.serial.toString("hex").toUpperCase(),
    });
  });
});
