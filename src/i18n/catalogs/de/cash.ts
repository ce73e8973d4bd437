/**
 * German texts for taking cash: amount due, amount given and change.
 */
export const cash = {
  title: "Bar kassieren",
  totalDue: "Zu zahlen",
  change: "Rückgeld",
  cashGiven: "Gegeben",
  cancel: "Abbrechen",
  complete: "Abschließen",
};
