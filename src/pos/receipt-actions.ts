/*
 * Carries out what the cashier does to the receipt on screen, and what finished card payments do
 * to it. An action reads the active receipt from the shared PosState, lets the sales functions
 * write the change to the store, and puts the returned receipt back into that state. Line changes
 * go through changeLines, which turns a thrown refusal into a message and a sound, while activate
 * is the common way onto the screen. CheckoutRuns is told to abort before a receipt is parked,
 * dismissed or cancelled, and takes over when one turns out to be paid.
 */
import { t } from "../i18n";
import { describeFailure } from "../i18n/failure-text";
import type { LeftPaymentSettled } from "../payments/service";
import { emptyReceiptLineDraft, type ReceiptLineDraft } from "../receipt/line-draft";
import { startCashMovementReceipt } from "../sales/cash-movements";
import {
  addCustomLineToReceipt,
  addProductToReceipt,
  collectOptionalProductOptions,
  deleteReceiptLine,
  ensureActiveReceipt,
  type LineEditOpening,
  receiptWriteArgs,
  updateReceiptLine,
} from "../sales/line-operations";
import { createReceiptFromOrder } from "../sales/order-import";
import type { SoldOption } from "../sales/product-expansion";
import {
  backUpSignedReceipt,
  cancelReceipt,
  createOpenReceipt,
  parkReceipt,
  unparkReceipt,
} from "../sales/receipt-lifecycle";
import {
  countParkedReceipts,
  findReceiptForOrder,
  getReceipt,
  getReceiptStatus,
  loadOpenReceipt,
} from "../sales/receipt-queries";
import { ReceiptNotMutableError, TseNotPairedError } from "../sales/receipt-rows";
import { startReturnReceiptFrom } from "../sales/returns";
import { isReceiptInCheckout } from "../sales/running-checkouts";
import { getSalesServices } from "../sales/services";
import type { CashMovementKind, CatalogProductItem, Receipt, ReceiptLine, SyncOrder } from "../sales/types";
import { runInTransaction } from "../storage/database";
import { holdDatabase } from "../storage/database-replaced";
import { explainTseFailure } from "../tse/failure-texts";
import { isTseBound } from "../tse/service";
import { playErrorSound } from "../widgets/error-sound";
import type { CheckoutRuns } from "./checkout-runs";
import type { PosState } from "./pos-state";

/** Opens, fills, parks and cancels the active receipt. The store is written first; what it refuses changes nothing here. */
export class ReceiptActions {
  /**
   * The hint exactly as it was last shown, kept so that takeBackTseMissing can tell it from other
   * messages in the snackbar.
   */
  private tseMissingText = "";

  constructor(
    private readonly state: PosState,
    private readonly checkout: CheckoutRuns,
  ) {}

  readonly start = async (): Promise<void> => {
    let created: Receipt;
    try {
      // An open receipt already in the store is taken up again instead of creating a second one.
      // That path returns early, so no TSE transaction is started here for it.
      const open = loadOpenReceipt();
      if (open) {
        this.activate(open);
        return;
      }
      created = createOpenReceipt();
      this.activate(created);
    } catch (error) {
      this.showError(error, t("pos.cannotOpenReceipt", "Cannot open receipt"));
      return;
    }
    // A try of its own, because the receipt is on screen by now: a failing TSE start must not be
    // reported as a receipt that could not be opened.
    try {
      // What it stores comes to the screen with the TSE's own announcement.
      await getSalesServices().startTseTransaction(created);
    } catch (error) {
      console.error("[TSE] Start transaction failed:", error);
      const message = describeFailure(error, t("pos.tseStartFailed", "TSE start transaction failed"));
      // Its goods take it off the screen: the sale goes on without the TSE.
      this.state.showLastingMessage(explainTseFailure(message) || message);
    }
  };

  /** A product with additions waits for the cashier's choice. */
  readonly addProduct = (product: CatalogProductItem): void => {
    // Checked before the options dialog can open, so the cashier does not choose additions for a
    // receipt that refuses them.
    if (this.refuseDuringCheckout()) return;
    if (collectOptionalProductOptions(product).length > 0) this.state.set({ pendingOptionsProduct: product });
    else this.commitProduct(product, []);
  };

