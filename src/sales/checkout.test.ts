/*
 * Runs the card, cash and invoice checkouts with the TSE and the card reader replaced by functions
 * given to registerSalesServices. A recording screen collects what the checkout tells it, and the
 * tests compare that with the receipt read back from storage. Where the order of events matters, a
 * paused step keeps a service unanswered while the test tries something in between. The expected
 * texts are mostly German, as the till shows them in these tests.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { getDatabase } from "../storage/database";
import { DATABASE_HELD, exchangeDatabase } from "../storage/database-replaced";
import { startCashMovementReceipt } from "./cash-movements";
import * as checkout from "./checkout";
import type { CheckoutScreen, Payment } from "./checkout-state";
import { addCustomLineToReceipt, persistOpenReceipt, receiptWriteArgs, updateReceiptLine } from "./line-operations";
import { finalizeReceipt, parkReceipt, setReceiptCustomer, startReceiptCheckout } from "./receipt-lifecycle";
import { getReceipt, saveReceiptTseFinish } from "./receipt-queries";
import { ReceiptNotMutableError } from "./receipt-rows";
import { registerSalesServices } from "./services";
import { openReceiptWith, resetTill } from "./testing";
import type { Receipt } from "./types";

beforeEach(resetTill);
// One test makes the database's execute throw; without this the spy could outlast its test and
// break the following ones.
afterEach(() => vi.restoreAllMocks());

/**
 * Messages and failures land in one list in the order they came, so a test sees the text but not
 * which of the two calls brought it. The shown object is changed in place and holds just the
 * latest state: a payment that was shown and then ended leaves null.
 */
function screenWith(activeReceipt: Receipt) {
  const messages: string[] = [];
  const shown = { payment: null as Payment | null, paid: null as Receipt | null };
  const screen: CheckoutScreen = {
    showMessage: (text) => void messages.push(text),
    showFailure: (text) => void messages.push(text),
    showPayment: (payment) => void Object.assign(shown, { payment }),
    showPaid: (_id, paid) => void Object.assign(shown, { payment: null, paid }),
    showReceiptOnReader: () => {},
  };
  return { args: { activeReceipt, receiptId: activeReceipt.id, screen }, messages, shown };
}

/** A TSE or reader that answers when the test says so. */
function pausedStep() {
  // The executor of a promise runs at once, so both placeholders are replaced before the function
  // returns.
  let resolve = () => {};
  let reject = (_error: Error) => {};
  const promise = new Promise<void>((done, failed) => {
    resolve = done;
    reject = failed;
  });
  return { promise, resolve: () => resolve(), reject: (error: Error) => reject(error) };
}

