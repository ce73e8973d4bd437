import { StateHolder } from "../base/state-holder";
import {
  getSumUpTransactionForReceipt,
  type LeftPaymentSettled,
  recheckPendingReceipt,
  type SumUpTransaction,
} from "../payments/service";
import { printWithMessages } from "../printing/print-with-messages";
import { printReceipt } from "../printing/service";
import { getReceipt } from "../sales/receipt-queries";
import { hasStatus } from "../sales/receipt-state";
import { attachReturnMeta } from "../sales/returns";
import type { Receipt, ReceiptReturnMeta } from "../sales/types";
import { holdDatabase } from "../storage/database-replaced";
import type { ReceiptTseDataChange } from "../tse/receipt-data-change";
import {
  isPaidMissingTseFinish,
  isReceiptTseNotOpenError,
  restartReceiptTseFinish,
  retryReceiptTseFinish,
} from "../tse/receipt-signing";

interface BrowserState {
  /** None: the list is shown. */
  selected: ReceiptReturnMeta | null;
  /** Its card payment. */
  payment: SumUpTransaction | null;
  /** The receipt whose card payment is being asked about. */
  recheckedId: string | null;
  /** The receipt that the TSE is asked to sign. */
  signedId: string | null;
  isPrinting: boolean;
  /** Rises when the list may have changed. */
  refreshKey: number;
}

type Tell = (text: string) => void;
type ReceiptListener = (receipt: Receipt) => void;

export const isPaid = (receipt: Receipt | null): boolean => hasStatus(receipt, "paid");
export const isPending = (receipt: Receipt | null): boolean => hasStatus(receipt, "pending");

function selectionOf(
  receipt: Receipt | null,
  returns?: readonly Receipt[],
): Pick<BrowserState, "selected" | "payment"> {
  const hasPayment = receipt && isPaid(receipt) && receipt.paymentMethod !== "cash";
  const payment = hasPayment ? getSumUpTransactionForReceipt(receipt.id) : null;
  return {
    selected: attachReturnMeta(receipt, returns),
    // A card may have been declined before the receipt was paid otherwise.
    payment: payment?.stage === "charged" ? payment : null,
  };
}

/** What of a receipt's signing can be seen. */
function tseFingerprint({ tseError, tseFinish, tseTransactionNumber, tseStart }: Receipt): string {
  const { logTime, signatureValue } = tseFinish ?? {};
  return [tseError, tseFinish && 1, tseTransactionNumber, tseStart?.logTime, logTime, signatureValue].join("|");
}

/** The receipt whose detail is shown, and what is being done to it. */
export class ReceiptBrowser extends StateHolder<BrowserState> {
  /** `isJustPaid`: nothing can have come back yet, and the customer waits for what the screen says. */
  constructor(initial: Receipt | null, isJustPaid = false) {
    super({
      ...selectionOf(initial, isJustPaid ? [] : undefined),
      recheckedId: null,
      signedId: null,
      isPrinting: false,
      refreshKey: 0,
    });
  }

  readonly select = (receipt: Receipt | null): void => this.setState(selectionOf(receipt));

  readonly followTse = ({ startedIds, finishedIds, notOpenErrorIds }: ReceiptTseDataChange): void => {
    const ids = [...startedIds, ...finishedIds, ...notOpenErrorIds];
    if (ids.length === 0) return;
    const { selected, refreshKey } = this.getState();
    const stored = selected && getReceipt(selected.id);
    const isChanged = stored && (ids.includes(stored.id) || tseFingerprint(stored) !== tseFingerprint(selected));
    this.setState({ refreshKey: refreshKey + 1, ...(isChanged && selectionOf(stored)) });
  };

  /** A card payment that nobody waited for has come to its end. */
  readonly followPayment = ({ receiptId }: LeftPaymentSettled): void => this.showStored(receiptId, {});

  /** As it is stored now. The cashier may have gone on to another receipt meanwhile. */
  private showStored(id: string, changes: Partial<BrowserState>, onReceiptUpdated?: ReceiptListener): void {
    const { selected, refreshKey } = this.getState();
    const stored = getReceipt(id);
    this.setState({
      ...changes,
      refreshKey: refreshKey + 1,
      ...(stored && selected?.id === id && selectionOf(stored)),
    });
    if (stored) onReceiptUpdated?.(stored);
  }

  /** Asks what became of a card payment. What it comes to shows on the receipt. */
  readonly recheck = async (onReceiptUpdated: ReceiptListener): Promise<void> => {
    const { selected, recheckedId } = this.getState();
    if (!selected || !isPending(selected) || recheckedId) return;
    let { id } = selected;
    this.setState({ recheckedId: id });
    const onReceiptSwitch = (other: Receipt) => {
      const isShown = this.getState().selected?.id === id;
      id = other.id;
      this.setState({ recheckedId: id, ...(isShown && selectionOf(other)) });
      onReceiptUpdated(other);
    };
    const releaseDatabase = holdDatabase();
    await recheckPendingReceipt(id, { onReceiptSwitch }).catch((error) =>
      console.warn(`[Receipts] Card payment of ${id} not settled:`, error),
    );
    releaseDatabase();
    this.showStored(id, { recheckedId: null }, onReceiptUpdated);
  };

  readonly retryTse = async (onReceiptUpdated: ReceiptListener): Promise<void> => {
    const { selected, signedId } = this.getState();
    if (!selected || !isPaidMissingTseFinish(selected) || signedId) return;
    const { id } = selected;
    this.setState({ signedId: id });
    const sign = isReceiptTseNotOpenError(selected) ? restartReceiptTseFinish : retryReceiptTseFinish;
    await sign(id).catch((error) => console.error("[TSE] Retry finish failed:", error));
    this.showStored(id, { signedId: null }, onReceiptUpdated);
  };

  readonly print = async (...tell: [onMessage: Tell, onFailure: Tell]): Promise<void> => {
    const { selected: receipt, isPrinting } = this.getState();
    if (!receipt || isPrinting) return;
    this.setState({ isPrinting: true });
    await printWithMessages(() => printReceipt({ receipt }), ...tell);
    this.setState({ isPrinting: false });
  };
}
