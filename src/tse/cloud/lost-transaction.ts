import { toText } from "../../base/values";
import type { Receipt } from "../../sales/types";
import type { OpenTseTransaction, TseStartResult } from "../types";
import type { CloudConnection } from "./cloud-binding";
import { fetchOpenTransactions, fetchTssDetails } from "./cloud-client";

/** The service tells times in whole seconds. */
const toSeconds = (time: string) => Math.floor(Date.parse(time) / 1000);

/**
 * An open transaction that can only be this receipt's: receipt numbers begin anew with a new database, so one that is
 * older than the receipt belonged to another sale.
 */
export async function findLostTransaction(
  connection: CloudConnection,
  clientId: string,
  receipt: Pick<Receipt, "id" | "createdAt">,
): Promise<TseStartResult | null> {
  const isLost = (open: OpenTseTransaction) =>
    open.clientId === clientId &&
    toText(open.externalTransactionId ?? open.external_transaction_id) === receipt.id &&
    toSeconds(toText(open.startTime)) >= toSeconds(receipt.createdAt);
  const lost = (await fetchOpenTransactions(connection).catch(() => [])).filter(isLost).at(-1);
  if (!lost) return null;
  const { serial } = await fetchTssDetails(connection);
  return { transactionNumber: toText(lost.transactionNumber), logTime: toText(lost.startTime), serialNumber: serial };
}
