import type { SqlValue } from "../platform/sqlite";
import { initDatabase } from "../storage/database";
import { toNumber } from "./money";
import type { ReceiptListRow, ReceiptPage } from "./types";

/** One row whose lines can't be read must not cost the whole page. */
const RECEIPT_LIST_SELECT = `SELECT l.id, l.status, l.currency, l.total,
  l.created_at AS createdAt, l.completed_at AS completedAt, l.payment_method AS paymentMethod,
  NULLIF(l.customer_id, '') AS customerNumber, NULLIF(l.external_order_number, '') AS externalOrderNumber,
  NULLIF(l.return_of, '') AS returnOf,
  CASE WHEN json_valid(l.lines_json) THEN json_array_length(l.lines_json) ELSE 0 END AS lineCount,
  CASE WHEN TRIM(COALESCE(l.tse_finish_json, '')) NOT IN ('', 'null') THEN 1 END AS tseFinish,
  NULLIF(TRIM(l.tse_error), '') AS tseError,
  EXISTS (SELECT 1 FROM receipts r
    WHERE r.return_of = l.id AND r.status IN ('open', 'parked', 'pending', 'paid')) AS hasReturns
  FROM receipts l`;

/**
 * Base64 holds any short word sooner or later, so pictures inside the lines are left out of the search. Only for lines
 * that hold the word at all: a search may have to read through everything that was ever sold.
 */
const linesMatch = (
  lines: string,
) => `${lines} LIKE ? AND (instr(l.lines_json, '"data:') = 0 OR NOT json_valid(l.lines_json)
  OR (SELECT group_concat(CASE WHEN line.type = 'object'
      THEN json_replace(line.value, '$.imageUri', NULL) ELSE line.value END)
    FROM json_each(${lines}) AS line) LIKE ?)`;

/** SQLite knows the two cases of A to Z alone. Only words that need it pay for it. */
const UMLAUTS = /[äöü]/;
const LINES_WITH_SMALL_UMLAUTS = "replace(replace(replace(l.lines_json, 'Ä', 'ä'), 'Ö', 'ö'), 'Ü', 'ü')";

const CLOSED_OR_CREATED = "COALESCE(l.completed_at, l.created_at)";
const NEWEST_CLOSED_FIRST = [CLOSED_OR_CREATED, "l.created_at", "l.id"];
const NEWEST_FIRST = ["l.created_at", "l.id"];
const BROWSED_STATUSES = "l.status IN ('open', 'pending', 'paid', 'cancelled')";

export interface ReceiptPageQuery {
  terms?: readonly string[];
  /** Limits the search alone. */
  sinceIso?: string | null;
  parkedOnly?: boolean;
  reconciliationId?: number | null;
  limit?: number;
  /** The last entry of the page before: a place in the order stays right while receipts arrive above it. */
  after?: Pick<ReceiptListRow, "id" | "createdAt" | "completedAt"> | null;
}

interface Selection {
  condition: string;
  params: SqlValue[];
  /** Each descending. */
  order: string[];
}

export const PAGE_SIZE = 40;

export function limitOf(limit: unknown, standard: number): number {
  return Math.max(1, Math.trunc(toNumber(limit)) || standard);
}

function selectionFor({ terms = [], sinceIso, parkedOnly, reconciliationId }: ReceiptPageQuery): Selection {
  if (terms.length > 0) {
    const words = terms.map((term) =>
      String(term)
        .replace(/[%_]/g, "")
        .replace(/[ÄÖÜ]/g, (umlaut) => umlaut.toLowerCase()),
    );
    const conditions = words.map((word) => {
      const lines = UMLAUTS.test(word) ? LINES_WITH_SMALL_UMLAUTS : "l.lines_json";
      return `(l.id LIKE ? OR ${linesMatch(lines)})`;
    });
    const params: SqlValue[] = words.flatMap((word) => {
      // As it stands in the stored text: inches are quotation marks.
      const stored = `%${JSON.stringify(word).slice(1, -1)}%`;
      return [`%${word}%`, stored, stored];
    });
    if (sinceIso) {
      conditions.unshift(`${CLOSED_OR_CREATED} >= ?`);
      params.unshift(sinceIso);
    }
    return { condition: [BROWSED_STATUSES, ...conditions].join(" AND "), params, order: NEWEST_CLOSED_FIRST };
  }
  if (parkedOnly) {
    return { condition: "l.status IN ('parked', 'pending')", params: [], order: NEWEST_FIRST };
  }
  if (reconciliationId == null) {
    return {
      condition: `l.reconciliation_id IS NULL AND ${BROWSED_STATUSES}`,
      params: [],
      order: NEWEST_CLOSED_FIRST,
    };
  }
  return { condition: "l.reconciliation_id = ?", params: [reconciliationId], order: NEWEST_CLOSED_FIRST };
}

/**
 * `values` are those of the last entry of the page before; without them, it is the first page. The first comparison
 * alone tells SQLite where in the index to begin.
 */
export function pageStart(
  order: readonly string[],
  values: readonly SqlValue[] | null | undefined,
): { condition: string; params: SqlValue[] } {
  if (!values) return { condition: "1", params: [] };
  const marks = order.map(() => "?").join(", ");
  return { condition: `${order[0]} <= ? AND (${order.join(", ")}) < (${marks})`, params: [values[0]!, ...values] };
}

export async function queryReceiptsPage(query: ReceiptPageQuery = {}): Promise<ReceiptPage> {
  const limit = limitOf(query.limit, PAGE_SIZE);
  const { condition, params, order } = selectionFor(query);
  const { after } = query;
  const newestFirst = after && [after.createdAt, after.id];
  const start = pageStart(
    order,
    newestFirst && (order === NEWEST_FIRST ? newestFirst : [after.completedAt ?? after.createdAt, ...newestFirst]),
  );
  const orderBy = order.map((column) => `${column} DESC`).join(", ");
  // The page's columns are worked out for its own rows only, not for all that are sorted.
  const { rows } = await initDatabase().executeAsync(
    `${RECEIPT_LIST_SELECT} WHERE l.id IN (
       SELECT l.id FROM receipts l WHERE ${start.condition} AND ${condition} ORDER BY ${orderBy} LIMIT ?)
     ORDER BY ${orderBy}`,
    [...start.params, ...params, limit + 1],
  );
  const items = rows._array as unknown as ReceiptListRow[];
  return { items: items.slice(0, limit), hasMore: items.length > limit };
}
