/*
 * Tells listeners which receipts were started, finished or found not open on the TSE; a notifier
 * may name just some of the lists, and listeners get empty ones for the rest.
 */
import { createListenerSet } from "../base/listeners";
import { runtimeSingleton } from "../base/runtime-singleton";

export interface ReceiptTseDataChange {
  startedIds: string[];
  finishedIds: string[];
  notOpenErrorIds: string[];
}

const listeners = runtimeSingleton("receiptTseDataListeners", () => createListenerSet<ReceiptTseDataChange>());

export function onReceiptTseDataChange(listener: (change: ReceiptTseDataChange) => void): () => void {
  return listeners.add(listener);
}

export function notifyReceiptTseDataChange(change: Partial<ReceiptTseDataChange> = {}): void {
  const { startedIds = [], finishedIds = [], notOpenErrorIds = [] } = change;
  listeners.notify({ startedIds, finishedIds, notOpenErrorIds });
}
