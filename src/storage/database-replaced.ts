import { createListenerSet } from "../base/listeners";
import { runExclusively } from "../base/run-exclusively";
import { startServices, stopServices } from "./services";
import { isCustomerDisplayMode } from "./settings/customer-display";
import { invalidateSettingsCache } from "./settings-cache";

const cacheOwners = createListenerSet<void>((error) => console.error("[Database] cache not emptied:", error));
const screens = createListenerSet<void>((error) => console.error("[Database] screen not refreshed:", error));

/** Whoever keeps a copy of stored data registers here, so that no copy outlives the database it was read from. */
export const onDatabaseReplaced = (listener: () => void): (() => void) => cacheOwners.add(listener);

/** For what shows stored data: called when the caches are empty and the services run on the new database. */
export const onDatabaseInUse = (listener: () => void): (() => void) => screens.add(listener);

/** To be called after the database file was exchanged or reset, before anything reads from it again. */
export function announceDatabaseReplaced(): void {
  invalidateSettingsCache();
  cacheOwners.notify();
}

export const DATABASE_HELD = "DATABASE_HELD";

const holds = new Set<object>();
let isExchanging = false;

/**
 * For work that ends in another turn than it began, like a payment: another database may have a receipt of the same
 * number. The answer ends the hold.
 */
export function holdDatabase(): () => void {
  const hold = {};
  holds.add(hold);
  return () => void holds.delete(hold);
}

const needs = new Set<() => boolean>();

/** For work that goes on without anybody who waits for it: whoever knows of some answers when he is asked. */
export function holdDatabaseWhile(isNeeded: () => boolean): void {
  needs.add(isNeeded);
}

function isHeld(): boolean {
  if (holds.size > 0) return true;
  try {
    return [...needs].some((isNeeded) => isNeeded());
  } catch {
    // A database that can't be read is the very one to be exchanged.
    return false;
  }
}

/** What is written now may be gone in a moment. */
export const isDatabaseBeingExchanged = (): boolean => isExchanging;

/**
 * The one way to put another database under a running till: everything that works by itself rests while `exchange`
 * runs, which calls `announceDatabaseReplaced` once the new data are in place. The services start again also when it
 * failed. Refused while the database is held.
 */
export function exchangeDatabase<Result>(exchange: () => Result | Promise<Result>): Promise<Result> {
  return runExclusively("database exchange", async () => {
    if (isHeld()) throw Object.assign(new Error("The database is in use"), { code: DATABASE_HELD });
    isExchanging = true;
    try {
      await stopServices();
      return await exchange();
    } finally {
      isExchanging = false;
      startStoredServices();
      screens.notify();
    }
  });
}

/** Those that the stored settings allow: a customer display neither signs nor prints. */
export function startStoredServices(): void {
  const isDisplay = isCustomerDisplayMode();
  startServices(({ runsOnCustomerDisplay }) => runsOnCustomerDisplay || !isDisplay);
}
