import { createContext, use } from "react";
import { formatMoney } from "./format";

/** Of the amounts below: a receipt's own, or what the shop sells in. */
export const CurrencyContext = createContext("EUR");

export function useFormatMoney(): (amount: number) => string {
  const currency = use(CurrencyContext);
  return (amount) => formatMoney(amount, { currency });
}