  readonly confirmProductOptions = (options: readonly SoldOption[]): void => {
    // Without a waiting product there is nothing to add the options to, and the call does nothing.
    const { pendingOptionsProduct } = this.state.get();
    if (pendingOptionsProduct) this.commitProduct(pendingOptionsProduct, options);
  };

  readonly dismissProductOptions = (): void => this.state.set({ pendingOptionsProduct: null });

  private commitProduct(product: CatalogProductItem, options: readonly SoldOption[]): void {
    // ensureActiveReceipt runs inside the callback, so whatever it throws is caught and shown by
    // changeLines.
    this.changeLines(() => addProductToReceipt(ensureActiveReceipt(this.state.get()), product, options));
    // Reached after a refusal too, since changeLines answers false instead of throwing. The
    // options dialog therefore closes either way.
    if (this.state.get().pendingOptionsProduct) this.dismissProductOptions();
  }

  readonly openCustomLineDialog = (): void => {
    // The TSE check comes first: if both reasons apply, the cashier sees only the hint about the
    // TSE, and the second check is not run.
    if (this.refuseWithoutTse() || this.refuseDuringCheckout()) return;
    this.state.set({ customLineDialogOpen: true });
  };

  readonly addCustomLine = (line: ReceiptLineDraft): void => {
    this.changeLines(() => addCustomLineToReceipt(ensureActiveReceipt(this.state.get()), line));
  };

  /** What no single product fits becomes a line that still needs its price: the cashier hears it and goes on scanning. */
  readonly addUnknownItem = (text: string): void => {
    // Surrounding blanks are dropped before the comparison below, so " Mug" and "Mug" count as the
    // same item. Text of blanks alone adds nothing.
    const name = text.trim();
    if (!name || this.refuseWithoutTse()) return;
    const isAdded = this.changeLines(() => {
      const receipt = ensureActiveReceipt(this.state.get());
      // Scanning the same unknown text again raises the quantity: a line "Mug" without a price at
      // qty 1 goes to 2. Once that line has its price it no longer matches, and the next "Mug"
      // starts a new line. Names must agree exactly, including upper and lower case.
      const same = receipt.lines.find((line) => !line.productId && line.price == null && line.name === name);
      return same
        ? updateReceiptLine(receipt, same.id, { qty: same.qty + 1 })
        : addCustomLineToReceipt(receipt, { ...emptyReceiptLineDraft(), name });
    });
    // Sounds on success only, because changeLines has already played the sound when the change
    // threw.
    if (isAdded) void playErrorSound();
  };

  /** Answers whether the line has changed. */
  readonly updateLine = (lineId: string, patch: Partial<ReceiptLine>, opening?: LineEditOpening): boolean => {
    const { activeReceipt } = this.state.get();
    if (!activeReceipt) return false;
    // False covers both a change that threw and one that returned null, so the caller cannot tell
    // them apart from the answer.
    return this.changeLines(() => updateReceiptLine(activeReceipt, lineId, patch, { opening }));
  };

  readonly deleteLine = (lineId: string, opening?: LineEditOpening): void => {
    // The receipt is captured before the change, so the deletion applies to the one on screen at
    // the time of the press.
    const { activeReceipt } = this.state.get();
    if (activeReceipt) this.changeLines(() => deleteReceiptLine(activeReceipt, lineId, { opening }));
  };

  /** False: the store refused it, and the cashier knows. */
  private changeLines(change: () => Receipt | null): boolean {
    // A change that returns null leaves the state untouched and shows no message. activate belongs
    // inside the try as well: it throws for a receipt that came back paid, which then counts as a
    // refused change.
    try {
      const changed = change();
      if (changed) this.activate(changed);
      return changed !== null;
    } catch (error) {
      this.showError(error, t("pos.cannotModifyReceipt", "Cannot modify receipt"));
      // Whoever scans looks at the goods and would miss that one is not on the receipt.
      void playErrorSound();
      return false;
    }
  }

