import { toNumber } from "../sales/money";
import { getSyncCursors, type InitRecord, type SyncCursorKey, type SyncCursors } from "../storage/settings/sync";
import { previousCursor } from "./cursors";

const COUNTS = {
  lastChangedProduct: "product_count",
  lastChangedCategory: "category_count",
  lastChangedCustomer: "customer_count",
  lastChangedDeletedEntity: "deletedEntity_count",
} as const satisfies Record<SyncCursorKey, keyof InitRecord>;

const CURSOR_KEYS = Object.keys(COUNTS) as SyncCursorKey[];
const GOODS: readonly SyncCursorKey[] = ["lastChangedProduct", "lastChangedCategory", "lastChangedDeletedEntity"];

/**
 * A server restored from a backup counts on from an older state, and what changes there would stay below the till's
 * cursors for weeks. It gives itself away: it lacks the newest record that the till got. So does one where only that
 * record was removed, for which the till then fetches its kind once in vain. Answers the cursors that must start anew.
 */
export async function listLostCursors(ask: (cursors: SyncCursors) => Promise<InitRecord>): Promise<SyncCursorKey[]> {
  const cursors = getSyncCursors();
  const known = CURSOR_KEYS.filter((key) => previousCursor(cursors[key]) !== null);
  if (known.length === 0) return [];
  const before = Object.fromEntries(CURSOR_KEYS.map((key) => [key, previousCursor(cursors[key]) ?? "0"]));
  const answer = await ask(before as SyncCursors);
  const lost = known.filter((key) => answer[COUNTS[key]] != null && toNumber(answer[COUNTS[key]]) === 0);
  // Without the latest deletions, there are goods again that the till has removed.
  return lost.includes("lastChangedDeletedEntity") ? [...new Set([...lost, ...GOODS])] : lost;
}