describe("cash", () => {
  test("the exact amount on the screen pays, one cent less doesn't", async () => {
    // In floating point 3 × 1.1 is slightly more than 3.3, so paying with 3.30 works only if the
    // amounts are compared in cents.
    const receipt = openReceiptWith({ qty: 3, price: 1.1 });
    const screen = screenWith(receipt);
    await checkout.checkoutCashActiveReceipt({ ...screen.args, amountGiven: 3.29 });
    expect([screen.messages.length, getReceipt(receipt.id)?.status]).toEqual([1, "open"]);
    // The same receipt can be tried again because the refusal came before anything was held. The
    // amount is text this time, as an input field gives it.
    await checkout.checkoutCashActiveReceipt({ ...screen.args, amountGiven: "3.30" });
    expect(getReceipt(receipt.id)).toMatchObject({ status: "paid", total: 3.3, cashGiven: 3.3, cashChange: 0 });
    expect(screen.shown).toMatchObject({ payment: null, paid: { id: receipt.id } });
  });

  // The fresh deposit has a total of 0, which any cash given would cover. The check for the
  // missing amount therefore has to speak before the one for enough cash.
  test("a deposit typed as cash given is refused by the name of its line", async () => {
    const receipt = startCashMovementReceipt("deposit");
    const screen = screenWith(receipt);
    await checkout.checkoutCashActiveReceipt({ ...screen.args, amountGiven: 100 });
    expect(screen.messages).toEqual([expect.stringContaining("„Einlage“")]);
    expect(getReceipt(receipt.id)?.status).toBe("open");
  });

  // Covers both directions: a running payment refuses the exchange, and a running exchange refuses
  // the payment. The refused receipt stays open and is paid once the exchange has ended.
  test("the database isn't exchanged while the TSE signs, nor is anything paid during an exchange", async () => {
    const [signature, exchange] = [pausedStep(), pausedStep()];
    registerSalesServices({ finishTseTransaction: () => signature.promise });
    const screen = screenWith(openReceiptWith({}));
    const paying = checkout.checkoutCashActiveReceipt({ ...screen.args, amountGiven: 10 });
    await expect(exchangeDatabase(() => "exchanged")).rejects.toMatchObject({ code: DATABASE_HELD });
    signature.resolve();
    await paying;
    const exchanging = exchangeDatabase(() => exchange.promise);
    // Gives the exchange a turn of the event loop to get under way before the next payment is
    // tried.
    await new Promise((resolve) => setTimeout(resolve));
    const next = screenWith(openReceiptWith({}));
    await checkout.checkoutCashActiveReceipt({ ...next.args, amountGiven: 10 });
    expect([next.messages, getReceipt(next.args.receiptId)?.status]).toEqual([[expect.any(String)], "open"]);
    exchange.resolve();
    await exchanging;
    await checkout.checkoutCashActiveReceipt({ ...next.args, amountGiven: 10 });
    expect(next.shown.paid).toMatchObject({ status: "paid" });
  });

  test("a sale is paid although the TSE fails, and says so", async () => {
    // The checkout logs the failed TSE step; that one expected entry is kept out of the test
    // output.
    vi.spyOn(console, "error").mockImplementationOnce(() => {});
    registerSalesServices({ finishTseTransaction: () => Promise.reject(new Error("offline")) });
    const screen = screenWith(openReceiptWith({}));
    await checkout.checkoutCashActiveReceipt({ ...screen.args, amountGiven: 10 });
    // The text comes from the paid receipt having no TSE result, not from the error "offline",
    // which is just logged.
    expect(screen.messages).toEqual(["TSE-Fehler"]);
    expect(screen.shown.paid).toMatchObject({ status: "paid", paymentMethod: "cash" });
  });

  test("a database that stops answering gives the receipt back instead of locking the screen", async () => {
    const receipt = openReceiptWith({});
    registerSalesServices({
      finishTseTransaction: async () => {
        // The spy is set inside the TSE step, so the checks still pass and the failure strikes
        // when the paid receipt is to be written.
        vi.spyOn(getDatabase(), "execute").mockImplementation(() => {
          throw new Error("no answer");
        });
      },
    });
    const screen = screenWith(receipt);
    await checkout.checkoutCashActiveReceipt({ ...screen.args, amountGiven: 10 });
    expect(screen.messages).toEqual(["no answer"]);
    expect(screen.shown).toEqual({ payment: null, paid: null });
  });

  test("changes made while it is being signed are refused, not lost", async () => {
    const signing = pausedStep();
    registerSalesServices({ finishTseTransaction: () => signing.promise });
    const receipt = openReceiptWith({});
    // Not awaited on purpose: an async function runs synchronously up to its first wait, so the
    // receipt is already held when the next line tries to change it.
    const running = checkout.checkoutCashActiveReceipt({ ...screenWith(receipt).args, amountGiven: 10 });
    expect(() => updateReceiptLine(receipt, receipt.lines[0]!.id, { qty: 2 })).toThrow(ReceiptNotMutableError);
    expect(() => parkReceipt(receiptWriteArgs(receipt))).toThrow(ReceiptNotMutableError);
    signing.resolve();
    await running;
    // A quantity of 2 would have doubled the total; 10 shows that the refused change left no
    // trace.
    expect(getReceipt(receipt.id)).toMatchObject({ status: "paid", total: 10 });
  });

  // The card payment is completed within the TSE step, after the cash checks have passed.
  // Completing in cash must then leave the stored receipt as it is, with no cash given.
  test("a card payment that came first wins, and the cashier is told", async () => {
    const receipt = openReceiptWith({});
    registerSalesServices({
      finishTseTransaction: async () => {
        saveReceiptTseFinish(receipt.id, {});
        finalizeReceipt({ id: receipt.id });
      },
    });
    const screen = screenWith(receipt);
    await checkout.checkoutCashActiveReceipt({ ...screen.args, amountGiven: 10 });
    // The card notice takes the place of a TSE message, so exactly one text arrives.
    expect(screen.messages).toHaveLength(1);
    expect(screen.messages[0]).toMatch(/already paid by card|bereits mit karte bezahlt/i);
    expect(getReceipt(receipt.id)).toMatchObject({ paymentMethod: "card", cashGiven: null });
  });
});

