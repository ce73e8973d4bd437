/*
 * Takes a receipt through payment by card, cash or invoice and tells the screen how it went. A
 * list of checks runs first and the first refusal is shown; then the receipt and the database are
 * held until the payment ends, though a card run may let go of the receipt sooner. Cash and
 * invoice share one path that signs and then stores the paid receipt, while for cards the service
 * does the paying and may name another receipt. Rechecking a card payment skips the checks and
 * holds just the database. Failures of these steps reach the screen instead of the caller, and an
 * outdated card run ends silently.
 */
import { toNumberOrNull } from "../base/values";
import { describeFailure } from "../i18n/failure-text";
import { t } from "../i18n/index";
import { holdDatabase, isDatabaseBeingExchanged } from "../storage/database-replaced";
import { findDatabaseTrouble } from "../storage/database-trouble";
import { requireReserve } from "../storage/reserve";
import { isCashMovementReceipt } from "./cash-movement-lines";
import type { CheckoutScreen } from "./checkout-state";
import { receiptWriteArgs } from "./line-operations";
import {
  cashChange,
  firstUnpricedLineName,
  isCashEnough,
  isCheckoutTotalAllowed,
  receiptTotal,
  roundToCents,
  toCents,
} from "./money";
import { completeCashReceipt, completeInvoiceReceipt } from "./receipt-lifecycle";
import { getReceipt } from "./receipt-queries";
import { assertReturnsWithinSold } from "./return-limits";
import { holdReceiptForCheckout, isReceiptInCheckout } from "./running-checkouts";
import { getSalesServices, type PaidByCard } from "./services";
import { syncShowroomDrawerCash } from "./showroom-drawer";
import type { Receipt } from "./types";

export interface CheckoutArgs {
  screen: CheckoutScreen;
  activeReceipt: Receipt | null;
}

interface CardRunArgs {
  signal?: AbortSignal;
  /** False once the screen has started a newer run or gone away. */
  isCurrentRun?: () => boolean;
}

/**
 * Undefined is no sign of success: a refused check and a reported failure end in it too.
 */
export type CardRunResult = PaidByCard | { superseded: true } | undefined;

/**
 * A text refuses the payment and is shown to the cashier; null and false let it pass.
 */
type Check = (receipt: Receipt) => string | null | false;

const needsLines: Check = ({ lines }) =>
  !lines?.length && t("checkout.addItemsBeforeCheckout", "Add items before checkout");

/**
 * Compared with null, so that an unpriced line with an empty name is refused as well.
 */
const needsPrices: Check = (receipt) => {
  const name = firstUnpricedLineName(receipt);
  return name !== null && t("checkout.unpricedLine", 'Set a price for "{{name}}" before checkout', { name });
};

const needsCustomer: Check = ({ customerNumber }) =>
  !customerNumber?.trim() && t("customer.assignPrompt", "Type a customer number or search");

const needsOneEuro: Check = (receipt) =>
  !isCheckoutTotalAllowed(receiptTotal(receipt)) && t("checkout.checkoutTotalTooLow", "Total must be at least €1.00");

/**
 * The amount isn't part of the receipt, so it is bound beforehand. An amount that can't be read is
 * refused whatever the total is, even at zero.
 */
const needsCash = (amountGiven: unknown): Check => {
  return (receipt) =>
    (toNumberOrNull(amountGiven) === null || !isCashEnough(receiptTotal(receipt), amountGiven)) &&
    t("checkout.cashMustCoverTotal", "Cash given must cover the total");
};

/** The receipt would be left behind in the former database, paid or not. */
const refusesDuringExchange: Check = () =>
  isDatabaseBeingExchanged() &&
  t("checkout.databaseBeingExchanged", "The data of this till are being replaced. Wait a moment, then try again.");

/** Such a receipt says what was put into the drawer or taken out of it. */
const refusesCashMovement: Check = (receipt) =>
  isCashMovementReceipt(receipt) && t("checkout.cashMovementOnlyCash", "Cash movements can only be completed in cash");

/** Typed as cash given instead of into its line, the amount would be booked as nothing and "handed back". */
const needsMovedAmount: Check = (receipt) =>
  isCashMovementReceipt(receipt) &&
  toCents(receiptTotal(receipt)) === 0 &&
  t("checkout.cashMovementWithoutAmount", 'Tap "{{name}}" on the receipt and enter the amount there', {
    name: receipt.lines[0]?.name,
  });

/** The other returns of the same receipt may have grown since the last change of this one. */
const returnsOnlySoldGoods: Check = ({ id, lines }) => {
  // The limit is enforced by throwing, and the text of the error becomes the refusal. Any other
  // error in there, such as a failed read, also stops the payment.
  try {
    assertReturnsWithinSold(id, lines);
    return null;
  } catch (error) {
    return describeFailure(error);
  }
};

