import { errorMessage, trimmedText } from "../base/values";
import {
  CardPaymentError,
  hasMessageKey,
  readerOffline,
  readerWaitingForCard,
  serviceUnreachable,
  throwIfSuperseded,
} from "./card-errors";
import { SumUpHttpError } from "./card-service";
import { describePairing } from "./credential-checks";
import { sumUpEngine } from "./engine";
import { settleLeft } from "./left-payments";
import { mayStillAppear } from "./payment-verdict";
import { isReaderCheckoutActive, isReaderOffline, isReaderUsableForCheckout } from "./reader-states";
import { getReader, getReaderStatus, type SumUpReaderStatus, terminateCheckout } from "./readers";
import { publishReaderSnapshot } from "./status";
import { hasNewerOnReader, listPendingSumUpTransactionsForReader } from "./transaction-store";

function refuse(key: string, english: string, params?: Record<string, string>): never {
  throw new CardPaymentError(key, english, params);
}

/**
 * The live state, or null where the service can't tell it. While it can't be reached or is out of order, no payment
 * begins: it would hang in the air, and keep the customer from paying otherwise.
 */
async function readLiveStatus(readerId: string, signal: AbortSignal): Promise<SumUpReaderStatus | null> {
  try {
    const readerStatus = await getReaderStatus(readerId, signal);
    publishReaderSnapshot({ readerStatus, lastOkAt: Date.now(), lastError: null });
    return readerStatus;
  } catch (error) {
    throwIfSuperseded(signal);
    if (hasMessageKey(error, "checkout.serviceUnreachable")) throw error;
    if (error instanceof SumUpHttpError && error.status < 500) return null;
    throw serviceUnreachable(errorMessage(error));
  }
}

/** The reader that takes the receipt's payment. Everything that speaks against it is told before anything is stored. */
export async function findReaderForCheckout(
  receiptId: string,
  isReplacing: boolean,
  signal: AbortSignal,
): Promise<string> {
  const isReady = () => {
    const { readerId, readers } = sumUpEngine.getStatus();
    return isReaderUsableForCheckout(readers.find(({ id }) => id === readerId));
  };
  // The customer waits for these questions, so the list is only read again where it says no.
  if (!isReady()) await sumUpEngine.refresh().catch(() => {});
  throwIfSuperseded(signal);
  const status = sumUpEngine.getStatus();
  const readerId = trimmedText(status.readerId);
  if (!readerId) refuse("checkout.noPrimaryReader", "No reader selected");
  const live = await readLiveStatus(readerId, signal);
  const isAsking = isReaderCheckoutActive(live);
  // What the reader asks for is the newest payment that it accepted; later on, it tells itself whether it is busy.
  const findOther = () =>
    listPendingSumUpTransactionsForReader(readerId).find(
      (attempt) =>
        attempt.receiptId !== receiptId &&
        attempt.stage === "open" &&
        (mayStillAppear(attempt) || (isAsking && !hasNewerOnReader(attempt))),
    );
  const left = findOther();
  // It may have come to its end since it was asked about last, and the next customer waits.
  if (left) await settleLeft(left.receiptId);
  throwIfSuperseded(signal);
  const other = findOther();
  if (other) {
    refuse(
      "checkout.readerWaitingOnReceipt",
      "Reader is waiting for payment on receipt {{receiptId}}. Open that receipt to continue.",
      { receiptId: other.receiptId },
    );
  }
  if (!isReady()) {
    // Right after the start, the list may still be on its way.
    const reader = await getReader(readerId).catch(() => null);
    throwIfSuperseded(signal);
    if (!isReaderUsableForCheckout(reader)) {
      refuse(
        "checkout.readerStatusUnusable",
        'Reader "{{readerName}}" is {{status}} — choose a paired reader in Settings → SumUp',
        {
          readerName: status.readerName || reader?.name || readerId,
          status: describePairing(reader?.status || "unknown"),
        },
      );
    }
  }
  if (isReaderOffline(live)) throw readerOffline();
  if (isAsking) {
    if (!isReplacing) throw readerWaitingForCard();
    await terminateCheckout(readerId).catch(() => {});
  }
  return readerId;
}
