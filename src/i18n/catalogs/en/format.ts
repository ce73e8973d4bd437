/**
 * English number and money patterns: 12.50 becomes "€12.50", or "CHF 12.50" through moneyOther.
 */
export const format = {
  numberLocale: "en-US",
  decimal: ".",
  money: "€{{amount}}",
  moneyOther: "{{currency}} {{amount}}",
};
