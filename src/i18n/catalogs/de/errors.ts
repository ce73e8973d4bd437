/**
 * German texts for failures around receipts, the TSE, storage, payments and backup files. diskFull
 * and paymentRunning tell the user that nothing was saved or changed, so they fit only where the
 * whole operation was dropped.
 */
export const errors = {
  receiptNotMutable: "Beleg kann im aktuellen Status nicht geändert werden",
  receiptUnreadable: "Der Beleg ist beschädigt und kann nicht gelesen werden.",
  tseNotPaired: "Keine TSE verbunden",
  tseMissingTransactionNumber: "TSE-Startantwort enthält keine transactionNumber.",
  diskFull: "Der Speicherplatz ist voll. Es wurde nichts gespeichert: Bitte Platz schaffen und noch einmal versuchen.",
  paymentRunning:
    "Es läuft noch eine Zahlung. Es wurde nichts geändert: Bitte beenden Sie sie und versuchen Sie es noch einmal.",
  invalidSqliteBackup: "Die Datei ist keine gültige SQLite-Datensicherung.",
};
