/**
 * German number and money patterns: 12,50 becomes "12,50 €", or "12,50 CHF" through moneyOther.
 */
export const format = {
  numberLocale: "de-DE",
  decimal: ",",
  money: "{{amount}} €",
  moneyOther: "{{amount}} {{currency}}",
};
