/**
 * English labels for entering a price; decimalPoint agrees with the "." in format.decimal.
 */
export const priceEditor = {
  price: "Price",
  backspace: "Backspace",
  clearPrice: "Clear price",
  decimalPoint: "Decimal point",
};
