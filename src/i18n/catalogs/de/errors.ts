export const errors = {
  receiptNotMutable: "Beleg kann im aktuellen Status nicht geändert werden",
  tseNotPaired: "Keine TSE verbunden",
  tseMissingTransactionNumber: "TSE-Startantwort enthält keine transactionNumber.",
  invalidSqliteBackup: "Die Datei ist keine gültige SQLite-Datensicherung.",
};
