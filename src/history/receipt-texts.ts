/*
 * Turns the stored status, payment method and times of a receipt into the words and colour that a
 * list shows. Status names are compared in lower case, and an unknown one still gets a readable
 * text and a neutral colour.
 */
import { readPaymentMethod } from "../sales/receipt-state";
import type { Receipt, ReceiptListRow } from "../sales/types";
import type { ThemeColors } from "../widgets/kit";

type Translate = (key: string) => string;

const STATUS_KEYS: Record<string, string> = {
  paid: "receipt.statusPaid",
  pending: "receipt.statusPending",
  parked: "receipt.statusParked",
  cancelled: "receipt.statusCancelled",
  open: "receipt.statusOpen",
};

/**
 * Invoice has no entry, because receiptStatusLabel returns before it looks here.
 */
const METHOD_KEYS = { cash: "receipt.paymentCash", card: "receipt.paymentCard" };

/** "Bezahlt · Bar". Goods on invoice aren't paid yet, whatever the status says. */
export function receiptStatusLabel(
  { status, paymentMethod }: Pick<Receipt, "status" | "paymentMethod">,
  t: Translate,
): string {
  const method = readPaymentMethod(paymentMethod);
  if (method === "invoice") return t("receipt.paymentInvoice");
  // "FAILED" becomes "failed", has no key and is shown as "Failed". An empty status reads as open.
  const name = (status || "open").toLowerCase();
  const statusText = STATUS_KEYS[name] ? t(STATUS_KEYS[name]) : name.charAt(0).toUpperCase() + name.slice(1);
  return method ? `${statusText} · ${t(METHOD_KEYS[method])}` : statusText;
}

/** In the device's own form, not in that of the till's language. */
export function receiptWhen({ completedAt, createdAt }: Pick<ReceiptListRow, "completedAt" | "createdAt">): string {
  // An empty string counts as missing, too, so an uncompleted receipt shows when it was created.
  const time = completedAt || createdAt;
  return time ? new Date(time).toLocaleString() : "—";
}

const STATUS_COLORS: Record<string, keyof ThemeColors> = {
  paid: "primary",
  pending: "tertiary",
  processing: "tertiary",
  cancelled: "error",
};

/**
 * "Paid" gives primary. Open, parked and unknown ones have no entry and get onSurfaceVariant.
 */
export function statusColor(status: string, { colors }: { colors: ThemeColors }): string {
  return colors[STATUS_COLORS[status.toLowerCase()] ?? "onSurfaceVariant"] as string;
}
