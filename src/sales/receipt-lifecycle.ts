import { trimmedText } from "../base/values";
import type { SqlValue } from "../platform/sqlite";
import { initDatabase, runInTransaction } from "../storage/database";
import { storeSurely } from "../storage/reserve";
import { getBaseInfoSettings } from "../storage/settings/base-info";
import { isTseConfigured } from "../storage/settings/tse";
import { cashChange, roundToCents, toNumber } from "./money";
import { takeNextReceiptId } from "./receipt-id";
import { getReceipt, setMissedBackup } from "./receipt-queries";
import {
  mapReceiptRow,
  RECEIPT_ROW_COLUMNS,
  type ReceiptColumn,
  ReceiptNotMutableError,
  TseNotPairedError,
} from "./receipt-rows";
import { assertReturnsWithinSold } from "./return-limits";
import { isReceiptInCheckout, listReceiptsInCheckout } from "./running-checkouts";
import { getSalesServices, type ReceiptBackupOptions } from "./services";
import type { Receipt, ReceiptLine, ReceiptStatus } from "./types";

export { peekNextReceiptId, returnReceiptId, takeNextReceiptId } from "./receipt-id";

/** What a write of content gives; callers take it from `receiptWriteArgs`. */
export interface ReceiptContent {
  id: string;
  currency?: string;
  total?: number;
  lines?: ReceiptLine[];
}

type Changes = { [Column in ReceiptColumn | "missed_backup"]?: SqlValue };

export function resolveReceiptCurrency(): string {
  return getBaseInfoSettings().currency.trim() || "EUR";
}

/** Totals are stored as they are paid, so that sums over stored receipts equal the drawer. */
function contentChanges({ currency, total, lines }: ReceiptContent) {
  return {
    currency: currency?.trim() || resolveReceiptCurrency(),
    total: roundToCents(total),
    lines_json: JSON.stringify(lines ?? []),
  } satisfies Changes;
}

/**
 * Changes a receipt only while it has one of the statuses, so that of two flows on one receipt just one wins.
 * A receipt that another flow has paid is handed back as it is stored instead of an error.
 */
function changeReceipt(
  id: string,
  statuses: readonly ReceiptStatus[],
  changes: Changes,
  onChanged = (_receipt: Receipt) => {},
): Receipt {
  // The lines just sent needn't come back: with hundreds of them that is most of the row.
  const returned = RECEIPT_ROW_COLUMNS.filter((column) => !(column === "lines_json" && column in changes));
  const columns = Object.keys(changes);
  const { rows } = initDatabase().execute(
    `UPDATE receipts SET ${columns.map((column) => `${column} = ?`).join(", ")}
     WHERE id = ? AND status IN (${statuses.map((status) => `'${status}'`).join(", ")}) RETURNING ${returned.join(", ")}`,
    [...Object.values(changes), id],
  );
  const row = rows.item(0);
  if (!row) return paidReceiptOrRefuse(id);
  const changed = mapReceiptRow("lines_json" in changes ? { ...row, lines_json: changes.lines_json ?? null } : row);
  onChanged(changed);
  return changed;
}

function completeReceipt(...completion: Parameters<typeof completeWhereRoom>): Receipt {
  return storeSurely(() => completeWhereRoom(...completion));
}

/**
 * A power cut between a sale and its backup would keep the receipt out of the bucket for ever, so both are stored
 * together. Where there is no room for both, the sale counts, since the customer has paid, and is marked.
 */
function completeWhereRoom(
  id: string,
  statuses: readonly ReceiptStatus[],
  changes: Changes & { status: "paid" | "cancelled" },
  backup: ReceiptBackupOptions = {},
): Receipt {
  const services = getSalesServices();
  // One statement is stored as a whole by itself; the customer needn't wait for a transaction around it.
  if (!services.isReceiptBackupOn()) return changeReceipt(id, statuses, changes);
  let hasRoom = false;
  try {
    return runInTransaction(() =>
      changeReceipt(id, statuses, changes, (receipt) => {
        hasRoom = true;
        services.enqueueReceiptS3Backup(receipt, backup);
      }),
    );
  } catch (error) {
    if (!hasRoom) throw error;
    console.error(`[Backup] Receipt ${id} not queued:`, error);
    return changeReceipt(id, statuses, { ...changes, missed_backup: backup.reason ?? "" });
  }
}

/** For a cancelled receipt that was backed up before the TSE had signed it. */
export function backUpSignedReceipt(receipt: Receipt): void {
  try {
    getSalesServices().enqueueReceiptS3Backup(receipt);
  } catch (error) {
    console.error(`[Backup] Signature of ${receipt.id} not queued:`, error);
    try {
      setMissedBackup(receipt.id, "");
    } catch {
      // The receipt itself is in the queue or marked already.
    }
  }
}

function paidReceiptOrRefuse(id: string): Receipt {
  const stored = getReceipt(id);
  if (stored?.status === "paid") return stored;
  throw new ReceiptNotMutableError();
}

/** For the cashier's changes: they wait until a running checkout has ended. */
function changeIdleReceipt(id: string, statuses: readonly ReceiptStatus[], changes: Changes): Receipt {
  if (isReceiptInCheckout(id)) return paidReceiptOrRefuse(id);
  return changeReceipt(id, statuses, changes);
}