  readonly park = (): void => {
    const { activeReceipt } = this.state.get();
    if (!activeReceipt) return;
    // The checkout is aborted before the store is asked to park. If parking then fails, the
    // receipt stays on screen with the checkout already aborted.
    this.checkout.abort();
    try {
      // A card payment that is under way keeps its receipt pending.
      if (activeReceipt.status !== "pending") parkReceipt(receiptWriteArgs(activeReceipt));
    } catch (error) {
      this.showError(error, t("pos.cannotParkReceipt", "Cannot park receipt"));
      return;
    }
    this.dismiss();
  };

  /** Takes the receipt off the screen and leaves it as it is. */
  readonly dismiss = (): void => {
    this.checkout.abort();
    // Remembered before the state is cleared. Its status is then read from the store, since the
    // copy on screen may be older than what the payment has written.
    const { activeReceipt } = this.state.get();
    this.state.set({ activeReceipt: null, parkedCount: countParkedReceipts() });
    if (activeReceipt && getReceiptStatus(activeReceipt.id) === "pending") this.checkout.tellPending(activeReceipt.id);
  };

  /** During a card payment, the first press ends that. */
  readonly close = (): void => {
    // As long as giveUpCardPayment reports that it ended something, the receipt stays on screen;
    // otherwise it is dismissed.
    if (!this.checkout.giveUpCardPayment()) this.dismiss();
  };

  readonly reopen = (receiptId: string): void => {
    const { activeReceipt } = this.state.get();
    try {
      // The receipt being sold is parked first. If that throws, the requested one is not opened. A
      // pending receipt is left as it is, as in park.
      if (activeReceipt && activeReceipt.status !== "pending") parkReceipt(receiptWriteArgs(activeReceipt));
      const stored = getReceipt(receiptId);
      if (stored) this.activate(stored.status === "parked" ? unparkReceipt(receiptId) : stored);
      else this.state.set({ panel: { name: "none" } });
    } catch (error) {
      this.showError(error, t("pos.cannotOpenReceipt", "Cannot open receipt"));
    }
    // Counted after the catch as well, because the parking may have gone through before a later
    // step failed.
    this.state.set({ parkedCount: countParkedReceipts() });
  };

  readonly cancel = async (): Promise<void> => {
    const { activeReceipt } = this.state.get();
    if (!activeReceipt) return;
    const { id } = activeReceipt;
    this.checkout.abort();
    // Held across the wait for the TSE, and released in the finally block, which also covers the
    // early return for a paid receipt.
    const releaseDatabase = holdDatabase();
    try {
      const cancelled = cancelReceipt({ ...receiptWriteArgs(activeReceipt), completedAt: new Date().toISOString() });
      // The store can answer with a paid receipt instead of a cancelled one. It is then shown as
      // paid, and the steps of a cancellation below are skipped.
      if (cancelled.status === "paid") {
        this.checkout.showPaid(cancelled);
        return;
      }
      // The screen is cleared before the TSE is awaited, so the cashier does not have to wait for
      // it.
      this.state.set({ activeReceipt: null, parkedCount: countParkedReceipts() });
      const services = getSalesServices();
      // A failure is only logged, because the cancellation is already stored. Going on lets the
      // backup run and the missing finish be reported below.
      await services
        .finishTseTransaction(id, "cash")
        .catch((error) => console.error("[TSE] Finish failed during cancel:", error));
      // Read again after the TSE step, so that the backup and the check for tseFinish use the
      // stored state. The result of the cancellation stands in if the receipt is not found.
      const stored = getReceipt(id) ?? cancelled;
      backUpSignedReceipt(stored);
      if (!stored.tseFinish) this.state.showMessage(t("receipt.tseError", "TSE Error"));
    } catch (error) {
      this.showError(error, t("pos.cannotCancelReceipt", "Cannot cancel receipt"));
    } finally {
      releaseDatabase();
    }
  };

