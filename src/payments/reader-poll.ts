import { createListenerSet } from "../base/listeners";

/**
 * While a card payment runs, the receipt's footer asks the reader each second what it waits for. Once the card service
 * itself reports news of the payment, these questions only take the reader's time.
 */
let isSuspended = false;
const listeners = createListenerSet<void>();

export const isCheckoutReaderPollSuspended = (): boolean => isSuspended;
export const onCheckoutReaderPollSuspended = (listener: () => void): (() => void) => listeners.add(listener);

export function suspendCheckoutReaderPoll(): void {
  if (isSuspended) return;
  isSuspended = true;
  listeners.notify();
}

export function resumeCheckoutReaderPoll(): void {
  isSuspended = false;
}
