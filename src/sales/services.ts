import type { PaymentMethod, Receipt, Reconciliation } from "./types";

export interface PaidByCard {
  /** The receipt that was paid: the reader may have been working on another one than asked for. */
  receiptId: string;
}

export interface CardCheckoutControl {
  signal?: AbortSignal;
  /** The reader has the payment; the receipt is pending now. */
  onPollingStart?: (receiptId: string) => void;
  /** The card service fails to answer: for as long as it does, nobody knows whether the customer has paid. */
  onUncertain?: () => void;
}

export interface ReceiptBackupOptions {
  /** Why the receipt is backed up when no sale has just ended. */
  reason?: string;
  /** It is backed up once more when its signature is there; until then this backup waits. */
  isBeingSigned?: boolean;
}

/** What the sales core asks of the layers above it. They register themselves when they load. */
export interface SalesServices {
  startTseTransaction(receipt: Receipt): Promise<unknown>;
  finishTseTransaction(
    receiptId: string,
    paymentClass: PaymentMethod,
    options?: { isOnlyIfOpen?: boolean },
  ): Promise<unknown>;
  /** Serial of the TSE in use; empty when unknown. */
  getTseSerial(): string;
  /** Whether completed receipts are backed up. */
  isReceiptBackupOn(): boolean;
  /** Called within the transaction that stores the receipt; after a failure, the receipt has to be marked as missed. */
  enqueueReceiptS3Backup(receipt: Receipt, options?: ReceiptBackupOptions): unknown;
  /** Called within the closing's transaction: a failure undoes the closing. */
  enqueueReconciliationS3Backup(closing: Reconciliation): unknown;
  requestOrderSync(): Promise<unknown>;
  checkoutReceipt(
    receipt: Receipt,
    options: CardCheckoutControl & { replaceReaderCheckout?: boolean },
  ): Promise<PaidByCard>;
  recheckPendingReceipt(
    receiptId: string,
    options: CardCheckoutControl & { onReceiptSwitch?: (receipt: Receipt) => void },
  ): Promise<PaidByCard>;
}

const notSetUp = (what: string) => () => Promise.reject(new Error(`${what} not set up`));

const services: SalesServices = {
  startTseTransaction: notSetUp("TSE signing is"),
  finishTseTransaction: notSetUp("TSE signing is"),
  getTseSerial: () => "",
  isReceiptBackupOn: () => true,
  enqueueReceiptS3Backup: () => undefined,
  enqueueReconciliationS3Backup: () => undefined,
  requestOrderSync: notSetUp("Order upload is"),
  checkoutReceipt: notSetUp("Card payments are"),
  recheckPendingReceipt: notSetUp("Card payments are"),
};

export function registerSalesServices(registered: Partial<SalesServices>): void {
  Object.assign(services, registered);
}

export function getSalesServices(): Readonly<SalesServices> {
  return services;
}

/** Selling never waits for the TSE: a start that fails here is made up for by the TSE engine. */
export function startTseInBackground(receipt: Receipt, what: string): void {
  services.startTseTransaction(receipt).catch((error) => console.error(`[TSE] Start ${what} failed:`, error));
}