/** Whoever opens a receipt for sale starts its TSE transaction afterwards. */
export function createOpenReceipt(reservedId?: string): Receipt {
  if (!isTseConfigured()) throw new TseNotPairedError();
  const { rows } = initDatabase().execute(
    `INSERT INTO receipts (id, status, currency, total, lines_json, created_at)
     VALUES (?, 'open', ?, 0, '[]', ?) RETURNING ${RECEIPT_ROW_COLUMNS.join(", ")}`,
    [reservedId ?? takeNextReceiptId(), resolveReceiptCurrency(), new Date().toISOString()],
  );
  return mapReceiptRow(rows.item(0)!);
}

/** `returnOf` and `externalOrderNumber` are written only when given; an empty one clears the column. */
export function updateOpenReceiptContent(
  content: ReceiptContent & { returnOf?: string | null; externalOrderNumber?: string | null },
): Receipt {
  const { id, lines, returnOf, externalOrderNumber } = content;
  assertReturnsWithinSold(id, lines, returnOf);
  return changeIdleReceipt(id, ["open"], {
    ...contentChanges(content),
    ...(returnOf === undefined ? {} : { return_of: returnOf || null }),
    ...(externalOrderNumber === undefined ? {} : { external_order_number: externalOrderNumber || null }),
  });
}

export function parkReceipt(content: ReceiptContent): Receipt {
  return changeIdleReceipt(content.id, ["open"], { status: "parked", ...contentChanges(content) });
}

export function unparkReceipt(id: string): Receipt {
  return changeReceipt(id, ["parked"], { status: "open" });
}

/** A card payment is under way from here on. */
export function startReceiptCheckout(content: ReceiptContent): Receipt {
  assertReturnsWithinSold(content.id, content.lines);
  return changeReceipt(content.id, ["open"], { status: "pending", ...contentChanges(content) });
}

/** Back to the cashier after a card payment that came to nothing; whatever else was open meanwhile is parked. */
export function reopenReceiptFromCheckout(id: string): Receipt {
  return runInTransaction(() => {
    const reopened = changeReceipt(id, ["pending"], { status: "open", completed_at: null });
    if (reopened.status !== "open") return reopened;
    initDatabase().execute(
      `UPDATE receipts SET status = 'parked'
       WHERE status = 'open' AND id <> ? AND id NOT IN (SELECT value FROM json_each(?))`,
      [id, JSON.stringify(listReceiptsInCheckout())],
    );
    return reopened;
  });
}

/** The same for a receipt that nobody looks at any more. */
export function parkReceiptFromCheckout(id: string): Receipt {
  return changeReceipt(id, ["pending"], { status: "parked", completed_at: null });
}

/** A card payment that had been taken for unpaid was successful after all, and is about to pay the receipt. */
export function resumeReceiptCheckout(id: string): Receipt {
  return changeReceipt(id, ["open", "parked"], { status: "pending" });
}

/** Paid by card. The content was written when the card checkout began. */
export function finalizeReceipt({ id, completedAt }: { id: string; completedAt?: string }): Receipt {
  return completeReceipt(id, ["pending", "open", "parked"], {
    status: "paid",
    completed_at: completedAt ?? new Date().toISOString(),
    payment_method: "card",
  });
}

export interface CompletedContent extends ReceiptContent {
  completedAt?: string;
  backupReason?: string;
}

export function completeCashReceipt(
  content: CompletedContent & { cashGiven?: number | string | null; cashChange?: number | string | null },
): Receipt {
  assertReturnsWithinSold(content.id, content.lines);
  const given = amountOrNull(content.cashGiven);
  const changeGiven = amountOrNull(content.cashChange);
  return completeReceipt(
    content.id,
    ["open"],
    {
      status: "paid",
      completed_at: content.completedAt ?? new Date().toISOString(),
      ...contentChanges(content),
      payment_method: "cash",
      cash_given: given,
      cash_change: changeGiven ?? (given === null ? null : cashChange(content.total, given)),
    },
    { reason: content.backupReason },
  );
}

export function completeInvoiceReceipt(content: CompletedContent): Receipt {
  assertReturnsWithinSold(content.id, content.lines);
  return completeReceipt(content.id, ["open"], {
    status: "paid",
    completed_at: content.completedAt ?? new Date().toISOString(),
    ...contentChanges(content),
    payment_method: "invoice",
    cash_given: 0,
    cash_change: 0,
  });
}

/** Whoever cancels a receipt has the cancellation signed and backs the receipt up again afterwards. */
export function cancelReceipt(content: CompletedContent): Receipt {
  if (isReceiptInCheckout(content.id)) return paidReceiptOrRefuse(content.id);
  return completeReceipt(
    content.id,
    ["open"],
    {
      status: "cancelled",
      completed_at: content.completedAt ?? new Date().toISOString(),
      ...contentChanges(content),
    },
    { isBeingSigned: true },
  );
}

export function setReceiptCustomer(id: string, customerNumber: string | null): Receipt {
  return changeIdleReceipt(id, ["open"], { customer_id: trimmedText(customerNumber) || null });
}

export function dropReceiptCustomer(id: string): Receipt {
  return setReceiptCustomer(id, null);
}

/** No flow leaves a receipt in "failed" any more; older databases may hold some. */
export function reopenFailedCheckoutReceipts(): void {
  initDatabase().execute("UPDATE receipts SET status = 'open', completed_at = NULL WHERE status = 'failed'");
}

function amountOrNull(amount: number | string | null | undefined): number | null {
  return amount == null || amount === "" ? null : roundToCents(toNumber(amount));
}
