/**
 * English texts for taking cash: amount due, amount given and change.
 */
export const cash = {
  title: "Checkout Cash",
  totalDue: "Total due",
  change: "Change",
  cashGiven: "Cash given",
  cancel: "Cancel",
  complete: "Complete",
};
