/**
 * English texts for a second tab that can't use the local database, since one tab at a time may
 * access it.
 */
export const databaseLocked = {
  title: "Already open",
  message: "Kolvani is already running in another browser tab or window.",
  description:
    "Only one tab can access the local database at a time to prevent data corruption. Please switch to the open tab, or close other Kolvani tabs and reload.",
  reloadButton: "Reload",
  retryButton: "Try again",
  badge: "Database locked",
};
