export const errors = {
  receiptNotMutable: "Receipt cannot be modified in its current status",
  tseNotPaired: "No TSE connected",
  tseMissingTransactionNumber: "TSE start response is missing transactionNumber.",
  invalidSqliteBackup: "The file is not a valid SQLite backup.",
};
