/*
 * Draws the buttons below a receipt, for cancelling, parking and paying by card or cash, and locks
 * them according to the payment state that the parent passes in. The only state kept here is what
 * the card reader waits for. While a card payment runs, the card button polls the reader each
 * second and puts the answer into its label. The poll ends with the payment, with the button's
 * removal, or as soon as the payment service suspends it.
 */
import { use, useEffect, useRef, useState } from "react";
import { StyleSheet } from "react-native";
import { LocaleContext } from "../i18n/providers";
import {
  getReaderStatus,
  getSumUpStatus,
  isCheckoutReaderPollSuspended,
  onCheckoutReaderPollSuspended,
  resumeCheckoutReaderPoll,
} from "../payments/service";
import { ArmedHoldTile } from "../tiles/armed-hold-tile";
import { BottomButton, BottomButtonBar, BottomButtonBars } from "../tiles/footer-tiles";
import { useAppTheme } from "../widgets/kit";

const READER_POLL_MS = 1000;

/** Key and text for what the reader waits for. */
const READER_STATE_TEXTS: Record<string, [string, string] | undefined> = {
  WAITING_FOR_CARD: ["receipt.waitingForCard", "Waiting for Card"],
  WAITING_FOR_PIN: ["receipt.waitingForPin", "Waiting for PIN"],
  WAITING_FOR_SIGNATURE: ["receipt.waitingForSignature", "Waiting for Signature"],
};

export interface ReceiptFooterActionsProps {
  receiptId?: string;
  /** The receipt waits for the result of a card payment. */
  receiptPending?: boolean;
  /** Left out: the receipt can't be cancelled here. */
  onCancel?: () => void;
  onPark?: () => void;
  onCheckout?: () => void;
  /**
   * Takes the place of onCheckout on the card button while the receipt is pending.
   */
  onRecheck?: () => void;
  onCheckoutCash?: () => void;
  /**
   * Has no effect on a pending receipt, whose card button rechecks instead of starting a checkout.
   */
  sumUpCheckoutDisabled?: boolean;
  cashCheckoutDisabled?: boolean;
  /** A checkout of this receipt is running. */
  paymentInProgress?: boolean;
  /** Of that checkout. */
  isPaymentByCard?: boolean;
  /** A checkout of any receipt is running. */
  checkoutBlocked?: boolean;
}

/**
 * A payment of this receipt locks cancel, park and cash. A checkout elsewhere, told by
 * checkoutBlocked alone, locks just the two payment buttons, so this receipt can still be parked
 * or cancelled. A pending receipt locks cash as well, while its card button stays usable for the
 * recheck.
 */
export function ReceiptFooterActions(props: ReceiptFooterActionsProps) {
  // Where the parent doesn't say how a running payment is made, it counts as a card payment and
  // shows on the card button.
  const { receiptPending = false, paymentInProgress = false, isPaymentByCard = true, checkoutBlocked = false } = props;
  const { t } = use(LocaleContext);
  const isPaidOtherwise = paymentInProgress && !isPaymentByCard;
  return (
    <BottomButtonBars>
      <BottomButtonBar>
        {props.onCancel && (
          <CancelReceiptButton receiptId={props.receiptId} onCancel={props.onCancel} disabled={paymentInProgress} />
        )}
        <BottomButton
          testID="receipt-action-park"
          icon="pause"
          label={t("receipt.parkReceipt", "Park receipt")}
          disabled={paymentInProgress}
          onPress={() => props.onPark?.()}
        />
      </BottomButtonBar>
      <BottomButtonBar>
        <CardCheckoutButton
          isPending={receiptPending}
          isInProgress={paymentInProgress && isPaymentByCard}
          disabled={checkoutBlocked || (receiptPending ? paymentInProgress : Boolean(props.sumUpCheckoutDisabled))}
          onPress={receiptPending ? props.onRecheck : props.onCheckout}
        />
        <BottomButton
          testID="receipt-action-cash"
          icon="cash"
          label={isPaidOtherwise ? t("receipt.processing", "Processing…") : t("receipt.checkoutCash", "Checkout Cash")}
          loading={isPaidOtherwise}
          style={isPaidOtherwise && styles.unfaded}
          tone="primary"
          disabled={props.cashCheckoutDisabled || receiptPending || paymentInProgress || checkoutBlocked}
          onPress={() => props.onCheckoutCash?.()}
        />
      </BottomButtonBar>
    </BottomButtonBars>
  );
}

export interface CancelReceiptButtonProps {
  receiptId?: string;
  /**
   * Left out, the button is still drawn but confirming does nothing; the footer above leaves the
   * whole button out instead.
   */
  onCancel?: () => void;
  disabled?: boolean;
}

