/*
 * Tells components whether a printer is configured, and keeps that answer current as the printer's
 * status changes.
 */
import { useEffect, useState } from "react";
import { isPrinterConfigured, onPrinterStatusChange } from "./service";

function checkPrinterAvailable(): boolean {
  try {
    return isPrinterConfigured();
  } catch {
    // A check that throws counts as no printer, so rendering goes on.
    return false;
  }
}

/** Whether there is a receipt printer to print on. */
export function useIsPrinterAvailable(): boolean {
  const [isAvailable, setIsAvailable] = useState(checkPrinterAvailable);
  useEffect(() => onPrinterStatusChange(() => setIsAvailable(checkPrinterAvailable())), []);
  return isAvailable;
}
