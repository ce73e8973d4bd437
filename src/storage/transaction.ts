import type { DatabaseConnection } from "../platform/sqlite";
import { invalidateSettingsCache } from "./settings-cache";

let openOn: DatabaseConnection | null = null;

export const isInTransaction = (): boolean => openOn !== null;

/** All statements of `run` or none. `run` is synchronous; inside a running transaction it joins that one. */
export function runTransactionOn<Result>(connection: DatabaseConnection, run: () => Result): Result {
  if (openOn === connection) return run();
  connection.execute("BEGIN IMMEDIATE");
  openOn = connection;
  try {
    const result = run();
    if (result instanceof Promise) throw new Error("A transaction cannot wait for a promise");
    connection.execute("COMMIT");
    return result;
  } catch (error) {
    try {
      connection.execute("ROLLBACK");
    } catch {
      // Some failures (a full disk) have already rolled back; the first error is the one that tells.
    }
    // It may hold settings that the transaction wrote.
    invalidateSettingsCache();
    throw error;
  } finally {
    openOn = null;
  }
}
