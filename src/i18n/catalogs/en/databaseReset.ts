/**
 * English texts for a damaged local database and its reset. copyFailed states that nothing was
 * deleted, so it holds only if the copy is attempted before the deletion. setUpAgain covers what
 * the reset undoes: the TSE setup and the receipt count.
 */
export const databaseReset = {
  title: "Database problem detected",
  description:
    "The local database is incomplete or corrupted. Continuing may lose or corrupt data. Reset the database to restore a clean state — this deletes all local data.",
  detailsTitle: "Detected problems:",
  copyFirst: "A copy of the database is kept first.",
  copyFailed: "Nothing was deleted, because no copy of the database could be kept: {{cause}}",
  copyKept:
    "The old data are in the file {{place}}. Keep it: the law asks for it where receipts are concerned. It also holds passwords, so don't pass it on.",
  setUpAgain: "Next, set up the TSE again. Also change the prefix of the receipt numbers, since they begin at 1 again.",
};
