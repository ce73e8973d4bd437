import { t } from "../i18n/index";
import { isCashMovementReceipt } from "./cash-movement-lines";
import {
  applyEndedCardRun,
  applyPaidReceiptState,
  applyPollingStart,
  type CheckoutMark,
  type CheckoutScreenState,
  paidReceiptPatch,
  readAgain,
  readParkedCount,
  type SetCheckoutState,
} from "./checkout-state";
import { receiptWriteArgs } from "./line-operations";
import {
  cashChange,
  firstUnpricedLineName,
  isCashEnough,
  isCheckoutTotalAllowed,
  receiptTotal,
  roundToCents,
  toNumberOrNull,
} from "./money";
import { completeCashReceipt, completeInvoiceReceipt } from "./receipt-lifecycle";
import { assertReturnsWithinSold } from "./return-limits";
import { holdReceiptForCheckout, isReceiptInCheckout } from "./running-checkouts";
import { type CardPaymentResult, getSalesServices } from "./services";
import { syncShowroomDrawerCash } from "./showroom-drawer";
import type { Receipt } from "./types";

export { applyPaidReceiptState } from "./checkout-state";

interface RunArgs {
  setState: SetCheckoutState;
  showMessage: (text: string) => void;
}

export interface CheckoutArgs extends RunArgs {
  activeReceipt?: Receipt | null;
  checkoutInFlight?: CheckoutMark | null;
  checkoutBusy?: CheckoutMark | null;
}

interface CardRunArgs {
  signal?: AbortSignal;
  /** False once the screen has started a newer run or gone away. */
  isCurrentRun?: () => boolean;
}

export type CardRunResult = CardPaymentResult | { superseded: true } | undefined;

type Check = (receipt: Receipt) => string | null | false;

const needsLines: Check = ({ lines }) =>
  !lines?.length && t("checkout.addItemsBeforeCheckout", "Add items before checkout");

const needsPrices: Check = (receipt) => {
  const name = firstUnpricedLineName(receipt);
  return name !== null && t("checkout.unpricedLine", 'Set a price for "{{name}}" before checkout', { name });
};

const needsCustomer: Check = ({ customerNumber }) =>
  !customerNumber?.trim() && t("customer.assignPrompt", "Type a customer number or search");

const needsOneEuro: Check = (receipt) =>
  !isCheckoutTotalAllowed(receiptTotal(receipt)) && t("checkout.checkoutTotalTooLow", "Total must be at least €1.00");

const needsCash = (amountGiven: unknown): Check => {
  return (receipt) =>
    (toNumberOrNull(amountGiven) === null || !isCashEnough(receiptTotal(receipt), amountGiven)) &&
    t("checkout.cashMustCoverTotal", "Cash given must cover the total");
};

/** Such a receipt says what was put into the drawer or taken out of it. */
const refusesCashMovement: Check = (receipt) =>
  isCashMovementReceipt(receipt) && t("checkout.cashMovementOnlyCash", "Cash movements can only be completed in cash");

/** The other returns of the same receipt may have grown since the last change of this one. */
const returnsOnlySoldGoods: Check = ({ id, lines }) => {
  try {
    assertReturnsWithinSold(id, lines);
    return null;
  } catch (error) {
    return messageOf(error);
  }
};

/** The receipt to pay; null after a check that failed, which the cashier has been told. */
function checkedReceipt(args: CheckoutArgs, checks: readonly Check[]): Receipt | null {
  const { activeReceipt, checkoutInFlight, checkoutBusy, showMessage } = args;
  if (!activeReceipt || checkoutInFlight || checkoutBusy || isReceiptInCheckout(activeReceipt.id)) return null;
  for (const check of checks) {
    const message = check(activeReceipt);
    if (message) {
      showMessage(message);
      return null;
    }
  }
  return activeReceipt;
}

export async function checkoutActiveReceipt(
  args: CheckoutArgs & CardRunArgs & { replaceReaderCheckout?: boolean },
): Promise<CardRunResult> {
  const { setState, showMessage, signal, replaceReaderCheckout = false, isCurrentRun = () => true } = args;
  const receipt = checkedReceipt(args, [
    needsLines,
    needsPrices,
    refusesCashMovement,
    needsOneEuro,
    returnsOnlySoldGoods,
  ]);
  if (!receipt) return;
  setState({ checkoutBusy: { receiptId: String(receipt.id) }, cardCheckoutDisplayActive: true });
  // Once the reader polls, the receipt is pending and closed to changes by itself; an aborted run lets go at once.
  const release = holdReceiptForCheckout(receipt.id);
  signal?.addEventListener("abort", release, { once: true });
  if (signal?.aborted) release();
  try {
    const result = await getSalesServices().checkoutReceipt(receipt, {
      signal,
      replaceReaderCheckout,
      onPollingStart: (receiptId) => {
        release();
        applyPollingStart(setState, receiptId);
      },
    });
    if (!isCurrentRun()) return { superseded: true };
    const receiptId = String(result?.receiptId ?? receipt.id);
    applyPaidReceiptState({ receiptId, setState, paidReceipt: readAgain(null, receiptId) });
    showMessage(t("checkout.paymentSuccessful", "Payment successful"));
    return result;
  } catch (error) {
    if (isCheckoutSupersededError(error) || !isCurrentRun()) return { superseded: true };
    applyEndedCardRun(setState, receipt.id);
    showMessage(messageOf(error) || t("checkout.checkoutFailed", "Checkout failed"));
  } finally {
    release();
    signal?.removeEventListener("abort", release);
  }
}

