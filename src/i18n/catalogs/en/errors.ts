/**
 * English texts for failures around receipts, the TSE, storage, payments and backup files. Two of
 * them assure the user that nothing was saved or changed, which the failing operation must live up
 * to.
 */
export const errors = {
  receiptNotMutable: "Receipt cannot be modified in its current status",
  receiptUnreadable: "The receipt is damaged and can't be read.",
  tseNotPaired: "No TSE connected",
  tseMissingTransactionNumber: "TSE start response is missing transactionNumber.",
  diskFull: "This device's storage is full. Nothing was saved: free up space, then try again.",
  paymentRunning: "A payment is under way. Nothing was changed: finish it, then try again.",
  invalidSqliteBackup: "The file is not a valid SQLite backup.",
};
