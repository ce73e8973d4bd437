import { publishSurplus } from "./status";
import { getSumUpTransaction, listWatchedSumUpTransactions, updateSumUpTransaction } from "./transaction-store";

/** Charges that no receipt takes stand where the reader's status is shown, until they are refunded or dismissed. */
export function publishSurplusCharges(): void {
  publishSurplus(listWatchedSumUpTransactions().filter(({ stage }) => stage === "surplus"));
}

/** Somebody has given the money back, in SumUp or otherwise. */
export function dismissSurplusCharge(id: string): void {
  const charge = getSumUpTransaction(id);
  if (charge?.stage === "surplus") {
    updateSumUpTransaction(id, { watchedSince: "", surplus: "returned" });
  }
  publishSurplusCharges();
}
