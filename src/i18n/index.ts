export {
  currencySymbol,
  decimalSeparator,
  fillMoneyTemplate,
  formatDateTime,
  formatMoney,
  formatNumber,
} from "./format";
export {
  CUSTOM_LOCALE,
  getLocale,
  type Locale,
  refreshCustomLocale,
  setLocale,
  subscribeLocale,
  t,
  tFor,
} from "./locale";