/** The receipt to pay; null after a check that failed, which the cashier has been told. */
function checkedReceipt(args: CheckoutArgs, checks: readonly Check[]): Receipt | null {
  const { activeReceipt, screen } = args;
  // Ends without a message: a second tap on a receipt already being paid is simply ignored.
  // Callers take their hold without awaiting anything after these checks, so no other tap can slip
  // in between.
  if (!activeReceipt || isReceiptInCheckout(activeReceipt.id)) return null;
  for (const check of [refusesDuringExchange, ...checks]) {
    const message = check(activeReceipt);
    if (message) {
      screen.showMessage(message);
      return null;
    }
  }
  return activeReceipt;
}

export async function checkoutActiveReceipt(
  args: CheckoutArgs & CardRunArgs & { replaceReaderCheckout?: boolean },
): Promise<CardRunResult> {
  const { screen, signal, replaceReaderCheckout = false, isCurrentRun = () => true } = args;
  const receipt = checkedReceipt(args, [
    needsLines,
    needsPrices,
    refusesCashMovement,
    needsOneEuro,
    returnsOnlySoldGoods,
  ]);
  if (!receipt) return;
  screen.showPayment({ by: "card", receiptId: receipt.id });
  // Once the reader polls, the receipt is pending and closed to changes by itself; an aborted run lets go at once.
  const release = holdReceiptForCheckout(receipt.id);
  // Outlasts the hold on the receipt: an abort or the start of polling frees the receipt, but the
  // service is still running and the database must stay in place until it ends.
  const releaseDatabase = holdDatabase();
  signal?.addEventListener("abort", release, { once: true });
  // A signal that was aborted earlier doesn't fire its event again, so the listener alone would
  // keep the receipt held.
  if (signal?.aborted) release();
  try {
    const result = await getSalesServices().checkoutReceipt(receipt, {
      signal,
      replaceReaderCheckout,
      // The hold may be released here, on abort and in the finally block, so releasing has to bear
      // being repeated.
      onPollingStart: (receiptId) => {
        release();
        screen.showPayment({ by: "card", receiptId, isOnReader: true });
      },
      onUncertain: () => tellUncertain(screen),
    });
    // Asked after the wait, because a newer run may own the screen by now. The payment itself
    // stands; only the display is left alone.
    if (!isCurrentRun()) return { superseded: true };
    showPaid(screen, result?.receiptId ?? receipt.id);
    screen.showMessage(t("checkout.paymentSuccessful", "Payment successful"));
    return result;
  } catch (error) {
    if (isCheckoutSupersededError(error) || !isCurrentRun()) return { superseded: true };
    screen.showPayment(null);
    screen.showFailure(describeFailure(error, t("checkout.checkoutFailed", "Checkout failed")));
  } finally {
    release();
    releaseDatabase();
    signal?.removeEventListener("abort", release);
  }
}

export async function checkoutCashActiveReceipt(
  args: CheckoutArgs & { amountGiven?: number | string | null },
): Promise<void> {
  // The order matters for cash movements: with a total of 0 any amount would be enough cash, so
  // the missing amount is asked for first. Unlike for cards, there is no minimum total.
  const receipt = checkedReceipt(args, [
    needsLines,
    needsPrices,
    needsMovedAmount,
    needsCash(args.amountGiven),
    returnsOnlySoldGoods,
  ]);
  if (!receipt) return;
  const total = receiptTotal(receipt);
  const cashGiven = roundToCents(args.amountGiven);
  // Handed over as a function so that nothing is stored before the TSE step is through; the time
  // of completion is taken then, not when the cashier taps.
  await completeCheckout(args, receipt, "cash", () =>
    completeCashReceipt({
      ...receiptWriteArgs(receipt),
      completedAt: new Date().toISOString(),
      cashGiven,
      cashChange: cashChange(total, cashGiven),
    }),
  );
}

export async function checkoutInvoiceActiveReceipt(args: CheckoutArgs): Promise<void> {
  // The customer comes first, so even a receipt without lines is answered with the request for a
  // customer number.
  const receipt = checkedReceipt(args, [
    needsCustomer,
    needsLines,
    needsPrices,
    refusesCashMovement,
    returnsOnlySoldGoods,
  ]);
  if (!receipt) return;
  await completeCheckout(args, receipt, "invoice", () =>
    completeInvoiceReceipt({ ...receiptWriteArgs(receipt), completedAt: new Date().toISOString() }),
  );
}

