import { getDatabase, initDatabase, invalidateSchemaInit } from "./database";
import { announceDatabaseReplaced } from "./database-replaced";
import { createSchema } from "./schema";
import { runTransactionOn } from "./transaction";

/** Each table before the ones it references. */
export const DROP_TABLES_SQL = [
  "s3_backup_queue",
  "sumup_transactions",
  "receipts",
  "reconciliations",
  "pictures",
  "products",
  "categories",
  "customer",
  "ledger",
  "settings",
].map((table) => `DROP TABLE IF EXISTS ${table}`);

/** Who takes part, in the order in which they are stopped before a reset and called after it. */
const PARTICIPANTS = ["sync", "sumup", "tse", "s3backup", "catalog", "ui"] as const;
export type ResetParticipant = (typeof PARTICIPANTS)[number];

export interface ResetHandlers {
  before?: () => unknown;
  /** Runs whether the reset succeeded or not; nobody waits for its end. */
  after?: () => unknown;
}

/** A service that doesn't come to rest must not keep the user from a working till. */
const STOP_TIMEOUT_MS = 5000;

const handlers = new Map<ResetParticipant, ResetHandlers>();
let running: Promise<void> | null = null;

/** Services above the storage register their stop and restart here. */
export function onDatabaseReset(participant: ResetParticipant, registered: ResetHandlers): void {
  handlers.set(participant, registered);
}

/** Deletes all local data, settings included, and creates an empty database. A second call joins the running one. */
export function resetLocalDatabase(): Promise<void> {
  running ??= reset().finally(() => {
    running = null;
  });
  return running;
}

async function reset(): Promise<void> {
  for (const participant of PARTICIPANTS) await stop(participant);
  try {
    recreateTables();
  } finally {
    for (const participant of PARTICIPANTS) restart(participant);
  }
}

function recreateTables(): void {
  // Not through `initDatabase`: it refuses the very files that a reset is to repair.
  const connection = getDatabase();
  try {
    runTransactionOn(connection, () => {
      for (const sql of DROP_TABLES_SQL) connection.execute(sql);
      createSchema(connection);
    });
  } finally {
    invalidateSchemaInit();
    announceDatabaseReplaced();
  }
  initDatabase();
}

async function stop(participant: ResetParticipant): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    const timeout = new Promise((_, reject) => {
      timer = setTimeout(() => reject(new Error("did not stop in time")), STOP_TIMEOUT_MS);
    });
    await Promise.race([handlers.get(participant)?.before?.(), timeout]);
  } catch (error) {
    console.warn(`[DatabaseReset] stopping ${participant} failed:`, error);
  } finally {
    clearTimeout(timer);
  }
}

function restart(participant: ResetParticipant): void {
  // The wrapper also catches what the handler throws at once.
  (async () => handlers.get(participant)?.after?.())().catch((error) =>
    console.warn(`[DatabaseReset] restarting ${participant} failed:`, error),
  );
}