  /** A panel has changed a receipt in the store. */
  readonly takeUpdated = (receipt: Receipt | null | undefined): void => {
    if (!receipt?.id) return;
    // Counted before keepSelling may run, yet still right afterwards: that swap parks one receipt
    // and unparks another, so a count of 2 stays 2.
    const parkedCount = countParkedReceipts();
    const { activeReceipt } = this.state.get();
    const isActive = activeReceipt?.id === receipt.id;
    if (receipt.status === "paid") {
      if (isActive) this.checkout.showPaid(receipt);
      else this.state.set({ lastReceiptId: receipt.id, parkedCount });
    } else if (receipt.status === "open" && (isActive || !activeReceipt)) {
      // Taken to the screen only if it is there already or nothing else is being sold; another
      // customer's receipt is never replaced by this branch.
      this.state.set({ panel: { name: "none" }, activeReceipt: receipt, parkedCount });
    } else {
      if (receipt.status === "open" && activeReceipt) this.keepSelling(activeReceipt, receipt);
      this.state.set({ parkedCount });
    }
  };

  /** The card payment of a receipt that was left has come to its end. */
  readonly takeSettled = ({ receiptId, isPaid, warning }: LeftPaymentSettled): void => {
    const isActive = this.state.get().activeReceipt?.id === receiptId;
    // The receipt is still on screen but parked in the store, so it is unparked first and then
    // taken in as open.
    if (isActive && getReceiptStatus(receiptId) === "parked") this.takeUpdated(unparkReceipt(receiptId));
    else if (isActive || !warning) this.takeUpdated(getReceipt(receiptId));
    else this.state.set({ parkedCount: countParkedReceipts() });
    // A warning takes precedence over the messages for paid and not charged, whatever isPaid says.
    if (warning) this.state.showLastingMessage(warning);
    else if (isPaid)
      this.state.showMessage(t("checkout.leftPaid", "Receipt {{receiptId}} has been paid by card.", { receiptId }));
    else if (isActive)
      this.state.showMessage(t("checkout.cardNotCharged", "The card was not charged. The receipt is open again."));
    else
      this.state.showLastingMessage(
        t(
          "checkout.leftNotCharged",
          "The card was not charged for receipt {{receiptId}}. It is among the parked receipts now.",
          { receiptId },
        ),
      );
  };

  /** A card payment that came to nothing has opened its receipt, and parked the one that is being sold by now. */
  private keepSelling({ id }: Receipt, reopened: Receipt): void {
    // The status in the store decides. Unless the receipt being sold was really parked there,
    // nothing is swapped.
    if (getReceiptStatus(id) !== "parked") return;
    // One transaction, so the two changes take effect together. The reopened receipt is parked
    // before the other is unparked, which keeps both from being open in between.
    runInTransaction(() => {
      parkReceipt(receiptWriteArgs(reopened));
      unparkReceipt(id);
    });
  }

  /** An order that is a receipt already is never made into a second one. */
  readonly openOrder = (found: SyncOrder | Receipt): void => {
    try {
      // The search may deliver a receipt or an order. For an order the store is asked for an
      // existing receipt first, and only when there is none is a new one created.
      const receipt = isReceipt(found) ? found : findReceiptForOrder(found);
      if (receipt) this.openExisting(receipt);
      else this.activate(createReceiptFromOrder(found as SyncOrder));
    } catch (error) {
      console.error("[OrderSearch] Open receipt failed:", error);
      this.state.showMessage(t("receipt.orderOpenReceiptFailed", "Could not open the order as a new receipt"));
    }
  };

  private openExisting(receipt: Receipt): void {
    if (!receipt.id) return;
    // Three ways by status: an open receipt goes straight to the screen, a parked one through
    // reopen, which parks the current one first, and any other, such as a paid one, is only shown
    // in a panel.
    if (receipt.status === "open") this.activate(receipt);
    else if (receipt.status === "parked") this.reopen(receipt.id);
    else this.state.set({ panel: { name: "foundReceipt", id: receipt.id } });
  }

