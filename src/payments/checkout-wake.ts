import { callSafely } from "../base/status-holder";
import { createSumupTimer, type SumUpTimer } from "./log";
import { suspendCheckoutReaderPoll } from "./reader-poll";

interface Waiter {
  clientTransactionId: string;
  onWake: (timer: SumUpTimer) => void;
}

const waiters = new Set<Waiter>();

/** For whoever waits for that payment: the card service's message wakes it, and proves nothing by itself. */
export function registerCheckoutPollWake(clientTransactionId: string, onWake: Waiter["onWake"]): () => void {
  const waiter = { clientTransactionId: clientTransactionId.trim(), onWake };
  if (waiter.clientTransactionId) waiters.add(waiter);
  return () => void waiters.delete(waiter);
}

export function wakeCheckoutPoll(clientTransactionId: string): void {
  const id = clientTransactionId.trim();
  const woken = [...waiters].filter((waiter) => waiter.clientTransactionId === id);
  if (woken.length === 0) return;
  const timer = createSumupTimer(`[webhook ${id}]`);
  timer.log("Waking checkout poll");
  suspendCheckoutReaderPoll();
  for (const { onWake } of woken) callSafely(() => onWake(timer));
}
