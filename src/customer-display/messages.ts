import { trimmedText } from "../base/values";

/** What tills and customer displays call things on their way through the shop's server. */

/** What a customer can press. */
export type CustomerDisplayAction =
  "smooth_total_round_up" | "smooth_total_add_coin" | "smooth_total_reset" | "dismiss_paid_receipt";

export const CUSTOMER_DISPLAY_ACTIONS: ReadonlySet<string> = new Set<CustomerDisplayAction>([
  "smooth_total_round_up",
  "smooth_total_add_coin",
  "smooth_total_reset",
  "dismiss_paid_receipt",
]);

export const EXIT_ACTION = "exit_customer_display";

/** Null addresses every display of the shop. */
export type WireTarget = number | string | null;

export function normalizeTargetForWire(value: unknown): WireTarget {
  const id = trimmedText(value);
  if (id === "" || id === "all") return null;
  return /^\d+$/.test(id) ? Number(id) : id;
}
