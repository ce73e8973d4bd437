import { createListenerSet } from "./listeners";
import { invalidateSettingsCache } from "./settings-cache";

const listeners = createListenerSet<void>((error) => console.error("[Database] cache not emptied:", error));

/** Whoever keeps a copy of stored data registers here, so that no copy outlives the database it was read from. */
export function onDatabaseReplaced(listener: () => void): () => void {
  return listeners.add(listener);
}

/** To be called after the database file was exchanged or reset, before anything reads from it again. */
export function announceDatabaseReplaced(): void {
  invalidateSettingsCache();
  listeners.notify();
}