export function CancelReceiptButton({ receiptId, onCancel, disabled = false }: CancelReceiptButtonProps) {
  const { t } = use(LocaleContext);
  return (
    <ArmedHoldTile
      testID="receipt-action-cancel"
      icon="close"
      idleLabel={t("receipt.cancel", "Cancel")}
      armedLabel={t("receipt.tapToCancel", "Tap to cancel")}
      resetKey={receiptId}
      disabled={disabled}
      onConfirm={() => onCancel?.()}
    />
  );
}

/**
 * Both isPending and isInProgress are true while a recheck runs.
 */
interface CardCheckoutButtonProps {
  isPending: boolean;
  isInProgress: boolean;
  disabled: boolean;
  onPress?: () => void;
}

function CardCheckoutButton({ isPending, isInProgress, disabled, onPress }: CardCheckoutButtonProps) {
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const readerState = useReaderState(isInProgress);

  // The order matters. A known reader state wins, even during a recheck; "Checking…" needs a
  // recheck without any reader state; a state that isn't in the table falls through to
  // "Processing…". Case doesn't count: "waiting_for_pin" gives "Waiting for PIN".
  const getLabel = () => {
    const readerText = READER_STATE_TEXTS[readerState.toUpperCase()];
    if (isInProgress && readerText) return t(...readerText);
    if (isInProgress && isPending && !readerState) return t("receipt.checking", "Checking…");
    if (isInProgress) return t("receipt.processing", "Processing…");
    return isPending ? t("receipt.recheckSumUp", "Recheck SumUp") : t("receipt.checkoutSumUp", "Checkout SumUp");
  };
  // Progress is asked before disabled, because a running payment can disable the button too and
  // its label must not take the dull colours.
  const look = isInProgress
    ? { backgroundColor: colors.surfaceContainerHigh, contentColor: colors.onSurface }
    : disabled
      ? { backgroundColor: colors.surfaceVariant, contentColor: colors.onSurfaceVariant }
      : {
          backgroundColor: colors.primaryContainer,
          contentColor: colors.onPrimaryContainer,
          iconColor: colors.tertiary,
        };
  return (
    <BottomButton
      testID="receipt-action-sumup"
      icon={isPending ? "credit-card-sync-outline" : "credit-card-outline"}
      label={getLabel()}
      loading={isInProgress}
      disabled={disabled}
      onPress={() => onPress?.()}
      style={isInProgress && styles.unfaded}
      {...look}
    />
  );
}

/** What the card reader waits for during a payment that began while this was on the screen; else empty. */
function useReaderState(isInProgress: boolean): string {
  const [readerState, setReaderState] = useState("");
  // Starts with the first value, so a payment already running when the button appears counts as
  // seen and isn't polled. Once that one ends, the ref turns false and the next payment is.
  const wasInProgress = useRef(isInProgress);

  useEffect(() => {
    if (!isInProgress || wasInProgress.current) {
      wasInProgress.current = isInProgress;
      return;
    }
    wasInProgress.current = true;
    // Must come before the poll: answers that arrive during a suspension are dropped.
    resumeCheckoutReaderPoll();
    const stop = pollReader(setReaderState);
    // A suspension ends the poll for the rest of this payment, as nothing here starts it again.
    // The cleanup then stops it a second time, which changes nothing more.
    const unsubscribe = onCheckoutReaderPollSuspended(stop);
    return () => {
      unsubscribe();
      stop();
      resumeCheckoutReaderPoll();
    };
  }, [isInProgress]);

  return readerState;
}

/** Asks at once and then each second. A failed question leaves the last answer standing. */
function pollReader(onState: (state: string) => void): () => void {
  // Clearing the timer can't call back a question already on its way. This flag keeps its late
  // answer from overwriting the emptied state.
  let isStopped = false;
  const ask = async () => {
    // Looked up on each round, so a reader that is set during the payment gets asked from the next
    // round on. Without one the round ends here.
    const readerId = getSumUpStatus().readerId.trim();
    if (!readerId) return;
    const status = await getReaderStatus(readerId).catch(() => null);
    if (status && !isStopped && !isCheckoutReaderPollSuspended()) onState((status.state ?? "").trim());
  };
  // The interval first fires after a full second, hence the extra call below it.
  const timer = setInterval(ask, READER_POLL_MS);
  void ask();
  return () => {
    isStopped = true;
    clearInterval(timer);
    onState("");
  };
}

const styles = StyleSheet.create({
  // What a payment waits for must be readable, though its tile takes no presses.
  unfaded: { opacity: 1 },
});