  readonly startReturn = (paid: Receipt): void => {
    // Only lines block the return. An active receipt without lines, or none at all, lets it go
    // ahead.
    if (this.state.get().activeReceipt?.lines.length) {
      this.state.showMessage(t("receipt.returnBlockedOpen", "Close the open receipt first."));
      return;
    }
    try {
      this.activate(startReturnReceiptFrom(paid));
    } catch (error) {
      // Recognised by its code, so that having nothing left to return reads as an answer and not
      // as a failure.
      const isDone = (error as { code?: unknown }).code === "NOTHING_TO_RETURN";
      if (isDone) this.state.showMessage(t("receipt.returnNothingLeft", "Nothing left to return."));
      else this.showError(error, t("receipt.returnFailed", "Return failed."));
    }
  };

  readonly startCashMovement = (kind: CashMovementKind): void => {
    if (this.state.get().activeReceipt?.lines.length) {
      this.state.showMessage(t("receipt.cashMovementBlockedOpen", "Close the open receipt first."));
      return;
    }
    try {
      const receipt = startCashMovementReceipt(kind);
      this.activate(receipt);
      // Beside a keypad for cash, nobody would look for the amount's place in the line.
      this.state.showLastingMessage(
        t("checkout.cashMovementWithoutAmount", 'Tap "{{name}}" on the receipt and enter the amount there', {
          name: receipt.lines[0]?.name,
        }),
      );
    } catch (error) {
      this.showError(error, t("receipt.cashMovementFailed", "Could not start cash movement."));
    }
  };

  /** The store hands a receipt back as paid when the card reader was faster than the change. */
  private activate(receipt: Receipt): void {
    // The paid receipt is shown first, then the error stops the caller from treating its change as
    // done. Callers must keep activate inside their try block, as all of them here do.
    if (receipt.status === "paid") {
      this.checkout.showPaid(receipt);
      throw new ReceiptNotMutableError();
    }
    this.state.set({ panel: { name: "none" }, activeReceipt: receipt });
  }

  private refuseWithoutTse(): boolean {
    // True means refused, with the cashier already told, so callers simply return.
    if (isTseBound()) return false;
    this.tellTseMissing();
    return true;
  }

  /** New shop owners meet it at their first press. */
  private tellTseMissing(): void {
    const whatToDo = t("pos.setUpTse", "Set it up in Settings → TSE to start selling.");
    this.tseMissingText = `${t("errors.tseNotPaired", "No TSE connected")}. ${whatToDo}`;
    this.state.showLastingMessage(this.tseMissingText);
  }

  /** It has been followed, or no longer holds. */
  readonly takeBackTseMissing = (): void => {
    const { snackbar } = this.state.get();
    // Compared by text: if another message has replaced the hint in the meantime, it stays.
    if (snackbar && snackbar === this.tseMissingText) this.state.showMessage("");
  };

  /** Before a dialog opens whose result could only be refused, or land on the next customer's receipt. */
  private refuseDuringCheckout(): boolean {
    const { activeReceipt } = this.state.get();
    // No receipt means nothing to refuse. An existing one must be open and outside a running
    // checkout; a pending receipt, for example, is refused.
    if (!activeReceipt || (activeReceipt.status === "open" && !isReceiptInCheckout(activeReceipt.id))) return false;
    // The error is built only for its text, so the wording matches a refusal by the store.
    this.state.showMessage(new ReceiptNotMutableError().message);
    void playErrorSound();
    return true;
  }

  private showError(error: unknown, fallback: string): void {
    // A missing TSE gets the lasting hint on what to do, and the fallback text is not used.
    if (error instanceof TseNotPairedError) this.tellTseMissing();
    else this.state.showMessage(describeFailure(error, fallback));
  }
}

function isReceipt(found: SyncOrder | Receipt): found is Receipt {
  // A status alone does not make a receipt: it must be filled, and there must be a lines array or
  // a total beside it. An object with only a status is therefore treated as an order.
  return "status" in found && Boolean(found.status) && (Array.isArray(found.lines) || "total" in found);
}