export async function checkoutCashActiveReceipt(
  args: CheckoutArgs & { amountGiven?: number | string | null },
): Promise<void> {
  const receipt = checkedReceipt(args, [needsLines, needsPrices, needsCash(args.amountGiven), returnsOnlySoldGoods]);
  if (!receipt) return;
  const total = receiptTotal(receipt);
  const cashGiven = roundToCents(args.amountGiven);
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

/** A TSE that fails never stops the sale: its engine signs the paid receipt later. */
async function completeCheckout(
  { setState, showMessage }: RunArgs,
  receipt: Receipt,
  method: "cash" | "invoice",
  complete: () => Receipt,
): Promise<void> {
  const services = getSalesServices();
  const release = holdReceiptForCheckout(receipt.id);
  try {
    setState({ checkoutBusy: { receiptId: String(receipt.id) } });
    try {
      await services.finishTseTransaction(receipt.id, method);
    } catch (error) {
      console.error(`[TSE] Finish failed during ${method} checkout:`, error);
    }
    const paidReceipt = complete();
    applyPaidReceiptState({ receiptId: receipt.id, setState, paidReceipt });
    if (method === "cash") void syncShowroomDrawerCash().catch(() => {});
    if (paidReceipt.paymentMethod === "card") {
      // The reader was faster: whoever took cash as well has to hand it back.
      showMessage(t("checkout.alreadyPaidByCard", "Already paid by card"));
    } else if (!paidReceipt.tseFinish) {
      showMessage(t("receipt.tseError", "TSE Error"));
    }
    services.enqueueReceiptS3Backup(paidReceipt);
    void services.requestOrderSync().catch(() => {});
  } catch (error) {
    setState((previous) => ({
      checkoutInFlight: null,
      checkoutBusy: null,
      cashCheckoutDisplay: null,
      parkedCount: readParkedCount(previous),
    }));
    showMessage(messageOf(error) || t("checkout.checkoutFailed", "Checkout failed"));
  } finally {
    release();
  }
}

export async function executeRecheckActiveReceipt(
  args: RunArgs & CardRunArgs & { receiptId: string; getState: () => CheckoutScreenState },
): Promise<CardRunResult> {
  const { setState, showMessage, getState, signal, isCurrentRun = () => true } = args;
  const requestedId = String(args.receiptId);
  try {
    const result = await getSalesServices().recheckPendingReceipt(requestedId, {
      signal,
      onReceiptSwitch: (receipt) => {
        setState((previous) => ({
          activeReceipt: receipt,
          allReceiptsOpen: false,
          lastReceiptOpen: false,
          parkedCount: readParkedCount(previous),
        }));
        showMessage(
          t("checkout.readerProcessingReceipt", "Reader is processing receipt {{receiptId}}", {
            receiptId: receipt.id,
          }),
        );
      },
      onPollingStart: (receiptId) => applyPollingStart(setState, receiptId),
    });
    if (!isCurrentRun()) return { superseded: true };
    const paidId = String(result?.receiptId ?? requestedId);
    const paidReceipt = readAgain(null, paidId);
    setState((previous) => ({ ...paidReceiptPatch(previous, paidId, paidReceipt), activeReceipt: null }));
    showMessage(t("checkout.paymentSuccessful", "Payment successful"));
    return result;
  } catch (error) {
    if (isCheckoutSupersededError(error) || !isCurrentRun()) return { superseded: true };
    const { activeReceipt } = getState();
    applyEndedCardRun(setState, activeReceipt?.id ?? requestedId);
    if (!activeReceipt) setState({ activeReceipt: readAgain(null, requestedId) });
    showMessage(messageOf(error) || t("checkout.paymentRecheckFailed", "Payment recheck failed"));
  }
}

export function isCheckoutSupersededError(error: unknown): boolean {
  const { code, name } = (error ?? {}) as { code?: unknown; name?: unknown };
  return code === "CHECKOUT_SUPERSEDED" || name === "CheckoutSupersededError";
}

function messageOf(error: unknown): string {
  return String((error as { message?: unknown } | null)?.message ?? "");
}