test("checks come in their order and leave the receipt open", async () => {
  // This receipt lacks a customer as well as lines. The invoice asks for the customer first, while
  // cash goes straight to the missing lines.
  const empty = screenWith(openReceiptWith());
  await checkout.checkoutInvoiceActiveReceipt(empty.args);
  await checkout.checkoutCashActiveReceipt({ ...empty.args, amountGiven: 0 });
  const unpriced = screenWith(openReceiptWith({}, { name: "Unbekannt", price: null }));
  // Price and cash are both missing here, and the price is asked for first.
  await checkout.checkoutCashActiveReceipt({ ...unpriced.args, amountGiven: "" });
  const cheap = screenWith(openReceiptWith({ price: 0.99 }));
  await checkout.checkoutActiveReceipt(cheap.args);
  // The customer is set so that the invoice gets past its first check and is refused for being a
  // cash movement.
  const movement = screenWith(setReceiptCustomer(startCashMovementReceipt("deposit").id, "7"));
  await checkout.checkoutInvoiceActiveReceipt(movement.args);
  const messages = [empty, unpriced, cheap, movement].flatMap((screen) => screen.messages);
  expect(messages).toEqual([
    "Kundennummer eingeben oder suchen",
    "Vor dem Kassieren Artikel hinzufügen",
    'Vor dem Kassieren Preis für "Unbekannt" festlegen',
    "Die Summe muss mindestens €1,00 sein",
    expect.stringMatching(/cash|bar/i),
  ]);
  for (const { args } of [empty, unpriced, cheap, movement]) expect(getReceipt(args.receiptId)?.status).toBe("open");
});

describe("card", () => {
  test("an aborted run lets go of the receipt at once and ends silently", async () => {
    const reader = pausedStep();
    registerSalesServices({ checkoutReceipt: () => reader.promise as never });
    const receipt = openReceiptWith({});
    const screen = screenWith(receipt);
    const abort = new AbortController();
    // The run counts as outdated from the start, but that is asked only after the reader has
    // answered, so the receipt is held at first all the same.
    const run = checkout.checkoutActiveReceipt({ ...screen.args, signal: abort.signal, isCurrentRun: () => false });
    expect(() => persistOpenReceipt(receipt)).toThrow(ReceiptNotMutableError);
    abort.abort();
    // The line is added while the reader's promise is still pending, which shows that the abort
    // itself frees the receipt and not the end of the run.
    expect(addCustomLineToReceipt(receipt, { ...receipt.lines[0]!, sku: "" }).lines).toHaveLength(2);
    reader.reject(new Error("aborted"));
    expect(await run).toEqual({ superseded: true });
    expect(screen.messages).toEqual([]);
  });

  test("the reader may have paid another receipt than the one on the screen", async () => {
    const [shown, paid] = [openReceiptWith({}), openReceiptWith({})];
    registerSalesServices({
      checkoutReceipt: async (receipt, { onPollingStart }) => {
        // The service starts with the receipt on the screen but returns the id of the other one,
        // and the screen has to follow the returned id.
        startReceiptCheckout(receiptWriteArgs(receipt));
        onPollingStart?.(receipt.id);
        return { receiptId: finalizeReceipt({ id: paid.id }).id };
      },
    });
    const screen = screenWith(shown);
    await checkout.checkoutActiveReceipt(screen.args);
    expect(screen.shown).toMatchObject({ payment: null, paid: { id: paid.id } });
  });
});
