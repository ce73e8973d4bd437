import { useEffect, useState } from "react";
import { getSumUpStatus, onSumUpStatusChange } from "../payments/service";
import { cashMovementOf } from "../sales/cash-movement-lines";
import { firstUnpricedLineName, isCheckoutTotalAllowed, receiptTotal } from "../sales/money";
import type { Receipt } from "../sales/types";
import { getSumUpCardVariant, getSumUpReaderId } from "../storage/settings/sumup";

/** Where something keeps the card checkout from its work that it can name itself, it may start: the cashier learns why. */
export function canCheckoutByCard(receipt: Pick<Receipt, "lines">, isReaderReady: boolean): boolean {
  if (receipt.lines.length === 0 || cashMovementOf(receipt)) return false;
  const hasUnpricedLine = firstUnpricedLineName(receipt) !== null;
  if (!hasUnpricedLine && !isCheckoutTotalAllowed(receiptTotal(receipt))) return false;
  const variant = getSumUpCardVariant();
  const hasReader = variant === "lite" || getSumUpReaderId().trim() !== "";
  return hasReader && (isReaderReady || !variant);
}

/** While the reader's status is being refreshed, the last answer stands. */
export function useSumUpReaderReady(): boolean {
  const [isReady, setIsReady] = useState(() => getSumUpStatus().phase === "online");
  useEffect(
    () =>
      onSumUpStatusChange(({ phase }) => {
        if (phase !== "polling") setIsReady(phase === "online");
      }),
    [],
  );
  return isReady;
}
