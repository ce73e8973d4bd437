/**
 * German labels for entering a price; decimalPoint says comma, matching format.decimal.
 */
export const priceEditor = {
  price: "Preis",
  backspace: "Letztes Zeichen löschen",
  clearPrice: "Preis löschen",
  decimalPoint: "Dezimalkomma",
};