/** A TSE that fails never stops the sale: its engine signs the paid receipt later. A full disk does. */
async function completeCheckout(
  { screen }: CheckoutArgs,
  receipt: Receipt,
  method: "cash" | "invoice",
  complete: () => Receipt,
): Promise<void> {
  const services = getSalesServices();
  const release = holdReceiptForCheckout(receipt.id);
  const releaseDatabase = holdDatabase();
  try {
    // Stands inside the try block so that a failure here is shown to the cashier and both holds
    // are released.
    requireReserve();
    screen.showPayment({ by: method, receiptId: receipt.id });
    try {
      // The screen may not know yet that it was paid by card or cancelled; the TSE would sign it as a cash sale.
      await services.finishTseTransaction(receipt.id, method, { isOnlyIfOpen: true });
    } catch (error) {
      // Rethrown before the receipt is completed, so a full disk leaves it unpaid. Other errors
      // are logged and the sale goes on.
      if (findDatabaseTrouble(error) === "full") throw error;
      console.error(`[TSE] Finish failed during ${method} checkout:`, error);
    }
    // The returned receipt can differ from what was asked for: if a card payment came first, its
    // payment method is "card" even in a cash checkout. The messages below therefore go by this
    // receipt and not by the method.
    const paidReceipt = complete();
    screen.showPaid(receipt.id, paidReceipt);
    // Not awaited, and its failure is swallowed: the sale is already stored and must not be
    // reported as failed because of the drawer.
    if (method === "cash") void syncShowroomDrawerCash().catch(() => {});
    if (paidReceipt.paymentMethod === "card") {
      // The reader was faster: whoever took cash as well has to hand it back.
      screen.showMessage(t("checkout.alreadyPaidByCard", "Already paid by card"));
    } else if (!paidReceipt.tseFinish) {
      screen.showMessage(t("receipt.tseError", "TSE Error"));
    }
    void services.requestOrderSync().catch(() => {});
  } catch (error) {
    screen.showPayment(null);
    screen.showFailure(describeFailure(error, t("checkout.checkoutFailed", "Checkout failed")));
  } finally {
    release();
    releaseDatabase();
  }
}

/**
 * Works from an id instead of the receipt on the screen, for a card payment that is still pending.
 * The reader may turn out to be busy with another receipt; the screen is then switched to that
 * one, and the id in the result decides which is shown as paid.
 */
export async function executeRecheckActiveReceipt(
  args: CardRunArgs & { screen: CheckoutScreen; receiptId: string },
): Promise<CardRunResult> {
  const { screen, receiptId: requestedId, signal, isCurrentRun = () => true } = args;
  const releaseDatabase = holdDatabase();
  screen.showPayment({ by: "card", receiptId: requestedId });
  try {
    const result = await getSalesServices().recheckPendingReceipt(requestedId, {
      signal,
      onReceiptSwitch: (receipt) => {
        screen.showReceiptOnReader(receipt);
        screen.showMessage(
          t("checkout.readerProcessingReceipt", "Reader is processing receipt {{receiptId}}", {
            receiptId: receipt.id,
          }),
        );
      },
      onPollingStart: (receiptId) => screen.showPayment({ by: "card", receiptId, isOnReader: true }),
      onUncertain: () => tellUncertain(screen),
    });
    if (!isCurrentRun()) return { superseded: true };
    showPaid(screen, result?.receiptId ?? requestedId);
    screen.showMessage(t("checkout.paymentSuccessful", "Payment successful"));
    return result;
  } catch (error) {
    if (isCheckoutSupersededError(error) || !isCurrentRun()) return { superseded: true };
    screen.showPayment(null);
    screen.showFailure(describeFailure(error, t("checkout.paymentRecheckFailed", "Payment recheck failed")));
  } finally {
    releaseDatabase();
  }
}

/**
 * Doesn't end the run: the payment stays on the screen until the service settles it one way or the
 * other.
 */
function tellUncertain(screen: CheckoutScreen): void {
  screen.showFailure(
    t(
      "checkout.paymentUncertain",
      "SumUp does not answer. The receipt stays locked until it is certain whether the card was charged; that can take a minute.",
    ),
  );
}

/** A receipt that can't be read just now is paid all the same. */
function showPaid(screen: CheckoutScreen, receiptId: string): void {
  // Stays null when reading fails. Without the catch the error would reach the handler of the card
  // run, which would report a failed checkout although the payment went through.
  let receipt: Receipt | null = null;
  try {
    receipt = getReceipt(receiptId);
  } catch (error) {
    console.error("[Checkout] Paid receipt not read:", error);
  }
  screen.showPaid(receiptId, receipt);
}

/**
 * Goes by code or name instead of the class, so any object carrying either is recognized; null and
 * undefined count as ordinary failures.
 */
export function isCheckoutSupersededError(error: unknown): boolean {
  const { code, name } = (error ?? {}) as { code?: unknown; name?: unknown };
  return code === "CHECKOUT_SUPERSEDED" || name === "CheckoutSupersededError";
}
